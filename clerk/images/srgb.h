#pragma once

#include "clerk/images/bitmap.h"

namespace kivo::images {

// Gives the image the usual colours instead of those of its profile. A profile that makes no sense is
// ignored, as browsers do.
void to_srgb(Bitmap& image, const std::string& profile);

}  // namespace kivo::images
