#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace kivo::images {

// Four bytes a pixel: red, green, blue, opacity. Rows from the top, without gaps.
struct Bitmap {
  int width = 0, height = 0;
  std::vector<std::uint8_t> pixels;
  std::string profile;  // what the colours mean (ICC); empty: as usual, sRGB

  Bitmap() = default;
  Bitmap(int width, int height) : width(width), height(height), pixels(size_t(width) * height * 4) {}

  std::uint8_t* row(int y) { return pixels.data() + size_t(y) * width * 4; }
  const std::uint8_t* row(int y) const { return pixels.data() + size_t(y) * width * 4; }
};

}  // namespace kivo::images
