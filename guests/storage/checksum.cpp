#include "guests/storage/checksum.h"

namespace kivo::guests::storage {
namespace {

struct Kind {
  std::string_view name;
  int size;
  std::uint64_t polynomial;  // with its lowest bit first
  HashKind hash;
};
constexpr Kind kinds[] = {{"crc32", 4, 0xedb88320, {}},
                          {"crc32c", 4, 0x82f63b78, {}},
                          {"crc64nvme", 8, 0x9a6c9329ac4bc9b5, {}},
                          {"sha1", 0, 0, HashKind::sha1},
                          {"sha256", 0, 0, HashKind::sha256},
                          {"md5", 0, 0, HashKind::md5}};

const Kind* find_kind(std::string_view name) {
  for (const Kind& kind : kinds)
    if (kind.name == name) return &kind;
  return nullptr;
}

}  // namespace

bool Checksum::is_known(std::string_view name) { return find_kind(name); }

Checksum::Checksum(std::string_view name) : size_(find_kind(name)->size), hash_(find_kind(name)->hash) {
  for (std::uint64_t byte = 0; size_ && byte < 256; ++byte) {
    std::uint64_t sum = byte;
    for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? find_kind(name)->polynomial : 0);
    table_[byte] = sum;
  }
}

void Checksum::add(std::string_view bytes) {
  if (!size_) return hash_.add(bytes);
  std::uint64_t sum = size_ == 4 ? sum_ & 0xffffffff : sum_;
  for (const unsigned char byte : bytes) sum = table_[(sum ^ byte) & 255] ^ sum >> 8;
  sum_ = sum;
}

std::string Checksum::end() {
  if (!size_) return to_base64(hash_.end());
  std::string bytes;
  for (int at = size_ - 1; at >= 0; --at) bytes += char(~sum_ >> 8 * at & 255);
  return to_base64(bytes);
}

}  // namespace kivo::guests::storage
