/*
 * Converts pixels in place from the ICC profile that came with them to sRGB, by Little CMS. They
 * stay as they are when there is no profile, when it can't be read, when it is neither grey nor
 * RGB, or when no transform can be made from it.
 */
#include "clerk/images/srgb.h"

#include <lcms2.h>

#include <memory>

namespace kivo::images {

void to_srgb(Bitmap& image, const std::string& profile) {
  if (profile.empty()) return;
  using Profile = std::unique_ptr<void, decltype(&cmsCloseProfile)>;
  const Profile from(cmsOpenProfileFromMem(profile.data(), cmsUInt32Number(profile.size())), cmsCloseProfile),
      to(cmsCreate_sRGBProfile(), cmsCloseProfile);
  if (!from) return;
  const bool grey = cmsGetColorSpace(from.get()) == cmsSigGrayData;
  if (!grey && cmsGetColorSpace(from.get()) != cmsSigRgbData) return;
  // Grey images have four bytes a pixel here too, so the first is read as the grey value and the
  // other three are skipped.
  constexpr auto first_of_four =
      COLORSPACE_SH(PT_GRAY) | CHANNELS_SH(1) | BYTES_SH(1) | EXTRA_SH(3);  // all colours are the same
  const std::unique_ptr<void, decltype(&cmsDeleteTransform)> change(
      cmsCreateTransform(from.get(), grey ? first_of_four : TYPE_RGBA_8, to.get(), TYPE_RGBA_8,
                         INTENT_PERCEPTUAL, 0),  // opacities stay
      cmsDeleteTransform);
  if (change)
    cmsDoTransform(change.get(), image.pixels.data(), image.pixels.data(),
                   cmsUInt32Number(image.pixels.size() / 4));
}

}  // namespace kivo::images
