/*
 * Checks which directories prepare_data_dir refuses and with what message, that a failed start
 * leaves no draft behind, and that kept_password stays the same for one directory but differs
 * between two. Each test works in a temporary folder of its own.
 */
#include "runtime/postgres/data_dir.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <fstream>

#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"

namespace kivo::postgres {
namespace {

namespace fs = std::filesystem;

// An empty string means that the directory was accepted. The DataDir is dropped at once, and its
// lock with it.
std::string refusal(const fs::path& path) {
  try {
    prepare_data_dir(path);
    return "";
  } catch (const Error& error) {
    return error.message();
  }
}

TEST(DataDir, RefusesWhatIsNotItsOwn) {
  Temporary folder;
  fs::create_directory(folder / "full");
  std::ofstream(folder / "full/letter") << "dear";
  EXPECT_EQ(refusal(folder / "full"), (folder / "full").string() + " is neither empty nor a data directory");
  EXPECT_TRUE(fs::exists(folder / "full/letter"));

  fs::create_symlink(folder / "nowhere", folder / "link");
  EXPECT_THAT(refusal(folder / "link"), testing::HasSubstr("is a symbolic link to a missing directory"));

  // Held by someone who runs: the first process of the machine, as far as the file tells.
  Fd lock = files::private_file(folder / "used.lock");
  ASSERT_TRUE(files::try_lock(lock));
  // Process 1 runs and isn't this one, so the refusal comes at once instead of after 30 seconds of
  // trying. The line break is trimmed from the message.
  files::write(lock, "1\n");
  EXPECT_EQ(refusal(folder / "used"),
            (folder / "used.lock").string() +
                " is locked by another runner (pid 1): it is using this data directory");
}

TEST(DataDir, TakesNoRoomWhenItFails) {
  Temporary folder;
  // Otherwise the signal would end the test at the first write beyond the limit; ignored, it lets
  // the write fail with an error.
  signal(SIGXFSZ, SIG_IGN);
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // Only the soft limit sinks, to 1 MiB, so that it can be raised again below.
  const rlimit less = {1 << 20, usual.rlim_max};
  setrlimit(RLIMIT_FSIZE, &less);
  EXPECT_THAT(refusal(folder / "data"), testing::HasSubstr("cannot write"));
  setrlimit(RLIMIT_FSIZE, &usual);
  EXPECT_FALSE(fs::exists(folder / "data.init"));
}

TEST(DataDir, KeepsOnePassword) {
  Temporary folder;
  for (const char* name : {"data", "other"}) fs::create_directory(folder / name);
  const std::string password = kept_password(folder / "data");
  EXPECT_GE(password.size(), 32u);
  EXPECT_EQ(kept_password(folder / "data"), password);
  EXPECT_NE(kept_password(folder / "other"), password);
  struct stat status;
  ASSERT_EQ(stat((folder / "data.password").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  // This user is neither the one who runs the test nor the owner of the data directory, so the
  // file is passed over and a new password made.
  if (chown((folder / "data.password").c_str(), 12345, 12345) == 0)  // only root can try this
    EXPECT_NE(kept_password(folder / "data"), password) << "another user's";
  EXPECT_THROW(check_password_text("a\nb"), Error);
}

}  // namespace
}  // namespace kivo::postgres
