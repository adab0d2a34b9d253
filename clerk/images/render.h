// Resized and re-encoded images.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace kivo::images {

struct Image {
  std::string content;
  std::string media_type;
};

// Honours the parameters `width`, `height`, `resize` ("cover", "contain", "fill"), `quality`
// (1 to 100) and `format` ("webp", "avif", "origin"); without a format the client's Accept
// header decides. Reads and writes PNG, JPEG, WebP, AVIF and GIF. Takes its time and memory,
// both within limits that are checked before anything is decoded.
Image render_image(std::string_view source, const std::map<std::string, std::string>& parameters,
                   std::string_view accept);

}  // namespace kivo::images
