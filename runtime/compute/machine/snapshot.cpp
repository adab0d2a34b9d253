/*
 * Saves the emulator's state to a file and restores it from there. The file holds an eight-byte
 * mark, the header's length in four bytes, a text header that ends in its own checksum, and the
 * state compressed with zstd. Saving fills a draft and renames it to the snapshot's name as the
 * last step, so a save that fails or is called off leaves an earlier snapshot in place. Restoring
 * checks the header and compares the machine's identity before the emulator is asked to take
 * anything, then feeds it the state piece by piece.
 */
#include "runtime/compute/machine/snapshot.h"

#include <fcntl.h>
#include <unistd.h>
#include <zstd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <span>
#include <thread>
#include <vector>

#include "common/crypto.h"
#include "common/error.h"
#include "common/fd.h"
#include "common/files.h"
#include "common/numbers.h"
#include "common/text.h"

namespace kivo::compute {
namespace {

constexpr std::string_view magic = "ZARIZAR1";
constexpr std::uint32_t longest_header = 4096, piece = 1 << 20;

// zstd returns sizes and error codes in the same size_t, so a result must pass through here before
// it is used as a number.
size_t checked(size_t result) {
  if (ZSTD_isError(result)) throw Error(ZSTD_getErrorName(result));
  return result;
}

// ------------------------------------------------------------------- Header

using Fields = std::vector<std::pair<const char*, std::string>>;

// The keys must match those that read_snapshot_header looks up, and the order must not depend on
// the values, because compare pairs the entries by index.
Fields fields(const Identity& identity) {
  return {{"guest", identity.guest},
          {"memory_mb", std::to_string(identity.memory_mb)},
          {"cpus", std::to_string(identity.cpus)},
          {"flags", std::to_string(identity.flags)},
          {"fs", identity.files}};
}

std::string checksum(std::string_view lines) {
  return "sha256=" + crypto::to_hex(crypto::sha256(lines)) + "\n";
}

// The rest of the first line that begins with the key.
std::string value(std::string_view lines, const std::string& key) {
  while (!lines.empty()) {
    std::string_view line = lines.substr(0, lines.find('\n'));
    // The last line may lack its newline; the minimum then keeps the removal within the text. For
    // "guest=a\r\ncpus=2\n" the first round removes nine characters and the second finds cpus.
    lines.remove_prefix(std::min(lines.size(), line.size() + 1));
    if (line.ends_with('\r')) line.remove_suffix(1);
    // The equals sign belongs to the comparison, so that a key doesn't match a longer one that
    // begins alike.
    if (line.starts_with(key + "=")) return std::string(line.substr(key.size() + 1));
  }
  throw Error("the header has no " + key);
}

std::uint64_t number(std::string_view lines, const std::string& key) {
  const auto found = read_signed_number<std::uint64_t>(value(lines, key));
  if (!found) throw Error("the header's " + key + " is not a number");
  return *found;
}

// Gathers all differences before it throws, for instance "memory_mb (saved 512, this machine
// 1024)". The time of saving isn't part of the identity and may differ.
void compare(const std::string& path, const Identity& saved, const Identity& ours) {
  std::string differences;
  const Fields theirs = fields(saved), mine = fields(ours);
  for (size_t i = 0; i < mine.size(); ++i)
    if (theirs[i].second != mine[i].second)
      differences += (differences.empty() ? "" : ", ") + std::string(mine[i].first) + " (saved " +
                     theirs[i].second + ", this machine " + mine[i].second + ")";
  if (!differences.empty()) throw Error("the snapshot " + path + " is of another machine: " + differences);
}

// ------------------------------------------------------------------- Saving

class Frame {
 public:
  explicit Frame(const Fd& file) : file_(file), context_(ZSTD_createCCtx(), ZSTD_freeCCtx), out_(32 << 10) {
    // One core, or an unknown number reported as 0, gives no workers, and zstd then compresses on
    // the calling thread. Eight cores give 7, cut to 4.
    const int workers = std::clamp(int(std::thread::hardware_concurrency()) - 1, 0, 4);
    checked(ZSTD_CCtx_setParameter(context_.get(), ZSTD_c_compressionLevel, 1));
    checked(ZSTD_CCtx_setParameter(context_.get(), ZSTD_c_checksumFlag, 1));
    checked(ZSTD_CCtx_setParameter(context_.get(), ZSTD_c_nbWorkers, workers));
  }
  void add(std::string_view bytes) { write(bytes, ZSTD_e_continue); }
  void finish() { write({}, ZSTD_e_end); }

 private:
  void write(std::string_view bytes, ZSTD_EndDirective directive) {
    ZSTD_inBuffer in{bytes.data(), bytes.size(), 0};
    // While adding, it is enough that zstd has taken the input, even if it holds back output. At
    // the end there is no input, so `left` starts at 1 to get the loop going, and it runs until
    // zstd has nothing more to write.
    for (size_t left = 1; in.pos < in.size || (directive == ZSTD_e_end && left);) {
      ZSTD_outBuffer out{out_.data(), out_.size(), 0};
      left = checked(ZSTD_compressStream2(context_.get(), &out, &in, directive));
      files::write(file_, {out_.data(), out.pos});
    }
  }

  // Only a reference: the draft that owns the file must outlive the frame.
  const Fd& file_;
  const std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> context_;
  std::vector<char> out_;
};

// Goes, unless it has become the snapshot.
class Draft {
 public:
  // The draft lies in the snapshot's own directory, since rename can't cross file systems, and the
  // process id keeps two processes from writing the same draft.
  explicit Draft(const std::filesystem::path& path)
      : path_(path.string() + ".tmp-" + std::to_string(getpid())),
        file_(open(path_.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0600)) {
    if (!file_) throw Error::system("cannot create " + path_);
  }
  // After a successful replace this name no longer exists and the unlink does nothing; on every
  // other way out it removes the unfinished file.
  ~Draft() { unlink(path_.c_str()); }
  const Fd& file() const { return file_; }
  void replace(const std::filesystem::path& path) const {
    if (rename(path_.c_str(), path.c_str()) < 0) throw Error::system("cannot replace " + path.string());
  }

 private:
  const std::string path_;
  const Fd file_;
};

// True means that the whole state is in the frame, false that the save was called off; failures
// are thrown. Once save_begin has succeeded, both a cancelled save and an Error lead to
// save_abort.
bool write_state(Frame& frame, const Emulator& emulator, const Control& control, std::uint64_t& size) {
  if (emulator.integer(Export::save_begin) != 0) emulator.fail(Export::save_begin);
  try {
    while (const auto length = std::uint32_t(emulator.integer(Export::save_next))) {
      const std::string_view bytes = emulator.shown(length);
      // Asked for each piece, so that a large state doesn't delay a stop or a wake-up until all of
      // it is compressed.
      if (control.stop || !control.wants_sleep()) {
        emulator.call(Export::save_abort);
        return false;
      }
      frame.add(bytes);
      size += length;
    }
    frame.finish();
    return true;
  } catch (const Error&) {
    try {
      emulator.call(Export::save_abort);
    } catch (const Error&) {  // the first failure tells more
    }
    throw;
  }
}

// ------------------------------------------------------------------- Restoring

void read_exactly(const Fd& file, std::span<char> buffer) {
  // read may return fewer bytes than asked for, so the span shrinks until it is full; the file's
  // end before that is an error.
  while (!buffer.empty()) {
    const ssize_t count = ::read(file.get(), buffer.data(), buffer.size());
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) throw Error(std::strerror(errno));
    if (count == 0) throw Error("failed to fill whole buffer");
    buffer = buffer.subspan(size_t(count));
  }
}

SnapshotHeader read_header(const Fd& file) {
  char mark[magic.size()];
  read_exactly(file, mark);
  if (std::string_view(mark, sizeof mark) != magic) throw Error("is not a snapshot of this host (bad magic)");
  unsigned char length[4];
  read_exactly(file, {reinterpret_cast<char*>(length), sizeof length});
  // The lowest byte comes first: 44, 1, 0, 0 makes 300. The last byte is widened before the shift,
  // because from 128 on it wouldn't fit a signed int.
  const std::uint32_t size = length[0] | length[1] << 8 | length[2] << 16 | std::uint32_t(length[3]) << 24;
  // Checked before the text is allocated, so a damaged length can't ask for gigabytes.
  if (size > longest_header) throw Error("has a header of " + std::to_string(size) + " bytes");
  std::string text(size, '\0');
  read_exactly(file, text);
  if (!is_utf8(text)) throw Error("the header is not UTF-8");
  return read_snapshot_header(text);
}

// Hands the content over in pieces of at most the buffer's size, straight into it.
template <class Take>
void unpack(const Fd& file, std::span<char> buffer, Take take) {
  const std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context(ZSTD_createDCtx(), ZSTD_freeDCtx);
  std::vector<char> stored(ZSTD_DStreamInSize());
  ZSTD_inBuffer in{stored.data(), 0, 0};
  ZSTD_outBuffer out{buffer.data(), buffer.size(), 0};
  // Empties the buffer for the next piece, so `take` must be finished with the bytes when it
  // returns. With a buffer of 1048576 bytes, 2621440 bytes arrive as two full pieces and one of
  // 524288.
  auto hand_over = [&] {
    if (out.pos) take(std::uint32_t(out.pos));
    out.pos = 0;
  };
  bool at_end = false;
  size_t left = 1;  // 0 at a frame's end
  while (true) {
    // New input is read only when the old is used up, since `in` would otherwise lose its unread
    // rest.
    if (in.pos == in.size && !at_end) {
      ssize_t count;
      while ((count = ::read(file.get(), stored.data(), stored.size())) < 0 && errno == EINTR) {
      }
      if (count < 0) throw Error(std::strerror(errno));
      at_end = count == 0;
      in = {stored.data(), size_t(count), 0};
    }
    // The file's end alone isn't enough: zstd may still hold output, or the frame may be cut
    // short.
    if (at_end && left == 0) break;
    const size_t before = out.pos;
    left = checked(ZSTD_decompressStream(context.get(), &out, &in));
    // With no input left, only output that zstd held back can bring progress. Without any the
    // frame can't be completed; an empty file ends here too, since `left` starts at 1.
    if (at_end && left && out.pos == before) throw Error("incomplete frame");
    if (out.pos == out.size) hand_over();
  }
  hand_over();
}

}  // namespace

std::string to_text(const SnapshotHeader& header) {
  std::string lines;
  for (const auto& [key, text] : fields(header.identity)) lines += std::string(key) + "=" + text + "\n";
  lines += "saved_at_ms=" + std::to_string(header.saved_at_ms) + "\n";
  return lines + checksum(lines);
}

SnapshotHeader read_snapshot_header(const std::string& text) {
  // The search starts before the final newline and so finds the one that precedes the checksum
  // line. In "a=1\nb\n" that is index 3, which splits the text into "a=1\n" and "b\n".
  const size_t last =
      text.size() < 2 || !text.ends_with('\n') ? text.npos : text.rfind('\n', text.size() - 2);
  if (last == text.npos) throw Error("the header has no checksum");
  const std::string_view lines = std::string_view(text).substr(0, last + 1);
  // Compared before any field is read, so a damaged header is reported as such and not as a
  // missing key or bad number.
  if (text.substr(last + 1) != checksum(lines)) throw Error("the header does not match its checksum");
  SnapshotHeader header;
  header.identity.guest = value(lines, "guest");
  header.identity.memory_mb = std::uint32_t(number(lines, "memory_mb"));
  header.identity.cpus = std::uint32_t(number(lines, "cpus"));
  header.identity.flags = std::uint32_t(number(lines, "flags"));
  header.identity.files = value(lines, "fs");
  header.saved_at_ms = number(lines, "saved_at_ms");
  return header;
}

std::optional<Saved> save_snapshot(const std::filesystem::path& path, const Identity& identity,
                                   const Emulator& emulator, const Control& control) {
  const auto begin = Clock::now();
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  // A system clock set before 1970 would give a negative time, which is saved as 0.
  const std::string header =
      to_text({identity, std::uint64_t(std::max<std::int64_t>(
                             std::chrono::duration_cast<std::chrono::milliseconds>(now).count(), 0))});
  const Draft draft(path);
  std::string start(magic);
  // Writes the length lowest byte first, as read_header expects it.
  for (int shift : {0, 8, 16, 24}) start += char(header.size() >> shift);
  files::write(draft.file(), start + header);

  Saved saved;
  Frame frame(draft.file());
  if (!write_state(frame, emulator, control, saved.raw_bytes)) return std::nullopt;
  files::flush(draft.file());
  // This path leads to the open file itself, whatever name it has.
  saved.file_bytes = std::filesystem::file_size("/proc/self/fd/" + std::to_string(draft.file().get()));
  // Compressing and flushing take time in which the wish to sleep may have passed; this is the
  // last moment to keep the old snapshot.
  if (control.stop || !control.wants_sleep()) return std::nullopt;
  draft.replace(path);
  saved.took = Clock::now() - begin;
  return saved;
}

SnapshotHeader restore_snapshot(const std::filesystem::path& path, const Identity& identity,
                                const Emulator& emulator) {
  const Fd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw Error::system("cannot open the snapshot " + path.string());
  SnapshotHeader header;
  within("the snapshot " + path.string(), [&] { header = read_header(file); });
  compare(path.string(), header.identity, identity);

  emulator.call(Export::state_begin, 0);
  const auto address = std::uint32_t(emulator.integer(Export::alloc, piece));
  // The buffer lies in the emulator's own memory, so unpack decompresses to where state_feed
  // reads, with no copy in between.
  const std::span buffer(reinterpret_cast<char*>(emulator.memory().at(address, piece)), piece);
  auto feed = [&](std::uint32_t size) {
    if (emulator.integer(Export::state_feed, address, size) != 0) emulator.fail(Export::state_feed);
  };
  try {
    unpack(file, buffer, feed);
  } catch (const engine::Trap&) {
    // A trap goes on without take_back, so this handler must come before the one for Error.
    throw;
  } catch (const Error&) {
    emulator.take_back(address, piece);
    throw;
  }
  // The buffer goes back before state_finish, once the last piece has been fed.
  emulator.take_back(address, piece);
  if (emulator.integer(Export::state_finish) != 0) emulator.fail(Export::state_finish);
  return header;
}

}  // namespace kivo::compute
