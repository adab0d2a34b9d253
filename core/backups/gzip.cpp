/*
 * Compresses and expands gzip data with zlib through buffers of 64 KiB, so memory doesn't grow
 * with the data. The packer is pushed: what is written to it goes on to the next sink, and finish
 * has to be called for the end to be written. The unpacker is pulled, and reads from its source
 * when it has no input left. Both hold a reference to their neighbour, which must outlive them.
 */
#include "core/backups/gzip.h"

#include <zlib.h>

#include <string>

#include "common/error.h"

namespace kivo::backups {
namespace {

constexpr std::size_t buffer_size = 64 * 1024;

class Packer : public Sink {
 public:
  explicit Packer(Sink& next) : next_(next) {
    // 15 is a window of 2^15 bytes, and the added 16 asks zlib for a gzip header and trailer.
    if (deflateInit2(&stream_, 6, Z_DEFLATED, 15 + 16, 8, Z_DEFAULT_STRATEGY) != Z_OK)
      throw Error("cannot compress: not enough memory");
  }
  ~Packer() override { deflateEnd(&stream_); }

  void write(std::string_view bytes) override {
    stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    stream_.avail_in = static_cast<uInt>(bytes.size());
    while (stream_.avail_in) pack(Z_NO_FLUSH);
  }
  void finish() override {
    // The rest may be larger than one buffer, so this goes on until zlib reports the end.
    while (pack(Z_FINISH) != Z_STREAM_END) {
    }
    next_.finish();
  }

 private:
  int pack(int flush) {
    stream_.next_out = reinterpret_cast<Bytef*>(buffer_.data());
    stream_.avail_out = static_cast<uInt>(buffer_.size());
    const int result = deflate(&stream_, flush);
    next_.write(std::string_view(buffer_).substr(0, buffer_.size() - stream_.avail_out));
    return result;
  }

  Sink& next_;
  z_stream stream_{};
  std::string buffer_ = std::string(buffer_size, '\0');
};

class Unpacker : public Source {
 public:
  explicit Unpacker(Source& packed) : packed_(packed) {
    if (inflateInit2(&stream_, 15 + 16) != Z_OK) throw Error("cannot decompress: not enough memory");
  }
  ~Unpacker() override { inflateEnd(&stream_); }

  std::size_t read(char* bytes, std::size_t most) override {
    stream_.next_out = reinterpret_cast<Bytef*>(bytes);
    stream_.avail_out = static_cast<uInt>(most);
    // Returns as soon as there is any output, so a read may bring less than asked for. Zero means
    // the end.
    while (stream_.avail_out == most) {
      if (!stream_.avail_in) {
        stream_.next_in = reinterpret_cast<Bytef*>(buffer_.data());
        stream_.avail_in = static_cast<uInt>(packed_.read(buffer_.data(), buffer_.size()));
        if (!stream_.avail_in) {
          // The input may end only behind a whole part. An empty input has none, and counts as cut
          // off.
          if (between_) return 0;
          throw Error("The backup's compressed data was cut off");
        }
      }
      // Done only once more input has come, so the last part isn't followed by a reset.
      if (between_ && inflateReset(&stream_) != Z_OK) throw Error("cannot decompress");
      between_ = false;
      const int result = inflate(&stream_, Z_NO_FLUSH);
      if (result == Z_STREAM_END)
        between_ = true;
      else if (result != Z_OK && result != Z_BUF_ERROR)
        throw Error("The backup's compressed data is damaged");
    }
    return most - stream_.avail_out;
  }

 private:
  Source& packed_;
  z_stream stream_{};
  std::string buffer_ = std::string(buffer_size, '\0');
  bool between_ = false;  // two parts
};

}  // namespace

std::unique_ptr<Sink> gzip(Sink& next) { return std::make_unique<Packer>(next); }
std::unique_ptr<Source> gunzip(Source& packed) { return std::make_unique<Unpacker>(packed); }

}  // namespace kivo::backups
