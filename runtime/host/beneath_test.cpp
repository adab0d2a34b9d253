/*
 * Tries to get out of a guest's directory by paths, by links and by a race, against a real folder
 * tree. The fixture puts a directory named "outside" next to the root, with links inside that lead
 * to it. The tests then expect an Errno for what leads out, and check that nothing outside was
 * created or removed. Files inside and outside have different contents, so that a read shows which
 * one was reached.
 */
#include "runtime/host/beneath.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

#include "common/temporary.h"
#include "runtime/host/errors.h"

namespace kivo::host {
namespace {

namespace fs = std::filesystem;

// A directory for a guest, with a secret beside it.
struct BeneathTest : testing::Test {
  // Must stay above `inside`, whose initialiser uses it.
  Temporary top;
  fs::path inside = top / "inside";
  Fd root;

  BeneathTest() {
    fs::create_directories(inside / "sub");
    fs::create_directories(top / "outside");
    std::ofstream(inside / "file") << "mine";
    // Has the same name as the file outside, so that a path through "sub" still finds a file when
    // "sub" is exchanged for the link "out".
    std::ofstream(inside / "sub/secret") << "mine";
    std::ofstream(top / "outside/secret") << "secret";
    fs::create_symlink("../outside", inside / "out");
    fs::create_symlink("../outside/secret", inside / "stolen");
    fs::create_symlink(top.path(), inside / "absolute");
    fs::create_symlink("sub/secret", inside / "fine");
    fs::create_symlink("none", inside / "dangling");
    // Leads to itself, which must end in Errno::loop.
    fs::create_symlink("round", inside / "round");
    root = Fd(::open(inside.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  }
};

// Runs 13 actions on 10 paths each. A call that returns is a failure, and so is one that throws
// another Errno than perm: a path that leads out must not be told apart by whether its target
// exists. The absolute path to "inside/file" is refused too, although the file lies beneath the
// root.
TEST_F(BeneathTest, NoPathLeadsOut) {
  using Action = std::function<void(const std::string&)>;
  int in = root.get();
  const std::vector<Action> actions = {
      [&](const std::string& path) { beneath::open(in, path, O_RDONLY); },
      [&](const std::string& path) { beneath::open(in, path, O_RDWR | O_CREAT); },
      [&](const std::string& path) { beneath::status(in, path, true); },
      [&](const std::string& path) { beneath::set_times(in, path, true, {}); },
      [&](const std::string& path) { beneath::make_directory(in, path); },
      [&](const std::string& path) { beneath::remove_directory(in, path); },
      [&](const std::string& path) { beneath::remove_file(in, path); },
      [&](const std::string& path) { beneath::rename(in, path, in, "new"); },
      [&](const std::string& path) { beneath::rename(in, "file", in, path); },
      [&](const std::string& path) { beneath::link(in, path, in, "new"); },
      [&](const std::string& path) { beneath::link(in, "file", in, path); },
      [&](const std::string& path) { beneath::make_link("text", in, path); },
      [&](const std::string& path) { beneath::read_link(in, path); },
  };
  // All of them lead to this test's own folder: a fault must not cost more than that.
  const std::vector<std::string> paths = {
      "..",         "../outside/secret",        "sub/../../outside/secret",
      top.path(),   top / "outside/secret",     top / "inside/file",
      "out/secret", "out/../../outside/secret", "absolute/outside/secret",
      "out/new"};
  for (size_t i = 0; i < actions.size(); ++i)
    for (const std::string& path : paths) {
      try {
        actions[i](path);
        ADD_FAILURE() << "action " << i << " on " << path;
      } catch (Errno error) {
        EXPECT_EQ(error, Errno::perm) << "action " << i << " on " << path << ": " << int(error);
      }
    }
  // The actions that create something were given "out/new", so a leak would show up here, whatever
  // they threw.
  EXPECT_FALSE(fs::exists(top / "outside/new"));
}

// The slash in "out/" makes the kernel follow the link in spite of O_NOFOLLOW, hence perm and not
// loop. "dangling" stays beneath the root but finds nothing there, hence noent.
TEST_F(BeneathTest, LinksAsTheLastComponent) {
  struct {
    const char* path;
    int flags;
    Errno expected;
  } cases[] = {
      {"fine", 0, Errno::success},  {"fine", O_NOFOLLOW, Errno::loop}, {"stolen", 0, Errno::perm},
      {"absolute", 0, Errno::perm}, {"out/", O_NOFOLLOW, Errno::perm}, {"dangling", 0, Errno::noent},
      {"round", 0, Errno::loop},    {"file/", 0, Errno::notdir},       {"", 0, Errno::noent},
  };
  for (auto [path, flags, expected] : cases) {
    Errno got = Errno::success;
    try {
      beneath::open(root.get(), path, O_RDONLY | flags);
    } catch (Errno error) {
      got = error;
    }
    // Compared as numbers, which a failure can print.
    EXPECT_EQ(int(got), int(expected)) << path;
  }
  EXPECT_TRUE(S_ISREG(beneath::status(root.get(), "fine", true).stx_mode));
  EXPECT_THROW(beneath::status(root.get(), "stolen", true), Errno);
  // The five bytes end in a NUL. Passed on as a C string, they would name "file", which exists.
  EXPECT_THROW(beneath::status(root.get(), std::string("file\0", 5), true), Errno);
  // Themselves, not what they lead to.
  EXPECT_TRUE(S_ISLNK(beneath::status(root.get(), "stolen", false).stx_mode));
  EXPECT_EQ(beneath::read_link(root.get(), "stolen"), "../outside/secret");
  // Refused because the content is an absolute path; the next one because "file" is no link.
  EXPECT_THROW(beneath::read_link(root.get(), "absolute"), Errno);
  EXPECT_THROW(beneath::read_link(root.get(), "file"), Errno);
  EXPECT_THROW(beneath::open(root.get(), std::string("file\0", 5), O_RDONLY), Errno);
  // Gives the link itself a second name and then removes the first. If either call followed the
  // link, it would touch the secret outside.
  beneath::link(root.get(), "stolen", root.get(), "sub/stolen");
  beneath::remove_file(root.get(), "stolen");
  EXPECT_TRUE(fs::exists(top / "outside/secret"));
}

// While one thread exchanges a directory for a link that leads out, and back.
TEST_F(BeneathTest, NoRaceLeadsOut) {
  std::atomic<bool> done = false;
  std::thread swapper([&] {
    int in = root.get();
    while (!done) syscall(SYS_renameat2, in, "sub", in, "out", RENAME_EXCHANGE);
  });
  int reached = 0, refused = 0;
  // Goes on until both outcomes have come up 300 times, so that the opens have met the directory
  // as well as the link in its place.
  while (reached < 300 || refused < 300) {
    char text[16] = {};
    try {
      Fd file = beneath::open(root.get(), "sub/../sub/secret", O_RDONLY);
      // The file inside has 4 bytes and the one outside 6, so the length alone would give an
      // escape away.
      ASSERT_EQ(read(file.get(), text, sizeof text), 4);
      ASSERT_STREQ(text, "mine");
      ++reached;
    } catch (Errno error) {
      ASSERT_TRUE(error == Errno::perm || error == Errno::noent) << int(error);
      ++refused;
    }
  }
  // Must come before the join, as the other thread runs until it sees this.
  done = true;
  swapper.join();
}

}  // namespace
}  // namespace kivo::host
