#include "clerk/images/render.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "clerk/images/codecs.h"
#include "clerk/images/resize.h"
#include "clerk/images/srgb.h"
#include "common/error.h"
#include "common/numbers.h"

namespace kivo::images {
namespace {

constexpr int largest_side = 2500;
constexpr size_t largest_output = 16 << 20;

using Parameters = std::map<std::string, std::string>;

const Codec& codec_of(std::string_view source) {
  for (const Codec* codec : {&jpeg, &png, &webp, &avif, &gif})
    if (codec->recognises(source)) return *codec;
  throw Error("Unsupported image format");
}

std::optional<int> whole_number(const Parameters& parameters, const char* name) {
  const auto found = parameters.find(name);
  if (found == parameters.end()) return std::nullopt;
  const auto number = read_number<int>(found->second);
  if (!number || *number < 0) throw Error(std::string("Invalid image ") + name);
  return number;
}

int quality(const Parameters& parameters) {
  int quality = 80;
  try {
    quality = whole_number(parameters, "quality").value_or(80);
  } catch (const Error&) {
    quality = 0;
  }
  if (quality < 1 || quality > 100) throw Error("Image quality must be 1–100");
  return quality;
}

const Codec& output_codec(const Codec& source, const Parameters& parameters, std::string_view accept) {
  const auto asked = parameters.find("format");
  if (asked == parameters.end()) {
    for (const Codec* codec : {&avif, &webp})
      if (accept.find(codec->media_type) != accept.npos) return *codec;
    return source;
  }
  if (asked->second == "webp") return webp;
  if (asked->second == "avif") return avif;
  if (asked->second == "origin") return source;
  throw Error("Unsupported image output format");
}

Size target_size(Size source, const Parameters& parameters) {
  auto width = whole_number(parameters, "width"), height = whole_number(parameters, "height");
  auto follow = [](int side, int other, int by) {
    return std::max(1, int(std::lround(double(side) * by / other)));
  };
  if (!width && !height && std::max(source.width, source.height) > largest_side)
    (source.width >= source.height ? width : height) = largest_side;
  if (!width && !height) return source;
  if (!height) height = follow(*width, source.width, source.height);
  if (!width) width = follow(*height, source.height, source.width);
  if (*width < 1 || *height < 1) throw Error("Image dimensions must be at least 1 pixel");
  if (*width > largest_side || *height > largest_side)
    throw Error("Derived image dimensions exceed 2500 pixels; specify a smaller size");
  return {*width, *height};
}

// What to do with the source to reach the target.
struct Plan {
  Size size;    // of the result
  Area source;  // as shares of the source's sides
};

Plan plan(Size source, Size target, const std::string& mode) {
  const double across = double(target.width) / source.width, down = double(target.height) / source.height;
  if (mode == "fill") return {target, {0, 0, 1, 1}};
  if (mode == "contain") {
    const double scale = std::min(across, down);
    return {{std::max(1, int(std::lround(source.width * scale))),
             std::max(1, int(std::lround(source.height * scale)))},
            {0, 0, 1, 1}};
  }
  if (mode != "cover") throw Error("Unsupported resize mode");
  const double scale = std::max(across, down), width = across / scale, height = down / scale;
  return {target, {(1 - width) / 2, (1 - height) / 2, width, height}};
}

}  // namespace

void check_size(std::uint64_t width, std::uint64_t height) {
  if (!width || !height || width > most_pixels || height > most_pixels || width * height > most_pixels)
    throw Error("Invalid or oversized source image");
}

Image render_image(std::string_view source, const Parameters& parameters, std::string_view accept) {
  const Codec& codec = codec_of(source);
  const Codec& output = output_codec(codec, parameters, accept);
  const int its_quality = quality(parameters);
  const auto mode = parameters.find("resize");
  const Size size = within("Invalid or oversized source image", [&] { return codec.size(source); });
  const Plan planned =
      plan(size, target_size(size, parameters), mode == parameters.end() ? "cover" : mode->second);

  const Size needed = {int(planned.size.width / planned.source.width),
                       int(planned.size.height / planned.source.height)};
  Bitmap image = within("Invalid or oversized source image", [&] { return codec.decode(source, needed); });
  const std::string profile = std::move(image.profile);
  if (planned.size.width != image.width || planned.size.height != image.height || planned.source.width != 1 ||
      planned.source.height != 1)
    image = resize(image,
                   {planned.source.left * image.width, planned.source.top * image.height,
                    planned.source.width * image.width, planned.source.height * image.height},
                   planned.size.width, planned.size.height);
  to_srgb(image, profile);
  Image rendered = {output.encode(image, its_quality), std::string(output.media_type)};
  if (rendered.content.size() > largest_output) throw Error("Rendered image exceeds 16 MiB");
  return rendered;
}

}  // namespace kivo::images
