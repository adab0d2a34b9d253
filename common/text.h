// How texts from outside are taken apart, in both programs and in guests. What people write has more kinds of
// white space and of letters: see utf8.h.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo {

// What stands before the next `end`, which is taken off with it; all if there is none.
std::string_view cut(std::string_view& text, char end);

// What stands between each `mark`: "a,,b" has three parts, and "" has an empty one.
std::vector<std::string_view> split(std::string_view text, char mark);

// "a/b.js": without "." and "..", empty parts and zero bytes, so that it leads nowhere else.
bool is_plain_path(std::string_view path);

std::string_view trim_blanks(std::string_view text);              // spaces and tabs at both ends
bool same_letters(std::string_view one, std::string_view other);  // whatever their case (ASCII)
std::string lower_ascii(std::string_view text);

// Whether the text is well-formed UTF-8: no cut or overlong sequence, no surrogate.
bool is_utf8(std::string_view text);

// Of well-formed UTF-8: whether it can be cut at `at` without breaking a character, and how many it has.
bool starts_character(std::string_view text, size_t at);
size_t count_characters(std::string_view text);

// Appends the character that has this number.
void add_utf8(std::string& text, std::uint32_t code);

// The byte that the text's first "%XX" stands for; -1 where two hexadecimal digits don't follow.
int escaped_byte(std::string_view text);

// "%41b" -> "Ab". None where a "%" isn't followed by two hexadecimal digits.
std::optional<std::string> percent_decode(std::string_view text);

// With "%XX" for all but ASCII letters, digits and the bytes of `kept`.
std::string percent_encode(std::string_view text, std::string_view kept = "-._~");

}  // namespace kivo
