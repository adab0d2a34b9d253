// The Studio's pages: a folder of files with a manifest that names each with its digest.
//
//   manifest.json
//   {"format":"kivo-desktop-static-studio","apiVersion":1,"studio":VERSION,"files":{NAME:SHA-256}}
//   studio/public/  the files, with _shell.html among them, which the pages begin with
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "common/async/permits.h"
#include "common/mutex.h"

namespace kivo::studio {

// A bundle that was whole when it was opened. Never changes.
struct Assets {
  std::filesystem::path directory;  // of the files
  std::string version;
  std::map<std::string, std::string> files;  // name and digest

  // Reads every file. Throws an Error for whatever is missing, changed or not where it should be.
  static std::shared_ptr<const Assets> open(const std::filesystem::path& bundle);

  // The file that answers this path of a URL, decoded and without its first "/". Addresses within the pages
  // are answered by the shell.
  std::optional<std::string> file_for(const std::string& path) const;
};

// The bundle as it stands, for all who serve it.
class Bundle {
 public:
  // Opens it: call it on the blocking pool. A broken bundle isn't an error here.
  explicit Bundle(std::filesystem::path directory);

  std::shared_ptr<const Assets> assets() const;  // none while the bundle is broken
  std::uint64_t failures() const;

  // Opens it again. Throws when that fails, and when another call is doing so.
  Task<> retry();

 private:
  void take(std::shared_ptr<const Assets> assets);

  const std::filesystem::path directory_;
  Permits retries_{1};
  mutable Mutex mutex_;
  std::shared_ptr<const Assets> assets_ GUARDED_BY(mutex_);
  std::uint64_t failures_ GUARDED_BY(mutex_) = 0;
};

}  // namespace kivo::studio
