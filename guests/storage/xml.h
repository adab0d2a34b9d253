// The little XML that S3 speaks.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::guests::storage::xml {

std::string escaped(std::string_view text);
std::string element(std::string_view name, std::string_view text);   // escapes it
std::string with(std::string_view name, std::string_view elements);  // around other elements
std::string document(std::string_view name, std::string_view elements);

// What stands in each element of this name, as it is written.
std::vector<std::string_view> find_all(std::string_view text, std::string_view name);

// The text of the first; none if there is none, or it isn't well formed.
std::optional<std::string> find_text(std::string_view text, std::string_view name);

}  // namespace kivo::guests::storage::xml
