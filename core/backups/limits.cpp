#include "core/backups/limits.h"

#include "common/failures.h"

namespace kivo::backups {

constexpr std::uint64_t largest_content = 100ull << 30;

std::string size_text(std::uint64_t bytes) { return std::to_string(bytes >> 30) + " GiB"; }

void check_passphrase(const std::string& passphrase) {
  if (passphrase.size() < 12 || passphrase.size() > 256) throw named_error("passphrase_length");
}

void Contents::add_entry() {
  if (++entries_ > most_entries)
    throw Error(out_ ? "Duplicate or excessive archive entries"
                     : "Backup contains too many files or nested directories");
}

void Contents::add_bytes(std::uint64_t size) {
  if (size > largest_content || (bytes_ += size) > largest_content)
    throw Error(out_ ? "Archive exceeds " + size_text(largest_content) + " expanded"
                     : "Backup exceeds the " + size_text(largest_content) + " expanded size limit");
}

}  // namespace kivo::backups
