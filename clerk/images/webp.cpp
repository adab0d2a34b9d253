// The first picture where there are several.

#include <webp/decode.h>
#include <webp/demux.h>
#include <webp/encode.h>

#include <memory>

#include "clerk/images/codecs.h"
#include "common/error.h"

namespace kivo::images {
namespace {

const std::uint8_t* bytes(std::string_view file) {
  return reinterpret_cast<const std::uint8_t*>(file.data());
}

bool recognises(std::string_view file) {
  // Bytes 4 to 7 hold a length, which differs from file to file, so only what stands around them
  // is compared.
  return file.starts_with("RIFF") && file.size() >= 12 && file.substr(8, 4) == "WEBP";
}

Size size(std::string_view file) {
  Size size;
  if (!WebPGetInfo(bytes(file), file.size(), &size.width, &size.height)) throw Error("no WebP image");
  // decode() calls this before it makes its bitmap, so a size that check_size() throws for is
  // never allocated.
  check_size(size.width, size.height);
  return size;
}

Bitmap decode(std::string_view file, Size) {
  const Size whole = size(file);
  const WebPData data = {bytes(file), file.size()};
  const std::unique_ptr<WebPDemuxer, decltype(&WebPDemuxDelete)> pictures(WebPDemux(&data), WebPDemuxDelete);
  Bitmap bitmap(whole.width, whole.height);
  WebPIterator first;
  if (!pictures || !WebPDemuxGetFrame(pictures.get(), 1, &first)) throw Error("damaged WebP image");
  // The first picture may cover only a part of the whole. With a width of 100 and offsets of 10
  // and 2 it starts at byte (2 * 100 + 10) * 4 = 840. The stride is that of the whole bitmap, so
  // that its rows end up below one another.
  const size_t start = (size_t(first.y_offset) * whole.width + first.x_offset) * 4;
  const bool read = WebPDecodeRGBAInto(first.fragment.bytes, first.fragment.size, &bitmap.pixels[start],
                                       bitmap.pixels.size() - start, whole.width * 4);
  // Released before the check, as the iterator has no owner that would do it when the next line
  // throws.
  WebPDemuxReleaseIterator(&first);
  if (!read) throw Error("damaged WebP image");
  if (WebPChunkIterator profile; WebPDemuxGetChunk(pictures.get(), "ICCP", 1, &profile)) {
    // A copy, since the chunk's bytes belong to the file's memory, which the bitmap may outlive.
    bitmap.profile.assign(reinterpret_cast<const char*>(profile.chunk.bytes), profile.chunk.size);
    WebPDemuxReleaseChunkIterator(&profile);
  }
  return bitmap;
}

std::string encode(const Bitmap& bitmap, int quality) {
  std::uint8_t* output = nullptr;
  const size_t size = WebPEncodeRGBA(bitmap.pixels.data(), bitmap.width, bitmap.height, bitmap.width * 4,
                                     float(quality), &output);
  std::string file(reinterpret_cast<char*>(output), size);
  // The buffer is libwebp's and must go back to it, also when the size is 0 and the next line
  // throws.
  WebPFree(output);
  if (!size) throw Error("cannot write the WebP image");
  return file;
}

}  // namespace

const Codec webp = {"webp", "image/webp", recognises, size, decode, encode};

}  // namespace kivo::images
