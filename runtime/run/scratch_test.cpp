/*
 * Checks that scratch directories of killed runs are cleared away while those in use survive,
 * first with a forked process, then with many threads that race.
 */
#include "runtime/run/scratch.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <thread>
#include <vector>

#include "common/files.h"
#include "common/process.h"
#include "common/temporary.h"

namespace kivo::run {
namespace {

TEST(ScratchDirectory, IsThrownAwayByTheNextRunWhenItsOwnWasKilled) {
  const Temporary place;  // where no other program runs that would be the next
  ::setenv("TMPDIR", place.path().c_str(), 1);
  const ScratchDirectory used;
  Pipe pipe = make_pipe();
  const pid_t killed = fork();
  // _exit skips the destructor, as a kill would: the directory stays, but its lock ends with the
  // process.
  if (killed == 0) {
    const ScratchDirectory left;
    files::write(pipe.write, left.path().string());
    _exit(0);
  }
  // With our own copy of the write end open, the pipe would not end when the child does.
  pipe.write.reset();
  const std::filesystem::path left = files::read(pipe.read, 1000);
  // The child's lock is surely gone only after its end, and a locked directory would be left
  // alone.
  waitpid(killed, nullptr, 0);
  EXPECT_TRUE(std::filesystem::exists(left));
  const ScratchDirectory next;
  EXPECT_FALSE(std::filesystem::exists(left));
  EXPECT_TRUE(std::filesystem::exists(used.path()));
  ::unsetenv("TMPDIR");
}

// Each run looks for old directories while the others make theirs.
TEST(ScratchDirectory, IsNeverTakenByAnotherRunThatStarts) {
  std::vector<std::jthread> runs;
  std::atomic<int> lost = 0;
  for (int run = 0; run < 8; ++run)
    runs.emplace_back([&] {
      for (int i = 0; i < 300; ++i) {
        const ScratchDirectory made;
        // A directory that another thread has removed can't take a file, and counts as lost.
        lost += !std::ofstream(made.path() / "file");
      }
    });
  // Joins the threads, so that the count is final.
  runs.clear();
  EXPECT_EQ(lost, 0);
}

}  // namespace
}  // namespace kivo::run
