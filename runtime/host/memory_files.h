// A file system that lives in this process and vanishes with it. Guests that share one
// see each call done as a whole.
//
// Paths are relative to a directory and never lead above the root. Failures are thrown
// as Errno.
#pragma once

#include <atomic>
#include <map>
#include <string_view>

#include "common/mutex.h"
#include "runtime/host/directory.h"

namespace kivo::host {

class MemoryFiles {
 public:
  class Stamps {
   public:
    Stamps();  // all now
    void change(const Times& times);
    void touch();  // modified now
    void show(FileStatus& status) const;

   private:
    uint64_t accessed_, modified_, changed_;
  };

  // Its contents live on without a name, while somebody holds it.
  class File {
   public:
    static constexpr uint64_t most_bytes = uint64_t{1} << 36, page_size = 8192;

    File(uint64_t device, uint64_t inode, std::shared_ptr<std::atomic<int64_t>> room)  // throws Errno::nospc
        : device_(device), inode_(inode), room_(std::move(room)), itself_(*room_, 1024) {}

    FileStatus status() const;
    size_t read(std::span<const iovec> buffers, uint64_t offset) const;
    size_t write(std::span<const iovec> buffers, uint64_t offset);
    size_t append(std::span<const iovec> buffers, uint64_t& end);  // sets `end` to the new size
    void set_size(uint64_t size);
    void set_times(const Times& times);

   private:
    friend class MemoryFiles;
    struct Taken {
      Taken(std::atomic<int64_t>& room, int64_t size);  // throws Errno::nospc
      ~Taken();
      std::atomic<int64_t>& room;
      const int64_t size;
    };
    struct Page {
      explicit Page(std::atomic<int64_t>& room) : taken(room, sizeof bytes) {}
      const Taken taken;
      char bytes[page_size] = {};
    };
    // Goes through the pages below the buffers: action(buffer bytes, page number, offset in it, size).
    template <class Action>
    void for_each_piece(std::span<const iovec> buffers, uint64_t offset, uint64_t end, Action&& action) const
        REQUIRES_SHARED(lock_);
    size_t write_locked(std::span<const iovec> buffers, uint64_t offset) REQUIRES(lock_);
    void copy_first(char* to, uint64_t offset, size_t size) const REQUIRES_SHARED(lock_);
    void add_links(int count);

    const uint64_t device_, inode_;
    const std::shared_ptr<std::atomic<int64_t>> room_;  // bytes that all files together may still take
    const Taken itself_;                                // with its name: many empty files take room, too
    mutable SharedMutex lock_;
    uint64_t links_ GUARDED_BY(lock_) = 1, size_ GUARDED_BY(lock_) = 0;
    std::vector<std::unique_ptr<Page>> pages_ GUARDED_BY(lock_);  // missing ones are as they were at first
    std::string_view first_ GUARDED_BY(lock_);                    // what it began with; zeros behind that
    std::shared_ptr<const void> owner_ GUARDED_BY(lock_);         // of that
    Stamps stamps_ GUARDED_BY(lock_);
  };

  struct Folder;
  using Node = std::variant<std::shared_ptr<Folder>, std::shared_ptr<File>>;

  // A directory, to be used with the file system it is from.
  struct Folder : std::enable_shared_from_this<Folder> {
    uint64_t inode;
    Folder* parent;  // the root's is itself; null once removed
    std::map<std::string, Node, std::less<>> children;
    Stamps stamps;
  };

  explicit MemoryFiles(int64_t room = INT64_MAX);  // for all files
  ~MemoryFiles();

  const std::shared_ptr<Folder>& root() const { return root_; }

  Node find(Folder& from, std::string_view path) const;
  // The file of that name, made if there is none; `exclusive` refuses one that exists.
  std::shared_ptr<File> create(Folder& from, std::string_view path, bool exclusive);
  // A new file with these contents, which `owner` keeps and nobody changes: it takes memory for what is
  // written to it.
  void add(Folder& from, std::string_view path, std::string_view contents, std::shared_ptr<const void> owner);

  void make_directory(Folder& from, std::string_view path);
  void remove_directory(Folder& from, std::string_view path);
  void remove_file(Folder& from, std::string_view path);
  void link(Folder& from, std::string_view path, Folder& to, std::string_view new_path);
  void rename(Folder& from, std::string_view path, Folder& to, std::string_view new_path);

  FileStatus status(const Node& node) const;
  void set_times(const Node& node, const Times& times);
  std::vector<DirectoryEntry> list(const Folder& folder) const;

 private:
  struct Place;
  Node walk(Folder& from, std::string_view path) const REQUIRES_SHARED(lock_);
  Place find_place(Folder& from, std::string_view path) const REQUIRES_SHARED(lock_);

  const uint64_t device_;
  const std::shared_ptr<std::atomic<int64_t>> room_;
  mutable SharedMutex lock_;  // around all folders
  uint64_t files_made_ GUARDED_BY(lock_) = 0, folders_made_ GUARDED_BY(lock_) = 0;
  std::shared_ptr<Folder> root_;
};

// The same files as in the image, for as long as nobody changes them.
std::shared_ptr<MemoryFiles> memory_copy(const std::shared_ptr<const Image>& image);

// The root, as a guest finds it under the path `name`.
std::shared_ptr<Descriptor> memory_directory(std::shared_ptr<MemoryFiles> files, std::string name,
                                             bool writable);

}  // namespace kivo::host
