#include "common/print.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>

#include "common/files.h"
#include "common/process.h"

namespace kivo {
namespace {

TEST(Print, WritesOneLineAndNeverFails) {
  signal(SIGPIPE, SIG_IGN);
  Fd kept(dup(2));
  Pipe pipe = make_pipe();
  dup2(pipe.write.get(), 2);
  pipe.write.reset();
  print_line("cannot start: first\nsecond");
  std::string line(27, '\0');
  EXPECT_EQ(read(pipe.read.get(), line.data(), 27), 27);
  pipe.read.reset();
  print_line("nobody reads this");
  dup2(kept.get(), 2);
  EXPECT_EQ(line, "cannot start: first second\n");
  std::string text = "\r\x1b[31m\u009b2J\x07\t\u00e9\n";
  tame(text);
  EXPECT_EQ(text, "  [31m\u00a02J \t\u00e9\n");
}

}  // namespace
}  // namespace kivo
