#include "runtime/run/scratch.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "common/files.h"
#include "common/process.h"

namespace kivo::run {
namespace {

TEST(ScratchDirectory, IsThrownAwayByTheNextRunWhenItsOwnWasKilled) {
  const ScratchDirectory used;
  Pipe pipe = make_pipe();
  const pid_t killed = fork();
  if (killed == 0) {
    const ScratchDirectory left;
    files::write(pipe.write, left.path().string());
    _exit(0);
  }
  pipe.write.reset();
  const std::filesystem::path left = files::read(pipe.read, 1000);
  waitpid(killed, nullptr, 0);
  EXPECT_TRUE(std::filesystem::exists(left));
  const ScratchDirectory next;
  EXPECT_FALSE(std::filesystem::exists(left));
  EXPECT_TRUE(std::filesystem::exists(used.path()));
}

}  // namespace
}  // namespace kivo::run
