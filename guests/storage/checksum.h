// What clients send along with a file to notice damage.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "guests/lib/crypto.h"

namespace kivo::guests::storage {

// Named as in "x-amz-checksum-crc32": crc32, crc32c, crc64nvme, sha1, sha256; also md5.
class Checksum {
 public:
  static bool is_known(std::string_view name);
  explicit Checksum(std::string_view name);
  void add(std::string_view bytes);
  std::string end();  // in base64

 private:
  const int size_;            // of a sum, in bytes; 0 for a hash
  std::uint64_t table_[256];  // then empty
  std::uint64_t sum_ = ~0ull;
  Hash hash_;
};

}  // namespace kivo::guests::storage
