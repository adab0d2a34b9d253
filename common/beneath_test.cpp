#include "common/beneath.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <set>
#include <thread>

#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"

namespace kivo {
namespace {

namespace fs = std::filesystem;

// A directory for a guest, with a secret beside it.
struct BeneathTest : testing::Test {
  Temporary top;
  fs::path inside = top / "inside";
  Fd root;

  BeneathTest() {
    fs::create_directories(inside / "sub");
    fs::create_directories(top / "outside");
    std::ofstream(inside / "file") << "mine";
    std::ofstream(inside / "sub/secret") << "mine";
    std::ofstream(top / "outside/secret") << "secret";
    fs::create_symlink("../outside", inside / "out");
    fs::create_symlink("../outside/secret", inside / "stolen");
    fs::create_symlink(top.path(), inside / "absolute");
    fs::create_symlink("sub/secret", inside / "fine");
    fs::create_symlink("none", inside / "dangling");
    fs::create_symlink("round", inside / "round");
    root = Fd(::open(inside.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  }
};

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
      } catch (const Error& error) {
        EXPECT_EQ(error.number(), EPERM) << "action " << i << " on " << path << ": " << error.what();
      }
    }
  EXPECT_FALSE(fs::exists(top / "outside/new"));
}

TEST_F(BeneathTest, LinksAsTheLastComponent) {
  struct {
    const char* path;
    int flags, expected;
  } cases[] = {
      {"fine", 0, 0},         {"fine", O_NOFOLLOW, ELOOP}, {"stolen", 0, EPERM},
      {"absolute", 0, EPERM}, {"out/", O_NOFOLLOW, EPERM}, {"dangling", 0, ENOENT},
      {"round", 0, ELOOP},    {"file/", 0, ENOTDIR},       {"", 0, ENOENT},
  };
  for (auto [path, flags, expected] : cases) {
    int got = 0;
    try {
      beneath::open(root.get(), path, O_RDONLY | flags);
    } catch (const Error& error) {
      got = error.number();
    }
    EXPECT_EQ(got, expected) << path;
  }
  EXPECT_TRUE(S_ISREG(beneath::status(root.get(), "fine", true).stx_mode));
  EXPECT_THROW(beneath::status(root.get(), "stolen", true), Error);
  EXPECT_THROW(beneath::status(root.get(), std::string("file\0", 5), true), Error);
  // Themselves, not what they lead to.
  EXPECT_TRUE(S_ISLNK(beneath::status(root.get(), "stolen", false).stx_mode));
  EXPECT_EQ(beneath::read_link(root.get(), "stolen"), "../outside/secret");
  EXPECT_THROW(beneath::read_link(root.get(), "absolute"), Error);
  EXPECT_THROW(beneath::read_link(root.get(), "file"), Error);
  EXPECT_THROW(beneath::open(root.get(), std::string("file\0", 5), O_RDONLY), Error);
  for (const char* content : {"../sub", "sub/..", "a/../b", "/etc", ".."})
    EXPECT_THROW(beneath::make_link(content, root.get(), "made"), Error) << content;
  beneath::make_link("sub/..secret", root.get(), "made");
  beneath::link(root.get(), "stolen", root.get(), "sub/stolen");
  beneath::remove_file(root.get(), "stolen");
  EXPECT_TRUE(fs::exists(top / "outside/secret"));
}

// What we do there ourselves: no link is followed, not even one that stays inside.
TEST_F(BeneathTest, OurOwnCodeTakesOnlyFiles) {
  ASSERT_EQ(mkfifo((inside / "pipe").c_str(), 0600), 0);
  fs::create_symlink("sub", inside / "side");
  EXPECT_EQ(beneath::read(inside, "sub/secret", 100), "mine");
  EXPECT_EQ(beneath::read(inside, "none/at/all", 100), std::nullopt);
  EXPECT_THROW(beneath::read(inside, "file", 3), Error);
  for (const char* path : {"stolen", "fine", "absolute", "dangling", "side/secret", "out/secret", "sub",
                           "pipe", "../outside/secret"}) {
    EXPECT_THROW(beneath::read(inside, path, 100), Error) << path;
    EXPECT_FALSE(beneath::has_file(inside, path)) << path;
  }
  fs::permissions(inside / "file", fs::perms(0640));
  beneath::replace(inside, "file", "new");
  EXPECT_EQ(files::read(inside / "file", 100), "new");
  EXPECT_EQ(fs::status(inside / "file").permissions(), fs::perms(0640));
  beneath::replace(inside, "stolen", "new");
  EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(inside / "stolen")));
  EXPECT_THROW(beneath::replace(inside, "sub", "new"), Error);

  std::set<std::string> seen;
  beneath::walk(inside, [&](const std::string& path, const struct stat&) { seen.insert(path); });
  EXPECT_EQ(seen, (std::set<std::string>{"absolute", "dangling", "file", "fine", "out", "pipe", "round",
                                         "side", "stolen", "sub", "sub/secret"}));
  beneath::remove(inside / "out");
  beneath::remove(inside / "none/at/all");
  beneath::remove(inside);
  EXPECT_FALSE(fs::exists(inside));
  EXPECT_EQ(files::read(top / "outside/secret", 100), "secret");
}

// Who is given a folder can nest others in it, deeper than a usual table of descriptors reaches.
TEST_F(BeneathTest, RemovesWhatLiesDeep) {
  Fd at(::open(inside.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  for (int depth = 0; depth < 1200; ++depth) {
    ASSERT_EQ(mkdirat(at.get(), "deeper", 0700), 0);
    at = Fd(openat(at.get(), "deeper", O_PATH | O_DIRECTORY | O_CLOEXEC));
  }
  EXPECT_THROW(beneath::walk(inside, [](const std::string&, const struct stat&) {}), Error);
  beneath::remove(inside);
  EXPECT_FALSE(fs::exists(inside));
}

// While one thread exchanges a directory for a link that leads out, and back.
TEST_F(BeneathTest, NoRaceLeadsOut) {
  std::atomic<bool> done = false;
  std::thread swapper([&] {
    int in = root.get();
    while (!done) syscall(SYS_renameat2, in, "sub", in, "out", RENAME_EXCHANGE);
  });
  int reached = 0, refused = 0;
  while (reached < 300 || refused < 300) {
    char text[16] = {};
    try {
      Fd file = beneath::open(root.get(), "sub/../sub/secret", O_RDONLY);
      ASSERT_EQ(read(file.get(), text, sizeof text), 4);
      ASSERT_STREQ(text, "mine");
      ++reached;
    } catch (const Error& error) {
      ASSERT_TRUE(error.number() == EPERM || error.number() == ENOENT) << error.what();
      ++refused;
    }
  }
  done = true;
  swapper.join();
}

}  // namespace
}  // namespace kivo
