// Numbers that texts from outside hold.
#pragma once

#include <charconv>
#include <optional>
#include <string_view>

namespace kivo {

// The number that the whole text is, in decimal digits, with a minus where the type has one. None for
// anything else, also for one that doesn't fit.
template <class Number>
std::optional<Number> read_number(std::string_view text) {
  Number number{};
  const char* const last = text.data() + text.size();
  const auto [end, error] = std::from_chars(text.data(), last, number);
  return error == std::errc() && end == last ? std::optional(number) : std::nullopt;
}

// The same where "+5" is 5, too.
template <class Number>
std::optional<Number> read_signed_number(std::string_view text) {
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  return read_number<Number>(text);
}

}  // namespace kivo
