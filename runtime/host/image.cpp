/*
 * Reads and writes file trees packed into one string: a header, an index of fixed-size records,
 * the paths, then the contents of the files. Opening finds the three regions and checks every
 * entry once, in order, so that later lookups can follow the numbers in the records without
 * checking again. Lookups search the index by halves, which rests on its order, and listings skip
 * whole subtrees by their counts of descendants. What they return are views into the bytes, which
 * the image's owner keeps alive. Writing lays out the same regions but takes the order and numbers
 * of the entries as given.
 */
#include "runtime/host/image.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "common/error.h"
#include "common/files.h"
#include "common/text.h"

namespace kivo::host {
namespace {

// As they lie in the file, little-endian and without padding.
struct [[gnu::packed]] Header {
  char magic[8];
  uint32_t version, entry_count;
  uint64_t index_offset, names_offset, names_length, data_offset, data_length;
};
struct [[gnu::packed]] Record {
  // Both offsets in a record count from the start of their region, not of the image.
  uint32_t name_offset, name_length;
  uint64_t size, data_offset;
  // `descendants` counts everything below a directory at any depth, so the next sibling is at
  // index + descendants + 1.
  uint32_t descendants, parent, kind;
};
static_assert(sizeof(Header) == 56 && sizeof(Record) == 36);

constexpr char magic[8] = "KIVOIMG";
constexpr uint32_t directory_kind = 1, file_kind = 2;
constexpr uint64_t most_in_32_bits = std::numeric_limits<uint32_t>::max();

// `number` must be below the entry count; nothing here checks it.
Record record_at(std::string_view index, uint32_t number) {
  Record record;
  // Copied rather than cast, because the bytes need not be aligned for a Record.
  std::memcpy(&record, index.data() + size_t{number} * sizeof record, sizeof record);
  return record;
}

std::string_view region(std::string_view bytes, uint64_t offset, uint64_t length, const char* name) {
  // Subtracts instead of adding, since the sum could wrap: offset 10 with length 2^64 - 1 would
  // come to 9 and seem to fit.
  if (offset > bytes.size() || length > bytes.size() - offset)
    throw Error("the image's " + std::string(name) + " lies outside the image");
  return bytes.substr(offset, length);
}

// The order of the index: by components, so that "a/b" comes before "a-b" and
// whatever lies below a directory directly follows it.
int compare(std::string_view a, std::string_view b) {
  auto [x, y] = std::mismatch(a.begin(), a.end(), b.begin(), b.end());
  // One path begins the other, or they are equal. "a" against "a/b" gives 0 - 1 = -1, so a
  // directory comes before what it holds.
  if (x == a.end() || y == b.end()) return int(x != a.end()) - int(y != b.end());
  // '-' is the smaller byte, yet "a/b" must come before "a-b", or "a-b" would stand in the middle
  // of the subtree of "a".
  if (*x == '/' || *y == '/') return *x == '/' ? -1 : 1;
  // Plain char may be signed, which would put the bytes of non-ASCII characters before the ASCII
  // ones.
  return static_cast<unsigned char>(*x) < static_cast<unsigned char>(*y) ? -1 : 1;
}

bool lies_below(std::string_view path, std::string_view directory) {
  // The slash is needed: "ab" begins with "a" but does not lie below it.
  return path.size() > directory.size() && path.starts_with(directory) && path[directory.size()] == '/';
}

std::string_view parent_path(std::string_view path) {
  size_t slash = path.rfind('/');
  return slash == path.npos ? "" : path.substr(0, slash);
}

void require(bool holds, const char* fault) {
  if (!holds) throw Error(fault);
}

}  // namespace

std::shared_ptr<const Image> Image::open(std::string_view bytes, std::shared_ptr<const void> owner) {
  return std::shared_ptr<const Image>(new Image(bytes, std::move(owner)));
}

std::shared_ptr<const Image> Image::open(std::string bytes) {
  auto owner = std::make_shared<const std::string>(std::move(bytes));
  // The view is taken from the string in its final place; one taken before the move could point
  // into a short string's old buffer.
  return open(*owner, owner);
}

std::shared_ptr<const Image> Image::map(const std::filesystem::path& file) {
  const files::Mapping mapping = files::map(file);
  return open(mapping.content, mapping.owner);
}

Image::Image(std::string_view bytes, std::shared_ptr<const void> owner) : owner_(std::move(owner)) {
  Header header;
  if (bytes.size() < sizeof header || std::memcmp(bytes.data(), magic, sizeof magic) != 0)
    throw Error("not an image: bad magic");
  std::memcpy(&header, bytes.data(), sizeof header);
  if (header.version != 1) throw Error("unsupported image version " + std::to_string(header.version));
  count_ = header.entry_count;
  // The product is taken in 64 bits, so a large count cannot wrap to a small index.
  index_ = region(bytes, header.index_offset, count_ * sizeof(Record), "index");
  names_ = region(bytes, header.names_offset, header.names_length, "names");
  data_ = region(bytes, header.data_offset, header.data_length, "data");
  require(count_ > 0, "the image has no root");
  check_tree();
}

void Image::check_tree() const {
  // Checked once for the whole region. As check_entry() makes each path start and end at a
  // character's border, every single path is UTF-8 too.
  require(is_utf8(names_), "the image's paths are not UTF-8");
  uint32_t index = 0;
  try {
    // Must go upwards: check_place() relies on the entries before the one it checks.
    for (; index < count_; ++index) check_entry(index);
  } catch (...) {
    throw Error::because("image entry " + std::to_string(index));
  }
}

void Image::check_entry(uint32_t index) const {
  const char* not_a_root = "the root must be a directory with an empty path";
  Record record = record_at(index_, index);
  // Added in 64 bits, as offset 4294967295 and length 2 would wrap to 1 in 32.
  uint64_t name_end = uint64_t{record.name_offset} + record.name_length;
  require(name_end <= names_.size() && starts_character(names_, record.name_offset) &&
              starts_character(names_, name_end),
          "path outside the names");
  if (record.kind == directory_kind) {
    // Keeps index + descendants below the count, so check_place() can read the last entry of the
    // subtree. Of 5 entries, number 3 can have at most 1 below it.
    require(record.descendants < count_ - index, "subtree beyond the last entry");
    if (index == 0) {
      require(record.name_length == 0 && record.parent == 0, not_a_root);
      require(record.descendants == count_ - 1, "the root must hold every other entry");
    }
  } else if (record.kind == file_kind) {
    require(record.data_offset <= data_.size() && record.size <= data_.size() - record.data_offset,
            "data outside the data region");
    require(record.descendants == 0, "a file with entries below it");
    require(index > 0, not_a_root);
  } else {
    throw Error("unknown kind");
  }
  if (index > 0) check_place(index);
}

// Whether an entry other than the root stands where its path belongs. Those before it do.
void Image::check_place(uint32_t index) const {
  Entry entry = this->entry(index);
  require(is_plain_path(entry.path), "malformed path");
  // Strictly rising, so no path occurs twice and find() has at most one answer.
  require(index == 1 || compare(this->entry(index - 1).path, entry.path) < 0, "not in path order");
  // Makes the parent an entry that has been checked already, and rules out cycles.
  require(entry.parent < index, "parent after the entry");
  Entry parent = this->entry(entry.parent);
  require(!parent.is_file && parent.path == parent_path(entry.path),
          "parent is not the directory holding the entry");
  // In path order a subtree is one unbroken run, so its two borders prove the count. If entry 1 is
  // "a" with 2 descendants, entry 3 must lie below "a" and entry 4, if there is one, must not.
  uint32_t last = index + entry.descendants;
  require(last == index || lies_below(this->entry(last).path, entry.path),
          "subtree does not match the paths below");
  require(last + 1 == count_ || !lies_below(this->entry(last + 1).path, entry.path),
          "subtree does not match the paths below");
}

Image::Entry Image::entry(uint32_t index) const {
  Record record = record_at(index_, index);
  // While the tree is checked, a later entry's path may still lie outside.
  auto path = record.name_offset < names_.size() ? names_.substr(record.name_offset, record.name_length) : "";
  return {path, record.size, record.data_offset, record.descendants, record.parent, record.kind == file_kind};
}

std::optional<uint32_t> Image::find(std::string_view path) const {
  // The root is answered here, because the search starts at entry 1.
  if (path.empty()) return 0;
  // If the path exists, its entry is in [low, high). An image of the root alone never enters the
  // loop.
  for (uint32_t low = 1, high = count_; low < high;) {
    uint32_t middle = low + (high - low) / 2;
    int order = compare(entry(middle).path, path);
    if (order == 0) return middle;
    (order < 0 ? low : high) = order < 0 ? middle + 1 : middle;
  }
  return {};
}

std::string_view Image::contents(uint32_t file) const {
  Entry found = entry(file);
  return found.is_file ? data_.substr(found.data_offset, found.size) : "";
}

std::vector<std::string_view> Image::list(std::string_view path) const {
  auto directory = find(path);
  // A path that leads to a file gets the same error as one that leads nowhere.
  if (!directory || entry(*directory).is_file)
    throw Error::system("cannot list \"" + std::string(path) + "\" in the image", ENOENT);
  std::vector<std::string_view> names;
  // next() jumps over everything below a child, so only direct children are named. The names are
  // valid only as long as the image.
  for (uint32_t i = first(*directory); i != end(*directory); i = next(i)) names.push_back(entry(i).name());
  return names;
}

std::string write_image(ImageBuild build) {
  if (build.entries.size() > most_in_32_bits) throw Error("the image has more than 2^32 entries");
  std::string names, index;
  index.reserve(build.entries.size() * sizeof(Record));
  for (const auto& entry : build.entries) {
    // Tests where the next path starts, as that must fit the record's 32-bit offset.
    if (names.size() > most_in_32_bits) throw Error("the image's paths are larger than 4 GiB");
    Record record{uint32_t(names.size()),
                  uint32_t(entry.path.size()),
                  entry.size,
                  entry.data_offset,
                  entry.descendants,
                  entry.parent,
                  entry.is_file ? file_kind : directory_kind};
    names += entry.path;
    index.append(reinterpret_cast<const char*>(&record), sizeof record);
  }
  // The two zeros for the offsets of names and data are filled in below. With 2 entries and 5
  // bytes of paths, the index starts at 56, the names at 56 + 72 = 128 and the data at 133.
  Header header{{}, 1, uint32_t(build.entries.size()), sizeof header, 0, names.size(), 0, build.data.size()};
  std::memcpy(header.magic, magic, sizeof magic);
  header.names_offset = header.index_offset + index.size();
  header.data_offset = header.names_offset + names.size();
  // In front of the data, which may be large.
  std::string front(reinterpret_cast<const char*>(&header), sizeof header);
  // insert() returns a reference, so without the move the whole image would be copied once more.
  // The records stay right although the contents shift, as their offsets count from the data
  // region.
  return std::move(build.data.insert(0, front + index + names));
}

}  // namespace kivo::host
