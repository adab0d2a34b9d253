// Read-only file trees, each in one string of bytes: a guest's program files,
// mapped from a cache file and shared by every guest that uses them.
//
//   auto image = Image::open(write_image(pack_directory("release")));
//   if (auto found = image->find("bin/start")) run(image->contents(*found));
//
// An image holds names, directories and regular files, nothing else. Its entries
// are numbered; 0 is the root.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::host {

class Image {
 public:
  struct Entry {
    std::string_view path;  // from the root, whose own is empty
    uint64_t size, data_offset;
    uint32_t descendants, parent;
    bool is_file;

    std::string_view name() const { return path.substr(path.rfind('/') + 1); }
  };

  // Checks the whole tree, and throws for a damaged one. `owner` keeps `bytes`, which nobody
  // may change, for as long as the image lives.
  static std::shared_ptr<const Image> open(std::string_view bytes, std::shared_ptr<const void> owner);
  static std::shared_ptr<const Image> open(std::string bytes);
  static std::shared_ptr<const Image> map(const std::filesystem::path& file);

  uint32_t count() const { return count_; }
  Entry entry(uint32_t index) const;
  std::optional<uint32_t> find(std::string_view path) const;
  std::string_view contents(uint32_t file) const;  // empty for a directory

  // The entries of one directory, in order of their names:
  //   for (uint32_t i = image.first(dir); i != image.end(dir); i = image.next(i))
  uint32_t first(uint32_t directory) const { return directory + 1; }
  uint32_t next(uint32_t child) const { return child + entry(child).descendants + 1; }
  uint32_t end(uint32_t directory) const { return next(directory); }

  // Their names. Throws when there is no directory of that path.
  std::vector<std::string_view> list(std::string_view path) const;

 private:
  Image(std::string_view bytes, std::shared_ptr<const void> owner);
  void check_tree() const;
  void check_entry(uint32_t index) const;
  void check_place(uint32_t index) const;

  std::shared_ptr<const void> owner_;
  std::string_view index_, names_, data_;
  uint32_t count_;
};

// A tree to be written: its entries in the order of the image, each with its descendants and
// parent, and the contents of all files.
struct ImageBuild {
  struct Entry {
    std::string path;
    uint64_t size = 0, data_offset = 0;
    uint32_t descendants = 0, parent = 0;
    bool is_file = false;
  };
  std::vector<Entry> entries;
  std::string data;
};

std::string write_image(ImageBuild build);

// Everything below a directory of this machine. Symbolic links become what they lead to.
ImageBuild pack_directory(const std::filesystem::path& directory);

}  // namespace kivo::host
