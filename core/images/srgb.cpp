#include "core/images/srgb.h"

#include <lcms2.h>

#include <memory>

namespace kivo::images {

void to_srgb(Bitmap& image, const std::string& profile) {
  if (profile.empty()) return;
  using Profile = std::unique_ptr<void, decltype(&cmsCloseProfile)>;
  const Profile from(cmsOpenProfileFromMem(profile.data(), cmsUInt32Number(profile.size())), cmsCloseProfile),
      to(cmsCreate_sRGBProfile(), cmsCloseProfile);
  if (!from || cmsGetColorSpace(from.get()) != cmsSigRgbData) return;
  const std::unique_ptr<void, decltype(&cmsDeleteTransform)> change(
      cmsCreateTransform(from.get(), TYPE_RGBA_8, to.get(), TYPE_RGBA_8, INTENT_PERCEPTUAL,
                         cmsFLAGS_COPY_ALPHA),
      cmsDeleteTransform);
  if (change)
    cmsDoTransform(change.get(), image.pixels.data(), image.pixels.data(),
                   cmsUInt32Number(image.pixels.size() / 4));
}

}  // namespace kivo::images
