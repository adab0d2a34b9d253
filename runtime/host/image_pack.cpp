// Packing a directory of this machine as an image.
#include <algorithm>
#include <fstream>

#include "common/error.h"
#include "common/text.h"
#include "runtime/host/image.h"

namespace kivo::host {
namespace {

namespace fs = std::filesystem;

class Packer {
 public:
  ImageBuild build;

  // Adds an entry, and all that lies below it.
  void add(const fs::path& source, std::string path, uint32_t parent) {
    if (!is_utf8(path)) throw Error("the name of " + source.string() + " is not UTF-8");
    // The entry is kept by index, since entries added below it may move the vector's storage.
    uint32_t index = build.entries.size();
    build.entries.push_back({std::move(path), 0, 0, 0, parent, false});
    if (fs::is_regular_file(source)) {
      add_contents(source, build.entries[index]);
    } else if (fs::is_directory(source)) {
      add_children(source, index);
      // Whatever was added since this entry lies below it. For a root at 0 and 4 entries in all,
      // that is 4 - 0 - 1 = 3.
      build.entries[index].descendants = build.entries.size() - index - 1;
    } else {
      throw Error(source.string() + " is neither a directory nor a file");
    }
  }

 private:
  void add_contents(const fs::path& source, ImageBuild::Entry& entry) {
    std::ifstream file(source, std::ios::binary);
    entry.is_file = true;
    entry.data_offset = build.data.size();
    build.data.resize(entry.data_offset + fs::file_size(source));
    file.read(build.data.data() + entry.data_offset, build.data.size() - entry.data_offset);
    entry.size = file.gcount();
    // Refuses a file that could not be opened, or that shrank after its size was taken.
    if (!file || entry.data_offset + entry.size != build.data.size())
      throw Error("cannot read " + source.string());
  }

  void add_children(const fs::path& source, uint32_t index) {
    fs::path itself = fs::canonical(source);
    // Canonical paths see through links. As open_ holds just the directories on the way down, two
    // links to one directory are both packed, but a link to a directory still being packed is an
    // error.
    if (std::find(open_.begin(), open_.end(), itself) != open_.end())
      throw Error(source.string() + " leads back to a directory that holds it");
    open_.push_back(std::move(itself));
    std::vector<std::string> names;
    for (const auto& child : fs::directory_iterator(source)) names.push_back(child.path().filename());
    // Sorting each level, with every subtree added right behind its directory, gives the path
    // order that images must have.
    std::sort(names.begin(), names.end());
    std::string prefix = index ? build.entries[index].path + "/" : "";
    for (const auto& name : names) add(source / name, prefix + name, index);
    open_.pop_back();
  }

  std::vector<fs::path> open_;  // the directories being packed, outermost first
};

}  // namespace

ImageBuild pack_directory(const fs::path& directory) {
  Packer packer;
  // add() by itself would accept a single file as the root.
  if (!fs::is_directory(directory)) throw Error(directory.string() + " is not a directory");
  packer.add(directory, "", 0);
  return std::move(packer.build);
}

}  // namespace kivo::host
