#include <png.h>

#include "common/error.h"
#include "core/images/codecs.h"

namespace kivo::images {
namespace {

struct Reader {
  explicit Reader(std::string_view file) {
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, file.data(), file.size())) throw Error(image.message);
  }
  ~Reader() { png_image_free(&image); }
  png_image image = {};
};

bool recognises(std::string_view file) { return file.starts_with("\x89PNG\r\n\x1a\n"); }

Size size(std::string_view file) {
  const Reader reader(file);
  check_size(reader.image.width, reader.image.height);
  return {int(reader.image.width), int(reader.image.height)};
}

Bitmap decode(std::string_view file, Size) {
  Reader reader(file);
  check_size(reader.image.width, reader.image.height);
  reader.image.format = PNG_FORMAT_RGBA;
  Bitmap bitmap(int(reader.image.width), int(reader.image.height));
  if (!png_image_finish_read(&reader.image, nullptr, bitmap.pixels.data(), 0, nullptr))
    throw Error(reader.image.message);
  return bitmap;
}

std::string encode(const Bitmap& bitmap, int) {
  png_image image = {};
  image.version = PNG_IMAGE_VERSION;
  image.width = bitmap.width;
  image.height = bitmap.height;
  image.format = PNG_FORMAT_RGBA;
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
  std::string file(size, '\0');
  if (!png_image_write_to_memory(&image, file.data(), &size, 0, bitmap.pixels.data(), 0, nullptr))
    throw Error(image.message);
  file.resize(size);
  return file;
}

}  // namespace

const Codec png = {"png", "image/png", recognises, size, decode, encode};

}  // namespace kivo::images
