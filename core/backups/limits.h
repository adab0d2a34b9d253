// What a backup can be and hold at most. Whoever writes or reads one goes by this: after a limit has become
// lower, larger backups that people have can't be restored. What is thrown here is shown to people as it
// stands, but for what `named_error` has words for.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kivo::backups {

inline constexpr std::uint64_t largest_archive = 10ull << 30;  // the file, also where it is uploaded
inline constexpr std::size_t most_entries = 1'000'000, most_headers = 2 * most_entries + 1, deepest_path = 64,
                             longest_path = 4095, longest_link = 4096, largest_manifest = 64 * 1024;

// "10 GiB"
std::string size_text(std::uint64_t bytes);

void check_passphrase(const std::string& passphrase);

// What it holds of a project's folder.
inline constexpr std::string_view parts[] = {"postgres", "storage", "studio"};

// The path as it is compared with others: "studio/a" also for "studio//./a/". Throws if none such may stand
// in a backup.
std::string check_archive_path(std::string_view path);

// Counts what goes into a backup, or comes out of it, and throws where that is more than one can hold. Its
// manifest doesn't count.
class Contents {
 public:
  enum class Way { in, out };
  explicit Contents(Way way) : out_(way == Way::out) {}

  // A file with its size, or a folder without. Gives the path as check_archive_path does.
  std::string add_entry(const std::string& path, std::optional<std::uint64_t> size);

 private:
  const bool out_;
  std::size_t entries_ = 0;
  std::uint64_t bytes_ = 0;
};

}  // namespace kivo::backups
