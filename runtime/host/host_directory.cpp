// Directories of this machine, as descriptors of a guest.
#include <dirent.h>

#include <cerrno>

#include "common/beneath.h"
#include "common/error.h"
#include "common/text.h"
#include "runtime/host/directory.h"
#include "runtime/host/flushes.h"
#include "runtime/host/host_file.h"

namespace kivo::host {
namespace {

// Does what a guest asked for beneath its directory, and tells it why not by its own numbers.
template <class Action>
auto asked(Action action) {
  // Only an Error is translated here. An Errno thrown inside, as by root_of(), already carries the
  // guest's number and passes through.
  try {
    return action();
  } catch (const Error& error) {
    throw from_errno(error.number());
  }
}

// A directory that stays open as the root for every path the guest names. Operations on paths go
// through beneath:: with that root, and what is opened below inherits `writable_`.
class HostDirectory final : public Tree {
 public:
  HostDirectory(Fd directory, std::optional<std::string> name, bool writable)
      : Tree(std::move(name)), directory_(std::move(directory)), writable_(writable) {}

  std::shared_ptr<Descriptor> open(const std::string& path, const OpenFlags& how) override;

  // Qualified because the member status_of() hides the free function of that name.
  FileStatus status() override { return host::status_of(directory_.get()); }
  void set_times(const Times& times) override {
    require_writable();
    if (futimens(directory_.get(), to_host(times).data())) throw from_errno(errno);
  }
  void flush() override {
    if (fsync(reopen().get())) throw from_errno(errno);
  }

  void require_writable() override {
    if (!writable_) throw Errno::notsup;
  }
  FileStatus status_of(Path path, bool follow) override {
    return to_status(asked([&] { return beneath::status(root(), path, follow); }));
  }
  std::string read_link(Path path) override {
    std::string content = asked([&] { return beneath::read_link(root(), path); });
    // A link's content that is not UTF-8 is refused rather than passed on altered.
    if (!is_utf8(content)) throw Errno::ilseq;
    return content;
  }
  void set_times_of(Path path, bool follow, const Times& times) override {
    asked([&] { beneath::set_times(root(), path, follow, to_host(times)); });
  }
  void make_directory(Path path) override {
    asked([&] { beneath::make_directory(root(), path); });
  }
  void remove_directory(Path path) override {
    asked([&] { beneath::remove_directory(root(), path); });
  }
  void remove_file(Path path) override {
    asked([&] { beneath::remove_file(root(), path); });
  }
  void make_link(Path content, Path path) override {
    asked([&] { beneath::make_link(content, root(), path); });
  }
  void link(Path path, Tree& to, Path new_path) override {
    asked([&] { beneath::link(root(), path, root_of(to), new_path); });
  }
  void rename(Path path, Tree& to, Path new_path) override {
    asked([&] { beneath::rename(root(), path, root_of(to), new_path); });
  }

 private:
  Listing read_entries() override;

  int root() const { return directory_.get(); }
  // Gives a fresh open file with its own reading position, so each listing starts at the first
  // entry and closing it leaves `directory_` open.
  Fd reopen() const {
    return asked([&] { return beneath::open(root(), ".", O_RDONLY | O_DIRECTORY); });
  }
  static int root_of(Tree& tree) {
    // Linking or renaming needs two host directories. A tree of another kind has no host
    // descriptor, so the guest gets the error known from crossing file systems.
    auto* other = dynamic_cast<HostDirectory*>(&tree);
    if (!other) throw Errno::xdev;
    return other->root();
  }

  const Fd directory_;
  const bool writable_;
};

// Runs before the host is asked, so refused flags leave nothing created or truncated. The
// read-only test comes first and decides when several faults meet.
void check_flags(const OpenFlags& how, bool writable) {
  if (!writable && how.changes()) throw Errno::rofs;
  if (how.flags & (dsync | rsync | sync)) throw Errno::notsup;
  if (how.directory && (how.create || how.truncate || how.write)) throw Errno::inval;
}

int host_flags(const OpenFlags& how) {
  bool appends = how.flags & append;
  bool writes = appends || (!how.directory && (how.create || how.truncate || how.write));
  // Creating or truncating opens for writing even if the guest did not ask to write, since O_TRUNC
  // with O_RDONLY is unspecified. For example, read with create gives O_RDWR, and create alone
  // gives O_WRONLY; HostFile still receives the guest's own `how.write`.
  int flags = !writes ? O_RDONLY : how.read ? O_RDWR : O_WRONLY;
  if (!how.follow) flags |= O_NOFOLLOW;
  if (how.directory) flags |= O_DIRECTORY;
  if (how.create) flags |= O_CREAT | (how.exclusive ? O_EXCL : 0);
  if (how.truncate) flags |= O_TRUNC;
  if (appends) flags |= O_APPEND;
  if (how.flags & nonblock) flags |= O_NONBLOCK;
  return flags;
}

std::shared_ptr<Descriptor> open_below(int root, const std::string& path, const OpenFlags& how,
                                       bool writable) {
  check_flags(how, writable);
  Fd opened = asked([&] { return beneath::open(root, path, host_flags(how)); });
  // Stands before fstat(), whose failure would otherwise leave the change unrecorded.
  if (how.create || how.truncate) file_changed();
  struct stat status;
  if (fstat(opened.get(), &status)) throw from_errno(errno);
  // What was found decides, not `how.directory`: a guest may open a directory without asking for
  // one.
  if (S_ISDIR(status.st_mode))
    return std::make_shared<HostDirectory>(std::move(opened), std::nullopt, writable);
  return std::make_shared<HostFile>(std::move(opened), how.read, how.write);
}

std::shared_ptr<Descriptor> HostDirectory::open(const std::string& path, const OpenFlags& how) {
  return open_below(root(), path, how, writable_);
}

Tree::Listing HostDirectory::read_entries() {
  Fd opened = reopen();
  // Until fdopendir() succeeds, `opened` still owns the descriptor and closes it on the throw.
  // Afterwards closedir() does, so `opened` must let go or it would be closed twice.
  std::unique_ptr<DIR, int (*)(DIR*)> directory(fdopendir(opened.get()), closedir);
  if (!directory) throw from_errno(errno);
  opened.release();

  // ".." carries this directory's own inode, so the listing tells nothing of the directory above.
  uint64_t itself = status().inode;
  Listing entries{{".", itself, FileType::directory}, {"..", itself, FileType::directory}};
  errno = 0;
  // readdir() returns null both at the end and on failure, and only errno tells them apart. It is
  // cleared before every call, also after `continue`, because the calls in the loop body may set
  // it.
  for (; dirent* found = readdir(directory.get()); errno = 0) {
    std::string name = found->d_name;
    if (name == "." || name == "..") continue;
    // One such name fails the whole listing; it is not left out silently.
    if (!is_utf8(name)) throw Errno::ilseq;
    mode_t mode = DTTOIF(found->d_type);
    struct stat status;
    // Some file systems do not tell the type in the entry. If asking for it fails too, as when the
    // file has just vanished, the mode stays 0 and the type becomes unknown.
    if (found->d_type == DT_UNKNOWN && !fstatat(root(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW))
      mode = status.st_mode;
    entries.push_back({std::move(name), found->d_ino, to_type(mode)});
  }
  if (errno) throw from_errno(errno);
  return entries;
}

// One file, which the guest sees under a path of its own. That path opens as a directory,
// in which only "." is found: the file.
class MappedFile final : public Directory {
 public:
  MappedFile(Fd directory, std::string file_name, std::string name)
      : Directory(std::move(name)), directory_(std::move(directory)), file_name_(std::move(file_name)) {}

  std::shared_ptr<Descriptor> open(const std::string& path, const OpenFlags& how) override {
    if (!path.empty() && path != ".") throw Errno::notdir;
    // Looks the name up at each open, so a file that has since replaced the old one is found. The
    // `true` means that a mapped file may be written.
    return open_below(directory_.get(), file_name_, how, true);
  }

 private:
  const Fd directory_;
  const std::string file_name_;
};

}  // namespace

std::shared_ptr<Descriptor> host_directory(Fd directory, std::string name, bool writable) {
  return std::make_shared<HostDirectory>(std::move(directory), std::move(name), writable);
}

std::shared_ptr<Descriptor> mapped_file(Fd directory, std::string file_name, std::string name) {
  return std::make_shared<MappedFile>(std::move(directory), std::move(file_name), std::move(name));
}

}  // namespace kivo::host
