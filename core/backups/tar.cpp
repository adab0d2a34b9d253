#include "core/backups/tar.h"

#include <algorithm>
#include <cstring>

#include "common/error.h"

namespace kivo::backups {
namespace {

constexpr std::size_t block = 512;

// Where the fields of a header lie.
struct Field {
  std::size_t at, size;
};
constexpr Field name{0, 100}, mode{100, 8}, owner{108, 8}, group{116, 8}, length{124, 12}, time{136, 12},
    sum{148, 8}, type{156, 1}, magic{257, 8}, prefix{345, 155};

// As octal digits, or, where these don't suffice, as bytes behind a mark.
void put(char* header, Field field, std::uint64_t value) {
  char* to = header + field.at;
  if (value >> 3 * (field.size - 1)) {
    for (std::size_t at = field.size; at-- > 0; value >>= 8) to[at] = static_cast<char>(value & 255);
    to[0] = static_cast<char>(0x80);
    return;
  }
  to[field.size - 1] = '\0';
  for (std::size_t at = field.size - 1; at-- > 0; value >>= 3) to[at] = static_cast<char>('0' + (value & 7));
}

std::uint64_t get(const char* header, Field field) {
  const char* from = header + field.at;
  std::uint64_t value = 0;
  if (from[0] & 0x80) {
    if (from[0] != static_cast<char>(0x80)) throw Error("damaged archive header");
    for (std::size_t at = 1; at < field.size; ++at) {
      if (value >> 56) throw Error("damaged archive header");
      value = value << 8 | static_cast<unsigned char>(from[at]);
    }
    return value;
  }
  std::size_t at = 0;
  while (at < field.size && from[at] == ' ') ++at;
  for (; at < field.size && from[at] != '\0' && from[at] != ' '; ++at) {
    if (from[at] < '0' || from[at] > '7') throw Error("damaged archive header");
    value = value << 3 | static_cast<std::uint64_t>(from[at] - '0');
  }
  return value;
}

// With the field of the sum itself taken for spaces.
std::uint64_t sum_of(const char* header) {
  std::uint64_t all = 0;
  for (std::size_t at = 0; at < block; ++at)
    all += at >= sum.at && at < sum.at + sum.size ? ' ' : static_cast<unsigned char>(header[at]);
  return all;
}

std::string text(const char* header, Field field) {
  return {header + field.at, strnlen(header + field.at, field.size)};
}

}  // namespace

void TarWriter::header(const std::string& path, char kind, const struct stat& about) {
  char bytes[block] = {};
  path.copy(bytes, std::min(path.size(), name.size));
  put(bytes, mode, about.st_mode & 07777);
  put(bytes, owner, about.st_uid);
  put(bytes, group, about.st_gid);
  put(bytes, length, kind == '5' ? 0 : static_cast<std::uint64_t>(about.st_size));
  put(bytes, time, static_cast<std::uint64_t>(std::max<time_t>(about.st_mtime, 0)));
  bytes[type.at] = kind;
  std::memcpy(bytes + magic.at, "ustar  ", magic.size);
  put(bytes, {sum.at, sum.size - 1}, sum_of(bytes));
  bytes[sum.at + sum.size - 1] = ' ';
  next_.write({bytes, block});
  written_ = 0;
}

void TarWriter::begin(const std::string& path, const struct stat& about) {
  if (path.size() > name.size) {
    struct stat link {};
    link.st_size = static_cast<off_t>(path.size() + 1);
    header("././@LongLink", 'L', link);
    data({path.c_str(), path.size() + 1});
    end();
  }
  header(path, S_ISDIR(about.st_mode) ? '5' : '0', about);
}

void TarWriter::data(std::string_view bytes) {
  next_.write(bytes);
  written_ += bytes.size();
}

void TarWriter::end() {
  static constexpr char zeros[block] = {};
  if (written_ % block) next_.write({zeros, block - written_ % block});
  written_ = 0;
}

void TarWriter::finish() {
  next_.write(std::string(2 * block, '\0'));
  next_.finish();
}

void TarReader::need(char* bytes, std::size_t size) {
  while (size) {
    const std::size_t count = source_.read(bytes, size);
    if (!count) throw Error("The archive was cut off");
    bytes += count;
    size -= count;
  }
}

void TarReader::skip(std::uint64_t size) {
  char bytes[8192];
  while (size) {
    const std::size_t part = std::min<std::uint64_t>(size, sizeof bytes);
    need(bytes, part);
    size -= part;
  }
}

std::optional<TarReader::Header> TarReader::next() {
  skip(left_ + padding_);
  left_ = padding_ = 0;
  char bytes[block];
  need(bytes, block);
  if (std::all_of(bytes, bytes + block, [](char byte) { return byte == 0; })) return {};
  if (get(bytes, sum) != sum_of(bytes)) throw Error("damaged archive header");
  Header header{.path = text(bytes, name), .type = bytes[type.at], .size = get(bytes, length)};
  if (!std::memcmp(bytes + magic.at, "ustar\0", 6) && bytes[prefix.at])
    header.path = text(bytes, prefix) + "/" + header.path;
  if (header.type == '\0') header.type = '0';
  left_ = header.size;
  padding_ = (block - header.size % block) % block;
  return header;
}

std::size_t TarReader::read(char* bytes, std::size_t most) {
  most = static_cast<std::size_t>(std::min<std::uint64_t>(most, left_));
  if (!most) return 0;
  const std::size_t count = source_.read(bytes, most);
  if (!count) throw Error("Truncated archive entry");
  left_ -= count;
  return count;
}

std::string TarReader::read_all() {
  std::string all;
  char bytes[8192];
  while (const std::size_t count = read(bytes, sizeof bytes)) all.append(bytes, count);
  return all;
}

}  // namespace kivo::backups
