// The directories and files of an image, as descriptors of a guest.
#include <cstring>

#include "common/text.h"
#include "runtime/host/directory.h"
#include "runtime/host/image.h"
#include "runtime/host/position.h"

namespace kivo::host {
namespace {

using ImagePtr = std::shared_ptr<const Image>;

// No permissions, owners or times are kept in images.
FileStatus status_in(const Image& image, uint32_t index) {
  Image::Entry entry = image.entry(index);
  auto type = entry.is_file ? FileType::regular_file : FileType::directory;
  // The root, index 0, has inode 1. read_entries() computes inodes the same way, and the two must
  // agree for a listing to match status().
  return {.inode = uint64_t{index} + 1, .type = type, .links = 1, .size = entry.size};
}

class ImageFile final : public Descriptor {
 public:
  ImageFile(ImagePtr image, uint32_t index, bool readable)
      : Descriptor(readable, false), image_(std::move(image)), index_(index) {}

  FileType type() override { return FileType::regular_file; }
  FileStatus status() override { return status_in(*image_, index_); }

  // Moves the position by what read_at() copied, so a read at the end returns 0 and leaves it in
  // place.
  size_t read(Call&, std::span<const iovec> places) override {
    return position_.advance([&](uint64_t& at) {
      size_t size = read_at(places, at);
      at += size;
      return size;
    });
  }
  size_t read_at(std::span<const iovec> places, uint64_t offset) override {
    std::string_view contents = image_->contents(index_);
    // An offset beyond the end is cut to the size, as substr() would throw. With 5 bytes, offset 3
    // and places of 1 and 4 bytes, each place gets one byte and 2 is returned.
    std::string_view left = contents.substr(std::min<uint64_t>(offset, contents.size()));
    size_t done = 0;
    for (const iovec& place : places) {
      size_t size = std::min(place.iov_len, left.size());
      // An empty place may have a null base, which memcpy() must not be given even for 0 bytes.
      if (size) std::memcpy(place.iov_base, left.data(), size);
      left.remove_prefix(size);
      done += size;
    }
    return done;
  }
  uint64_t seek(int64_t offset, int whence) override {
    return position_.seek(offset, whence, image_->contents(index_).size());
  }
  void advise() override {}
  void set_size(uint64_t) override { throw Errno::rofs; }
  void set_times(const Times&) override { throw Errno::rofs; }

 private:
  const ImagePtr image_;
  const uint32_t index_;
  Position position_;
};

class ImageDirectory final : public Tree {
 public:
  ImageDirectory(ImagePtr image, uint32_t index, std::optional<std::string> name)
      : Tree(std::move(name)), image_(std::move(image)), index_(index) {}

  std::shared_ptr<Descriptor> open(const std::string& path, const OpenFlags& how) override {
    // Asked before the lookup, so an open that would change something fails with rofs even where
    // the path does not exist.
    if (how.changes()) throw Errno::rofs;
    uint32_t found = find(path);
    if (!image_->entry(found).is_file) return std::make_shared<ImageDirectory>(image_, found, std::nullopt);
    if (how.directory) throw Errno::notdir;
    return std::make_shared<ImageFile>(image_, found, how.read);
  }

  FileStatus status() override { return status_in(*image_, index_); }
  void set_times(const Times&) override { throw Errno::rofs; }

  FileStatus status_of(Path path, bool) override { return status_in(*image_, find(path)); }
  std::string read_link(Path path) override {
    // Called for its errors alone: a missing path gives noent. One that exists is a file or a
    // directory, not a link, hence inval.
    find(path);
    throw Errno::inval;
  }

 private:
  uint32_t find(std::string_view path) const;

  Listing read_entries() override {
    auto inode = [](uint32_t index) { return uint64_t{index} + 1; };
    // pack_directory() gives the root parent 0, so ".." there is the root itself.
    Listing entries{{".", inode(index_), FileType::directory},
                    {"..", inode(image_->entry(index_).parent), FileType::directory}};
    for (uint32_t i = image_->first(index_); i != image_->end(index_); i = image_->next(i))
      entries.push_back({std::string(image_->entry(i).name()), inode(i), status_in(*image_, i).type});
    return entries;
  }

  const ImagePtr image_;
  const uint32_t index_;
};

// Walks from this directory one name at a time and returns the index reached. From the root,
// "a/../b" finds "a", goes back to index 0 through its parent, then looks up "b".
uint32_t ImageDirectory::find(std::string_view path) const {
  if (path.empty()) throw Errno::noent;
  if (path.starts_with('/')) throw Errno::perm;
  uint32_t found = index_;
  for (const std::string_view name : split(path, '/')) {
    Image::Entry entry = image_->entry(found);
    // Checked before "." and empty names are skipped, so "file/." fails with notdir.
    if (entry.is_file) throw Errno::notdir;
    if (name.empty() || name == ".") continue;
    if (name == "..") {
      found = entry.parent;
      continue;
    }
    // Image paths are complete from the root, without a leading slash. Below entry "a" the name
    // "deep" becomes "a/deep", while below the root it stays "deep".
    auto child = image_->find(found ? std::string(entry.path).append("/").append(name) : std::string(name));
    if (!child) throw Errno::noent;
    found = *child;
  }
  return found;
}

}  // namespace

std::shared_ptr<Descriptor> image_directory(std::shared_ptr<const Image> image, std::string name) {
  return std::make_shared<ImageDirectory>(std::move(image), 0, std::move(name));
}

}  // namespace kivo::host
