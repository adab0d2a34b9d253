#include <png.h>

#include <csetjmp>

#include "clerk/images/codecs.h"
#include "common/error.h"

namespace kivo::images {
namespace {

constexpr std::string_view start("\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR", 16);

bool recognises(std::string_view file) { return file.starts_with(start.substr(0, 8)); }

Size size(std::string_view file) {
  if (!file.starts_with(start) || file.size() < 24) throw Error("the PNG image has no size");
  auto number = [&](size_t at) {
    std::uint32_t value = 0;
    for (int i = 0; i < 4; ++i) value = value << 8 | std::uint8_t(file[at + i]);
    return value;
  };
  check_size(number(16), number(20));
  return {int(number(16)), int(number(20))};
}

// What a file holds beside the picture may unfold to gigabytes, so it is left alone. Of the colours' meaning
// this is read.
constexpr png_byte colours[] = "gAMA\0sRGB\0iCCP";
constexpr png_alloc_size_t largest_profile = 4 << 20;

// The library calls back for each row. Asked for rows, it would also unfold whatever follows the last one.
class Decoder {
 public:
  explicit Decoder(Size size) : bitmap_(size.width, size.height) {
    png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, fail, [](png_structp, png_const_charp) {});
    info_ = png_ ? png_create_info_struct(png_) : nullptr;
  }
  ~Decoder() { png_destroy_read_struct(&png_, &info_, nullptr); }
  Decoder(const Decoder&) = delete;

  Bitmap decode(std::string_view file) {
    if (info_) read(file);
    if (!complete_) throw Error(failure_);
    return std::move(bitmap_);
  }

 private:
  // The library leaves through a jump when it fails, so nothing between setjmp() and its calls may need a
  // destructor.
  void read(std::string_view file) {
    if (setjmp(png_jmpbuf(png_))) return;
    png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_AS_DEFAULT, colours, sizeof colours / 5);
    png_set_chunk_malloc_max(png_, largest_profile);
    png_set_progressive_read_fn(png_, this, begin, take_row, end);
    png_process_data(png_, info_, reinterpret_cast<png_bytep>(const_cast<char*>(file.data())), file.size());
  }

  static void begin(png_structp png, png_infop info) {
    std::string& profile = of(png).bitmap_.profile;
    png_charp name = nullptr;
    png_bytep content = nullptr;
    png_uint_32 size = 0;
    int compression = 0;
    double gamma = 0;
    if (png_get_iCCP(png, info, &name, &compression, &content, &size))
      profile.assign(reinterpret_cast<const char*>(content), size);
    else if (png_get_gAMA(png, info, &gamma))
      png_set_gamma(png, PNG_DEFAULT_sRGB, gamma);
    png_set_expand(png);
    png_set_scale_16(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 255, PNG_FILLER_AFTER);
    png_set_interlace_handling(png);
    png_read_update_info(png, info);
  }
  static void take_row(png_structp png, png_bytep row, png_uint_32 y, int) {
    if (row) png_progressive_combine_row(png, of(png).bitmap_.row(int(y)), row);
  }
  static void end(png_structp png, png_infop) { of(png).complete_ = true; }
  static void fail(png_structp png, png_const_charp message) {
    static_cast<Decoder*>(png_get_error_ptr(png))->failure_ = message;
    png_longjmp(png, 1);
  }
  static Decoder& of(png_structp png) { return *static_cast<Decoder*>(png_get_progressive_ptr(png)); }

  Bitmap bitmap_;
  bool complete_ = false;
  std::string failure_ = "the PNG image ends too early";
  png_structp png_ = nullptr;
  png_infop info_ = nullptr;
};

Bitmap decode(std::string_view file, Size) { return Decoder(size(file)).decode(file); }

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
