#include <png.h>

#include <csetjmp>

#include "common/error.h"
#include "core/images/codecs.h"

namespace kivo::images {
namespace {

bool recognises(std::string_view file) { return file.starts_with("\x89PNG\r\n\x1a\n"); }

// What a file holds beside the picture may unfold to gigabytes, so it is left alone. Of the colours' meaning
// this is read.
constexpr png_byte colours[] = "gAMA\0sRGB\0iCCP";
constexpr png_alloc_size_t largest_profile = 4 << 20;

// The library leaves through a jump when it fails, so nothing between setjmp() and its calls may need a
// destructor.
class Decoder {
 public:
  explicit Decoder(std::string_view file) : rest_(file) {
    png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, fail, [](png_structp, png_const_charp) {});
    info_ = png_ ? png_create_info_struct(png_) : nullptr;
    if (!info_) throw_failure();
    if (setjmp(png_jmpbuf(png_))) throw_failure();
    png_set_read_fn(png_, this, read);
    png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_AS_DEFAULT, colours, sizeof colours / 5);
    png_set_chunk_malloc_max(png_, largest_profile);
    png_read_info(png_, info_);
  }
  ~Decoder() { png_destroy_read_struct(&png_, &info_, nullptr); }
  Decoder(const Decoder&) = delete;

  Size size() const {
    const std::uint64_t width = png_get_image_width(png_, info_), height = png_get_image_height(png_, info_);
    check_size(width, height);
    return {int(width), int(height)};
  }

  Bitmap decode() {
    const Size whole = size();
    Bitmap bitmap(whole.width, whole.height);
    bitmap.profile = profile();
    read_pixels(bitmap);
    return bitmap;
  }

 private:
  std::string profile() {
    png_charp name = nullptr;
    png_bytep content = nullptr;
    png_uint_32 size = 0;
    int compression = 0;
    if (!png_get_iCCP(png_, info_, &name, &compression, &content, &size)) return "";
    return {reinterpret_cast<const char*>(content), size};
  }

  void read_pixels(Bitmap& bitmap) {
    if (setjmp(png_jmpbuf(png_))) throw_failure();
    double gamma = 0;
    if (bitmap.profile.empty() && png_get_gAMA(png_, info_, &gamma))
      png_set_gamma(png_, PNG_DEFAULT_sRGB, gamma);
    png_set_expand(png_);
    png_set_scale_16(png_);
    png_set_gray_to_rgb(png_);
    png_set_add_alpha(png_, 255, PNG_FILLER_AFTER);
    const int passes = png_set_interlace_handling(png_);
    png_read_update_info(png_, info_);
    for (int pass = 0; pass < passes; ++pass)
      for (int y = 0; y < bitmap.height; ++y) png_read_row(png_, bitmap.row(y), nullptr);
  }

  static void read(png_structp png, png_bytep to, size_t size) {
    std::string_view& rest = static_cast<Decoder*>(png_get_io_ptr(png))->rest_;
    if (size > rest.size()) png_error(png, "the PNG image ends too early");
    rest.copy(reinterpret_cast<char*>(to), size);
    rest.remove_prefix(size);
  }
  static void fail(png_structp png, png_const_charp message) {
    static_cast<Decoder*>(png_get_error_ptr(png))->failure_ = message;
    png_longjmp(png, 1);
  }
  [[noreturn]] void throw_failure() {
    png_destroy_read_struct(&png_, &info_, nullptr);  // twice does no harm
    throw Error(failure_);
  }

  std::string_view rest_;
  std::string failure_ = "cannot read the PNG image";
  png_structp png_ = nullptr;
  png_infop info_ = nullptr;
};

Size size(std::string_view file) { return Decoder(file).size(); }
Bitmap decode(std::string_view file, Size) { return Decoder(file).decode(); }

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
