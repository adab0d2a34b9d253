#include "common/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "common/error.h"
#include "common/process.h"
#include "common/temporary.h"

namespace kivo {
namespace {

namespace fs = std::filesystem;

int mode(const fs::path& path) {
  struct stat status;
  return lstat(path.c_str(), &status) < 0 ? -1 : int(status.st_mode & 0777);
}

TEST(Files, DirectoriesAndFilesArePrivateAndNeverLinks) {
  Temporary place;
  files::private_dir(place / "a/b/c/");
  EXPECT_EQ(mode(place / "a"), 0700);
  EXPECT_EQ(mode(place / "a/b/c"), 0700);
  fs::permissions(place / "a/b", fs::perms(0755));
  files::private_dir(place / "a/b");
  EXPECT_EQ(mode(place / "a/b"), 0700);

  files::private_file(place / "file");
  EXPECT_EQ(mode(place / "file"), 0600);
  fs::create_symlink("a", place / "link");
  fs::create_symlink("nowhere", place / "dangling");
  for (const char* link : {"link", "link/", "dangling"}) {
    EXPECT_THROW(files::private_dir(place / link), Error) << link;
    EXPECT_THROW(files::private_file(place / link), Error) << link;
  }
  EXPECT_FALSE(fs::exists(place / "nowhere"));
  EXPECT_THROW(files::private_dir(""), Error);
}

TEST(Files, ReplacesWholeFilesAndLeavesNothingBehind) {
  Temporary place;
  fs::path path = place / "settings.json";
  EXPECT_FALSE(files::read_if_present(path, 10));
  files::atomic_write(path, "old");
  {
    files::Replacement abandoned(path);
    files::write(abandoned.file(), "half");
  }
  EXPECT_EQ(files::read(path, 3), "old");
  files::atomic_write(path, "new content");
  EXPECT_EQ(files::read(path, 100), "new content");
  EXPECT_EQ(mode(path), 0600);
  EXPECT_EQ(std::distance(fs::directory_iterator(place.path()), {}), 1);
  try {
    files::read(path, 10);
    ADD_FAILURE();
  } catch (const Error& error) {
    EXPECT_EQ(error.code(), "file_too_large");
  }
  EXPECT_THROW(files::read_if_present(place.path(), 10), Error);  // a directory
}

TEST(Files, LocksHoldAgainstThisProcessTooAndLastAsLongAsAChildHasThem) {
  Temporary place;
  Fd first = files::private_file(place / "lock"), second = files::private_file(place / "lock");
  EXPECT_TRUE(files::try_lock(first, files::Lock::shared));
  EXPECT_TRUE(files::try_lock(second, files::Lock::shared));
  EXPECT_FALSE(files::try_lock(first));
  second.reset();
  EXPECT_TRUE(files::try_lock(first));

  second = files::private_file(place / "lock");
  Pipe control = make_pipe();
  Child child = start({.program = "/bin/cat", .descriptors = {{0, control.read.get()}, {7, first.get()}}});
  first.reset();
  EXPECT_FALSE(files::try_lock(second));
  control.write.reset();
  EXPECT_TRUE(child.wait().success());
  EXPECT_TRUE(files::try_lock(second));
}

}  // namespace
}  // namespace kivo
