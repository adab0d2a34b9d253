// clang-format off
#include <cstdio>
#include <jpeglib.h>  // wants the one above
#include <jerror.h>   // and this one both
// clang-format on

#include <algorithm>
#include <csetjmp>

#include "clerk/images/codecs.h"
#include "common/error.h"

namespace kivo::images {
namespace {

// The library leaves through a jump when it fails, so nothing between setjmp() and its
// calls may need a destructor.
struct Failure : jpeg_error_mgr {
  std::jmp_buf place;
  char message[JMSG_LENGTH_MAX] = "";

  Failure() {
    jpeg_std_error(this);
    error_exit = [](j_common_ptr info) {
      auto* failure = static_cast<Failure*>(info->err);
      info->err->format_message(info, failure->message);
      std::longjmp(failure->place, 1);
    };
    output_message = [](j_common_ptr) {};
  }
};

bool recognises(std::string_view file) { return file.starts_with("\xff\xd8\xff"); }

// ------------------------------------------------------------------ Beside the picture

constexpr int exif_block = 0xe1, colour_block = 0xe2, picture_begins = 0xda;

// Passes the blocks of that kind to `take` until it returns true. The library would keep them all, and takes
// minutes for thousands.
template <class Take>
void find_block(std::string_view file, int wanted, Take take) {
  auto byte = [&](size_t at) { return std::uint8_t(file[at]); };
  for (size_t at = 2; at + 4 <= file.size() && byte(at) == 0xff;) {
    const int kind = byte(at + 1);
    const size_t length = byte(at + 2) << 8 | byte(at + 3);
    if (kind == 0xff) {  // which may fill the space between two
      ++at;
      continue;
    }
    if (kind == picture_begins || length < 2) return;
    if (kind == wanted && take(file.substr(at + 4, length - 2))) return;
    at += 2 + length;
  }
}

// Cameras write pictures as the sensor saw them, and beside them how to turn them. Values
// from 1 (upright) to 8.
int orientation(std::string_view file) {
  std::string_view tiff;
  find_block(file, exif_block, [&](std::string_view block) {
    if (!block.starts_with(std::string_view("Exif\0\0", 6))) return false;
    tiff = block.substr(6);
    return true;
  });
  const bool little = tiff.starts_with("II");
  auto number = [&](size_t at, int bytes) -> std::uint32_t {
    std::uint32_t value = 0;
    for (int i = 0; i < bytes && at + i < tiff.size(); ++i)
      value |= std::uint32_t(std::uint8_t(tiff[at + i])) << 8 * (little ? i : bytes - 1 - i);
    return value;
  };
  const size_t directory = number(4, 4), count = number(directory, 2);
  for (size_t i = 0, entry = directory + 2; i < count && entry < tiff.size(); ++i, entry += 12)
    if (number(entry, 2) == 0x0112) return int(number(entry + 8, 2));
  return 1;
}

// What the colours mean, which may come in up to 255 pieces: each tells its place and how many there are.
std::string colour_profile(std::string_view file) {
  std::string_view pieces[256];
  size_t count = 0, found = 0;
  find_block(file, colour_block, [&](std::string_view block) {
    if (block.size() <= 14 || !block.starts_with(std::string_view("ICC_PROFILE\0", 12))) return false;
    std::string_view& piece = pieces[std::uint8_t(block[12])];
    count = std::uint8_t(block[13]);
    found += piece.empty();
    piece = block.substr(14);
    return found == count;
  });
  std::string profile;
  for (size_t i = 1; i <= count; ++i) {
    if (pieces[i].empty()) return "";
    profile += pieces[i];
  }
  return profile;
}

// ------------------------------------------------------------------- How it was held

bool lies_on_its_side(int orientation) { return orientation >= 5 && orientation <= 8; }

Bitmap upright(Bitmap image, int orientation) {
  if (orientation < 2 || orientation > 8) return image;
  const int width = image.width, height = image.height;
  const bool side = lies_on_its_side(orientation);
  Bitmap turned(side ? height : width, side ? width : height);
  const auto* from = reinterpret_cast<const std::uint32_t*>(image.pixels.data());
  auto* to = reinterpret_cast<std::uint32_t*>(turned.pixels.data());
  for (int y = 0; y < turned.height; ++y)
    for (int x = 0; x < turned.width; ++x) {
      const int across = side ? y : x, down = side ? x : y;
      const bool from_right = orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8;
      const bool from_below = orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7;
      const int source_x = from_right ? width - 1 - across : across,
                source_y = from_below ? height - 1 - down : down;
      to[size_t(y) * turned.width + x] = from[size_t(source_y) * width + source_x];
    }
  return turned;
}

// -------------------------------------------------------------------------- Reading

// A picture that sharpens while it loads comes in about ten scans. Each may take a few bytes only, but
// costs a walk through the whole picture.
constexpr int most_scans = 100;

void refuse_endless_scans(j_common_ptr info) {
  if (reinterpret_cast<j_decompress_ptr>(info)->input_scan_number > most_scans)
    ERREXIT(info, JERR_BAD_PROGRESSION);
}

// Print shops' colours, which most programs store inverted.
void to_rgb(std::uint8_t* row, int width, bool inverted) {
  for (std::uint8_t* pixel = row; pixel < row + width * 4; pixel += 4) {
    const int black = inverted ? pixel[3] : 255 - pixel[3];
    for (int c = 0; c < 3; ++c) pixel[c] = std::uint8_t((inverted ? pixel[c] : 255 - pixel[c]) * black / 255);
    pixel[3] = 255;
  }
}

class Decoder {
 public:
  explicit Decoder(std::string_view file) : file_(file), turned_(orientation(file)) {
    info_.err = &failure_;
    if (setjmp(failure_.place)) throw_failure();
    jpeg_create_decompress(&info_);
    info_.progress = &progress_;
    jpeg_mem_src(&info_, reinterpret_cast<const unsigned char*>(file_.data()), file_.size());
    jpeg_read_header(&info_, TRUE);
  }
  ~Decoder() { jpeg_destroy_decompress(&info_); }
  Decoder(const Decoder&) = delete;

  Size size() const {
    Size size = {int(info_.image_width), int(info_.image_height)};
    if (lies_on_its_side(turned_)) std::swap(size.width, size.height);
    return size;
  }

  Bitmap decode(Size wanted) {
    const bool cmyk = info_.jpeg_color_space == JCS_CMYK || info_.jpeg_color_space == JCS_YCCK;
    const Size whole = size();
    info_.out_color_space = cmyk ? JCS_CMYK : JCS_EXT_RGBA;
    info_.scale_num = 8;
    info_.scale_denom = 8;
    // An eighth at a time; twice the size that is wanted leaves enough for the fine work.
    auto enough = [&](int eighths) {
      return whole.width * eighths / 8 >= 2 * wanted.width && whole.height * eighths / 8 >= 2 * wanted.height;
    };
    while (info_.scale_num > 1 && enough(int(info_.scale_num) - 1)) --info_.scale_num;
    start();
    Bitmap bitmap(int(info_.output_width), int(info_.output_height));
    read(bitmap.pixels.data());
    if (cmyk)
      for (int y = 0; y < bitmap.height; ++y) to_rgb(bitmap.row(y), bitmap.width, info_.saw_Adobe_marker);
    bitmap = upright(std::move(bitmap), turned_);
    bitmap.profile = colour_profile(file_);
    return bitmap;
  }

 private:
  void start() {
    if (setjmp(failure_.place)) throw_failure();
    jpeg_start_decompress(&info_);
  }
  void read(std::uint8_t* pixels) {
    if (setjmp(failure_.place)) throw_failure();
    while (info_.output_scanline < info_.output_height) {
      JSAMPROW row = pixels + size_t(info_.output_scanline) * info_.output_width * 4;
      jpeg_read_scanlines(&info_, &row, 1);
    }
    jpeg_finish_decompress(&info_);
  }
  [[noreturn]] void throw_failure() {
    jpeg_destroy_decompress(&info_);  // twice does no harm
    throw Error(failure_.message);
  }

  std::string_view file_;
  Failure failure_;
  jpeg_progress_mgr progress_ = {.progress_monitor = refuse_endless_scans};
  jpeg_decompress_struct info_ = {};
  const int turned_;
};

Size size(std::string_view file) {
  const Size size = Decoder(file).size();
  check_size(size.width, size.height);
  return size;
}

Bitmap decode(std::string_view file, Size wanted) {
  Decoder decoder(file);
  check_size(decoder.size().width, decoder.size().height);
  return decoder.decode(wanted);
}

// -------------------------------------------------------------------------- Writing

// There is no transparency: what shines through is white.
Bitmap on_white(Bitmap image) {
  for (size_t i = 0; i < image.pixels.size(); i += 4) {
    std::uint8_t* pixel = &image.pixels[i];
    for (int c = 0; c < 3; ++c)
      pixel[c] = std::uint8_t((pixel[c] * pixel[3] + 255 * (255 - pixel[3]) + 127) / 255);
  }
  return image;
}

std::string encode(const Bitmap& image, int quality) {
  const Bitmap opaque = on_white(image);
  Failure failure;
  jpeg_compress_struct info = {};
  info.err = &failure;
  unsigned char* output = nullptr;
  unsigned long size = 0;
  if (setjmp(failure.place)) {
    jpeg_destroy_compress(&info);
    free(output);
    throw Error(failure.message);
  }
  jpeg_create_compress(&info);
  jpeg_mem_dest(&info, &output, &size);
  info.image_width = image.width;
  info.image_height = image.height;
  info.input_components = 4;
  info.in_color_space = JCS_EXT_RGBX;
  jpeg_set_defaults(&info);
  jpeg_set_quality(&info, quality, TRUE);
  jpeg_start_compress(&info, TRUE);
  while (info.next_scanline < info.image_height) {
    JSAMPROW row = const_cast<JSAMPROW>(opaque.row(int(info.next_scanline)));
    jpeg_write_scanlines(&info, &row, 1);
  }
  jpeg_finish_compress(&info);
  jpeg_destroy_compress(&info);
  std::string file(reinterpret_cast<char*>(output), size);
  free(output);
  return file;
}

}  // namespace

const Codec jpeg = {"jpeg", "image/jpeg", recognises, size, decode, encode};

}  // namespace kivo::images
