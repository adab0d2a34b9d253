/*
 * Puts the files of an installation and of extension directories together into one tree in memory.
 * The installation goes in whole; from each directory come only the fixed places where PostgreSQL
 * looks, each packed as an image and added below the same path. A path that two sources claim is
 * an error unless it is a directory in both.
 */
#include "runtime/postgres/extensions.h"

#include <map>

#include "common/error.h"

namespace kivo::postgres {
namespace {

namespace fs = std::filesystem;
using ImagePtr = std::shared_ptr<const host::Image>;

// Where PostgreSQL looks for what belongs to extensions.
const std::string places[] = {"lib/postgresql", "share/postgresql/extension", "share/postgresql/tsearch_data",
                              "share/postgresql/certs", "share/postgresql/proj"};

// Collects images into one tree of files, and remembers for each path where it came from, so that
// a clash can name both sources.
class Merged {
 public:
  // Adds an image below `place`, which has the path of a directory, or is empty for all.
  void add(const ImagePtr& image, const std::string& place, const std::string& source) {
    for (uint32_t i = 0; i < image->count(); ++i) {
      const host::Image::Entry entry = image->entry(i);
      // With the place "lib/postgresql", an entry "a.so" becomes "lib/postgresql/a.so", and the
      // image's own root, whose path is empty, becomes "lib/postgresql" itself.
      std::string path = place;
      if (!path.empty() && !entry.path.empty()) path += "/";
      path += entry.path;
      if (path.empty()) continue;  // the root
      auto [known, added] = known_.try_emplace(path, Known{source, entry.is_file});
      // Two sources may share a directory, which is then made only once, but a file shares its
      // path with nothing, not even with an equal file.
      if (!added && (entry.is_file || known->second.is_file))
        throw Error(path + " is in both " + known->second.source + " and " + source);
      if (entry.is_file)
        files->add(*files->root(), path, image->contents(i), image);
      else if (added)
        files->make_directory(*files->root(), path);
    }
  }

  const std::shared_ptr<host::MemoryFiles> files = std::make_shared<host::MemoryFiles>();

 private:
  // The source that brought the path first; later ones don't replace it.
  struct Known {
    std::string source;
    bool is_file;
  };
  std::map<std::string, Known> known_;
};

void add_directory(Merged& merged, const fs::path& directory) {
  bool any = false;
  for (const std::string& place : places) {
    if (!fs::exists(directory / place)) continue;
    merged.add(host::Image::open(host::write_image(host::pack_directory(directory / place))), place,
               directory.string());
    any = true;
  }
  // One place is enough, but a directory with none is more likely a wrong path than an extension.
  if (any) return;
  std::string missing;
  for (const std::string& place : places) missing += (missing.empty() ? "" : ", ") + place;
  throw Error(directory.string() + ": has none of " + missing);
}

}  // namespace

std::shared_ptr<host::MemoryFiles> add_extensions(const ImagePtr& installation, const std::string& name,
                                                  const std::vector<fs::path>& directories) {
  return within("extension directories", [&] {
    Merged merged;
    merged.add(installation, "", name);
    for (const fs::path& directory : directories) add_directory(merged, directory);
    return merged.files;
  });
}

}  // namespace kivo::postgres
