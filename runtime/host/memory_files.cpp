/*
 * Keeps a tree of folders and files in memory. A path goes through walk(), which resolves all of
 * it, or find_place(), which stops before the last name so that it can be made, replaced or
 * removed. The lock of MemoryFiles guards names, parents and folder times; each File has its own
 * for contents, links and times. Where both are held, the tree's is taken first. Contents lie in
 * pages made on the first write; until then a file reads from a borrowed text, or as zeros.
 */
#include "runtime/host/memory_files.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "common/text.h"
#include "runtime/host/image.h"

namespace kivo::host {
namespace {

// Checked where a name is made; a longer one in a lookup is simply not found.
constexpr size_t longest_name = 255;
constexpr uint64_t folders = uint64_t{1} << 40;  // inode numbers above this; files count from 1

uint64_t now() {
  auto time = std::chrono::system_clock::now().time_since_epoch();
  // A clock before 1970 would give a negative number, which would turn huge without the sign.
  return std::max<int64_t>(0, std::chrono::duration_cast<std::chrono::nanoseconds>(time).count());
}

// Sets the number given or the current time; with anything else the time stays as it is.
void set(uint64_t& time, const Times::Change& change) {
  if (auto* value = std::get_if<uint64_t>(&change)) time = *value;
  if (std::holds_alternative<Times::Now>(change)) time = now();
}

uint64_t next_device() {
  static std::atomic<uint64_t> last = 0;
  return ++last;
}

void require(bool holds, Errno otherwise) {
  if (!holds) throw otherwise;
}

}  // namespace

// ---------------------------------------------------------------------- Times

MemoryFiles::Stamps::Stamps() : accessed_(now()), modified_(accessed_), changed_(accessed_) {}

void MemoryFiles::Stamps::change(const Times& times) {
  set(accessed_, times.accessed);
  set(modified_, times.modified);
  // Set on each change, even when both other times stay: guests cannot choose this one.
  changed_ = now();
}

void MemoryFiles::Stamps::touch() { modified_ = changed_ = now(); }

void MemoryFiles::Stamps::show(FileStatus& status) const {
  status.accessed = accessed_;
  status.modified = modified_;
  // No creation time is kept; the field carries the last change.
  status.created = changed_;
}

// ---------------------------------------------------------------------- Files

MemoryFiles::File::Taken::Taken(std::atomic<int64_t>& given, int64_t size) : room(given), size(size) {
  // fetch_sub returns the room from before. With 60 left and 100 wanted it returns 60 and leaves
  // -40, which is why the counter is signed.
  if (room.fetch_sub(size) >= size) return;
  // Has to be given back by hand, as no destructor runs for an object whose constructor throws.
  room += size;
  throw Errno::nospc;
}

// Gives the room back when the page goes, so the counter has to outlive the page.
MemoryFiles::File::Taken::~Taken() { room += size; }

FileStatus MemoryFiles::File::status() const {
  ReadLock lock(lock_);
  FileStatus status{device_, inode_, FileType::regular_file, links_, size_};
  stamps_.show(status);
  return status;
}

// Cuts the range from `offset` to `end` into pieces that each lie in one buffer and one page, and
// calls the action with the host address, page, start within it and size. If pages had 4096 bytes,
// 200 bytes at offset 4000 would become 96 at the end of page 0 and 104 at the start of page 1.
template <class Action>
void MemoryFiles::File::for_each_piece(std::span<const iovec> buffers, uint64_t offset, uint64_t end,
                                       Action&& action) const {
  for (const iovec& buffer : buffers) {
    auto* at = static_cast<char*>(buffer.iov_base);
    for (size_t left = buffer.iov_len; left > 0 && offset < end;) {
      size_t start = offset % page_size;
      size_t size = std::min<uint64_t>({left, page_size - start, end - offset});
      action(at, offset / page_size, start, size);
      at += size, left -= size, offset += size;
    }
  }
}

// The size is the limit, so a read at or past the end returns 0 and touches no buffer.
size_t MemoryFiles::File::read(std::span<const iovec> buffers, uint64_t offset) const {
  ReadLock lock(lock_);
  size_t done = 0;
  for_each_piece(buffers, offset, size_,
                 [&](char* to, uint64_t page, size_t start, size_t size) REQUIRES_SHARED(lock_) {
                   // A page can be missing because nothing was written there yet, or because the
                   // file was made longer without one.
                   if (page < pages_.size() && pages_[page])
                     std::memcpy(to, pages_[page]->bytes + start, size);
                   else
                     copy_first(to, page * page_size + start, size);
                   done += size;
                 });
  return done;
}

// Fills `size` bytes from the borrowed text and the rest with zeros. With a text of 10 bytes,
// offset 8 and size 5 give 2 bytes and 3 zeros. The offset is capped because substr throws beyond
// the end.
void MemoryFiles::File::copy_first(char* to, uint64_t offset, size_t size) const {
  const std::string_view known = first_.substr(std::min<uint64_t>(offset, first_.size()), size);
  known.copy(to, known.size());
  std::memset(to + known.size(), 0, size - known.size());
}

size_t MemoryFiles::File::write(std::span<const iovec> buffers, uint64_t offset) {
  WriteLock lock(lock_);
  return write_locked(buffers, offset);
}

// One lock covers finding the end and writing there, so two appends cannot land on the same place.
// `end` returns where this one stopped.
size_t MemoryFiles::File::append(std::span<const iovec> buffers, uint64_t& end) {
  WriteLock lock(lock_);
  size_t done = write_locked(buffers, size_);
  end = size_;
  return done;
}

// The caller holds the lock for writing. Either all bytes are written or an error is thrown.
size_t MemoryFiles::File::write_locked(std::span<const iovec> buffers, uint64_t offset) {
  uint64_t total = 0;
  for (const iovec& buffer : buffers) total += buffer.iov_len;
  // Written as a subtraction because offset + total could wrap around for a huge offset.
  require(offset <= most_bytes && total <= most_bytes - offset, Errno::fbig);
  // Writing nothing changes neither times nor size, even past the end. It also keeps `end - 1`
  // below from wrapping at 0.
  if (total == 0) return 0;
  uint64_t end = offset + total;
  try {  // all pages first, so that a write without memory changes nothing
    if (pages_.size() * page_size < end) pages_.resize((end - 1) / page_size + 1);
    for (uint64_t page = offset / page_size; page * page_size < end; ++page)
      if (!pages_[page]) {
        // Throws Errno::nospc when the room is used up, which passes through the catch below.
        pages_[page] = std::make_unique<Page>(*room_);
        // The whole page is filled, so the bytes around the written ones keep their values. Pages
        // left behind by a write that then fails read just as before.
        copy_first(pages_[page]->bytes, page * page_size, page_size);
      }
  } catch (const std::bad_alloc&) {
    throw Errno::nomem;
  }
  // Cannot fail any more: every page in the range exists by now.
  for_each_piece(buffers, offset, end,
                 [&](char* from, uint64_t page, size_t start, size_t size)
                     REQUIRES_SHARED(lock_) { std::memcpy(pages_[page]->bytes + start, from, size); });
  // A write inside the file must not shorten it.
  size_ = std::max(size_, end);
  stamps_.touch();
  return total;
}

// Growing makes no pages and takes no room; the new bytes read as zeros. Shrinking has to wipe
// what it cuts off, or a later growth would bring the old bytes back.
void MemoryFiles::File::set_size(uint64_t size) {
  WriteLock lock(lock_);
  require(size <= most_bytes, Errno::fbig);
  if (size < size_) {
    // Rounds up, so a page that is cut in the middle stays.
    pages_.resize(std::min<size_t>(pages_.size(), (size + page_size - 1) / page_size));
    size_t rest = size % page_size, last = size / page_size;
    // Clears the rest of that page. If pages had 4096 bytes, a new size of 5000 would keep two and
    // clear the second from byte 904.
    if (rest && last < pages_.size() && pages_[last])
      std::memset(pages_[last]->bytes + rest, 0, page_size - rest);
    // The borrowed text is cut too, as missing pages are still filled from it.
    first_ = first_.substr(0, size);
  }
  size_ = size;
  stamps_.touch();
}

void MemoryFiles::File::set_times(const Times& times) {
  WriteLock lock(lock_);
  stamps_.change(times);
}

void MemoryFiles::File::add_links(int count) {
  WriteLock lock(lock_);
  links_ += count;
  // Empty times leave access and modification alone and mark just the change.
  stamps_.change({});
}

// ------------------------------------------------------------------ Directories

// Where a path's last component stands, or would stand.
struct MemoryFiles::Place {
  // A plain reference: a Place is good only while the tree's lock is held.
  Folder& folder;
  std::string name;
  bool trailing_slash;

  // Such a path names a folder that already has a name elsewhere, so it cannot be made, removed or
  // moved by it.
  bool names_self() const { return name == "." || name == ".."; }
  Node* node() const {
    auto found = folder.children.find(name);
    return found == folder.children.end() ? nullptr : &found->second;
  }
  Folder* child_folder() const { return folder_of(node()); }
  std::shared_ptr<File> child_file() const {
    auto* file = node() ? std::get_if<std::shared_ptr<File>>(node()) : nullptr;
    return file ? *file : nullptr;
  }
  // Replaces an existing node without asking, as rename() needs. Other callers check first that
  // the name is free.
  void put(Node node) {
    folder.children.insert_or_assign(name, std::move(node));
    folder.stamps.touch();
  }
  void remove() {
    folder.children.erase(name);
    folder.stamps.touch();
  }

  // Null for a file as well as for no node, so callers can chain it without a check.
  static Folder* folder_of(Node* node) {
    auto* folder = node ? std::get_if<std::shared_ptr<Folder>>(node) : nullptr;
    return folder ? folder->get() : nullptr;
  }
};

MemoryFiles::MemoryFiles(int64_t room)
    : device_(next_device()),
      room_(std::make_shared<std::atomic<int64_t>>(room)),
      root_(std::make_shared<Folder>()) {
  root_->inode = folders + ++folders_made_;  // never 0, also for guests with numbers of 32 bits
  // The root is its own parent: ".." stays there, and a climb knows where to stop. A null parent,
  // in contrast, marks a folder that was removed.
  root_->parent = root_.get();
}

// Folder by folder, as a guest can nest them deeper than a recursion may go.
MemoryFiles::~MemoryFiles() {
  std::vector<Node> left{std::move(root_)};
  while (!left.empty()) {
    Node node = std::move(left.back());
    left.pop_back();
    // Takes the children out before the folder goes, so each one is destroyed empty and no
    // destructor calls the next.
    if (Folder* folder = Place::folder_of(&node))
      for (auto& [name, child] : std::exchange(folder->children, {})) left.push_back(std::move(child));
  }
}

// The caller holds the lock, for reading at least.
MemoryFiles::Node MemoryFiles::walk(Folder& from, std::string_view path) const {
  require(!path.starts_with('/'), Errno::perm);
  // Someone may still have a folder open that has been removed; nothing can be found from it.
  require(!path.empty() && from.parent, Errno::noent);
  Node node = from.shared_from_this();
  for (const std::string_view name : split(path, '/')) {
    Folder* folder = Place::folder_of(&node);
    // Stands before the test for an empty name, so that "file/" fails although nothing follows the
    // slash.
    require(folder, Errno::notdir);
    if (name.empty() || name == ".") continue;
    if (name == "..") {
      node = folder->parent->shared_from_this();
    } else {
      auto child = folder->children.find(name);
      require(child != folder->children.end(), Errno::noent);
      node = Node(child->second);
    }
  }
  return node;
}

// For "a/b//" it walks "a/", keeps the name "b" and notes the trailing slash. The last name need
// not exist, but all folders before it must. The caller holds the lock.
MemoryFiles::Place MemoryFiles::find_place(Folder& from, std::string_view path) const {
  require(!path.empty(), Errno::noent);
  // Also turns away a path of slashes alone, for which there would be no last name below.
  require(!path.starts_with('/'), Errno::perm);
  size_t end = path.find_last_not_of('/') + 1;
  size_t name = path.rfind('/', end - 1) + 1;
  Node parent = walk(from, name ? path.substr(0, name) : ".");
  // The reference outlives `parent` because the tree holds the folder too, and the caller's lock
  // keeps it there.
  return {*Place::folder_of(&parent), std::string(path.substr(name, end - name)), end < path.size()};
}

MemoryFiles::Node MemoryFiles::find(Folder& from, std::string_view path) const {
  ReadLock lock(lock_);
  return walk(from, path);
}

std::shared_ptr<MemoryFiles::File> MemoryFiles::create(Folder& from, std::string_view path, bool exclusive) {
  WriteLock lock(lock_);
  Place place = find_place(from, path);
  // "." and ".." always lead to a folder, though no child has such a name.
  bool is_folder = place.names_self() || place.child_folder();
  require(!exclusive || !(is_folder || place.node()), Errno::exist);
  require(!is_folder, Errno::isdir);
  // An existing file is returned with its contents; emptying it is left to the caller.
  if (auto file = place.child_file()) {
    require(!place.trailing_slash, Errno::notdir);
    return file;
  }
  // A slash at the end asks for a folder, which this call does not make.
  require(!place.trailing_slash, Errno::isdir);
  require(place.name.size() <= longest_name, Errno::nametoolong);
  auto file = std::make_shared<File>(device_, ++files_made_, room_);
  place.put(file);
  return file;
}

void MemoryFiles::add(Folder& from, std::string_view path, std::string_view contents,
                      std::shared_ptr<const void> owner) {
  // Exclusive, so a second file under the same path throws Errno::exist instead of replacing the
  // first.
  const auto file = create(from, path, true);
  WriteLock lock(file->lock_);
  // Not copied: the text stays with `owner`, which the file keeps alive. It takes none of the room
  // until a write makes pages.
  file->first_ = contents;
  file->owner_ = std::move(owner);
  file->size_ = contents.size();
}

void MemoryFiles::make_directory(Folder& from, std::string_view path) {
  WriteLock lock(lock_);
  Place place = find_place(from, path);
  require(!place.names_self() && !place.node(), Errno::exist);
  require(place.name.size() <= longest_name, Errno::nametoolong);
  auto folder = std::make_shared<Folder>();
  folder->inode = folders + ++folders_made_;
  // Not an owning pointer, as parent and child would then keep each other alive. It cannot dangle:
  // a folder is removed only when empty.
  folder->parent = &place.folder;
  place.put(std::move(folder));
}

void MemoryFiles::remove_directory(Folder& from, std::string_view path) {
  WriteLock lock(lock_);
  Place place = find_place(from, path);
  require(place.name != ".", Errno::inval);
  require(place.name != "..", Errno::notempty);
  require(place.node(), Errno::noent);
  Folder* folder = place.child_folder();
  require(folder, Errno::notdir);
  require(folder->children.empty(), Errno::notempty);
  // Tells those who still have the folder open that it is gone: lookups, status and listing then
  // give Errno::noent.
  folder->parent = nullptr;
  place.remove();
}

void MemoryFiles::remove_file(Folder& from, std::string_view path) {
  WriteLock lock(lock_);
  Place place = find_place(from, path);
  require(!place.names_self(), Errno::isdir);
  require(place.node(), Errno::noent);
  auto file = place.child_file();
  require(file != nullptr, Errno::isdir);
  require(!place.trailing_slash, Errno::notdir);
  // Only the name goes. Whoever has the file open can go on using it and sees one link fewer.
  file->add_links(-1);
  place.remove();
}

void MemoryFiles::link(Folder& from, std::string_view path, Folder& to, std::string_view new_path) {
  WriteLock lock(lock_);
  Place source = find_place(from, path), target = find_place(to, new_path);
  require(!source.names_self(), Errno::perm);
  require(!target.names_self(), Errno::exist);
  require(target.name.size() <= longest_name, Errno::nametoolong);
  require(source.node(), Errno::noent);
  auto file = source.child_file();
  // A folder has one parent, so it cannot have a second name.
  require(file != nullptr, Errno::perm);
  require(!source.trailing_slash, Errno::notdir);
  require(!target.node(), Errno::exist);
  // Takes the file's lock while the tree's is held. The reverse order elsewhere could lock two
  // threads up.
  file->add_links(+1);
  target.put(file);
}

// All checks come before the first change, so a refused rename leaves the tree as it was.
void MemoryFiles::rename(Folder& from, std::string_view path, Folder& to, std::string_view new_path) {
  WriteLock lock(lock_);
  Place source = find_place(from, path), target = find_place(to, new_path);
  require(!source.names_self() && !target.names_self(), Errno::inval);
  require(target.name.size() <= longest_name, Errno::nametoolong);
  require(source.node(), Errno::noent);
  // A copy, because source.remove() destroys the entry it came from.
  Node moved = *source.node();
  Folder *folder = source.child_folder(), *replaced = target.child_folder();
  require(folder || !(source.trailing_slash || target.trailing_slash), Errno::notdir);
  // Both paths lead to the same node, perhaps through two links of one file. Nothing happens then,
  // and both names stay.
  if (target.node() && *target.node() == moved) return;
  if (folder) {
    require(!target.child_file(), Errno::notdir);
    require(!replaced || replaced->children.empty(), Errno::notempty);
    // Climbs from the target to the root, to refuse moving a folder into itself. For "a" to
    // "a/b/c" it starts at "b", meets "a" and throws; otherwise that part of the tree would hang
    // on itself alone.
    for (Folder* above = &target.folder;; above = above->parent) {
      require(above != folder, Errno::inval);
      if (above == above->parent) break;
    }
    folder->parent = &target.folder;
  } else {
    require(!replaced, Errno::isdir);
  }
  if (replaced) replaced->parent = nullptr;
  // Has to come before put(), which overwrites the entry and with it the way to the old file.
  if (auto file = target.child_file()) file->add_links(-1);
  source.remove();
  target.put(std::move(moved));
}

FileStatus MemoryFiles::status(const Node& node) const {
  // A file answers under its own lock, so the tree's is not needed.
  if (auto* file = std::get_if<std::shared_ptr<File>>(&node)) return (*file)->status();
  ReadLock lock(lock_);
  const Folder& folder = *std::get<std::shared_ptr<Folder>>(node);
  require(folder.parent, Errno::noent);
  uint64_t below = std::count_if(folder.children.begin(), folder.children.end(), [](auto& child) {
    return std::holds_alternative<std::shared_ptr<Folder>>(child.second);
  });
  // Counted as Unix does: the folder's name, its own "." and the ".." of each folder inside. Three
  // folders inside make 5.
  FileStatus status{device_, folder.inode, FileType::directory, 2 + below};
  folder.stamps.show(status);
  return status;
}

void MemoryFiles::set_times(const Node& node, const Times& times) {
  if (auto* file = std::get_if<std::shared_ptr<File>>(&node)) return (*file)->set_times(times);
  WriteLock lock(lock_);
  Folder& folder = *std::get<std::shared_ptr<Folder>>(node);
  require(folder.parent, Errno::noent);
  folder.stamps.change(times);
}

std::vector<DirectoryEntry> MemoryFiles::list(const Folder& folder) const {
  ReadLock lock(lock_);
  require(folder.parent, Errno::noent);
  // In the root, ".." shows the root's own number, as it is its own parent.
  std::vector<DirectoryEntry> entries{{".", folder.inode, FileType::directory},
                                      {"..", folder.parent->inode, FileType::directory}};
  for (const auto& [name, child] : folder.children)
    if (auto* file = std::get_if<std::shared_ptr<File>>(&child))
      entries.push_back({name, (*file)->inode_, FileType::regular_file});
    else
      entries.push_back({name, std::get<std::shared_ptr<Folder>>(child)->inode, FileType::directory});
  return entries;
}

// Gives an image's files a tree that can be changed, without copying their contents: each file
// borrows its text and holds the image. The image has to list a folder before what lies in it, as
// missing parents are not made.
std::shared_ptr<MemoryFiles> memory_copy(const std::shared_ptr<const Image>& image) {
  auto files = std::make_shared<MemoryFiles>();
  for (uint32_t i = 1; i < image->count(); ++i) {  // 0 is the root
    const Image::Entry entry = image->entry(i);
    if (entry.is_file)
      files->add(*files->root(), entry.path, image->contents(i), image);
    else
      files->make_directory(*files->root(), entry.path);
  }
  return files;
}

}  // namespace kivo::host
