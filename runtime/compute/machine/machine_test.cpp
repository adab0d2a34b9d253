// The machine's host against a stand-in for the emulator (guests/machine), which has all of its exports.
#include "runtime/compute/machine/machine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <future>
#include <thread>

#include "common/async/loops.h"
#include "common/async/signal.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/http/client.h"
#include "common/http/server.h"
#include "common/json.h"
#include "common/temporary.h"
#include "common/thread.h"
#include "runtime/compute/app/blob.h"
#include "runtime/compute/machine/files.h"
#include "runtime/compute/machine/snapshot.h"

namespace kivo::compute {
namespace {

namespace fs = std::filesystem;
using testing::AllOf, testing::ElementsAre, testing::HasSubstr, testing::StartsWith, testing::ThrowsMessage;

std::string emulator_bytes() { return files::read(GUESTS "/machine.wasm", 1 << 20); }
engine::Module compile(const std::string& bytes) {
  return engine::Module::compile({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()},
                                 machine_settings);
}

// The hooks run on the machine's thread and the vectors have no lock. Tests read them once ready
// is set or the outcome is there; called_back is atomic because a test polls it while the machine
// runs.
struct Notes : Hooks {
  void on_console(const std::string& line, bool trap) override {
    lines.push_back((trap ? "TRAP " : "") + line);
  }
  // A promise can be set only once, which is why start makes new Notes for each machine.
  void on_ready() override { ready.set_value(); }
  void on_saved(const Saved& made) override { saved = made; }
  void on_save_failed(const std::string& message) override { lines.push_back("not saved: " + message); }
  void on_request_during_sleep() override { ++called_back; }
  void on_stage(const std::string& text) override {
    // Keeps the stage's name, the first word. The whole text of the latest stage is in statistics.
    stages.push_back(text.substr(0, text.find(' ')));
    statistics = text;
  }
  std::vector<std::string> lines, stages;
  std::string statistics;
  std::promise<void> ready;
  std::optional<Saved> saved;
  std::atomic<int> called_back = 0;
};

// Each test gets a folder with a description and blobs, a listener on a free port and a plan.
// start and then stop or sleep run a machine on another thread, and ask sends it one request over
// a real connection. A test may start several machines in turn, since the listener stays open.
class MachineTest : public testing::Test {
 protected:
  MachineTest() {
    fs::create_directories(folder / "blobs");
    write_blob(folder / "blobs/packed", "packed content");
    for (auto [name, content] : {std::pair{"init", "init"}, {"plain", "plain content"}})
      files::atomic_write(folder / "blobs" / name, content);
    // 33 MiB, just above the 32 MiB that provide_raw accepts, so this one takes the way through
    // provide_stored.
    files::atomic_write(folder / "blobs/large", std::string(33 << 20, 'x'));
    describe("");
    plan.layer = folder;
    plan.snapshot_to = folder / "snapshot";
  }

  // The text in more changes only the digest of fs.json and so the machine's identity; the files
  // stay as they are. "missing" is described here but has no blob in the folder.
  void describe(const std::string& more) {
    auto file = [](const char* name, const char* blob) { return Json{name, 1, 1, 0100644, 0, 0, blob}; };
    const Json kivo = {file("config", "plain"), file("init", "init")};
    files::atomic_write(folder / "fs.json", json::to_text({{"version", 3},
                                                           {"more", more},
                                                           {"fsroot",
                                                            {{".kivo", 0, 1, 040755, 0, 0, kivo},
                                                             file("packed", "packed"),
                                                             file("large", "large"),
                                                             file("missing", "missing")}}}));
  }

  // Starts it, and waits until the app accepts connections.
  void start() {
    notes.emplace();
    control.emplace();
    outcome = std::async(std::launch::async, [this] {
      // The machine closes the listener that it gets; the duplicate leaves the test's own for the
      // next start.
      return run_on_machine_thread(emulator, Fd(dup(listener.get())), plan, *control, *notes);
    });
    // It doesn't matter if the machine is ready before this line, as the promise keeps its value.
    auto ready = notes->ready.get_future();
    while (ready.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
      if (outcome.wait_for(std::chrono::seconds(0)) == std::future_status::ready) {
        // Throws again what the machine's thread threw, and refusals are tested by that message.
        // The Error below is for a machine that ended early without throwing.
        outcome.get();
        throw Error("the machine ended before it was ready");
      }
  }
  Outcome stop() {
    control->stop = true;
    return outcome.get();
  }
  Outcome sleep() {
    control->state = Control::to_sleep;
    return outcome.get();
  }

  static Task<std::string> send(http::Address to, http::Request request) {
    http::Client client;
    // Asks the server to close the connection after its answer, so that none stays open between
    // two questions.
    request.headers.set("Connection", "close");
    co_return co_await (co_await client.send(to, std::move(request))).body.text();
  }
  std::string ask(const std::string& target, const std::string& body = "") {
    return loop.run(send(address, {.method = body.empty() ? "GET" : "POST", .target = target, .body = body}));
  }

  Temporary folder;
  Loops loop{1};
  http::Address address;
  // Also fills in address, which must therefore be declared before it: a later member would be
  // initialized afterwards and lose the value.
  const Fd listener = [this] {
    http::Listener made({"127.0.0.1", 0});
    address = made.address();
    return made.release();
  }();
  // Compiled once and shared by the tests, each of which makes its own machines from it.
  static inline const engine::Module emulator = compile(emulator_bytes());
  MachinePlan plan{.layer = {},
                   .ways = {},
                   .guest_id = "test",
                   .restore_from = {},
                   .snapshot_to = {},
                   .trace = {},
                   .kernel_arguments = {},
                   .ready_time = std::chrono::seconds(20)};
  std::optional<Notes> notes;
  std::optional<Control> control;
  std::future<Outcome> outcome;
};

TEST_F(MachineTest, BootsAndServes) {
  plan.trace = folder / "trace";
  start();
  EXPECT_THAT(notes->stages, ElementsAre("start", "instantiated", "kernel_prepared", "first_console",
                                         "init_initramfs", "kivo_init", "kivo_exec", "ready"));
  // 262,144 KiB are the 256 MiB that a plan has by default.
  EXPECT_THAT(notes->statistics, AllOf(HasSubstr(" ram_kb=262144 "), HasSubstr(" rss_kb=- "),
                                       HasSubstr(" module_us_by_live=0:0,0:0,0:0,0:0,0:0,0:0,0:0,0:0 ")));
  // /packed and /.kivo/config are blobs that exist, /missing is described without a blob and leads
  // to blob_failed, /large is over the limit for provide_raw, and /none isn't described at all.
  for (auto [path, content] : {std::pair{"/packed", "packed content"},
                               {"/.kivo/config", "plain content"},
                               {"/missing", "failed"},
                               {"/large", "unreadable"},
                               {"/none", "no file"}})
    EXPECT_EQ(ask(std::string("/file?p=") + path), content);
  EXPECT_EQ(ask("/log?text=Kernel-panic:SIGILL"), "printed");
  EXPECT_EQ(ask("/halt"), "halted");
  // The guest ends by itself here, so nothing sets stop. Its last status, 2, is neither busy nor
  // idle, which makes step end with guest_ended.
  const Outcome end = outcome.get();
  EXPECT_EQ(end.reason, EndReason::guest_ended);
  EXPECT_EQ(end.last_status, 2);
  EXPECT_EQ(end.first_trap, "Kernel-panic:SIGILL");
  EXPECT_THAT(notes->lines, ElementsAre("Run /init as init process", "KIVO-INIT", "KIVO-EXEC app",
                                        "TRAP Kernel-panic:SIGILL"));
  EXPECT_THAT(files::read(folder / "trace", 1 << 28),
              AllOf(StartsWith("#ms\tstage\tel\tpc\tinsns\tjit_insns\n"),
                    HasSubstr("\tready\t0\t00000000000000ff\t0\t0\n")));
}

TEST_F(MachineTest, GoesOnFromItsSnapshot) {
  start();
  EXPECT_EQ(ask("/count"), "1");
  ask("/source?size=3000000");
  const double time = std::stod(ask("/time"));
  EXPECT_EQ(sleep().reason, EndReason::snapshotted);
  EXPECT_GT(notes->saved->raw_bytes, 1u << 20);

  // As if it had slept for ten minutes.
  const fs::path snapshot = *plan.snapshot_to;
  std::string bytes = files::read(snapshot, 1 << 28);
  // The header's length follows the 8 bytes of magic, least significant byte first, and the
  // header's text begins at byte 12. Two of the length's four bytes suffice, since a length of
  // 4097 is already refused. Bytes 2c 01 (hex) would be 300.
  const size_t length = static_cast<unsigned char>(bytes[8]) | static_cast<unsigned char>(bytes[9]) << 8;
  SnapshotHeader header = read_snapshot_header(bytes.substr(12, length));
  header.saved_at_ms -= 600'000;
  // The length field isn't rewritten, so the new header must be as long as the old one. It is,
  // because a time in milliseconds keeps its 13 digits when ten minutes are taken off.
  bytes.replace(12, length, to_text(header));
  files::atomic_write(snapshot, bytes);
  plan.restore_from = snapshot;
  start();
  // A restored machine passes none of the stages of a boot.
  EXPECT_THAT(notes->stages, ElementsAre("start", "ready"));
  // The counter stood at 1 when it was saved, so 2 shows that the guest's memory came back.
  EXPECT_EQ(ask("/count"), "2");
  EXPECT_GT(std::stod(ask("/time")), time + 600'000);
  // Leaves a minute for saving, restoring and asking; a gap that was made up twice would exceed
  // it.
  EXPECT_LT(std::stod(ask("/time")), time + 660'000);
  EXPECT_EQ(stop().reason, EndReason::stopped);

  // Starts a machine from the given content and returns the message of its refusal. If the machine
  // does start, it is stopped and the result is empty, so a comparison with a message fails.
  auto refusal = [&](const std::string& content) -> std::string {
    files::atomic_write(snapshot, content);
    try {
      start();
      stop();
      return "";
    } catch (const Error& error) {
      return error.what();
    }
  };
  const std::string name = "the snapshot " + snapshot.string() + ": ";
  std::string changed = bytes, state = bytes;
  // Byte 30 lies in the header's text, which has a checksum of its own. The other change hits byte
  // 200 of what follows the header.
  changed[30] ^= 1;
  state[length + 12 + 200] ^= 1;
  EXPECT_EQ(refusal("ZARIZAR2" + bytes.substr(8)), name + "is not a snapshot of this host (bad magic)");
  // The bytes 01 10 00 00 (hex) are 1 + 16 * 256 = 4097. The length 4 is given because the text
  // contains zero bytes.
  EXPECT_EQ(refusal("ZARIZAR1" + std::string("\1\x10\0\0", 4)), name + "has a header of 4097 bytes");
  EXPECT_EQ(refusal(changed), name + "the header does not match its checksum");
  // 100 bytes end within the header. The next two cuts keep the header whole, and what is missing
  // is noticed as an incomplete frame.
  EXPECT_EQ(refusal(bytes.substr(0, 100)), name + "failed to fill whole buffer");
  EXPECT_EQ(refusal(bytes.substr(0, 12 + length)), "incomplete frame");
  EXPECT_EQ(refusal(bytes.substr(0, bytes.size() - 10)), "incomplete frame");
  // Just that it is refused is checked, not with which message.
  EXPECT_NE(refusal(state), "");
  // Has to come last: from here on the unchanged bytes no longer fit this machine, as the digest
  // of fs.json is another.
  describe("another");
  EXPECT_THAT(refusal(bytes),
              HasSubstr(" is of another machine: fs (saved " + header.identity.files + ", this machine "));
}

TEST_F(MachineTest, ReadsHeadersExactly) {
  // The checksum covers the text before its own line, line breaks included.
  auto sealed = [](const std::string& lines) {
    return lines + "sha256=" + crypto::to_hex(crypto::sha256(lines)) + "\n";
  };
  // Shows what is let through: a plus sign before a number, an unknown key, a carriage return at a
  // line's end, and a key that comes twice, of which the first counts.
  const std::string good = "guest=a\nmemory_mb=+512\nmore=x\ncpus=1\nflags=7\nfs=b\r\nsaved_at_ms=5\nfs=c\n";
  const SnapshotHeader header = read_snapshot_header(sealed(good));
  EXPECT_EQ(header.identity, (Identity{"a", 512, 1, 7, "b"}));
  EXPECT_EQ(header.saved_at_ms, 5u);
  // Without its seal, good is a mismatch and not a missing checksum, whereas a text of one line
  // has none. An empty or negative number is told apart from a key that is absent.
  for (auto [text, failure] : std::vector<std::pair<std::string, std::string>>{
           {"guest=a", "the header has no checksum"},
           {"guest=a\n", "the header has no checksum"},
           {good, "the header does not match its checksum"},
           {sealed("guest=a\n"), "the header has no memory_mb"},
           {sealed("guest=a\nmemory_mb=-512\n"), "the header's memory_mb is not a number"},
           {sealed("guest=a\nmemory_mb=\n"), "the header's memory_mb is not a number"}})
    EXPECT_THAT([&] { read_snapshot_header(text); }, ThrowsMessage<Error>(failure));
}

TEST_F(MachineTest, SleepsOnlyWhenNobodyNeedsIt) {
  start();
  // Keeps the guest from becoming idle, so a wish to sleep has to wait and can be taken back.
  EXPECT_EQ(ask("/busy?ms=60000"), "busy");
  control->state = Control::to_sleep;
  // Far below the three seconds after which the machine would give up waiting and end.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  // What obey does for StayAwake, set directly here. The machine answers by calling
  // on_request_during_sleep.
  control->state = Control::requested;
  while (!notes->called_back) std::this_thread::yield();
  EXPECT_EQ(ask("/count"), "1");
  EXPECT_EQ(ask("/busy?ms=60000"), "busy");
  const auto begin = Clock::now();
  const Outcome end = sleep();
  EXPECT_EQ(end.reason, EndReason::suspended);
  EXPECT_TRUE(end.stayed_busy);
  // Holds only if the sleep that was taken back has reset the start of the wait. Counted from the
  // first wish, the three seconds would be over sooner.
  EXPECT_GE(Clock::now() - begin, std::chrono::seconds(3));
  // A machine that stays busy ends without trying to save.
  EXPECT_FALSE(fs::exists(*plan.snapshot_to));
}

TEST_F(MachineTest, TranslationsComeAndGoUnderLoad) {
  plan.rotation_limit = 100;
  start();
  // The same calculation as the guest's, in 32 bits that wrap around. Program 1 starts with x = 1
  // and goes on with 1 * 5 + 1 = 6, then 31.
  auto sum = [](std::uint32_t from, std::uint32_t to) {
    std::uint32_t total = 0;
    for (std::uint32_t program = from; program < to; ++program) {
      std::uint32_t x = program;
      for (int i = 0; i < 1000; ++i) x = x * (program * 2 + 3) + program;
      total += x;
    }
    return std::to_string(total);
  };
  std::atomic<int> translated = 0;
  // With first = 0 it asks for the ranges at 0, 100, up to 400, and with 50 for those at 50, 150,
  // up to 450. Together the two threads cover the programs 0 to 499, and both keep returning to
  // the range at 0.
  auto calculate = [&](int first) {
    // The fixture's loop belongs to the test's own thread, and two of these run at once.
    Loops own(1);
    for (int round = 0; round < 12; ++round)
      for (int next = first; next < 500; next += 100)
        for (const int from : {0, next}) {  // the first ones are used so often that they always stay
          const std::string answer = own.run(send(address, {.target = "/calc?from=" + std::to_string(from) +
                                                                      "&to=" + std::to_string(from + 50)}));
          EXPECT_EQ(answer.substr(0, answer.find(' ')), sum(std::uint32_t(from), std::uint32_t(from + 50)));
          // The answer is the sum, a space and a count; stoi skips the space.
          translated += std::stoi(answer.substr(answer.find(' ')));
        }
  };
  auto other = std::async(std::launch::async, calculate, 50);
  calculate(0);
  other.get();
  EXPECT_GT(translated, 100);
  const Outcome end = stop();
  EXPECT_GE(end.rotations, 5u);
  EXPECT_EQ(end.translation_failures, 0u);
}

TEST_F(MachineTest, SlowAndHalfClosedConnectionsLoseNothing) {
  start();
  const std::string body(3 << 20, 'b');
  // FNV-1a with 64 bits, whose result depends on the order of the bytes as well as on their
  // values.
  std::uint64_t digest = 0xcbf29ce484222325;
  for (const char byte : body) digest = (digest ^ std::uint8_t(byte)) * 0x100000001b3;
  // The upper half is folded into the lower one by exclusive or, and the lower 32 bits are
  // compared.
  EXPECT_EQ(ask("/sink?wait=300", body),
            std::to_string(body.size()) + " " + std::to_string(std::uint32_t(digest ^ digest >> 32)));

  // A plain socket, because the test has to close one direction and to delay its reading.
  const Fd client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const host::Address app = host::Address::loopback(address.port);
  ASSERT_EQ(connect(client.get(), &app.any, app.size()), 0);
  files::write(client, "GET /source?size=5000000 HTTP/1.1\r\n\r\n");
  // The guest sees the end of the request while its answer still has to go the other way; this
  // mustn't cut the answer off.
  shutdown(client.get(), SHUT_WR);
  // Nothing is read for 300 ms, so the answer of 5 MB may have to wait within the machine or its
  // host while /count is served.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_EQ(ask("/count"), "1") << "others aren't held up";
  const std::string answer = files::read(client, 10 << 20);
  const size_t start_of_body = answer.find("\r\n\r\n") + 4;
  ASSERT_EQ(answer.size() - start_of_body, 5'000'000u);
  // Byte i of the answer is i / 1024 in its lowest 8 bits: 0 at 1023 and 1 at 2046. Steps of 1023
  // meet each block at another offset, so a piece that was lost or swapped shows up.
  for (size_t i = 0; i < 5'000'000; i += 1023) ASSERT_EQ(answer[start_of_body + i], char(i >> 10));
  stop();
}

TEST_F(MachineTest, ReachesOnlyWhatIsListedAndWaitsForNobody) {
  http::Router router;
  router.on("GET", "/",
            [](http::Request&) -> Task<http::Response> { co_return http::reply(200, "outside"); });
  http::Server server(loop, router);
  http::Listener open({"127.0.0.1", 0});
  // One whose queue is full doesn't answer at all.
  const Fd deaf(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const host::Address any = host::Address::loopback(0);
  // Port 0 lets the system choose; local_address then tells which port it is.
  ASSERT_EQ(bind(deaf.get(), &any.any, any.size()), 0);
  listen(deaf.get(), 0);
  const host::Address full = host::local_address(deaf.get());
  std::vector<Fd> queue;
  // Fills the queue of a listener that accepts nobody. The sockets don't block, or the test itself
  // would hang here.
  for (int i = 0; i < 3; ++i) {
    queue.emplace_back(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    (void)connect(queue.back().get(), &full.any, full.size());
  }
  plan.ways = {{"api.test", 80, host::Address::loopback(open.address().port)},
               {"deaf.test", 80, full},
               {any_public, 443, any}};
  server.serve(std::move(open));
  start();
  // The plan lists the name in small letters, so this also shows that case doesn't matter.
  EXPECT_THAT(ask("/connect?host=API.test&port=80"), HasSubstr("outside"));
  // A listed name with another port, a name that isn't listed, and a loopback address, which
  // any_public doesn't cover.
  for (const char* place : {"host=api.test&port=81", "host=other.test&port=80", "host=127.0.0.1&port=443"})
    EXPECT_EQ(ask(std::string("/connect?") + place), "refused");
  Signal enough;
  // This request stays open as long as the guest tries to connect, so it needs a thread and a loop
  // of its own.
  auto waiting = std::async(std::launch::async, [&] {
    Loops own(1);
    auto send = [](http::Address to) -> Task<> {
      http::Client client;
      co_await client.send(to, {.target = "/connect?host=deaf.test&port=80"});
    };
    try {
      own.run(until(enough, send(address)));
    } catch (const Error&) {
    }
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_EQ(ask("/count"), "1");
  // Makes sure that the attempt is really still pending, or the sleep below would prove nothing.
  EXPECT_EQ(waiting.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
  enough.raise();
  waiting.get();
  const Outcome end = sleep();
  // The attempt holds up the sleep for a second; then it is given up and the machine is saved.
  EXPECT_EQ(end.reason, EndReason::snapshotted) << "though it is still connecting";
  EXPECT_EQ(end.connections.outbound, 1u);
  // The three refusals above and the attempt that was given up for the sleep.
  EXPECT_EQ(end.connections.refused, 4u);
}

TEST_F(MachineTest, RefusesEmulatorsThatDoNotFit) {
  using Changes = std::vector<std::pair<std::string, std::string>>;  // of names that are equally long
  auto failure = [](const Changes& changes) {
    // The names are replaced in the module's bytes. With equal lengths, the sizes that the
    // module's format records stay right.
    std::string bytes = emulator_bytes(), text;
    for (const auto& [from, to] : changes)
      for (size_t at = 0; (at = bytes.find(from, at)) != bytes.npos; at += to.size())
        bytes.replace(at, from.size(), to);
    auto build = [&] {
      try {
        Emulator(compile(bytes), 64, 0);
      } catch (const Error& error) {
        text = error.what();
      }
    };
    // The large stack is what machine.h demands for running a machine. build catches the Error
    // itself, since it couldn't leave the thread.
    Thread("test", build, 256 << 20).join();
    return text;
  };
  // With no change the emulator fits, so the failures below come from the changes.
  EXPECT_EQ(failure({}), "");
  EXPECT_EQ(failure({{"zodudod_el", "zodudod_xx"}}), "failed to find function export `zodudod_el`");
  EXPECT_EQ(failure({{"zodudod_jit_fp3", "zodudod_jit_xxx"}}), "zodudod exports no zodudod_jit_fp3");
  EXPECT_EQ(failure({{"__tls_size", "__tls_xxxx"}}), "zodudod exports no i32 global __tls_size");
  // The changes apply in turn, so a third name lets two exports trade places. Both exist then but
  // have each other's type, and seed is named because it comes before tick in Export.
  EXPECT_EQ(failure({{"zodudod_tick", "zodudod_xxxx"},
                     {"zodudod_seed", "zodudod_tick"},
                     {"zodudod_xxxx", "zodudod_seed"}}),
            "failed to convert function `zodudod_seed` to given type: type mismatch with parameters: type "
            "mismatch: expected f64, found i32");
  // The same trade between buf and run; run is looked up first.
  EXPECT_EQ(
      failure(
          {{"zodudod_buf", "zodudod_xxx"}, {"zodudod_run", "zodudod_buf"}, {"zodudod_xxx", "zodudod_run"}}),
      "failed to convert function `zodudod_run` to given type: type mismatch with parameters: expected 1 "
      "types, found 0");
}

}  // namespace
}  // namespace kivo::compute
