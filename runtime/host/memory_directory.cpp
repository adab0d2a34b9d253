// The directories and files of a file system in memory, as descriptors of a guest.
#include "runtime/host/memory_files.h"
#include "runtime/host/position.h"

namespace kivo::host {
namespace {

using FilesPtr = std::shared_ptr<MemoryFiles>;
using FilePtr = std::shared_ptr<MemoryFiles::File>;
using FolderPtr = std::shared_ptr<MemoryFiles::Folder>;

// An open file: its own position and append flag over a File that other descriptors may share. The
// shared pointer keeps the contents alive after the last name is gone.
class MemoryFile final : public Descriptor {
 public:
  MemoryFile(FilePtr file, const OpenFlags& how)
      : Descriptor(how.read, how.write), file_(std::move(file)), appends_(how.flags & append) {}

  FileType type() override { return FileType::regular_file; }
  FileStatus status() override { return file_->status(); }
  uint16_t flags() override { return appends_ ? append : 0; }

  // Moves the position by what was really read, so it stands still at the end of the file.
  size_t read(Call&, std::span<const iovec> places) override {
    return position_.advance([&](uint64_t& at) {
      size_t size = file_->read(places, at);
      at += size;
      return size;
    });
  }
  size_t write(Call&, std::span<const iovec> places) override {
    return position_.advance([&](uint64_t& at) {
      // append() finds the end and writes under one lock, then puts the new end into `at`. A plain
      // write leaves `at` alone, so it is moved here.
      size_t size = appends_ ? file_->append(places, at) : file_->write(places, at);
      if (!appends_) at += size;
      return size;
    });
  }
  // Reads at the offset given and leaves the position as it was, as write_at does.
  size_t read_at(std::span<const iovec> places, uint64_t offset) override {
    return file_->read(places, offset);
  }
  size_t write_at(std::span<const iovec> places, uint64_t offset) override {
    return file_->write(places, offset);
  }
  uint64_t seek(int64_t offset, int whence) override {
    // The size is fetched at each call, since other descriptors may have changed it.
    return position_.seek(offset, whence, file_->status().size);
  }
  void advise() override {}
  void set_size(uint64_t size) override {
    // What counts is how this descriptor was opened; the same file may be writable through another
    // one.
    if (!writable) throw Errno::badf;
    file_->set_size(size);
  }
  void set_times(const Times& times) override {
    if (!writable) throw Errno::badf;
    file_->set_times(times);
  }

 private:
  const FilePtr file_;
  const bool appends_;
  Position position_;
};

// A folder seen through one descriptor. Several of these can share one MemoryFiles and differ in
// whether they may change it; the tree and its lock live in MemoryFiles.
class MemoryDirectory final : public Tree {
 public:
  MemoryDirectory(FilesPtr files, FolderPtr folder, std::optional<std::string> name, bool writable)
      : Tree(std::move(name)), files_(std::move(files)), folder_(std::move(folder)), writable_(writable) {}

  std::shared_ptr<Descriptor> open(const std::string& path, const OpenFlags& how) override;

  FileStatus status() override { return files_->status(folder_); }
  void set_times(const Times& times) override {
    require_writable();
    files_->set_times(folder_, times);
  }

  void require_writable() override {
    if (!writable_) throw Errno::rofs;
  }
  // The flag is ignored: a node is a file or a folder, so there is no symbolic link to follow.
  FileStatus status_of(Path path, bool) override { return files_->status(files_->find(*folder_, path)); }
  std::string read_link(Path path) override {
    // Looks the path up just for its errors: a missing name gives Errno::noent, while one that
    // exists is no symbolic link and gives Errno::inval.
    files_->find(*folder_, path);
    throw Errno::inval;
  }
  // Neither this nor the changes below ask require_writable; the caller has to do so first, for
  // both trees where there are two.
  void set_times_of(Path path, bool, const Times& times) override {
    files_->set_times(files_->find(*folder_, path), times);
  }
  void make_directory(Path path) override { files_->make_directory(*folder_, path); }
  void remove_directory(Path path) override { files_->remove_directory(*folder_, path); }
  void remove_file(Path path) override { files_->remove_file(*folder_, path); }
  void make_link(Path, Path) override { throw Errno::notsup; }
  void link(Path path, Tree& to, Path new_path) override {
    files_->link(*folder_, path, folder_of(to), new_path);
  }
  void rename(Path path, Tree& to, Path new_path) override {
    files_->rename(*folder_, path, folder_of(to), new_path);
  }

 private:
  Listing read_entries() override { return files_->list(*folder_); }

  // A tree of another kind or over other files gives Errno::xdev, because a node cannot leave its
  // MemoryFiles and one lock has to cover both ends. Two descriptors of the same MemoryFiles pass,
  // even if they were handed out separately.
  MemoryFiles::Folder& folder_of(Tree& tree) const {
    auto* other = dynamic_cast<MemoryDirectory*>(&tree);
    if (!other || other->files_ != files_) throw Errno::xdev;
    return *other->folder_;
  }

  const FilesPtr files_;
  const FolderPtr folder_;
  const bool writable_;
};

std::shared_ptr<Descriptor> MemoryDirectory::open(const std::string& path, const OpenFlags& how) {
  // Comes before the path is looked at, so a read-only tree answers Errno::rofs whether or not the
  // name exists.
  if (how.changes()) require_writable();
  if (how.directory && (how.create || how.truncate || how.write)) throw Errno::inval;
  // create() also returns a file that already exists, unless `exclusive` is set, and refuses
  // folders. A folder can therefore come only from find().
  MemoryFiles::Node node =
      how.create ? files_->create(*folder_, path, how.exclusive) : files_->find(*folder_, path);
  if (auto* folder = std::get_if<FolderPtr>(&node)) {
    // A request for a directory with `append` passes the check above and is refused here.
    if (how.truncate || how.write || how.flags & append) throw Errno::isdir;
    // The opened folder inherits `writable_`, so nothing below a read-only root can be changed. It
    // has no name, unlike the root.
    return std::make_shared<MemoryDirectory>(files_, *folder, std::nullopt, writable_);
  }
  auto& file = std::get<FilePtr>(node);
  if (how.directory) throw Errno::notdir;
  // Waits until the checks on the node are done, so that a refused open empties nothing.
  if (how.truncate) file->set_size(0);
  return std::make_shared<MemoryFile>(file, how);
}

}  // namespace

std::shared_ptr<Descriptor> memory_directory(FilesPtr files, std::string name, bool writable) {
  FolderPtr root = files->root();
  return std::make_shared<MemoryDirectory>(std::move(files), std::move(root), std::move(name), writable);
}

}  // namespace kivo::host
