/*
 * Holds the limits for passphrases, paths and sizes. Writing and reading share them, so an export
 * fails early on what a restore would refuse. Contents keeps the running totals of one archive,
 * and out_ only chooses the words of its errors.
 */
#include "core/backups/limits.h"

#include <algorithm>

#include "common/failures.h"
#include "common/text.h"

namespace kivo::backups {

constexpr std::uint64_t largest_content = 100ull << 30;

// Rounds down to whole GiB.
std::string size_text(std::uint64_t bytes) { return std::to_string(bytes >> 30) + " GiB"; }

void check_passphrase(const std::string& passphrase) {
  // Counts bytes, not characters: an ü is two.
  if (passphrase.size() < 12 || passphrase.size() > 256) throw named_error("passphrase_length");
}

// Returns the path without empty and "." parts, so postgres/./a//b becomes postgres/a/b and two
// spellings of a name can be compared.
std::string check_archive_path(std::string_view path) {
  if (path.empty() || path.size() > longest_path) throw Error("Invalid archive path");
  std::string clean;
  std::string_view first;
  std::size_t components = path.starts_with('/') ? 1 : 0;
  bool unsafe = components > 0;
  for (std::size_t at = 0; at < path.size();) {
    const std::size_t end = std::min(path.find('/', at), path.size());
    const std::string_view part = path.substr(at, end - at);
    // A "." is dropped further in, but refused at the start.
    if (part == ".." || (part == "." && at == 0)) unsafe = true;
    at = end + 1;
    if (part.empty() || part == ".") continue;
    if (++components == 1) first = part;
    clean += (clean.empty() ? "" : "/") + std::string(part);
  }
  if (components > deepest_path) throw Error("Invalid archive path");
  // Before the look at the first part, so /etc/passwd is called unsafe and not unexpected.
  if (unsafe) throw Error("Unsafe archive path");
  if (std::find(std::begin(parts), std::end(parts), first) == std::end(parts))
    throw Error("Unexpected archive entry");
  if (!is_utf8(path)) throw Error("Archive paths must be UTF-8");
  for (std::size_t at = 0; at < path.size(); ++at) {
    const auto byte = static_cast<unsigned char>(path[at]),
               next = static_cast<unsigned char>(path[at + 1 < path.size() ? at + 1 : at]);
    // The last case is U+0080 to U+009F, control characters that UTF-8 writes as c2 80 to c2 9f.
    if (byte == '\\' || byte == ':' || byte < 0x20 || byte == 0x7f || (byte == 0xc2 && next < 0xa0))
      throw Error("Unsafe archive path");
  }
  return clean;
}

std::string Contents::add_entry(const std::string& path, std::optional<std::uint64_t> size) {
  const std::string clean = out_ ? check_archive_path(path)
                                 : within("No backup can hold a file of this name: " + path,
                                          [&] { return check_archive_path(path); });
  if (++entries_ > most_entries)
    throw Error(out_ ? "Duplicate or excessive archive entries"
                     : "Backup contains too many files or nested directories");
  const std::uint64_t bytes = size.value_or(0);
  // The entry is checked alone first, so a huge size can't make the sum wrap around.
  if (bytes > largest_content || (bytes_ += bytes) > largest_content)
    throw Error(out_ ? "Archive exceeds " + size_text(largest_content) + " expanded"
                     : "Backup exceeds the " + size_text(largest_content) + " expanded size limit");
  return clean;
}

}  // namespace kivo::backups
