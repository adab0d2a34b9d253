#include "common/beneath.h"

#include <dirent.h>
#include <linux/openat2.h>
#include <sys/syscall.h>

#include <cerrno>
#include <climits>
#include <memory>

#include "common/error.h"
#include "common/files.h"
#include "common/ids.h"

namespace kivo::beneath {
namespace {

namespace fs = std::filesystem;

void check(int result, const std::string& path) {
  if (result < 0) throw Error::system(path);
}

// Stays beneath the directory; `resolve` says what else holds for the way.
Fd open_beneath(int root, const std::string& path, int flags, unsigned resolve) {
  if (path.find('\0') != path.npos) throw Error::system("a path", EINVAL);
  open_how how{};
  how.flags = flags | O_CLOEXEC | (flags & O_PATH ? 0 : O_NOCTTY);
  how.mode = flags & O_CREAT ? 0666 : 0;
  how.resolve = RESOLVE_BENEATH | resolve;
  // "Again" means that something was moved while the kernel walked through a "..".
  for (int attempts = 1000; attempts > 0; --attempts) {
    Fd opened(int(syscall(SYS_openat2, root, path.c_str(), &how, sizeof how)));
    if (opened) return opened;
    if (errno != EAGAIN) break;
  }
  if (errno == ELOOP && resolve & RESOLVE_NO_SYMLINKS)
    throw Error::system(path + " leads through a link", EPERM);
  throw Error::system(path, errno == EXDEV ? EPERM : errno);
}

// ------------------------------------------------------------------------------------------ Guests' paths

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
  if (last == path.npos) throw Error::system(path, path.empty() ? ENOENT : EPERM);
  size_t start = path.rfind('/', last) + 1;
  Place place{root, path.substr(start)};
  if (path.find('\0') != path.npos) throw Error::system("a path", EINVAL);
  if (path.compare(start, last + 1 - start, "..") == 0)
    open(root, path, O_PATH);  // throws if that is outside
  if (start > 0) {
    place.opened = open(root, path.substr(0, start), O_PATH | O_DIRECTORY);
    place.directory = place.opened.get();
  }
  return place;
}

bool leads_up(const std::string& content) {
  const std::string parts = "/" + content + "/";
  return content.starts_with('/') || parts.find("/../") != parts.npos;
}

// ------------------------------------------------------------------------------------------- Our own work

constexpr int deepest = 100;

Fd open_folder(const fs::path& path) {
  Fd folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!folder) throw Error::system("cannot open " + path.string());
  return folder;
}

// Through no link; a pipe in the place of a file keeps nobody waiting.
Fd open_own(const Fd& folder, const std::string& path) {
  Fd opened = open_beneath(folder.get(), path, O_RDONLY | O_NONBLOCK, RESOLVE_NO_SYMLINKS);
  struct stat about;
  check(fstat(opened.get(), &about), path);
  if (!S_ISREG(about.st_mode)) throw Error::system(path + " is no file", EINVAL);
  return opened;
}

// Calls `action` with the name of each entry, until it has seen them all.
template <class Action>
void each_entry(const Fd& folder, Action action) {
  std::unique_ptr<DIR, int (*)(DIR*)> entries(fdopendir(fcntl(folder.get(), F_DUPFD_CLOEXEC, 0)), closedir);
  if (!entries) throw Error::system("cannot list a folder");
  rewinddir(entries.get());  // a copy stands where the last one ended
  for (errno = 0; const dirent* entry = readdir(entries.get()); errno = 0)
    if (const std::string name = entry->d_name; name != "." && name != "..") action(name);
  if (errno) throw Error::system("cannot list a folder");
}

Fd open_subfolder(const Fd& folder, const std::string& name) {
  return Fd(openat(folder.get(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

void walk(const Fd& folder, const std::string& path, int depth, const Look& look) {
  if (depth > deepest) throw Error(path + " lies too deep");
  each_entry(folder, [&](const std::string& name) {
    const std::string place = path.empty() ? name : path + "/" + name;
    struct stat about;
    if (fstatat(folder.get(), name.c_str(), &about, AT_SYMLINK_NOFOLLOW) < 0)
      return errno == ENOENT ? void() : throw Error::system(place);
    look(place, about);
    if (!S_ISDIR(about.st_mode)) return;
    if (const Fd inner = open_subfolder(folder, name))
      walk(inner, place, depth + 1, look);
    else if (errno != ENOENT)
      throw Error::system(place);
  });
}

// Whether it was done, or there is nothing to do it to: what goes by itself is gone as well.
bool done(int result) { return result == 0 || errno == ENOENT; }

// Each level takes a descriptor. What lies deeper than they reach is first moved up to `top`, for another
// round: then this is true.
bool clear(const Fd& folder, const Fd& top, int depth, const std::function<bool()>& is_wanted) {
  bool more = false;
  each_entry(folder, [&](const std::string& name) {
    if (is_wanted && !is_wanted()) throw Error("Stopped");
    if (done(unlinkat(folder.get(), name.c_str(), 0))) return;
    if (errno != EISDIR) throw Error::system(name);
    if (depth == deepest) {
      more = true;
      if (!done(renameat(folder.get(), name.c_str(), top.get(), new_uuid().c_str())))
        throw Error::system(name);
    } else if (const Fd inner = open_subfolder(folder, name)) {
      more |= clear(inner, top, depth + 1, is_wanted);
      if (!done(unlinkat(folder.get(), name.c_str(), AT_REMOVEDIR))) throw Error::system(name);
    } else if (errno != ENOENT) {
      throw Error::system(name);
    }
  });
  return more;
}

}  // namespace

std::optional<std::string> read(const fs::path& folder, const std::string& path, size_t limit) try {
  return files::read(open_own(open_folder(folder), path), limit);
} catch (const Error& error) {
  if (error.number() == ENOENT) return std::nullopt;
  throw;
}

Fd open_file(const fs::path& folder, const std::string& path) { return open_own(open_folder(folder), path); }

bool has_file(const fs::path& folder, const std::string& path) {
  try {
    open_file(folder, path);
    return true;
  } catch (const Error&) {
    return false;
  }
}

void replace(const fs::path& folder, const std::string& name, std::string_view content) {
  const Fd directory = open_folder(folder);
  struct stat owner, before;
  check(fstat(directory.get(), &owner), folder);
  const bool is_new = fstatat(directory.get(), name.c_str(), &before, AT_SYMLINK_NOFOLLOW) < 0;
  const std::string draft = name + "." + new_uuid() + ".tmp";
  const Fd file(openat(directory.get(), draft.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!file) throw Error::system("cannot replace " + name + " in " + folder.string());
  try {
    files::write(file, content);
    if (owner.st_uid != geteuid()) (void)!fchown(file.get(), owner.st_uid, owner.st_gid);  // as root only
    if (!is_new && S_ISREG(before.st_mode)) check(fchmod(file.get(), before.st_mode & 0777), name);
    files::flush(file);
    check(renameat(directory.get(), draft.c_str(), directory.get(), name.c_str()), name);
  } catch (...) {
    unlinkat(directory.get(), draft.c_str(), 0);
    throw Error::because("cannot replace " + name + " in " + folder.string());
  }
  files::flush(directory);
}

void walk(const fs::path& folder, const Look& look) { walk(open_folder(folder), "", 0, look); }

void remove(const fs::path& given, const std::function<bool()>& is_wanted) {
  const fs::path path = given.has_filename() ? given : given.parent_path();  // of "a/b/"
  const fs::path above = path.has_parent_path() ? path.parent_path() : ".";
  if (!fs::exists(above)) return;
  const Fd parent = open_folder(above);
  const std::string name = path.filename();
  if (done(unlinkat(parent.get(), name.c_str(), 0))) return;
  if (errno != EISDIR) throw Error::system("cannot remove " + path.string());
  within("cannot remove " + path.string(), [&] {
    const Fd folder = open_subfolder(parent, name);
    if (!folder) throw Error::system(name);
    while (clear(folder, folder, 0, is_wanted)) continue;
    if (!done(unlinkat(parent.get(), name.c_str(), AT_REMOVEDIR))) throw Error::system(name);
  });
}

// -------------------------------------------------------------------------------------------- For guests

Fd open(int root, const std::string& path, int flags) { return open_beneath(root, path, flags, 0); }

struct statx status(int root, const std::string& path, bool follow) {
  constexpr unsigned wanted = STATX_BASIC_STATS | STATX_BTIME;
  struct statx status;
  // The quick way, for what can only lead out if it is a link.
  if (is_name(path)) {
    check(statx(root, path.c_str(), AT_SYMLINK_NOFOLLOW, wanted, &status), path);
    if (!follow || !S_ISLNK(status.stx_mode)) return status;
  }
  Fd found = open(root, path, O_PATH | (follow ? 0 : O_NOFOLLOW));
  check(statx(found.get(), "", AT_EMPTY_PATH, wanted, &status), path);
  return status;
}

void set_times(int root, const std::string& path, bool follow, const std::array<timespec, 2>& times) {
  Fd found = open(root, path, O_PATH | (follow ? 0 : O_NOFOLLOW));
  check(utimensat(found.get(), "", times.data(), AT_EMPTY_PATH), path);
}

void make_directory(int root, const std::string& path) {
  Place place = find_place(root, path);
  check(mkdirat(place.directory, place.name.c_str(), 0777), path);
}

void remove_directory(int root, const std::string& path) {
  Place place = find_place(root, path);
  check(unlinkat(place.directory, place.name.c_str(), AT_REMOVEDIR), path);
}

void remove_file(int root, const std::string& path) {
  Place place = find_place(root, path);
  check(unlinkat(place.directory, place.name.c_str(), 0), path);
}

void rename(int root, const std::string& path, int new_root, const std::string& new_path) {
  Place from = find_place(root, path), to = find_place(new_root, new_path);
  check(renameat(from.directory, from.name.c_str(), to.directory, to.name.c_str()), path);
}

void link(int root, const std::string& path, int new_root, const std::string& new_path) {
  Place from = find_place(root, path), to = find_place(new_root, new_path);
  if (from.name.ends_with('/')) {  // would be followed, were it a link
    open(root, path, O_PATH | O_DIRECTORY);
    throw Error::system(path, EPERM);  // as no directory can have a second name
  }
  check(linkat(from.directory, from.name.c_str(), to.directory, to.name.c_str(), 0), path);
}

void make_link(const std::string& content, int root, const std::string& path) {
  if (leads_up(content)) throw Error::system(content, EPERM);
  if (content.find('\0') != content.npos) throw Error::system("a link", EINVAL);
  Place place = find_place(root, path);
  check(symlinkat(content.c_str(), place.directory, place.name.c_str()), path);
}

std::string read_link(int root, const std::string& path) {
  Fd found = open(root, path, O_PATH | O_NOFOLLOW);
  char content[PATH_MAX];
  ssize_t size = readlinkat(found.get(), "", content, sizeof content);
  if (size < 0 && errno == ENOENT) throw Error::system(path, EINVAL);  // found, but no link
  check(int(size), path);
  if (content[0] == '/') throw Error::system(path, EPERM);
  return {content, size_t(size)};
}

}  // namespace kivo::beneath
