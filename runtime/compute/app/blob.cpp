/*
 * Stores contents as zstd frames and reads them back in pieces. read_blob looks at the first bytes
 * of the file to tell a compressed blob from a plain one, and hands either to the same callback,
 * so callers needn't know which it was. Each thread keeps one context for compressing and one for
 * decompressing, and uses them again for every blob.
 */
#include "runtime/compute/app/blob.h"

#include <fcntl.h>
#include <zstd.h>

#include <cerrno>
#include <memory>
#include <span>
#include <vector>

#include "common/crypto.h"
#include "common/error.h"
#include "common/fd.h"
#include "common/files.h"

namespace kivo::compute {
namespace {

constexpr std::string_view frame_mark = "\x28\xb5\x2f\xfd";
constexpr int level = 3;

// zstd returns sizes and errors in the same number, so results go through here before they are
// used.
size_t checked(size_t result) {
  if (ZSTD_isError(result)) throw Error(ZSTD_getErrorName(result));
  return result;
}

// Fills the buffer as far as the file reaches.
size_t read_piece(const Fd& file, std::span<char> buffer, const std::filesystem::path& name) {
  size_t size = 0;
  // One read may give less than was asked for. Without the loop a short first piece could hide the
  // frame mark from read_blob. An interrupted read changes nothing and is tried again.
  while (size < buffer.size()) {
    const ssize_t count = ::read(file.get(), buffer.data() + size, buffer.size() - size);
    if (count == 0) break;
    if (count < 0 && errno != EINTR) throw Error::system("cannot read " + name.string());
    if (count > 0) size += size_t(count);
  }
  return size;
}

}  // namespace

bool is_blob_name(std::string_view name) {
  using namespace std::string_view_literals;
  // ".." is refused anywhere, so "a..b" is no name either. The sv suffix keeps the NUL in the
  // second set, which a plain literal would lose.
  return !name.empty() && name != "." && name.find(".."sv) == name.npos &&
         name.find_first_of("/\0"sv) == name.npos;
}

void read_blob(const std::filesystem::path& blob, const std::function<void(std::string_view)>& take) {
  const Fd file(open(blob.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw Error::system("cannot open " + blob.string());
  std::vector<char> stored(ZSTD_DStreamInSize()), plain;
  size_t size = read_piece(file, stored, blob);
  // Both ways go on with the piece that was read for this test. An empty file has no mark and ends
  // without a call of take.
  if (!std::string_view(stored.data(), size).starts_with(frame_mark)) {
    for (; size; size = read_piece(file, stored, blob)) take({stored.data(), size});
    return;
  }

  thread_local const std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context(ZSTD_createDCtx(),
                                                                                  ZSTD_freeDCtx);
  // An Error, also one out of take, may have left the context in the middle of another blob.
  checked(ZSTD_DCtx_reset(context.get(), ZSTD_reset_session_only));
  plain.resize(ZSTD_DStreamOutSize());
  size_t left = 1;  // 0 at a frame's end
  for (; size; size = read_piece(file, stored, blob)) {
    // A small input can expand to more than `plain` holds, so the same piece is offered until it
    // is used up. The buffer is filled anew each time: take must copy what it wants to keep.
    for (ZSTD_inBuffer in{stored.data(), size, 0}; in.pos < in.size;) {
      ZSTD_outBuffer out{plain.data(), plain.size(), 0};
      left = checked(ZSTD_decompressStream(context.get(), &out, &in));
      if (out.pos) take({plain.data(), out.pos});
    }
  }
  while (left) {  // what the last piece held back
    ZSTD_inBuffer in{nullptr, 0, 0};
    ZSTD_outBuffer out{plain.data(), plain.size(), 0};
    left = checked(ZSTD_decompressStream(context.get(), &out, &in));
    // With no input left, a step that gives no output and doesn't end the frame means that the
    // file stops too early.
    if (out.pos == 0 && left) throw Error("incomplete frame");
    take({plain.data(), out.pos});
  }
}

std::string blob_name(std::string_view digest) { return crypto::to_hex(digest) + ".bin.zst"; }

std::uint64_t write_blob(const std::filesystem::path& blob, std::string_view content) {
  thread_local const std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> context(ZSTD_createCCtx(),
                                                                                  ZSTD_freeCCtx);
  // The bound is the largest size a frame for this content can have. It is cut to the real one
  // afterwards.
  std::string frame(ZSTD_compressBound(content.size()), '\0');
  frame.resize(checked(
      ZSTD_compressCCtx(context.get(), frame.data(), frame.size(), content.data(), content.size(), level)));
  // O_EXCL makes an existing file an error instead of overwriting it.
  const Fd file(open(blob.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!file) throw Error::system("cannot create " + blob.string());
  files::write(file, frame);
  return frame.size();
}

}  // namespace kivo::compute
