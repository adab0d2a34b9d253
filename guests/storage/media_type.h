// What a file is: "image/png", "text/plain; charset=utf-8". Browsers make something of whatever they are
// told, also of several types in one text. So there is one form, in which a type is judged, stored and sent.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kivo::guests::storage {

inline constexpr char any_type[] = "application/octet-stream";

// That form of what somebody says; none if it's no type. Parameters that browsers wouldn't understand are
// left out, and values with unusual signs stand in quotes: "video/webm; codecs=\"vp8,opus\"".
std::optional<std::string> read_media_type(std::string_view text);

// "text/plain", of that form.
inline std::string without_parameters(std::string_view type) {
  return std::string(type.substr(0, type.find(';')));
}

}  // namespace kivo::guests::storage
