/*
 * Checks that a directory survives packing, writing and mapping, that the written layout is exact,
 * and that damaged images are refused with the right message. The damage tests build entries by
 * hand or overwrite bytes of a good image, then pass the result to Image::open() through
 * refusal(). Expected messages name the entry at fault by its index, so the order of entries in a
 * case matters.
 */
#include "runtime/host/image.h"

#include <gmock/gmock.h>

#include <cstring>
#include <fstream>

#include "common/error.h"
#include "common/temporary.h"

namespace kivo::host {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

// The parent is an index into the entries, 0 being the root, and descendants counts whatever lies
// below at any depth. Neither helper checks its values, so cases can be wrong on purpose.
ImageBuild::Entry directory(std::string path, uint32_t descendants, uint32_t parent = 0) {
  return {std::move(path), 0, 0, descendants, parent, false};
}
ImageBuild::Entry file(std::string path, uint32_t parent = 0, uint64_t size = 0) {
  return {std::move(path), size, 0, 0, parent, true};
}

// Gives the message of the Error, or "accepted", so that good and bad images fit in one table of
// strings.
std::string refusal(std::string bytes) {
  try {
    Image::open(std::move(bytes));
    return "accepted";
  } catch (const Error& error) {
    return error.what();
  }
}

TEST(Image, KeepsAPackedDirectory) {
  Temporary top;
  fs::create_directories(top / "a/deep");
  std::ofstream(top / "a/deep/one") << "first";
  std::ofstream(top / "a-b") << "second";
  std::ofstream(top / "empty");
  // A link to a directory is packed as a directory with its contents, which is why "link/one" is
  // found below.
  fs::create_symlink("a/deep", top / "link");
  std::string bytes = write_image(pack_directory(top));
  // Added after the good pack, as this link leads from "a" back to the top and makes packing fail.
  fs::create_symlink("..", top / "a/back");
  EXPECT_THROW(pack_directory(top), Error);
  std::ofstream(top / "packed", std::ios::binary) << bytes;

  auto image = Image::map(top / "packed");
  EXPECT_THAT(image->list(""), ElementsAre("a", "a-b", "empty", "link"));
  EXPECT_THAT(image->list("a"), ElementsAre("deep"));
  EXPECT_THROW(image->list("a-b"), Error);
  EXPECT_EQ(image->contents(image->find("a/deep/one").value()), "first");
  EXPECT_EQ(image->contents(image->find("link/one").value()), "first");
  EXPECT_EQ(image->contents(image->find("a-b").value()), "second");
  EXPECT_EQ(image->contents(image->find("empty").value()), "");
  EXPECT_EQ(image->find(""), 0);
  // Lookup wants the exact path: slashes at either end, another case, and a name below a file find
  // nothing.
  for (const char* missing : {"a/", "/a", "a/deep/onE", "b", "a/deep/one/x"})
    EXPECT_FALSE(image->find(missing)) << missing;
}

TEST(Image, IsWrittenWithoutGaps) {
  std::string bytes = write_image({{directory("", 1), file("hosts", 0, 3)}, "abc"});
  // The header takes 56 bytes, two entries take 36 each, the names "hosts" 5 and the data "abc" 3.
  ASSERT_EQ(bytes.size(), 56 + 72 + 5 + 3);
  uint64_t offsets[6];
  std::memcpy(offsets, bytes.data() + 8, sizeof offsets);
  // The first word has version 1 in its low half and 2, for the two entries, in its high half.
  // Then come the index at 56, the names at 56 + 72 = 128 with length 5, and the data at 128 + 5 =
  // 133 with length 3.
  EXPECT_THAT(offsets, ElementsAre(1 | uint64_t{2} << 32, 56, 128, 5, 133, 3));
}

TEST(Image, RefusesADamagedTree) {
  // In the second case "a/b" comes before "a-b", though '-' sorts below '/' as a byte: a subtree
  // follows its directory directly. A size of -1 becomes the largest uint64_t, so a sum of offset
  // and size would wrap.
  struct {
    std::vector<ImageBuild::Entry> entries;
    const char* fault;
  } cases[] = {
      {{directory("", 0)}, "accepted"},
      {{directory("", 3), directory("a", 1), file("a/b", 1), file("a-b")}, "accepted"},
      {{}, "the image has no root"},
      {{file("")}, "image entry 0: the root must be a directory with an empty path"},
      {{directory("", 0), file("a")}, "image entry 0: the root must hold every other entry"},
      {{directory("", 2), file("b"), file("a")}, "image entry 2: not in path order"},
      {{directory("", 2), file("a"), file("a")}, "image entry 2: not in path order"},
      {{directory("", 1), directory("a", 1)}, "image entry 1: subtree beyond the last entry"},
      {{directory("", 1), file("a", 0, 9)}, "image entry 1: data outside the data region"},
      {{directory("", 1), file("a", 0, -1)}, "image entry 1: data outside the data region"},
      {{directory("", 2), {"a", 0, 0, 1, 0, true}, file("b")}, "image entry 1: a file with entries below it"},
      {{directory("", 1), file("a//b")}, "image entry 1: malformed path"},
      {{directory("", 1), file("..")}, "image entry 1: malformed path"},
      {{directory("", 1), file("/a")}, "image entry 1: malformed path"},
      {{directory("", 1), file("a/b")}, "image entry 1: parent is not the directory holding the entry"},
      {{directory("", 1), file("a", 1)}, "image entry 1: parent after the entry"},
      {{directory("", 3), directory("a", 1), file("a/x", 1), file("a/y", 1)},
       "image entry 1: subtree does not match the paths below"},
      {{directory("", 1), file("\xff")}, "the image's paths are not UTF-8"},
  };
  for (const auto& [entries, fault] : cases) EXPECT_EQ(refusal(write_image({entries, ""})), fault);
}

TEST(Image, RefusesADamagedHeader) {
  const std::string good = write_image({{directory("", 1), file("a", 0, 1)}, "x"});
  // Overwrites the first width bytes at offset with the low bytes of value, in a fresh copy each
  // time, so damage does not add up.
  auto with = [&](size_t offset, uint64_t value, size_t width) {
    std::string bytes = good;
    std::memcpy(bytes.data() + offset, &value, width);
    return refusal(bytes);
  };
  EXPECT_EQ(refusal(good.substr(0, 55)), "not an image: bad magic");
  EXPECT_EQ(with(0, 'k', 1), "not an image: bad magic");
  EXPECT_EQ(with(8, 2, 4), "unsupported image version 2");
  // The image has 56 + 72 + 1 + 1 = 130 bytes. An index at 59 would end at 131, one too far, while
  // the -20 below wraps to a small end if simply added.
  EXPECT_EQ(with(16, 59, 8), "the image's index lies outside the image");
  EXPECT_EQ(with(16, -20, 8), "the image's index lies outside the image");
  EXPECT_EQ(with(32, -1, 8), "the image's names lies outside the image");
  EXPECT_EQ(with(48, 2, 8), "the image's data lies outside the image");
  // Entry 1 starts at 56 + 36, behind the header and the root's entry.
  EXPECT_EQ(with(56 + 36, 1, 4), "image entry 1: path outside the names");
  EXPECT_EQ(with(56 + 36 + 32, 3, 4), "image entry 1: unknown kind");
}

}  // namespace
}  // namespace kivo::host
