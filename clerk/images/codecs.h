// One file format each. All throw an Error for what they can't read or write, and look at
// the size that a file promises before they decode any of it.
#pragma once

#include <string>
#include <string_view>

#include "clerk/images/bitmap.h"

namespace kivo::images {

constexpr std::uint64_t most_pixels = 64'000'000;  // 256 MB once decoded, for each of two at a time

// Throws for images with more.
void check_size(std::uint64_t width, std::uint64_t height);

struct Size {
  int width = 0, height = 0;
};

struct Codec {
  std::string_view name, media_type;
  bool (*recognises)(std::string_view file);
  Size (*size)(std::string_view file);

  // Where the format can do it cheaply, a smaller image, but no smaller than `wanted`.
  Bitmap (*decode)(std::string_view file, Size wanted);

  std::string (*encode)(const Bitmap& image, int quality);  // 1 to 100
};

extern const Codec jpeg, png, webp, avif, gif;

}  // namespace kivo::images
