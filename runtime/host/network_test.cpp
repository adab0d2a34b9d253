// Guests that serve and reach others.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>

#include "common/files.h"
#include "common/temporary.h"
#include "runtime/host/address.h"
#include "runtime/host/launch.h"

namespace kivo::host {
namespace {

// Port 0 lets the kernel choose a free one, which callers look up from the socket. As it already
// listens, clients can connect before a guest accepts.
Fd listen_anywhere() {
  Fd made(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  Address any = Address::loopback(0);
  EXPECT_EQ(bind(made.get(), &any.any, any.size()), 0);
  EXPECT_EQ(listen(made.get(), 5), 0);
  return made;
}

std::string get(const Address& server, const std::string& path) {
  Fd client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  EXPECT_EQ(connect(client.get(), &server.any, server.size()), 0);
  std::string request = "GET " + path + " HTTP/1.1\r\nHost: localhost\r\n\r\n", reply;
  EXPECT_EQ(send(client.get(), request.data(), request.size(), 0), ssize_t(request.size()));
  char part[1000];
  // Reads until the server closes the connection; Content-Length is not looked at. A server that
  // kept it open would hang the test.
  for (ssize_t size; (size = recv(client.get(), part, sizeof part, 0)) > 0;) reply.append(part, size_t(size));
  return reply;
}

// Threads and descriptors of this process.
struct Held {
  // Listing the descriptors opens one itself, but it does so in every count, so comparisons come
  // out even.
  ptrdiff_t threads = count("/proc/self/task"), descriptors = count("/proc/self/fd");
  bool operator==(const Held&) const = default;
  static ptrdiff_t count(const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
  }
};

engine::Module program(const std::string& name, const engine::Settings& settings = engine::plain) {
  std::string bytes = files::read(GUESTS "/" + name + ".wasm", 10 << 20);
  return engine::Module::compile({reinterpret_cast<uint8_t*>(bytes.data()), bytes.size()}, settings);
}

TEST(Network, GuestsServeUntilToldToEnd) {
  // One finds its listener open, the other takes a port that was prepared for it.
  Launch first{.name = "first", .program = program("web_server")},
      second{.name = "second", .program = first.program};
  // Counted after compiling but before the listeners are opened. The wait at the end is therefore
  // over only when those are closed as well.
  const Held before;
  first.listeners.push_back(listen_anywhere());
  second.ports.emplace_back(uint16_t(8080), listen_anywhere());
  // The addresses must be read now, since the listeners move into the guests below.
  const Address front = local_address(first.listeners[0].get()),
                back = local_address(second.ports[0].second.get());
  {
    RunningGuest relay = start_general_guest(std::move(first)),
                 server = start_general_guest(std::move(second));
    const std::string hello = "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello";
    EXPECT_EQ(get(back, "/"), hello);
    // The first guest gets the second one's port in the path and must return the same reply.
    EXPECT_EQ(get(front, "/relay/" + std::to_string(back.port())), hello);
    for (RunningGuest* guest : {&relay, &server}) {
      guest->signal(SIGTERM);
      EXPECT_EQ(guest->join().status, 0);
    }
  }
  while (Held() != before) usleep(1000);  // its threads are on their way out
}

// In the place of this process's standard input, one that never says anything.
class QuietInput {
 public:
  // The write end stays open in this object, so a read from standard input waits instead of
  // meeting the end of the input.
  QuietInput() {
    int ends[2];
    EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
    read_end_ = Fd(ends[0]);
    write_end_ = Fd(ends[1]);
    dup2(ends[0], 0);
  }
  // Descriptor 0 is restored first; the members close their own descriptors after this body.
  ~QuietInput() { dup2(saved_.get(), 0); }

 private:
  // Initialized before the constructor's body runs, so it still duplicates the original input.
  Fd saved_{dup(0)}, read_end_, write_end_;
};

TEST(Network, NobodyWaitsLongerThanTheGuest) {
  QuietInput input;
  Launch launch{
      .name = "waiting", .program = program("waiting_threads", engine::with_threads), .threaded = true};
  const Held before;
  launch.ports.emplace_back(uint16_t(8080), listen_anywhere());
  // The guest ends with status 7. A thread left blocked, on the silent input for instance, would
  // keep the count below from ever matching.
  EXPECT_EQ(start_general_guest(std::move(launch)).join().status, 7);
  while (Held() != before) usleep(1000);  // its threads are on their way out
}

TEST(Network, NoGuestOutlivesItsKilling) {
  QuietInput input;
  const Temporary folder;
  // Opening a pipe of this kind for reading blocks until a writer comes, so the guest can be
  // killed in the middle of an open.
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);  // which nobody else opens
  const engine::Module endless = program("endless");
  for (const char* way : {"compute", "sleep", "read", "open"})
    for (bool at_once : {false, true}) {
      // Eight runs: four ways to stay busy, each killed right after the start and again once the
      // guest has its memory.
      RunningGuest guest = start_general_guest({.name = "endless",
                                                .arguments = {"endless", way},
                                                .read_only_dirs = {{folder.path(), "/"}},
                                                .program = endless});
      while (!at_once && !guest.memory()) usleep(1000);
      guest.kill();
      Outcome outcome = guest.join();
      // Must hold before the error is dereferenced: a killed guest reports an error, not just a
      // status.
      ASSERT_TRUE(outcome.error);
      EXPECT_STREQ(outcome.error->what(), "the guest was killed");
    }
}

}  // namespace
}  // namespace kivo::host
