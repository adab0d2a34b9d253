// Guests at work on the files that they are given.
#include <gtest/gtest.h>

#include <filesystem>
#include <set>

#include "common/files.h"
#include "common/temporary.h"
#include "runtime/host/image.h"
#include "runtime/host/launch.h"

namespace kivo::host {
namespace {

namespace fs = std::filesystem;

// Gives each test a directory of its own and a way to run a compiled guest program in it.
struct FileFunctionsTest : testing::Test {
  Temporary top;

  // Its exit status.
  int run(const std::string& program, Launch launch) {
    std::string bytes = files::read(GUESTS "/" + program + ".wasm", 10 << 20);
    launch.name = program;
    // The program's name becomes argument 0, so a test lists only what follows it.
    launch.arguments.insert(launch.arguments.begin(), program);
    launch.program = engine::Module::compile({reinterpret_cast<uint8_t*>(bytes.data()), bytes.size()},
                                             launch.threaded ? engine::with_threads : engine::plain);
    Outcome outcome = start_general_guest(std::move(launch)).join();
    // A guest that ended by an error has no status worth comparing: the error is thrown and fails
    // the test.
    if (outcome.error) throw *outcome.error;
    return outcome.status;
  }
};

// The same program, built for this machine, has to see the same.
TEST_F(FileFunctionsTest, ProgramsFindFilesAsTheyKnowThem) {
  fs::create_directories(top / "guest");
  fs::create_directories(top / "native");
  std::string report = (top / "native.txt").string(), directory = (top / "native").string();
  ASSERT_EQ(std::system((GUESTS "/files " + directory + " " + report).c_str()), 0);
  // The guest works in its own directory under the name /work, and writes its report through "/",
  // which is `top`, so it lands in top/guest.txt.
  ASSERT_EQ(run("files", {.arguments = {"/work", "/guest.txt"},
                          .writable_dirs = {{top / "guest", "/work"}, {top, "/"}}}),
            0);
  EXPECT_EQ(files::read(top / "guest.txt", 1 << 20), files::read(report, 1 << 20));
}

// Offers the guest the same small tree read-only, writable and as an image, and one file by
// itself; the guest checks the numbers and exits with 0 if content.
TEST_F(FileFunctionsTest, RefusalsHaveTheirNumbers) {
  for (const char* directory : {"read-only", "writable"}) {
    fs::create_directories(top / directory / "dir/below");
    files::atomic_write(top / directory / "file", "0123456789");
  }
  // Packed before the guest runs, so the image holds the tree as it was before any change to the
  // writable one.
  auto image = Image::open(write_image(pack_directory(top / "writable")));
  EXPECT_EQ(run("file_errors", {.read_only_dirs = {{top / "read-only", "/read-only"}},
                                .writable_dirs = {{top / "writable", "/writable"}},
                                .image_dirs = {{image, "/image"}},
                                .file_mappings = {{top / "read-only/file", "/mapped"}}}),
            0);
}

// The link in the guest's root leads to a sibling directory. Beyond the guest's own verdict, the
// host looks for traces there.
TEST_F(FileFunctionsTest, NoGuestReachesBeyondItsDirectory) {
  fs::create_directories(top / "home/door");
  fs::create_directories(top / "outside/empty");
  fs::create_symlink("../outside", top / "home/link");
  files::atomic_write(top / "outside/secret", "secret");
  // A fixed time, so that any later write or change of times shows.
  fs::last_write_time(top / "outside/secret", fs::file_time_type());
  EXPECT_EQ(run("escape", {.writable_dirs = {{top / "home", "/"}}, .threaded = true}), 0);

  // Nothing may have been added or removed; after that come the content, the time, and the link
  // count, which would be 2 had the guest made a hard link to the file.
  std::set<fs::path> left;
  for (const auto& entry : fs::directory_iterator(top / "outside")) left.insert(entry.path().filename());
  EXPECT_EQ(left, (std::set<fs::path>{"empty", "secret"}));
  EXPECT_EQ(files::read(top / "outside/secret", 100), "secret");
  EXPECT_EQ(fs::last_write_time(top / "outside/secret"), fs::file_time_type());
  EXPECT_EQ(fs::hard_link_count(top / "outside/secret"), 1);
}

}  // namespace
}  // namespace kivo::host
