#include "core/functions/prepared.h"

#include <map>

#include "common/crypto.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/text.h"

namespace kivo::functions {
namespace fs = std::filesystem;
namespace {

constexpr size_t most_entries = 8193;
constexpr std::uint64_t largest_file = 16 << 20, most_bytes = 65 << 20;

void check_path(const std::string& path) {
  constexpr std::string_view root = ".kivo-deps/";
  if (path == "deno.lock") return;
  if (!path.starts_with(root)) throw Error("Invalid dependency root");
  if (!is_plain_path(path)) throw Error("Invalid dependency path");
}

}  // namespace

std::vector<PreparedFile> read_index(const Json& index) {
  const Json entries = json::member(index, "entries");
  if (!entries.is_array()) throw Error("Invalid dependency index");
  if (entries.size() > most_entries) throw Error("Dependency file limit exceeded");
  std::vector<PreparedFile> files;
  std::uint64_t total = 0;
  for (const Json& entry : entries) {
    const Json path = json::member(entry, "path");
    if (!path.is_string()) throw Error("Missing dependency path");
    check_path(path);
    const Json bytes = entry.value("bytes", Json()), digest = entry.value("sha256", Json());
    if (!bytes.is_number_unsigned()) throw Error("Missing dependency length");
    if (bytes > largest_file || (total += bytes.get<std::uint64_t>()) > most_bytes)
      throw Error("Dependency size limit exceeded");
    files.push_back({path, bytes, digest.is_string() ? digest.get<std::string>() : ""});
  }
  return files;
}

std::string digest_of(const fs::path& folder) {
  if (!fs::is_directory(folder)) throw named_error("function_damaged");
  std::map<std::string, fs::path> files;  // in one order on every disk
  for (auto entry = fs::recursive_directory_iterator(folder); entry != fs::recursive_directory_iterator();
       ++entry) {
    const std::string name = entry->path().lexically_relative(folder);
    if (name == ".kivo-deps") entry.disable_recursion_pending();
    const fs::file_status status = entry->symlink_status();
    if (name == ".kivo-deps" || name == "deno.lock" || name == note_of_entry || fs::is_directory(status))
      continue;
    if (!fs::is_regular_file(status)) throw named_error("function_damaged");
    files[name] = entry->path();
  }
  crypto::Sha256 digest;
  for (const auto& [name, path] : files)
    digest.add(name + '\0' + crypto::sha256(files::read(path, largest_file)));
  return crypto::to_hex(digest.finish());
}

bool verify_prepared(const fs::path& folder) {
  const fs::path record = folder / prepared_record;
  std::error_code error;
  if (!fs::exists(record, error)) return false;
  if (!fs::is_regular_file(fs::symlink_status(record)) || fs::file_size(record) > largest_index)
    throw Error("Invalid dependency integrity record");
  for (const PreparedFile& file : read_index(json::parse(files::read(record, largest_index)))) {
    const fs::path path = folder / file.path;
    const bool fits = fs::is_regular_file(fs::symlink_status(path, error)) &&
                      fs::file_size(path, error) == file.bytes &&
                      crypto::to_hex(crypto::sha256(files::read(path, largest_file))) == file.sha256;
    if (!fits) throw named_error("function_damaged");
  }
  return true;
}

}  // namespace kivo::functions
