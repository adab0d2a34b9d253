/*
 * Turns a directory or an archive into one CodeTree, with a digest for every file. Files of a
 * directory stay on the disk: the tree holds their paths, and CodeFile::content() reads them again
 * later and compares them with the digest. Files of an archive are kept in memory, since it is
 * read just once from front to back. Both ways add to a running total that count() holds at 256
 * MiB.
 */
#include "runtime/compute/app/code.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/text.h"
#include "runtime/compute/app/archive.h"

namespace kivo::compute {
namespace {

namespace fs = std::filesystem;
using Path = std::vector<std::string>;

constexpr std::uint64_t most_bytes = 256 << 20;

void count(std::uint64_t& total, std::uint64_t more) {
  // total is never above the limit, so this subtraction can't wrap, while total + more could for a
  // huge size out of a header.
  if (more > most_bytes - total) throw Error("the code expands to more than 256 MiB");
  total += more;
}

struct stat status_of(const fs::path& path) {
  struct stat status;
  // lstat shows a link as a link, so read_directory neither follows it nor walks in circles.
  if (lstat(path.c_str(), &status) < 0) throw Error::system(path.string());
  return status;
}

CodeFile read_file(const fs::path& path, unsigned permissions, std::uint64_t& total) {
  // If a link has taken the file's place since lstat, O_NOFOLLOW makes this fail.
  const Fd file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
  if (!file) throw Error::system(path.string());
  crypto::Sha256 digest;
  std::uint64_t size = 0;
  std::vector<char> buffer(128 << 10);
  while (true) {
    const ssize_t got = ::read(file.get(), buffer.data(), buffer.size());
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) throw Error::system(path.string());
    if (got == 0) break;
    // Counts what was really read, so a file that grows meanwhile can't get past the limit.
    count(total, std::uint64_t(got));
    size += std::uint64_t(got);
    digest.add({buffer.data(), size_t(got)});
  }
  return {permissions, size, digest.finish(), path};
}

// `place` is the path from the root to here, shared by the whole recursion: each entry is pushed
// before its turn and popped after it. The order in which the system lists entries doesn't matter,
// as the map sorts them.
void read_directory(const fs::path& directory, Path& place, CodeTree& tree, std::uint64_t& total) {
  std::error_code error;
  fs::directory_iterator entries(directory, error);
  if (error) throw Error::system(directory.string(), error.value());
  for (const fs::path& path : entries) {
    const std::string name = path.filename();
    if (!is_utf8(name)) throw Error(directory.string() + ": " + name + " is not UTF-8");
    const struct stat status = status_of(path);
    const unsigned permissions = status.st_mode & 0777;
    place.push_back(name);
    // What is no directory, file or link, such as a socket, is left out.
    if (S_ISDIR(status.st_mode)) {
      tree.emplace(place, CodeDirectory{permissions});
      read_directory(path, place, tree, total);
    } else if (S_ISREG(status.st_mode)) {
      tree.emplace(place, read_file(path, permissions, total));
    } else if (S_ISLNK(status.st_mode)) {
      const std::string target = fs::read_symlink(path, error);
      if (error) throw Error::system(path.string(), error.value());
      if (!is_utf8(target)) throw Error(path.string() + ": the target is not UTF-8");
      tree.emplace(place, CodeLink{target});
    }
    place.pop_back();
  }
}

// The components of an archive's path, which may not leave its root.
Path parts(const std::string& path) {
  if (path.starts_with('/')) throw Error(path + " leaves the archive's root");
  Path found;
  for (const std::string_view part : split(path, '/')) {
    // "./a//b" gives {"a", "b"}.
    if (part.empty() || part == ".") continue;
    // Refused even where it would stay inside, as in "a/../b".
    if (part == "..") throw Error(path + " leaves the archive's root");
    if (!is_utf8(part)) throw Error(path + " is not UTF-8");
    found.emplace_back(part);
  }
  return found;
}

CodeTree read_archive(const fs::path& path) {
  constexpr size_t most_entries = 200'000, longest_path = 4096, most_of_paths = 128 << 20;
  Archive archive(path);
  CodeTree tree;
  std::uint64_t total = 0;
  size_t entries = 0, paths = 0;
  while (auto entry = archive.next()) {
    if (++entries > most_entries) throw Error("the archive has more than 200000 entries");
    if (entry->path.size() > longest_path) throw Error("a path of the archive is longer than 4096 bytes");
    // A rough measure of the memory for the components: "a/b/c" counts 5 + 32 + 2 * 32 = 101. It
    // bounds many short or deeply nested names, also those of entries that are dropped below.
    paths += entry->path.size() + 32 + 32 * size_t(std::count(entry->path.begin(), entry->path.end(), '/'));
    if (paths > most_of_paths) throw Error("the paths of the archive add up to more than 128 MiB");
    // Must come before content(), which takes memory for the whole size at once.
    count(total, entry->size);
    // Directories and links of an archive don't get into the tree.
    if (!entry->is_file) continue;
    const Path place = parts(entry->path);
    if (place.empty()) throw Error(entry->path + " is no name for a file");
    std::string content = archive.content();
    std::string digest = crypto::sha256(content);
    // A path that comes twice keeps its last file, though both count towards the total.
    tree.insert_or_assign(place,
                          CodeFile{entry->permissions, entry->size, std::move(digest), std::move(content)});
  }
  return tree;
}

}  // namespace

std::string CodeFile::content() const {
  if (auto* text = std::get_if<std::string>(&from)) return *text;
  try {
    const std::string text = files::read(std::get<fs::path>(from), size);
    if (text.size() == size && crypto::sha256(text) == digest) return text;
  } catch (const Error& error) {
    // A file that has outgrown its recorded size has changed too, so it gets the message below.
    // Other errors go on as they are.
    if (error.code() != "file_too_large") throw;
  }
  throw Error("a file of the code changed while it was layered (blob " + crypto::to_hex(digest) +
              ".bin.zst)");
}

CodeTree read_code(const fs::path& path) {
  struct stat status;
  // Unlike the entries inside, the path itself may be a link to a directory.
  if (stat(path.c_str(), &status) < 0) throw Error::system(path.string());
  if (!S_ISDIR(status.st_mode)) return read_archive(path);
  CodeTree tree;
  Path place;
  std::uint64_t total = 0;
  read_directory(path, place, tree, total);
  return tree;
}

std::string joined(const Path& path) {
  std::string text;
  for (const std::string& part : path) text += (text.empty() ? "" : "/") + part;
  return text;
}

}  // namespace kivo::compute
