// run-guest and make-image, as people who write guests use them.
#include <gmock/gmock.h>

#include "common/files.h"
#include "common/process.h"
#include "common/temporary.h"

namespace kivo {
namespace {

namespace fs = std::filesystem;
using Arguments = std::vector<std::string>;

const fs::path guests = GUESTS;

class RunGuest : public testing::Test {
 protected:
  RunGuest() { fs::create_directories(folder_ / "files"); }

  struct Result {
    int status;
    std::string output, messages;
  };
  Result run(const fs::path& program, Arguments arguments) {
    const fs::path output = folder_ / "output", messages = folder_ / "messages";
    fs::remove(output);
    fs::remove(messages);
    Fd out = files::private_file(output), err = files::private_file(messages);
    Child child = start({.program = program,
                         .arguments = std::move(arguments),
                         .directory = folder_,
                         .descriptors = {{1, out.get()}, {2, err.get()}}});
    int status = child.wait().code;
    return {status, files::read(output, 1 << 20), files::read(messages, 1 << 20)};
  }

  const Temporary folder_;
};

TEST_F(RunGuest, PassesArgumentsAndReportsTheOutcome) {
  Result result = run(RUN_GUEST, {"--env", "A=1", "--env", "B=2=3", guests / "arguments.wasm", "--env", "x"});
  const std::string module = guests / "arguments.wasm";
  EXPECT_EQ(result.output, "argument " + module +
                               "\nargument --env\nargument x\nvariable A=1\nvariable B=2=3\n"
                               "variable KIVO_SIGNAL_FD=3\nvariable REVID_SIGNAL_FD=3\n");
  EXPECT_EQ(result.messages, "outcome: exit 3\n");
  EXPECT_EQ(result.status, 3);
}

TEST_F(RunGuest, ReportsWhatWentWrong) {
  Result trap = run(RUN_GUEST, {"--threaded", guests / "threads.wasm", "trap"});
  EXPECT_EQ(trap.messages, "outcome: error unreachable executed\n");
  EXPECT_EQ(trap.status, 1);
  Result greedy = run(RUN_GUEST, {guests / "greedy.wasm"});
  EXPECT_EQ(greedy.messages, "no memory is left\noutcome: error unreachable executed\n");
  Result absent = run(RUN_GUEST, {"--name", "x", "--dir", "/no/such::/", guests / "arguments.wasm"});
  EXPECT_EQ(absent.messages, "outcome: error x: opening /no/such: No such file or directory\n");
#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)  // which need far more
  Result narrow =
      run("/bin/sh", {"-c", "ulimit -v 40000000; exec \"$0\" \"$@\"", RUN_GUEST, guests / "arguments.wasm"});
  EXPECT_THAT(narrow.messages, testing::HasSubstr("address space"));
#endif
  EXPECT_NE(run(RUN_GUEST, {"--port", "99999=127.0.0.1:0", guests / "arguments.wasm"}).status, 0);
  EXPECT_NE(run(RUN_GUEST, {}).status, 0);
}

TEST_F(RunGuest, ShowsFilesFromAllSources) {
  for (const char* name : {"directory", "image", "file"})
    files::atomic_write(folder_ / "files" / name, std::string(name) + " ");
  fs::copy_file(folder_ / "files/file", folder_ / "file");
  EXPECT_EQ(run(MAKE_IMAGE, {"files", "files.img"}).status, 0);
  Result result = run(RUN_GUEST, {"--dir", "files::/directory", "--image", "files.img::/image", "--file",
                                  "file::/the/file", guests / "print_files.wasm", "/directory/directory",
                                  "/image/image", "/the/file", "/etc/passwd"});
  EXPECT_EQ(result.output, "directory image file ");
  EXPECT_EQ(result.messages, "outcome: exit 4\n");
}

TEST_F(RunGuest, SignalsEndAServer) {
  const std::string cache = folder_ / "cache";
  for (const char* time : {"15@0", "15@50"}) {  // the second one runs saved code
    Result result = run(RUN_GUEST, {"--cache", cache, "--listen", "127.0.0.1:0", "--signal", time,
                                    guests / "web_server.wasm"});
    EXPECT_EQ(result.messages, "outcome: exit 0\n");
  }
}

// A server with a certificate of its own, which `issuer` has signed when it's the same.
TEST_F(RunGuest, EncryptsOnlyToWhomACertificateNames) {
  const std::string make =
      "openssl req -x509 -newkey rsa:2048 -nodes -keyout $1.key -out $1.pem -subj /CN=$1 -days 2 "
      "-addext subjectAltName=DNS:$2 2>/dev/null";
  for (Arguments names : {Arguments{"right", "localhost"}, Arguments{"wrong", "example.com"}}) {
    Arguments arguments = {"-c", make, "sh"};
    arguments.insert(arguments.end(), names.begin(), names.end());
    ASSERT_EQ(run("/bin/sh", arguments).status, 0);
  }
  const struct {
    const char *certificate, *issuers, *answer;
  } cases[] = {
      {"right", "right", "HTTP/1.0 200 ok"},
      {"right", "wrong", "failed: self-signed certificate"},
      {"wrong", "wrong", "failed: hostname mismatch"},
  };
  // Its first line tells the port that the system gave it.
  const std::string serve =
      "openssl s_server -accept 127.0.0.1:0 -www -naccept 1 -cert $1.pem -key $1.key 2>&1 | "
      "{ while read -r word port; do [ \"$word\" = ACCEPT ] && break; done; "
      "\"$0\" --env SSL_CERT_FILE=/issuers --file $2.pem::/issuers \"$3\" localhost ${port##*:}; }";
  for (const auto& one : cases)
    EXPECT_THAT(
        run("/bin/sh", {"-c", serve, RUN_GUEST, one.certificate, one.issuers, guests / "encrypted.wasm"})
            .output,
        testing::StartsWith(one.answer));
}

}  // namespace
}  // namespace kivo
