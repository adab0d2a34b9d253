/*
 * Reads a gzipped tar strictly forward, in blocks of 512 bytes. next() first skips content the
 * caller left unread, then goes through headers until one stands for an entry, folding the
 * extension headers before it into that entry. It leaves the entry's size in size_, and content()
 * takes that many bytes and sets size_ back to 0, so that the following next() starts at a header.
 * Damage, a cut and files with holes end in an Error.
 */
#include "runtime/compute/app/archive.h"

#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <map>
#include <string_view>
#include <utility>

#include "common/error.h"
#include "common/numbers.h"

namespace kivo::compute {
namespace {

constexpr std::uint64_t block = 512, largest_extension = 1 << 20;

// Content fills whole blocks: 0 stays 0, 1 and 512 give 512, 513 gives 1024.
std::uint64_t padded(std::uint64_t size) { return (size + block - 1) / block * block; }

// The fields of a header, by their places in its block.
class Header {
 public:
  explicit Header(std::string bytes) : bytes_(std::move(bytes)) {}

  bool is_end() const { return bytes_.find_first_not_of('\0') == bytes_.npos; }
  char type() const { return bytes_[156]; }
  std::uint64_t size() const { return number(124, 12); }
  unsigned permissions() const { return unsigned(number(100, 8)) & 0777; }
  std::string path() const {
    // The bytes at 345 count as a prefix just with this exact mark, NUL included. "a/b" there and
    // "c.txt" at 0 give "a/b/c.txt".
    const std::string prefix = bytes_.compare(257, 6, std::string("ustar\0", 6)) == 0 ? text(345, 155) : "";
    return (prefix.empty() ? "" : prefix + "/") + text(0, 100);
  }

  void check() const {
    unsigned sum = 8 * ' ';  // in place of the sum itself
    for (size_t i = 0; i < bytes_.size(); ++i)
      if (i < 148 || i >= 156) sum += static_cast<unsigned char>(bytes_[i]);
    if (number(148, 8) != sum) throw Error("this is no .tar.gz, or a damaged one");
  }

 private:
  std::string text(size_t at, size_t size) const {
    // A name that fills its field has no NUL behind it, so the length must be bounded.
    return {bytes_.data() + at, strnlen(bytes_.data() + at, size)};
  }
  std::uint64_t number(size_t at, size_t size) const {
    const char *start = bytes_.data() + at, *end = start + size;
    std::uint64_t value = 0;
    if (*start & 0x80) {  // large ones are binary
      for (const char* byte = end - 8; byte != end; ++byte)
        value = value << 8 | static_cast<unsigned char>(*byte);
      return value;
    }
    start = std::find_if(start, end, [](char c) { return c != ' '; });
    // Octal, up to the first character that is no digit: "0000644" gives 420. A blank field leaves
    // 0.
    std::from_chars(start, end, value, 8);
    return value;
  }

  const std::string bytes_;
};

std::uint64_t decimal(std::string_view text) {
  const auto value = read_number<std::uint64_t>(text);
  if (!value) throw Error("the archive has a damaged header");
  return *value;
}

// "30 path=some/long/name\n20 size=1234\n"
std::map<std::string, std::string> parse_extension(std::string_view text) {
  std::map<std::string, std::string> values;
  while (!text.empty()) {
    size_t length = 0;
    const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), length);
    const size_t start = size_t(end - text.data()) + 1;
    // The length covers the whole record, its own digits and the newline included: for "13
    // size=1234\n" start is 3 and the entry is the 9 bytes "size=1234". A length not beyond start
    // would make the subtraction below wrap around.
    if (failure != std::errc() || length > text.size() || length <= start)
      throw Error("the archive has a damaged header");
    const std::string_view entry = text.substr(start, length - start - 1);
    const size_t equals = entry.find('=');
    if (equals != entry.npos) values[std::string(entry.substr(0, equals))] = entry.substr(equals + 1);
    text.remove_prefix(length);
  }
  return values;
}

}  // namespace

void Archive::Close::operator()(void* file) const { gzclose(static_cast<gzFile>(file)); }

Archive::Archive(const std::filesystem::path& path) : file_(gzopen(path.c_str(), "rbe")) {
  if (!file_) throw Error::system(path.string(), errno ? errno : ENOMEM);
  // Has to come before the first read, after which zlib takes no new buffer size.
  gzbuffer(static_cast<gzFile>(file_.get()), 32 << 10);
}

std::optional<Archive::Entry> Archive::next() {
  // For 700 unread bytes this drops 1024, the padding included. After content() there is nothing
  // to skip.
  for (std::uint64_t left = padded(std::exchange(size_, 0)); left; left -= block) read(block);
  // What extension headers say holds for one entry, so it is forgotten with this call.
  std::string path;
  std::optional<std::uint64_t> size;
  auto extension = [&](const Header& header) {
    if (header.size() > largest_extension) throw Error("the archive has a damaged header");
    return read_content(header.size());
  };
  while (true) {
    const Header header(read(block));
    if (header.is_end()) {
      // zlib compares the checksum when it reaches the end of the compressed data. Stopping at the
      // empty block would let damage go unnoticed.
      char rest[20 * block];  // behind which stands the checksum of all
      while (read_some(rest, sizeof rest)) {
      }
      return std::nullopt;
    }
    header.check();
    const char type = header.type();
    if (type == 'L') {
      path = extension(header);
      path.resize(strnlen(path.data(), path.size()));
    } else if (type == 'x') {
      const auto values = parse_extension(extension(header));
      if (values.count("GNU.sparse.major")) throw Error("the archive has a file with holes");
      if (auto found = values.find("path"); found != values.end()) path = found->second;
      if (auto found = values.find("size"); found != values.end()) size = decimal(found->second);
    } else if (type == 'K' || type == 'g') {
      // Not used, but it must be read to get to the next header.
      extension(header);
    } else if (type == 'S') {
      throw Error("the archive has a file with holes");
    } else {
      Entry entry{path.empty() ? header.path() : path, size.value_or(header.size()), header.permissions(),
                  false};
      // A directory may also be marked by nothing but the slash at the end of its path.
      entry.is_file = (type == '0' || type == '\0' || type == '7') && !entry.path.ends_with('/');
      // This also keeps the next call from skipping blocks that don't follow.
      if (type >= '1' && type <= '6') entry.size = 0;  // links, devices and directories have none
      size_ = entry.size;
      return entry;
    }
  }
}

std::string Archive::content() { return read_content(std::exchange(size_, 0)); }

std::string Archive::read_content(std::uint64_t size) {
  // Takes the padding along, so that the stream stands at the next header.
  std::string bytes = read(padded(size));
  bytes.resize(size);
  return bytes;
}

std::string Archive::read(std::uint64_t size) {
  std::string bytes(size, '\0');
  for (std::uint64_t at = 0; at < size;) {
    const std::uint64_t got = read_some(bytes.data() + at, size - at);
    if (got == 0) throw Error("the archive is cut short");
    at += got;
  }
  return bytes;
}

// 0 at the end.
std::uint64_t Archive::read_some(char* place, std::uint64_t size) {
  const auto file = static_cast<gzFile>(file_.get());
  // gzread returns an int, so one call asks for 1 GiB at most and read() loops for the rest.
  const int got = gzread(file, place, unsigned(std::min<std::uint64_t>(size, 1 << 30)));
  if (got >= 0) return std::uint64_t(got);
  int failure = 0;
  const char* reason = gzerror(file, &failure);
  throw Error(failure == Z_ERRNO ? std::strerror(errno) : reason);
}

}  // namespace kivo::compute
