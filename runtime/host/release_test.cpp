/*
 * Checks the launch that release_launch builds from a tiny release laid out in a temporary
 * directory. The fixture writes the release files, launch() packs the directory into an image, and
 * the tests look at the resulting arguments, environment and scratch files. As packing happens
 * anew on each launch(), a test changes the release simply by changing the directory first.
 */
#include "runtime/host/release.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/files.h"
#include "common/temporary.h"
#include "runtime/host/image.h"

namespace kivo::host {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

struct ReleaseTest : testing::Test {
  ReleaseTest() {
    write("releases/start_erl.data", "14.2 1.0\n");
    write("releases/1.0/demo.rel");
    write("releases/1.0/vm.args");
    write("lib/elixir-1.15/x");
    fs::create_directory(directory / "scratch");
    write("scratch/inetrc", "old");
  }

  void write(const fs::path& name, const std::string& content = "x") {
    fs::create_directories((directory / name).parent_path());
    files::atomic_write(directory / name, content);
  }

  // HOME is given on purpose, as the launch must replace it; PORT must pass through.
  Launch launch(ReleaseRun run) {
    Release release{.image = Image::open(write_image(pack_directory(directory.path()))),
                    .scratch_dir = directory / "scratch",
                    .environment = {{"HOME", "/home"}, {"PORT", "4000"}},
                    .run = run,
                    .expression = "go()"};
    return release_launch(std::move(release));
  }

  const Temporary directory;
};

TEST_F(ReleaseTest, TellsTheEmulatorWhatToRun) {
  auto tail = [&](ReleaseRun run, size_t count) {
    auto all = launch(run).arguments;
    return std::vector(all.end() - count, all.end());
  };
  EXPECT_EQ(launch(ReleaseRun::eval_erlang).arguments.size(), 78u);
  EXPECT_THAT(tail(ReleaseRun::eval_elixir, 4), ElementsAre("-extra", "--eval", "go()", "--"));
  EXPECT_THAT(tail(ReleaseRun::start_release, 4), ElementsAre("-mode", "embedded", "-extra", "--no-halt"));
  // Without the Elixir library the same run ends at "-mode embedded", with no -extra part.
  fs::remove_all(directory / "lib/elixir-1.15");
  EXPECT_THAT(tail(ReleaseRun::start_release, 3),
              ElementsAre("/app/releases/1.0/vm.args", "-mode", "embedded"));

  const auto environment = launch(ReleaseRun::start_release).environment;
  // The given HOME came first, so PORT in front shows that it was dropped, not just overridden
  // further on.
  EXPECT_EQ(environment.front().first, "PORT");
  EXPECT_EQ(
      std::count(environment.begin(), environment.end(), std::pair<std::string, std::string>("HOME", "/tmp")),
      1);
  EXPECT_TRUE(files::read(directory / "scratch/inetrc", 1000).starts_with("{lookup, [file, dns]}.\n"));
}

TEST_F(ReleaseTest, RefusesWhatIsNoRelease) {
  // In turn: no words, one word, three words, and a version without a directory under releases.
  for (const char* text : {"", "14.2", "14.2 1.0 2", "14.2 2.0"}) {
    write("releases/start_erl.data", text);
    EXPECT_THROW(launch(ReleaseRun::start_release), Error) << text;
  }
  write("releases/start_erl.data", "14.2 1.0");
  // The data file is good again, so only the second .rel beside demo.rel can cause the Error.
  write("releases/1.0/second.rel");
  EXPECT_THROW(launch(ReleaseRun::start_release), Error);
}

}  // namespace
}  // namespace kivo::host
