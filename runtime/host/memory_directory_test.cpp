/*
 * Drives file systems in memory through the WASI calls that a guest would make. The fixture opens
 * three roots, and its helpers put paths and text into guest memory, make the call and fetch the
 * result from there. They share fixed places: results at 0, an iovec at 8, the text or first path
 * at 256 and a second path at 512. Each helper call therefore overwrites what the last one left.
 */
#include <gtest/gtest.h>

#include "runtime/host/host_calls.h"
#include "runtime/host/memory_files.h"

namespace kivo::host {
namespace {

// The open flags of path_open, with the values that WASI gives them.
enum How { create = 1, directory = 2, exclusive = 4, truncate = 8 };
// Bits of the WASI rights: 1 is fd_read and 6 is fd_write.
enum Rights { reading = 1 << 1, writing = 1 << 6 };

struct MemoryDirectoryTest : testing::Test {
  HostCalls host;
  std::shared_ptr<MemoryFiles> files = std::make_shared<MemoryFiles>();
  // Two views of the same files: what is made through `home` can be seen through `read_only`. Both
  // need `host` and `files`, which therefore have to be declared above.
  uint32_t home = give(files, true), read_only = give(files, false);
  // A file system of its own, for moves that would have to cross over.
  uint32_t elsewhere = give(std::make_shared<MemoryFiles>(), true);

  uint32_t give(std::shared_ptr<MemoryFiles> given, bool writable) {
    return host.guest->descriptors.insert(memory_directory(std::move(given), "/memory", writable));
  }
  template <class... T>
  int call(const char* name, T... parameters) {
    return host(std::string("wasi_snapshot_preview1.") + name, parameters...);
  }
  // The new number, or the negated error.
  int open(uint32_t fd, std::string_view path, int how, uint64_t rights, int flags = 0) {
    host.put(256, path);
    // The first 0 is the lookup flags, the one after `rights` the inherited rights, and the last
    // the address of the new number.
    int error = call("path_open", fd, 0, 256, path.size(), how, rights, 0, flags, 0);
    return error ? -error : host.get<int>(0);
  }
  int write(int fd, std::string_view text) {
    host.put(256, text);
    // The iovec takes 8 bytes: the address of the text at 8 and its length at 12.
    host.put<uint32_t>(8, 256);
    host.put(12, uint32_t(text.size()));
    int error = call("fd_write", fd, 8, 1, 0);
    return error ? -error : host.get<int>(0);
  }
  // fd_pread leaves the position alone, so a look at the contents does not disturb a test. It asks
  // for 100 bytes and returns as many as came.
  std::string read(int fd, uint64_t offset) {
    host.put<uint32_t>(8, 256);
    host.put<uint32_t>(12, 100);
    EXPECT_EQ(call("fd_pread", fd, 8, 1, offset, 0), 0);
    return host.memory().read_bytes(256, host.get<uint32_t>(0));
  }
  // A function that takes one path, or two.
  int change(const char* name, uint32_t fd, std::string_view path) {
    host.put(256, path);
    return call(name, fd, 256, path.size());
  }
  int move(const char* name, uint32_t fd, std::string_view path, uint32_t to, std::string_view new_path) {
    host.put(256, path);
    host.put(512, new_path);
    // path_link has lookup flags after the first descriptor, path_rename has none.
    if (name == std::string("path_link"))
      return call(name, fd, 0, 256, path.size(), to, 512, new_path.size());
    return call(name, fd, 256, path.size(), to, 512, new_path.size());
  }
};

TEST_F(MemoryDirectoryTest, FilesAreReadAndWrittenWhereTheyStand) {
  int file = open(home, "file", create, reading | writing);
  EXPECT_EQ(write(file, "0123"), 4);
  EXPECT_EQ(call("fd_seek", file, 1, 0, 0), 0);
  // Overwrites from 1 on: "0123" becomes "0ab3" and the position 3.
  EXPECT_EQ(write(file, "ab"), 2);
  EXPECT_EQ(call("fd_tell", file, 0), 0);
  EXPECT_EQ(host.get<uint64_t>(0), 3);

  int appended = open(home, "file", 0, writing, append);
  // Goes to the end wherever the descriptor stands, making "0ab3end" with 7 bytes.
  EXPECT_EQ(write(appended, "end"), 3);
  EXPECT_EQ(call("fd_tell", appended, 0), 0);
  EXPECT_EQ(host.get<uint64_t>(0), 7);
  // The first descriptor still stands at 3, so the X replaces the "3".
  EXPECT_EQ(write(file, "X"), 1);
  EXPECT_EQ(read(file, 0), "0abXend");
  EXPECT_EQ(read(file, 7), "");

  EXPECT_EQ(call("fd_seek", file, -1, 0, 0), int(Errno::inval));
  // Whence 1 counts from the position, now 4, and the sum no longer fits.
  EXPECT_EQ(call("fd_seek", file, INT64_MAX, 1, 0), int(Errno::overflow));
  // One byte more than the 64 GiB a file may have.
  EXPECT_EQ(call("fd_filestat_set_size", file, (uint64_t{1} << 36) + 1), int(Errno::fbig));
  EXPECT_EQ(call("fd_filestat_set_size", file, 2), 0);
  EXPECT_EQ(read(file, 0), "0a");
  EXPECT_LT(open(home, "file", truncate, writing), 100);
  // The file was emptied through another descriptor, yet this one sees it, as both lead to the
  // same File.
  EXPECT_EQ(read(file, 0), "");
}

TEST_F(MemoryDirectoryTest, OpeningIsRefused) {
  ASSERT_EQ(change("path_create_directory", home, "dir"), 0);
  // The cases need both nodes to exist, or many of them would end in Errno::noent instead.
  ASSERT_GT(open(home, "file", create, 0), 0);
  // Each row is one open that must fail, with the error expected. Where a row breaks several
  // rules, it also fixes which check comes first.
  struct {
    uint32_t fd;
    const char* path;
    int how;
    uint64_t rights;
    int flags;
    Errno expected;
  } cases[] = {
      {read_only, "file", 0, writing, 0, Errno::rofs},
      {read_only, "none", create, 0, 0, Errno::rofs},
      {read_only, "file", 0, reading, append, Errno::rofs},
      {home, "dir", directory | truncate, 0, 0, Errno::inval},
      {home, "dir", directory, writing, 0, Errno::inval},
      {home, "dir", 0, writing, 0, Errno::isdir},
      {home, "dir", directory, 0, append, Errno::isdir},
      {home, "dir", create, 0, 0, Errno::isdir},
      {home, "file", directory, 0, 0, Errno::notdir},
      {home, "file/", 0, 0, 0, Errno::notdir},
      {home, "file", create | exclusive, 0, 0, Errno::exist},
      {home, "new/", create, 0, 0, Errno::isdir},
      {home, "/file", 0, 0, 0, Errno::perm},
      {home, "none", 0, 0, 0, Errno::noent},
  };
  for (const auto& [fd, path, how, rights, flags, expected] : cases)
    EXPECT_EQ(open(fd, path, how, rights, flags), -int(expected)) << path << " as " << how << ", " << rights;
}

TEST_F(MemoryDirectoryTest, ChangesStayInTheirFileSystem) {
  ASSERT_GT(open(home, "file", create, 0), 0);
  // Rename goes first and moves the file back at the end of its round, so that link finds "file"
  // again.
  for (const char* name : {"path_rename", "path_link"}) {
    EXPECT_EQ(move(name, home, "file", elsewhere, "new"), int(Errno::xdev));
    EXPECT_EQ(move(name, read_only, "file", home, "new"), int(Errno::rofs));
    EXPECT_EQ(move(name, home, "file", read_only, "new"), int(Errno::rofs));
    // The new name is the name of the call, which keeps the two rounds apart.
    EXPECT_EQ(move(name, home, "file", home, name), 0);
    // Back again: the rename succeeds, but after path_link both names exist and the target is
    // taken.
    EXPECT_EQ(move(name, home, name, home, "file"), name == std::string("path_link") ? int(Errno::exist) : 0);
  }
  EXPECT_EQ(change("path_unlink_file", read_only, "file"), int(Errno::rofs));
  host.put(256, "file");
  EXPECT_EQ(call("path_symlink", 256, 4, home, 256, 3), int(Errno::notsup));
  EXPECT_EQ(call("path_readlink", home, 256, 4, 512, 8, 0), int(Errno::inval));
  // The flags 1 and 4 set the access and modification times to the numbers given, 5 and 6.
  EXPECT_EQ(call("path_filestat_set_times", home, 0, 256, 4, 5, 6, 1 | 4), 0);
  EXPECT_EQ(call("path_filestat_get", home, 0, 256, 4, 512), 0);
  // In the WASI file status, the links are at 24 and the modification time at 48. There are two
  // links because the loop left "path_link" beside "file".
  EXPECT_EQ(host.get<uint64_t>(512 + 24), 2) << "links";
  EXPECT_EQ(host.get<uint64_t>(512 + 48), 6) << "modified";
}

}  // namespace
}  // namespace kivo::host
