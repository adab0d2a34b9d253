// cmake --preset fuzz && ninja -C build-fuzz fuzz-backups && build-fuzz/fuzz-backups -max_total_time=60
//
// Gives anything to what reads backups, behind the encryption and before it.
#include "common/error.h"
#include "core/backups/age.h"
#include "core/backups/gzip.h"
#include "core/backups/tar.h"

using namespace kivo;

namespace {

struct Given : backups::Source {
  std::string_view left;
  std::size_t read(char* bytes, std::size_t most) override {
    const std::size_t count = left.copy(bytes, most);
    left.remove_prefix(count);
    return count;
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (!size) return 0;
  Given given;
  given.left = {reinterpret_cast<const char*>(data) + 1, size - 1};
  try {
    if (*data % 4 == 0) {
      backups::decrypt("a passphrase", given);
      return 0;
    }
    const auto unpacked = *data % 4 == 1 ? backups::gunzip(given) : nullptr;
    backups::TarReader archive(unpacked ? *unpacked : given);
    char bytes[1000];
    while (auto header = archive.next())
      while (archive.read(bytes, sizeof bytes)) {
      }
  } catch (const Error&) {
  }
  return 0;
}
