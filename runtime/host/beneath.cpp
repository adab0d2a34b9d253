#include "runtime/host/beneath.h"

#include <linux/openat2.h>
#include <sys/syscall.h>

#include <cerrno>
#include <climits>

#include "runtime/host/errors.h"

namespace kivo::host::beneath {
namespace {

void check(int result) {
  if (result < 0) throw from_errno(errno);
}

// Whether the path is a single component, and not the one that leads up.
bool is_name(const std::string& path) {
  return !path.empty() && path != ".." && path.find_first_of(std::string_view("/\0", 2)) == path.npos;
}

// Where a path's last component stands. That component is never a way out: the calls
// that take it follow no link there.
struct Place {
  int directory;
  std::string name;  // with the slashes behind it, which only a directory may have
  Fd opened{};
};

Place find_place(int root, const std::string& path) {
  size_t last = path.find_last_not_of('/');
  if (last == path.npos) throw path.empty() ? Errno::noent : Errno::perm;
  size_t start = path.rfind('/', last) + 1;
  Place place{root, path.substr(start)};
  if (path.find('\0') != path.npos) throw Errno::inval;
  if (path.compare(start, last + 1 - start, "..") == 0)
    open(root, path, O_PATH);  // throws if that is outside
  if (start > 0) {
    place.opened = open(root, path.substr(0, start), O_PATH | O_DIRECTORY);
    place.directory = place.opened.get();
  }
  return place;
}

}  // namespace

Fd open(int root, const std::string& path, int flags) {
  if (path.find('\0') != path.npos) throw Errno::inval;
  open_how how{};
  how.flags = flags | O_CLOEXEC | (flags & O_PATH ? 0 : O_NOCTTY);
  how.mode = flags & O_CREAT ? 0666 : 0;
  how.resolve = RESOLVE_BENEATH;
  // "Again" means that something was moved while the kernel walked through a "..".
  for (int attempts = 1000; attempts > 0; --attempts) {
    Fd opened(int(syscall(SYS_openat2, root, path.c_str(), &how, sizeof how)));
    if (opened) return opened;
    if (errno != EAGAIN) break;
  }
  throw errno == EXDEV ? Errno::perm : from_errno(errno);
}

struct statx status(int root, const std::string& path, bool follow) {
  constexpr unsigned wanted = STATX_BASIC_STATS | STATX_BTIME;
  struct statx status;
  // The quick way, for what can only lead out if it is a link.
  if (is_name(path)) {
    check(statx(root, path.c_str(), AT_SYMLINK_NOFOLLOW, wanted, &status));
    if (!follow || !S_ISLNK(status.stx_mode)) return status;
  }
  Fd found = open(root, path, O_PATH | (follow ? 0 : O_NOFOLLOW));
  check(statx(found.get(), "", AT_EMPTY_PATH, wanted, &status));
  return status;
}

void set_times(int root, const std::string& path, bool follow, const std::array<timespec, 2>& times) {
  Fd found = open(root, path, O_PATH | (follow ? 0 : O_NOFOLLOW));
  check(utimensat(found.get(), "", times.data(), AT_EMPTY_PATH));
}

void make_directory(int root, const std::string& path) {
  Place place = find_place(root, path);
  check(mkdirat(place.directory, place.name.c_str(), 0777));
}

void remove_directory(int root, const std::string& path) {
  Place place = find_place(root, path);
  check(unlinkat(place.directory, place.name.c_str(), AT_REMOVEDIR));
}

void remove_file(int root, const std::string& path) {
  Place place = find_place(root, path);
  check(unlinkat(place.directory, place.name.c_str(), 0));
}

void rename(int root, const std::string& path, int new_root, const std::string& new_path) {
  Place from = find_place(root, path), to = find_place(new_root, new_path);
  check(renameat(from.directory, from.name.c_str(), to.directory, to.name.c_str()));
}

void link(int root, const std::string& path, int new_root, const std::string& new_path) {
  Place from = find_place(root, path), to = find_place(new_root, new_path);
  if (from.name.ends_with('/')) {  // would be followed, were it a link
    open(root, path, O_PATH | O_DIRECTORY);
    throw Errno::perm;  // as no directory can have a second name
  }
  check(linkat(from.directory, from.name.c_str(), to.directory, to.name.c_str(), 0));
}

void make_link(const std::string& content, int root, const std::string& path) {
  if (content.starts_with('/')) throw Errno::perm;
  if (content.find('\0') != content.npos) throw Errno::inval;
  Place place = find_place(root, path);
  check(symlinkat(content.c_str(), place.directory, place.name.c_str()));
}

std::string read_link(int root, const std::string& path) {
  Fd found = open(root, path, O_PATH | O_NOFOLLOW);
  char content[PATH_MAX];
  ssize_t size = readlinkat(found.get(), "", content, sizeof content);
  if (size < 0 && errno == ENOENT) throw Errno::inval;  // found, but no link
  check(int(size));
  if (content[0] == '/') throw Errno::perm;
  return {content, size_t(size)};
}

}  // namespace kivo::host::beneath
