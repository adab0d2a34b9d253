/*
 * Runs the in-memory file system through its public calls and checks contents, sizes, links, times
 * and the Errno of refused calls. The fixture gives a test its own unlimited `files` and a
 * reference to its root, and paths start from there. Helpers write, read and list by path, finding
 * the node anew for each call, while `result` turns a thrown Errno into a value to compare. Within
 * a test the steps build on one tree, so their order matters: a later expectation often rests on
 * what an earlier call left behind.
 */
#include "runtime/host/memory_files.h"

#include <gmock/gmock.h>

#include "runtime/host/image.h"

namespace kivo::host {
namespace {

using testing::ElementsAre;
using testing::Field;

// The iovec points into the string itself, so the string must outlive the call and must not
// reallocate in between.
iovec place(std::string& text) { return {text.data(), text.size()}; }

// What a call throws, or success.
template <class Action>
Errno result(Action&& action) {
  try {
    action();
    return Errno::success;
  } catch (Errno error) {
    // Only Errno is caught: an exception of another type passes through and fails the test.
    return error;
  }
}

struct MemoryFilesTest : testing::Test {
  MemoryFiles files;
  MemoryFiles::Folder& root = *files.root();

  // Creates the file if need be, but neither empties nor shortens an existing one: a second write
  // lands on top of the first.
  void write(const char* path, std::string text, uint64_t offset = 0) {
    iovec from = place(text);
    files.create(root, path, false)->write({&from, 1}, offset);
  }
  std::string read(const char* path, uint64_t offset = 0) {
    // Reads at most 100,000 bytes. The text is then cut to the count returned, so a byte that was
    // counted but not filled in shows up as '?'.
    std::string text(100'000, '?');
    iovec to = place(text);
    text.resize(std::get<1>(files.find(root, path))->read({&to, 1}, offset));
    return text;
  }
  FileStatus status(const char* path) { return files.status(files.find(root, path)); }
  std::vector<std::string> names(const char* path) {
    std::vector<std::string> names;
    for (auto& entry : files.list(*std::get<0>(files.find(root, path)))) names.push_back(entry.name);
    return names;
  }
};

// Whoever may write there, could otherwise fill the machine's memory.
TEST(MemoryFiles, TakesNoMoreRoomThanItHas) {
  // A file takes 1024 bytes for itself and 8192 for a page, even when only four bytes are written.
  // Together that is 9216 of 10,000, and the 784 left are too few for another file, even an empty
  // one.
  MemoryFiles files(10'000);
  MemoryFiles::Folder& root = *files.root();
  std::string text = "text";
  iovec from = place(text);
  files.create(root, "file", true)->write({&from, 1}, 0);
  EXPECT_EQ(result([&] { files.create(root, "empty", true); }), Errno::nospc);
  // Nobody holds the file any more, so removing its name gives back all 9216 bytes. Without that,
  // the next file would not fit.
  files.remove_file(root, "file");
  files.create(root, "another", true)->write({&from, 1}, 0);
}

TEST_F(MemoryFilesTest, FilesHoldWhatWasWrittenAndZerosElsewhere) {
  // Offset 20000 lies in page 2, at 3616. Pages 0 and 1 were never written and must read as zeros.
  write("file", "end", 20000);
  EXPECT_EQ(read("file"), std::string(20000, '\0') + "end");
  // Page 0 ends at 8191, so "ov" goes to its last two bytes and "er" to the start of page 1.
  write("file", "over", 8190);  // across two pages
  EXPECT_EQ(read("file", 8189).substr(0, 6), std::string("\0over\0", 6));

  auto file = files.create(root, "file", false);
  // Cuts off "er" exactly at the page border. Growing again to 8195 must show three zeros there,
  // not the old bytes.
  file->set_size(8192);
  file->set_size(8195);
  EXPECT_EQ(read("file", 8188), std::string("\0\0ov\0\0\0", 7)) << "what was cut off stays gone";

  std::string one = "1";
  iovec from = place(one);
  EXPECT_EQ(result([&] { file->write({&from, 1}, MemoryFiles::File::most_bytes); }), Errno::fbig);
  // -1 becomes the largest uint64_t. Adding the size of one byte to it would wrap around to 0, so
  // a check of the plain sum would let it pass.
  EXPECT_EQ(result([&] { file->write({&from, 1}, -1); }), Errno::fbig);
  EXPECT_EQ(result([&] { file->set_size(MemoryFiles::File::most_bytes + 1); }), Errno::fbig);
  EXPECT_EQ(file->status().size, 8195);
}

TEST_F(MemoryFilesTest, FilesOfAnImageChangeOnlyInTheCopy) {
  const std::string first(10'000, 'a');
  // Entries refer to each other by index: the file's parent 1 is "folder", and the root counts
  // both entries below it as descendants.
  const auto image = Image::open(
      write_image({.entries = {{.path = "", .descendants = 2},
                               {.path = "folder", .descendants = 1},
                               {.path = "folder/file", .size = 10'000, .parent = 1, .is_file = true}},
                   .data = first}));
  // Both copies start from the same image, so a write that reached the shared contents would show
  // up in `other`.
  const auto copy = memory_copy(image), other = memory_copy(image);
  auto file_in = [](MemoryFiles& files) { return std::get<1>(files.find(*files.root(), "folder/file")); };
  auto content = [&](MemoryFiles& files) {
    std::string text(20'000, '?');
    iovec to = place(text);
    text.resize(file_in(files)->read({&to, 1}, 0));
    return text;
  };
  std::string b = "b";
  iovec from = place(b);
  // Changes one byte of page 0; the other bytes of that page must still come from the image.
  file_in(*copy)->write({&from, 1}, 1);
  EXPECT_EQ(content(*copy), "ab" + first.substr(2));
  // Byte 9000 is in page 1, which was never written and still shows the image. After shrinking and
  // growing it must be zero, though the image has an 'a' there. The expected text is 2 + 8998 + 1
  // = 9001 bytes long.
  file_in(*copy)->set_size(9'000);
  file_in(*copy)->set_size(9'001);
  EXPECT_EQ(content(*copy), "ab" + first.substr(1002) + std::string(1, '\0'));
  EXPECT_EQ(content(*other), first);
}

TEST_F(MemoryFilesTest, PathsAreRefusedAsOnADisk) {
  files.make_directory(root, "a");
  files.make_directory(root, "a/full/");
  write("a/full/file", "text");
  files.make_directory(root, "empty");
  const std::string longest(255, 'n'), too_long(256, 'n');

  auto create = [&](const std::string& path) { return result([&] { files.create(root, path, false); }); };
  auto create_new = [&](const std::string& path) { return result([&] { files.create(root, path, true); }); };
  auto find = [&](const std::string& path) { return result([&] { files.find(root, path); }); };
  auto make = [&](const std::string& path) { return result([&] { files.make_directory(root, path); }); };
  auto remove = [&](const std::string& path) { return result([&] { files.remove_directory(root, path); }); };
  auto unlink = [&](const std::string& path) { return result([&] { files.remove_file(root, path); }); };
  // The cases run in order on one tree. Removing "a/full/file" near the end is what lets the last
  // case remove "a/full/", which was refused as not empty before. At the root, ".." stays at the
  // root, and empty components and "." are skipped. A component before ".." or a trailing slash
  // must still be a directory, so "a/full/file/.." fails instead of being shortened to "a/full".
  struct {
    std::function<Errno(const std::string&)> action;
    std::string path;
    Errno expected;
  } cases[] = {
      {find, "", Errno::noent},
      {find, "/a", Errno::perm},
      {find, "../../a//./full/../full/file", Errno::success},
      {find, "a/full/file/", Errno::notdir},
      {find, "a/full/file/..", Errno::notdir},
      {find, "a/none", Errno::noent},
      {create, "new/", Errno::isdir},
      {create, "a", Errno::isdir},
      {create, "..", Errno::isdir},
      {create, "none/new", Errno::noent},
      {create, "a/full/file/new", Errno::notdir},
      {create, "a/full/file/", Errno::notdir},
      {create, too_long, Errno::nametoolong},
      {create, longest, Errno::success},
      {create_new, "a", Errno::exist},
      {create_new, ".", Errno::exist},
      {create_new, "a/full/file", Errno::exist},
      {make, "a", Errno::exist},
      {make, "a/full/file", Errno::exist},
      {make, "a/..", Errno::exist},
      {make, too_long, Errno::nametoolong},
      {remove, ".", Errno::inval},
      {remove, "..", Errno::notempty},
      {remove, "none", Errno::noent},
      {remove, "a/full/file", Errno::notdir},
      {remove, "a/full", Errno::notempty},
      {unlink, ".", Errno::isdir},
      {unlink, "none", Errno::noent},
      {unlink, "a", Errno::isdir},
      {unlink, "a/full/file/", Errno::notdir},
      {unlink, "a/full/file", Errno::success},
      {remove, "a/full/", Errno::success},
  };
  for (const auto& [action, path, expected] : cases)
    EXPECT_EQ(int(action(path)), int(expected)) << "case " << &action - &cases[0].action << ", " << path;
}

TEST_F(MemoryFilesTest, RenamesWithinTheTree) {
  files.make_directory(root, "a");
  files.make_directory(root, "a/b");
  files.make_directory(root, "empty");
  write("file", "moved");
  write("other", "replaced");
  // Gives one file two names, for the case below that renames a file onto itself.
  files.link(root, "file", root, "a/twin");
  auto replaced = std::get<1>(files.find(root, "other"));

  auto rename = [&](const char* from, const char* to) {
    return result([&] { files.rename(root, from, root, to); });
  };
  // Two of these succeed but must change nothing: both names already mean the same node. Moving
  // "a" below itself is refused because it would cut the folder off from the root.
  struct {
    const char *from, *to;
    Errno expected;
  } refused[] = {
      {"a", "a/b/c", Errno::inval},       {"a", "a/b", Errno::inval},    {"a", ".", Errno::inval},
      {"none", "x", Errno::noent},        {"file", "a", Errno::isdir},   {"a", "file", Errno::notdir},
      {"empty", "a", Errno::notempty},    {"file/", "x", Errno::notdir}, {"file", "x/", Errno::notdir},
      {"file", "a/twin", Errno::success}, {"a", "a", Errno::success},
  };
  for (auto [from, to, expected] : refused) EXPECT_EQ(int(rename(from, to)), int(expected)) << from << to;
  EXPECT_THAT(names("."), ElementsAre(".", "..", "a", "empty", "file", "other"));
  EXPECT_EQ(status("a/twin").links, 2);

  EXPECT_EQ(rename("file", "other"), Errno::success);
  // A directory may replace an empty one, and a trailing slash is allowed for it. "b" moves along,
  // so its ".." then leads to the folder now named "empty".
  EXPECT_EQ(rename("a", "empty/"), Errno::success);
  EXPECT_THAT(names("."), ElementsAre(".", "..", "empty", "other"));
  EXPECT_EQ(read("empty/b/../twin"), "moved");
  EXPECT_EQ(replaced->status().links, 0);
  EXPECT_EQ(replaced->status().size, 8) << "still there for those who have it open";
}

TEST_F(MemoryFilesTest, ARemovedDirectoryLeadsNowhere) {
  files.make_directory(root, "gone");
  // This pointer keeps the folder alive after its removal, as an open descriptor would. Its parent
  // is null from then on.
  auto gone = std::get<0>(files.find(root, "gone"));
  files.remove_directory(root, "gone");
  EXPECT_EQ(result([&] { files.find(*gone, ".."); }), Errno::noent);
  EXPECT_EQ(result([&] { files.create(*gone, "new", false); }), Errno::noent);
  EXPECT_EQ(result([&] { files.status(gone); }), Errno::noent);
  EXPECT_EQ(result([&] { files.list(*gone); }), Errno::noent);
}

TEST_F(MemoryFilesTest, StatusTellsLinksAndTimes) {
  files.make_directory(root, "one");
  files.make_directory(root, "two");
  write("file", "text");
  // Two for the root itself and one for the ".." of each of its two subdirectories.
  EXPECT_EQ(status(".").links, 4);
  EXPECT_EQ(status("file").links, 1);
  files.set_times(files.find(root, "file"), {.accessed = uint64_t{5}, .modified = uint64_t{6}});
  EXPECT_THAT(status("file"), testing::AllOf(Field(&FileStatus::accessed, 5), Field(&FileStatus::modified, 6),
                                             Field(&FileStatus::created, testing::Gt(6))));
}

// There is nothing to expect here but that the end is reached: freeing 100,000 nested folders by
// recursion could exhaust the stack.
TEST(MemoryFiles, GoesHoweverDeepItIs) {
  MemoryFiles files;
  // Declared after `files`, so it lets go of the deepest folder first, and the file system then
  // takes down the whole chain.
  auto folder = files.root();
  for (int depth = 0; depth < 100'000; ++depth) {
    files.make_directory(*folder, "x");
    folder = std::get<0>(files.find(*folder, "x"));
  }
}

}  // namespace
}  // namespace kivo::host
