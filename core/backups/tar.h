// The headers of tar archives (GNU's form), one by one, as they stand.
#pragma once

#include <sys/stat.h>

#include <optional>
#include <string>

#include "core/backups/streams.h"

namespace kivo::backups {

class TarWriter {
 public:
  explicit TarWriter(Sink& next) : next_(next) {}

  // The header of an entry, with as many bytes behind it as it says, given to data().
  void begin(const std::string& path, const struct stat& about);
  void data(std::string_view bytes);
  void end();     // of the entry
  void finish();  // of the archive

 private:
  void header(const std::string& path, char type, const struct stat& about);
  Sink& next_;
  std::uint64_t written_ = 0;
};

class TarReader {
 public:
  explicit TarReader(Source& source) : source_(source) {}

  struct Header {
    std::string path;
    char type;  // '0' a file, '5' a directory, 'L' the long path of the next one
    std::uint64_t size;
  };
  // The next one; what is left of the entry before is skipped. None at the archive's end.
  std::optional<Header> next();

  std::size_t read(char* bytes, std::size_t most);  // of the entry; 0 at its end
  std::string read_all();

 private:
  void need(char* bytes, std::size_t size);
  void skip(std::uint64_t size);
  Source& source_;
  std::uint64_t left_ = 0, padding_ = 0;
};

}  // namespace kivo::backups
