#pragma once

#include "clerk/images/bitmap.h"

namespace kivo::images {

// A part of an image, in its pixels.
struct Area {
  double left = 0, top = 0, width = 0, height = 0;
};

// The area of the image at a new size, by a Lanczos filter with three lobes.
Bitmap resize(const Bitmap& image, Area area, int width, int height);

}  // namespace kivo::images
