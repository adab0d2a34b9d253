// The first picture of a GIF; 256 colours when writing.

#include <gif_lib.h>

#include <algorithm>
#include <memory>

#include "clerk/images/codecs.h"
#include "common/error.h"

namespace kivo::images {
namespace {

bool recognises(std::string_view file) { return file.starts_with("GIF87a") || file.starts_with("GIF89a"); }

struct Input {
  explicit Input(std::string_view file) : rest(file) {
    int error = 0;
    gif = DGifOpen(this, read, &error);
    if (!gif) throw Error("no GIF image");
  }
  ~Input() { DGifCloseFile(gif, nullptr); }

  static int read(GifFileType* gif, GifByteType* to, int count) {
    std::string_view& rest = static_cast<Input*>(gif->UserData)->rest;
    const size_t size = std::min(rest.size(), size_t(count));
    std::copy_n(rest.data(), size, to);
    rest.remove_prefix(size);
    return int(size);
  }

  std::string_view rest;
  GifFileType* gif;
};

Size size(std::string_view file) {
  const Input input(file);
  check_size(input.gif->SWidth, input.gif->SHeight);
  return {input.gif->SWidth, input.gif->SHeight};
}

// Reads on to the first picture and leaves its transparent colour, or -1.
int find_picture(GifFileType* gif) {
  int transparent = -1;
  for (GifRecordType type = UNDEFINED_RECORD_TYPE; type != IMAGE_DESC_RECORD_TYPE;) {
    if (DGifGetRecordType(gif, &type) != GIF_OK || type == TERMINATE_RECORD_TYPE)
      throw Error("a GIF without picture");
    if (type != EXTENSION_RECORD_TYPE) continue;
    int code = 0;
    GifByteType* block = nullptr;
    if (DGifGetExtension(gif, &code, &block) != GIF_OK) throw Error("damaged GIF image");
    GraphicsControlBlock control;
    if (code == GRAPHICS_EXT_FUNC_CODE && block &&
        DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK)
      transparent = control.TransparentColor;
    while (block)
      if (DGifGetExtensionNext(gif, &block) != GIF_OK) throw Error("damaged GIF image");
  }
  if (DGifGetImageDesc(gif) != GIF_OK) throw Error("damaged GIF image");
  return transparent;
}

Bitmap decode(std::string_view file, Size) {
  const Input input(file);
  GifFileType* gif = input.gif;
  check_size(gif->SWidth, gif->SHeight);
  const int transparent = find_picture(gif);
  const GifImageDesc& place = gif->Image;
  check_size(place.Width, place.Height);
  const ColorMapObject* colors = place.ColorMap ? place.ColorMap : gif->SColorMap;
  if (!colors) throw Error("a GIF without colours");

  Bitmap bitmap(gif->SWidth, gif->SHeight);
  std::vector<GifPixelType> line(place.Width);
  auto draw = [&](int y) {
    if (DGifGetLine(gif, line.data(), place.Width) != GIF_OK) throw Error("damaged GIF image");
    const int to_y = y + place.Top;
    if (to_y >= bitmap.height) return;
    for (int x = 0; x < place.Width && x + place.Left < bitmap.width; ++x) {
      if (line[x] == transparent || line[x] >= colors->ColorCount) continue;
      const GifColorType color = colors->Colors[line[x]];
      std::uint8_t* pixel = bitmap.row(to_y) + (x + place.Left) * 4;
      pixel[0] = color.Red, pixel[1] = color.Green, pixel[2] = color.Blue, pixel[3] = 255;
    }
  };
  constexpr std::pair<int, int> straight[] = {{0, 1}}, interlaced[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
  const auto* pass = place.Interlace ? interlaced : straight;
  for (const auto* end = pass + (place.Interlace ? 4 : 1); pass != end; ++pass)
    for (int y = pass->first; y < place.Height; y += pass->second) draw(y);
  return bitmap;
}

int append(GifFileType* gif, const GifByteType* from, int count) {
  static_cast<std::string*>(gif->UserData)->append(reinterpret_cast<const char*>(from), count);
  return count;
}

std::string encode(const Bitmap& bitmap, int) {
  constexpr int transparent = 255;
  const size_t count = bitmap.pixels.size() / 4;
  std::vector<GifByteType> planes[3], indexes(count);
  for (int c = 0; c < 3; ++c) {
    planes[c].resize(count);
    for (size_t i = 0; i < count; ++i) planes[c][i] = bitmap.pixels[i * 4 + c];
  }
  GifColorType palette[256] = {};
  int colors = transparent;  // one stays free
  if (GifQuantizeBuffer(bitmap.width, bitmap.height, &colors, planes[0].data(), planes[1].data(),
                        planes[2].data(), indexes.data(), palette) != GIF_OK)
    throw Error("cannot choose colours for the GIF image");
  bool any_transparent = false;
  for (size_t i = 0; i < count; ++i)
    if (bitmap.pixels[i * 4 + 3] < 128) indexes[i] = transparent, any_transparent = true;

  std::string file;
  int error = 0;
  GifFileType* gif = EGifOpen(&file, append, &error);
  std::unique_ptr<ColorMapObject, decltype(&GifFreeMapObject)> map(GifMakeMapObject(256, palette),
                                                                   GifFreeMapObject);
  bool done = gif && map;
  if (done) {
    EGifSetGifVersion(gif, true);
    done = EGifPutScreenDesc(gif, bitmap.width, bitmap.height, 8, 0, map.get()) == GIF_OK;
  }
  if (done && any_transparent) {
    const GraphicsControlBlock control = {DISPOSAL_UNSPECIFIED, false, 0, transparent};
    GifByteType block[4];
    done = EGifPutExtension(gif, GRAPHICS_EXT_FUNC_CODE, int(EGifGCBToExtension(&control, block)), block) ==
           GIF_OK;
  }
  done = done && EGifPutImageDesc(gif, 0, 0, bitmap.width, bitmap.height, false, nullptr) == GIF_OK;
  for (int y = 0; done && y < bitmap.height; ++y)
    done = EGifPutLine(gif, indexes.data() + size_t(y) * bitmap.width, bitmap.width) == GIF_OK;
  if (gif && EGifCloseFile(gif, &error) != GIF_OK) done = false;
  if (!done) throw Error("cannot write the GIF image");
  return file;
}

}  // namespace

const Codec gif = {"gif", "image/gif", recognises, size, decode, encode};

}  // namespace kivo::images
