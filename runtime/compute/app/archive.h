// A .tar.gz, read from front to back.
//
//   Archive archive("app.tar.gz");
//   while (auto entry = archive.next())
//     if (entry->is_file) keep(entry->path, archive.content());
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

namespace kivo::compute {

class Archive {
 public:
  // Everything throws an Error for what can't be read or isn't understood.
  explicit Archive(const std::filesystem::path& path);

  struct Entry {
    std::string path;
    std::uint64_t size;
    unsigned permissions;
    bool is_file;  // no directory, link or device
  };
  std::optional<Entry> next();

  // Of the entry that next() gave last, once. Memory for all of it is taken at once: look at its size before.
  std::string content();

 private:
  std::string read(std::uint64_t size);
  std::string read_content(std::uint64_t size);
  std::uint64_t read_some(char* place, std::uint64_t size);

  struct Close {
    void operator()(void* file) const;
  };
  std::unique_ptr<void, Close> file_;
  std::uint64_t size_ = 0;  // of content that hasn't been read
};

}  // namespace kivo::compute
