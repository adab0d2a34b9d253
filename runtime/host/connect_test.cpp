/*
 * Runs a guest's network calls by name through HostCalls against real sockets on 127.0.0.1. The
 * fixture binds a listener to a port the system chooses; call() writes a text into guest memory,
 * opened() polls the descriptor whose number the call left at `out`, and read_all() reads from it.
 * The steps of a test share that memory, so a number must be taken from `out` before the next call
 * overwrites it.
 */
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>

#include <filesystem>
#include <thread>

#include "runtime/host/host_calls.h"
#include "runtime/host/shortcut.h"
#include "runtime/host/sockets.h"

namespace kivo::host {
namespace {

// Places in guest memory. A text may fill 256 bytes before it runs into `out`; `end` is the first
// address past the memory.
constexpr uint32_t text = 0, out = 256, milliseconds = 260, buffer = 512, end = HostCalls::memory_size;

class Connects : public testing::Test {
 protected:
  Connects() {
    Address any = Address::loopback(0);
    EXPECT_EQ(bind(listener.get(), &any.any, any.size()), 0);
    EXPECT_EQ(listen(listener.get(), 5), 0);
    port = std::to_string(local_address(listener.get()).port());
  }

  // The result of a call that takes a text, its size, more, and a place for a number.
  int32_t call(const char* function, std::string_view given, auto... more) {
    host.put(text, given);
    return host(function, text, uint32_t(given.size()), uint32_t(more)..., out);
  }

  // Waits for the descriptor at `out`. One that connects is ready for writing then.
  uint32_t opened(short events = POLLIN) {
    uint32_t fd = host.get<uint32_t>(out);
    Wait wait = host.guest->descriptors.get(fd)->wait();
    // A notification descriptor only becomes readable, so even a wait for POLLOUT has to poll it
    // for POLLIN.
    pollfd entry = {wait.host, wait.notification ? short(POLLIN) : events, 0};
    EXPECT_EQ(poll(&entry, 1, 20000), 1);
    return fd;
  }
  std::string read_all(uint32_t fd) {
    // One place of 1000 bytes at 520, described by the eight bytes at 512. The count read then
    // replaces the descriptor number at `out`.
    host.put(buffer, buffer + 8), host.put(buffer + 4, uint32_t(1000));
    EXPECT_EQ(host("wasi_snapshot_preview1.fd_read", fd, buffer, 1, out), 0);
    return host.memory().read_bytes(buffer + 8, host.get<uint32_t>(out));
  }

  HostCalls host;
  Fd listener{socket(AF_INET, SOCK_STREAM, 0)};
  std::string port;
};

TEST_F(Connects, FindAddresses) {
  const std::string expected =
      std::string(1, '\0') + "\4\x7f" + std::string("\0\0\1", 3) + std::string(12, '\0');
  for (const char* function : {"kivo_net.resolve", "revid_net.resolve"}) {
    ASSERT_EQ(call(function, "localhost", 4), 0);
    EXPECT_EQ(read_all(opened()), expected);
  }
  // The call itself succeeds; the failure arrives through the descriptor, as a single byte other
  // than zero.
  ASSERT_EQ(call("kivo_net.resolve", "no..name", 0), 0);
  std::string failure = read_all(opened());
  EXPECT_EQ(failure.size(), 1u);
  EXPECT_NE(failure[0], '\0');

  EXPECT_EQ(call("kivo_net.resolve", "localhost", 5), 28);
  EXPECT_EQ(call("kivo_net.resolve", "", 0), 28);
  EXPECT_EQ(call("kivo_net.resolve", "\xff", 0), 28);
  EXPECT_EQ(host("kivo_net.resolve", end - 2, 3, 0, out), 21);
  EXPECT_EQ(host("kivo_net.resolve", text, 3, 0, out + 1), 28);
}

TEST_F(Connects, ReachNamesAndAddresses) {
  for (const std::string& to : {"127.0.0.1:" + port, "localhost:" + port}) {
    ASSERT_EQ(call("kivo_net.tcp_connect", to, 20000), 0);
    uint32_t fd = opened(POLLOUT);
    // Too large to pass the check that follows, so the call must have written the time itself.
    host.put(milliseconds, 99999999u);
    EXPECT_EQ(host("kivo_net.sock_error", fd, out, milliseconds), 0);
    EXPECT_EQ(host.get<uint32_t>(out), 0u);
    EXPECT_LT(host.get<uint32_t>(milliseconds), 20000u);
    EXPECT_EQ(host("revid_net.sock_error", fd, out), 0);

    Fd server(accept(listener.get(), nullptr, nullptr));
    ASSERT_EQ(send(server.get(), "hello", 5, 0), 5);
    EXPECT_EQ(host("wasi_snapshot_preview1.sock_shutdown", fd, 2), 0);
    char byte;
    // Zero bytes mean that the guest's sending side is closed, yet the "hello" sent before can
    // still be read by the guest.
    EXPECT_EQ(read(server.get(), &byte, 1), 0);
    // sock_error left its result at `out`, where opened() looks for the number.
    host.put(out, fd);
    EXPECT_EQ(read_all(opened()), "hello");
  }
}

TEST_F(Connects, TakeAShortcutOfTheSameUserOnly) {
  // Shows which listening socket a connection reached: only there does accept() find the client.
  auto comes_by = [&](const Fd& socket) {
    EXPECT_EQ(call("kivo_net.tcp_connect", "127.0.0.1:" + port, 20000), 0);
    const uint32_t fd = opened(POLLOUT);
    const Fd server(accept(socket.get(), nullptr, nullptr));
    EXPECT_EQ(send(server.get(), "hello", 5, 0), 5);
    host.put(out, fd);
    EXPECT_EQ(read_all(opened()), "hello");
  };
  Fd shortcut = listen_at_shortcut(uint16_t(std::stoi(port)));
  ASSERT_TRUE(shortcut);
  EXPECT_FALSE(listen_at_shortcut(uint16_t(std::stoi(port))));
  comes_by(shortcut);
  shortcut.reset();
  comes_by(listener);
  if (geteuid()) return;  // only root can be somebody else
  // The shortcut is made under another user's identity and stays open, so the connection has to
  // pass it by and reach the listener.
  ASSERT_EQ(seteuid(65534), 0);
  shortcut = listen_at_shortcut(uint16_t(std::stoi(port)));
  ASSERT_EQ(seteuid(0), 0);
  comes_by(listener);

  shortcut.reset();
  shortcut = listen_at_shortcut(uint16_t(std::stoi(port)));
  std::thread([&] {
    // The C library's wrapper would change the user of all threads; the bare system call leaves
    // the main thread root.
    syscall(SYS_setresuid, 65534, 65534, 65534);  // this thread alone
    connect_by_shortcut(Address::loopback(uint16_t(std::stoi(port))));
  }).join();
  const Fd other(accept(shortcut.get(), nullptr, nullptr));
  ASSERT_TRUE(other);
  EXPECT_FALSE(is_other_end_ours(other.get()));
}

TEST_F(Connects, Fail) {
  listener.reset();
  struct Case {
    const char* module;
    std::string to;
    uint32_t error;
  };
  for (const auto& [module, to, error] : {Case{"kivo_net", "127.0.0.1:" + port, 14},
                                          {"kivo_net", "no..name:80", 23},
                                          {"revid_net", "no..name:80", 2000}}) {
    std::string function = std::string(module) + ".tcp_connect";
    ASSERT_EQ(module == std::string("kivo_net") ? call(function.c_str(), to, 0) : call(function.c_str(), to),
              0);
    uint32_t fd = opened();
    // Descriptors of both modules are asked through revid_net, so the number depends on the module
    // that opened them: 23 or 2000 for the same name.
    EXPECT_EQ(host("revid_net.sock_error", fd, out), 0);
    EXPECT_EQ(host.get<uint32_t>(out), error) << to;
    EXPECT_EQ(host("wasi_snapshot_preview1.fd_write", fd, buffer, 0, out), int32_t(error));
  }
  // Refused by the call itself, with no descriptor to wait for: a missing host or port, a port
  // outside 0 to 65535, a second colon, or a name in brackets.
  for (const char* to : {"db", "db:", ":80", "db:70000", "db:-1", "a:b:80", "[db]:80", "127.0.0.1:70000"})
    EXPECT_EQ(call("kivo_net.tcp_connect", to, 0), 28) << to;
  EXPECT_EQ(call("kivo_net.udp_connect", "localhost:53"), 28);
  EXPECT_EQ(host("kivo_net.sock_error", 1, out, milliseconds), 57);
  EXPECT_EQ(host("kivo_net.sock_error", 99, out, milliseconds), 8);
  // With a good address descriptor 1 gives 57, so the bad address is noticed first.
  EXPECT_EQ(host("kivo_net.sock_error", 1, out, end), 21);
}

TEST_F(Connects, GiveUpInTime) {
  // With its queue full, a listener leaves further clients without an answer.
  ASSERT_EQ(listen(listener.get(), 0), 0);
  const Address address = local_address(listener.get());
  std::vector<Fd> clients;
  for (int i = 0; i < 3; ++i) {
    clients.emplace_back(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0));
    connect(clients.back().get(), &address.any, address.size());
  }
  auto threads = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); };
  const auto before = threads();
  ASSERT_EQ(call("kivo_net.tcp_connect", address.text(), 20), 0);
  EXPECT_EQ(host("revid_net.sock_error", opened(), out), 0);
  EXPECT_EQ(host.get<uint32_t>(out), 73u);

  // Zero does not mean giving up at once: the attempt is still going on when asked. The number is
  // read directly, as opened() would wait for an answer that does not come.
  ASSERT_EQ(call("kivo_net.tcp_connect", address.text(), 0), 0);
  uint32_t fd = host.get<uint32_t>(out);
  EXPECT_EQ(host("revid_net.sock_error", fd, out), 26) << "still trying";
  EXPECT_EQ(host("wasi_snapshot_preview1.fd_read", fd, buffer, 0, out), 6);
  // Closing must end the attempt too: the loop after it runs until the process has no more threads
  // than `before`.
  EXPECT_EQ(host("wasi_snapshot_preview1.fd_close", fd), 0);
  while (threads() > before) usleep(1000);
}

TEST_F(Connects, SendDatagrams) {
  Fd receiver(socket(AF_INET, SOCK_DGRAM, 0));
  Address any = Address::loopback(0);
  ASSERT_EQ(bind(receiver.get(), &any.any, any.size()), 0);
  ASSERT_EQ(call("kivo_net.udp_connect", local_address(receiver.get()).text()), 0);
  uint32_t fd = host.get<uint32_t>(out);
  // Two places, one datagram.
  host.put(text, "query"), host.put(buffer, text), host.put(buffer + 4, 2u);
  // The two places hold "qu" and "ery"; a single recv() must return all five bytes together.
  host.put(buffer + 8, text + 2), host.put(buffer + 12, 3u);
  EXPECT_EQ(host("wasi_snapshot_preview1.fd_write", fd, buffer, 2, out), 0);
  char bytes[10];
  EXPECT_EQ(std::string(bytes, size_t(recv(receiver.get(), bytes, sizeof bytes, 0))), "query");
  EXPECT_EQ(host("wasi_snapshot_preview1.fd_read", fd, buffer, 2, out), 6) << "never waits";
}

}  // namespace
}  // namespace kivo::host
