// Directories that a guest has open, on whatever tree they lie.
#pragma once

#include <optional>

#include "common/mutex.h"
#include "runtime/host/descriptor.h"

namespace kivo::host {

struct OpenFlags {
  bool follow;  // a link as the last component
  bool create, directory, exclusive, truncate;
  bool read, write;  // what the guest will do with a file
  uint16_t flags;    // a set of Flag

  bool changes() const { return create || exclusive || truncate || write || flags & append; }
};

class Directory : public Descriptor {
 public:
  // `name` is the path under which the guest found this one when it started.
  explicit Directory(std::optional<std::string> name) : Descriptor(false, false), name(std::move(name)) {}
  const std::optional<std::string> name;

  FileType type() override { return FileType::directory; }
  virtual std::shared_ptr<Descriptor> open(const std::string& path, const OpenFlags& how) = 0;
};

struct DirectoryEntry {
  std::string name;
  uint64_t inode;
  FileType type;
};

// A directory with paths below it. What changes the tree is refused here, as images do;
// callers ask require_writable() first, of both directories where there are two.
class Tree : public Directory {
 public:
  using Directory::Directory;
  using Path = const std::string&;
  using Listing = std::vector<DirectoryEntry>;

  virtual FileStatus status_of(Path path, bool follow) = 0;
  virtual std::string read_link(Path path) = 0;

  virtual void require_writable() { throw Errno::rofs; }
  virtual void set_times_of(Path, bool /*follow*/, const Times&) { throw Errno::rofs; }
  virtual void make_directory(Path) { throw Errno::rofs; }
  virtual void remove_directory(Path) { throw Errno::rofs; }
  virtual void remove_file(Path) { throw Errno::rofs; }
  virtual void make_link(Path /*content*/, Path) { throw Errno::rofs; }
  virtual void link(Path, Tree& /*to*/, Path /*new_path*/) { throw Errno::rofs; }
  virtual void rename(Path, Tree& /*to*/, Path /*new_path*/) { throw Errno::rofs; }

  // Its entries, "." and ".." first. A guest reads them in several calls: all but a
  // `fresh` one get the listing of the call before.
  std::shared_ptr<const Listing> list(bool fresh);

 private:
  virtual Listing read_entries() = 0;

  Mutex listing_lock_;
  std::shared_ptr<const Listing> listing_ GUARDED_BY(listing_lock_);
};

}  // namespace kivo::host
