#include <avif/avif.h>

#include <memory>

#include "clerk/images/codecs.h"
#include "common/error.h"

namespace kivo::images {
namespace {

constexpr int threads = 2, encoder_speed = 6;

void check(avifResult result) {
  if (result != AVIF_RESULT_OK) throw Error(avifResultToString(result));
}

std::unique_ptr<avifDecoder, decltype(&avifDecoderDestroy)> open(std::string_view file) {
  std::unique_ptr<avifDecoder, decltype(&avifDecoderDestroy)> decoder(avifDecoderCreate(),
                                                                      avifDecoderDestroy);
  decoder->maxThreads = threads;
  decoder->imageSizeLimit = most_pixels;  // of what is within, too
  decoder->ignoreExif = decoder->ignoreXMP = AVIF_TRUE;
  check(
      avifDecoderSetIOMemory(decoder.get(), reinterpret_cast<const std::uint8_t*>(file.data()), file.size()));
  check(avifDecoderParse(decoder.get()));
  check_size(decoder->image->width, decoder->image->height);
  return decoder;
}

bool recognises(std::string_view file) {
  if (file.size() < 12 || file.substr(4, 4) != "ftyp") return false;
  const avifROData data = {reinterpret_cast<const std::uint8_t*>(file.data()), file.size()};
  return avifPeekCompatibleFileType(&data);
}

Size size(std::string_view file) {
  const auto decoder = open(file);
  return {int(decoder->image->width), int(decoder->image->height)};
}

avifRGBImage view(const avifImage* image, const Bitmap& bitmap) {
  avifRGBImage rgb;
  avifRGBImageSetDefaults(&rgb, image);
  rgb.format = AVIF_RGB_FORMAT_RGBA;
  rgb.depth = 8;
  rgb.pixels = const_cast<std::uint8_t*>(bitmap.pixels.data());
  rgb.rowBytes = bitmap.width * 4;
  return rgb;
}

Bitmap decode(std::string_view file, Size) {
  const auto decoder = open(file);
  check(avifDecoderNextImage(decoder.get()));
  Bitmap bitmap(int(decoder->image->width), int(decoder->image->height));
  avifRGBImage rgb = view(decoder->image, bitmap);
  check(avifImageYUVToRGB(decoder->image, &rgb));
  const avifRWData& profile = decoder->image->icc;
  bitmap.profile.assign(reinterpret_cast<const char*>(profile.data), profile.size);
  return bitmap;
}

std::string encode(const Bitmap& bitmap, int quality) {
  std::unique_ptr<avifImage, decltype(&avifImageDestroy)> image(
      avifImageCreate(bitmap.width, bitmap.height, 8, AVIF_PIXEL_FORMAT_YUV420), avifImageDestroy);
  const avifRGBImage rgb = view(image.get(), bitmap);
  check(avifImageRGBToYUV(image.get(), &rgb));

  std::unique_ptr<avifEncoder, decltype(&avifEncoderDestroy)> encoder(avifEncoderCreate(),
                                                                      avifEncoderDestroy);
  encoder->maxThreads = threads;
  encoder->speed = encoder_speed;
  encoder->minQuantizer = encoder->maxQuantizer = (100 - quality) * AVIF_QUANTIZER_WORST_QUALITY / 100;
  encoder->minQuantizerAlpha = encoder->maxQuantizerAlpha = encoder->maxQuantizer;
  avifRWData output = AVIF_DATA_EMPTY;
  const avifResult result = avifEncoderWrite(encoder.get(), image.get(), &output);
  std::string file(reinterpret_cast<char*>(output.data), output.size);
  avifRWDataFree(&output);
  check(result);
  return file;
}

}  // namespace

const Codec avif = {"avif", "image/avif", recognises, size, decode, encode};

}  // namespace kivo::images
