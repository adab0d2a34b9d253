/*
 * Calls the guests' socket functions as a guest would, with numbers and places in its memory,
 * against real sockets on loopback. The fixture's helpers write addresses and parameters to fixed
 * places there, and calls leave their results in the same places, so the order of calls matters:
 * what one test step wrote is often the next one's input. Functions of vidizud_os return a
 * negative error number, the WASI ones a positive one. The whole suite runs for plain and for
 * threaded guests.
 */
#include "runtime/host/sockets.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "common/thread.h"
#include "runtime/host/host_calls.h"

namespace kivo::host {
namespace {

constexpr int stream = 6, datagram = 5, nonblocking = 0x4000, udp = 17;
constexpr uint32_t general = 0x7fffffff;

// Where things lie in the guest's memory.
constexpr uint32_t address = 64, length = 128, buffer = 256, value = 512, end = HostCalls::memory_size;

class Sockets : public testing::TestWithParam<HostCalls::Kind> {
 protected:
  // As guests write 127.0.0.1.
  void put_address(uint16_t port, uint32_t ip = 0x7f000001) {
    // The guest's layout: two bytes of family, then port and address in network order. The room of
    // 100 is more than an address needs, so a call that succeeds must lower it to 16.
    host.put(address, uint16_t(1));
    host.put(address + 2, htons(port));
    host.put(address + 4, htonl(ip));
    host.put(length, uint32_t(100));
  }
  uint16_t port_at_address() { return ntohs(host.get<uint16_t>(address + 2)); }

  int32_t os(const char* function, auto... parameters) {
    return host(std::string("vidizud_os.") + function, uint32_t(parameters)...);
  }
  // Leaves the listener's address, with the port that the host chose, at `address`: callers can
  // connect there directly.
  int32_t listening_socket() {
    int32_t socket = os("socket", 1, stream, 0);
    put_address(0);
    EXPECT_EQ(os("bind", socket, address, 16), 0);
    EXPECT_EQ(os("listen", socket, 5), 0);
    EXPECT_EQ(os("getsockname", socket, address, length), 0);
    EXPECT_EQ(host.get<uint32_t>(length), 16u);
    return socket;
  }
  Fd host_listener() {
    Fd made(::socket(AF_INET, SOCK_STREAM, 0));
    Address any = Address::loopback(0);
    EXPECT_EQ(::bind(made.get(), &any.any, any.size()), 0);
    EXPECT_EQ(::listen(made.get(), 5), 0);
    return made;
  }

  HostCalls host{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(Guests, Sockets, testing::Values(HostCalls::Kind::plain, HostCalls::Kind::threaded),
                         [](const auto& kind) { return kind.index ? "threaded" : "plain"; });

TEST_P(Sockets, CarryBytesBothWays) {
  int32_t listener = listening_socket(), client = os("socket", 1, stream, 0);
  // Uses the address that listening_socket() left behind.
  ASSERT_EQ(os("connect", client, address, 16), 0);
  int32_t server = os("accept", listener, address, length);
  ASSERT_GT(server, listener);
  // accept wrote the client's address, so it must match what the client says of itself next.
  uint16_t client_port = port_at_address();
  EXPECT_EQ(os("getsockname", client, address, length), 0);
  EXPECT_EQ(port_at_address(), client_port);

  host.put(buffer, "question");
  EXPECT_EQ(os("sendto", client, buffer, 8, 0, 0, 0), 8);
  constexpr int peek = 1, wait_for_all = 2, no_wait = 0x40;
  // Peeking takes nothing away, so the next call still gets all 8 bytes from the start.
  EXPECT_EQ(os("recvfrom", server, buffer + 100, 4, peek, 0, 0), 4);
  EXPECT_EQ(os("recvfrom", server, buffer + 100, 8, wait_for_all, 0, 0), 8);
  EXPECT_EQ(host.memory().read_bytes(buffer + 100, 8), "question");
  // Nothing is left, and -6 says so although the socket itself blocks.
  EXPECT_EQ(os("recvfrom", server, buffer, 8, no_wait, 0, 0), -6);

  // More than the sockets hold: the sender waits until all is read.
  constexpr uint32_t much = 900000;
  // The main thread will be stuck in sendto, so another must read. It gets a duplicate of the
  // host's descriptor, made before the thread starts, and needs no guest call.
  Thread reader("reader", [&, socket = ::dup(host.guest->descriptors.get(uint32_t(server))->host())] {
    Fd own(socket);
    std::string bytes(much, '\0');
    // Each read may bring only a part, so it goes on until 900000 bytes are counted.
    for (size_t got = 0; got < much;)
      got +=
          when_ready(*host.guest, own.get(), 1, true, [&] { return recv(own.get(), bytes.data(), much, 0); });
  });
  // A blocking send returns the full count, not what fitted at first.
  EXPECT_EQ(os("sendto", client, 0, much, 0, 0, 0), int32_t(much));
  reader.join();

  // Ends the client's sending, which the server then reads as 0 bytes.
  EXPECT_EQ(os("shutdown", client, 2), 0);
  EXPECT_EQ(os("recvfrom", server, buffer, 8, 0, 0, 0), 0);
}

TEST_P(Sockets, CarryDatagrams) {
  int32_t receiver = os("socket", 1, datagram, udp), sender = os("socket", 1, datagram, 0);
  put_address(0);
  ASSERT_EQ(os("bind", receiver, address, 16), 0);
  // Replaces port 0 by the real one, which makes `address` the target for sendto.
  ASSERT_EQ(os("getsockname", receiver, address, length), 0);
  EXPECT_EQ(os("sendto", sender, buffer, 100, 0, address, 16), 100);
  EXPECT_EQ(os("sendto", sender, buffer, 0, 0, address, 16), 0);
  // Wiped, so that the last check proves that recvfrom filled in the sender.
  put_address(0, 0);

  // Into two places of 10 bytes: the rest is cut off.
  for (uint32_t place : {0, 1}) {
    // Two entries of 8 bytes, each a place and a size: buffer for 10, then buffer + 10 for 10.
    host.put(value + 8 * place, buffer + 10 * place);
    host.put(value + 8 * place + 4, uint32_t(10));
  }
  EXPECT_EQ(host("wasi_snapshot_preview1.sock_recv", receiver, value, 2, 0, length, length + 4), 0);
  // 20 of the 100 bytes arrive and the flag reports the cut. The other 80 are gone, so the next
  // datagram is the empty one.
  EXPECT_EQ(host.get<uint32_t>(length), 20u);
  EXPECT_EQ(host.get<uint16_t>(length + 4), 1u);

  // The call before left its count here; recvfrom needs it to be the room for an address again.
  host.put(length, uint32_t(100));
  EXPECT_EQ(os("recvfrom", receiver, buffer, 100, 0, address, length), 0) << "an empty one";
  EXPECT_EQ(host.get<uint32_t>(address + 4), htonl(0x7f000001));
}

TEST_P(Sockets, TakePreparedPorts) {
  // The first port leads to a listener whose real number the host chose, the second to nothing at
  // all.
  host.guest->ports.push_back({.port = 8080, .ipv4 = true, .target = host_listener(), .queue = nullptr});
  host.guest->ports.push_back({.port = 8081, .ipv4 = true, .target = {}, .queue = nullptr});
  int32_t first = os("socket", 1, stream | nonblocking, 0), second = os("socket", 1, stream, 0);
  put_address(8080);
  ASSERT_EQ(os("bind", first, address, 16), 0);
  EXPECT_EQ(os("bind", first, address, 16), -28) << "bound already";
  // The number is known but its only entry is claimed, hence -3 and not the -2 of an unprepared
  // port.
  EXPECT_EQ(os("bind", second, address, 16), -3) << "taken";
  EXPECT_EQ(os("listen", first, 5), 0);
  // The socket behind the number was exchanged by bind, yet it must still be nonblocking.
  EXPECT_EQ(os("accept", first, 0, 0), -6) << "as it was opened";
  ASSERT_EQ(os("connect", second, address, 16), 0) << "led to the listener";
  // The connection may take a moment to show up at the nonblocking listener, so -6 is tried again.
  int32_t accepted = -6;
  while (accepted == -6) accepted = os("accept", first, 0, 0);
  // Listener and accepted socket both show the prepared number, not the host's.
  for (int32_t socket : {first, accepted}) {
    EXPECT_EQ(os("getsockname", socket, address, length), 0);
    EXPECT_EQ(port_at_address(), 8080);
  }

  put_address(8081);
  EXPECT_EQ(os("connect", os("socket", 1, stream, 0), address, 16), -14) << "a port that leads nowhere";
  put_address(8080);
  // The accepted socket is still open, but holds no claim: closing the listener is enough to free
  // the port.
  EXPECT_EQ(host("wasi_snapshot_preview1.fd_close", first), 0);
  EXPECT_EQ(os("bind", os("socket", 1, stream, 0), address, 16), 0) << "free again";
}

TEST_P(Sockets, AcceptFromQueues) {
  // Room for one connection, so the second push below must fail.
  auto queue = std::make_shared<AcceptQueue>(5432, 1);
  host.guest->ports.push_back({.port = 5432, .ipv4 = true, .target = {}, .queue = queue});
  int32_t listener = os("socket", 1, stream, 0);
  put_address(5432);
  ASSERT_EQ(os("bind", listener, address, 16), 0);
  // A listener has no peer, and gives -53.
  EXPECT_EQ(os("getpeername", listener, address, length), -53);

  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  Fd client(ends[0]);
  // Port 7 is made up, and exists only in the socket's state: the pair has no ports.
  queue->push({Fd(ends[1]), Address::loopback(7), true});
  EXPECT_THROW(queue->push({Fd(), Address::loopback(8), true}), Error) << "full";
  int32_t accepted = os("accept", listener, 0, 0);
  ASSERT_GT(accepted, listener);
  EXPECT_EQ(os("getpeername", accepted, address, length), 0);
  EXPECT_EQ(port_at_address(), 7);
  // The number comes from the listener by way of accept.
  EXPECT_EQ(os("getsockname", accepted, address, length), 0);
  EXPECT_EQ(port_at_address(), 5432);
  host.put(value, uint32_t(1));
  EXPECT_EQ(os("setsockopt", accepted, 6, 1, value, 4), 0) << "an option that this pair doesn't have";

  queue->close();
  EXPECT_THROW(queue->push({Fd(), Address::loopback(9), true}), Error);
  // The listener blocks and its queue is empty, so the interruption is what gets the call to
  // return, with -27.
  host.latch->interrupt();
  EXPECT_EQ(os("accept", listener, 0, 0), -27) << "none is left to accept";
}

TEST_P(Sockets, HaveOptions) {
  int32_t socket = os("socket", 1, stream, 0);
  auto get = [&](uint32_t level, uint32_t name, uint32_t room = 4) {
    host.put(length, room);
    // A mark that no answer equals, so a 0 read back was really written.
    host.put(value, uint32_t(77));
    EXPECT_EQ(os("getsockopt", socket, level, name, value, length), 0);
    return host.get<uint32_t>(value);
  };
  EXPECT_EQ(get(general, 3), 6u) << "a stream";
  EXPECT_EQ(get(general, 4), 0u) << "no error";
  // Offers 40 bytes of room; the next line sees it lowered to the limit of 16.
  EXPECT_EQ(get(1234, 5, 40), 0u) << "unknown";
  EXPECT_EQ(host.get<uint32_t>(length), 16u);
  // The value lies outside the memory, which shows that it isn't read for an unknown option.
  EXPECT_EQ(os("setsockopt", socket, 1234, 5, end, 4), 0) << "unknown";
  host.put(value, uint32_t(1));
  EXPECT_EQ(os("setsockopt", socket, 6, 1, value, 4), 0);
  EXPECT_NE(get(6, 1), 0u) << "no delay";
  EXPECT_EQ(os("setsockopt", socket, general, 19, value, 4), 0) << "not on every system";
}

TEST_P(Sockets, RefuseWhatIsWrong) {
  int32_t open = os("socket", 1, stream, 0), udp_socket = os("socket", 1, datagram, 0);
  int32_t wide = os("socket", 1, stream, 0), six = os("socket", 2, stream, 0);
  put_address(0, 0);
  ASSERT_EQ(os("bind", wide, address, 16), 0);
  // A well-formed address, so that the cases which use it fail for their own reason. No port is
  // prepared here, hence -2 for binding 8080.
  put_address(8080);

  struct Case {
    int32_t expected;
    std::string call;
    std::vector<uint32_t> parameters;
  };
  const uint32_t fd = uint32_t(open), dgram = uint32_t(udp_socket), in6 = uint32_t(six);
  // In these, -21 stands for places outside the memory, among them 0xfffffff0 with 28 bytes, whose
  // end passes 32 bits. Several cases start within the memory and end beyond it, such as end - 4
  // with 16 bytes.
  const Case cases[] = {
      {-5, "socket", {3, stream, 0}},
      {-66, "socket", {1, stream, udp}},
      {-66, "socket", {1, 7, 0}},
      {-8, "bind", {99, address, 16}},
      {-57, "bind", {1, address, 16}},
      {-28, "bind", {fd, address, 1}},
      {-5, "bind", {fd, address, 7}},
      {-21, "bind", {fd, end - 4, 16}},
      {-21, "connect", {fd, 0xfffffff0, 28}},
      {-2, "bind", {fd, address, 16}},
      {-2, "bind", {dgram, address, 16}},
      {-2, "listen", {uint32_t(wide), 5}},
      {-2, "listen", {in6, 5}},
      {-28, "accept", {fd, address, length + 1}},
      {-21, "accept", {fd, end - 8, length}},
      {-21, "getsockname", {fd, address, end - 2}},
      {-53, "getpeername", {fd, address, length}},
      {-21, "getsockopt", {fd, general, 3, end - 3, length}},
      {-21, "setsockopt", {fd, general, 9, end - 3, 4}},
      {-21, "recvfrom", {fd, buffer, 0xffffffff, 0, 0, 0}},
      {-21, "sendto", {fd, end - 1, 2, 0, 0, 0}},
      {-5, "sendto", {dgram, buffer, 2, 0, buffer, 16}},
      {-28, "shutdown", {fd, 0}},
      {-28, "shutdown", {fd, 4}},
      {-53, "shutdown", {fd, 3}},
  };
  for (const auto& [expected, call, given] : cases) {
    std::vector<uint32_t> all = given;
    // The call below always passes six parameters; those not given are zero.
    all.resize(6);
    EXPECT_EQ(os(call.c_str(), all[0], all[1], all[2], all[3], all[4], all[5]), expected)
        << call << testing::PrintToString(given);
  }
}

TEST_P(Sockets, AnswerTheStandardFunctions) {
  auto wasi = [&](const char* function, auto... parameters) {
    return host(std::string("wasi_snapshot_preview1.") + function, uint32_t(parameters)...);
  };
  Fd listening = host_listener(), client(::socket(AF_INET, SOCK_STREAM, 0));
  Address target = local_address(listening.get());
  // From here on the descriptor table owns the listener; `target` was read before, as the Fd is
  // moved away.
  uint32_t given = host.guest->descriptors.insert(listener(std::move(listening)));
  EXPECT_EQ(wasi("sock_accept", given, 0, value), 6) << "nobody there, and not made to wait";
  ASSERT_EQ(::connect(client.get(), &target.any, target.size()), 0);
  int32_t result;
  // 6 means that nobody is there yet, so it asks until the connection arrives.
  while ((result = wasi("sock_accept", given, 0, value)) == 6) {
  }
  ASSERT_EQ(result, 0);
  uint32_t accepted = host.get<uint32_t>(value);

  ASSERT_EQ(::send(client.get(), "hello", 5, 0), 5);
  // One entry at `value`, place and size, which the calls below share for receiving and sending.
  host.put(value, buffer);
  host.put(value + 4, uint32_t(5));
  constexpr int peek = 1, all = 2;
  // If peeking took the bytes, the next call, which wants all five, would never be satisfied.
  EXPECT_EQ(wasi("sock_recv", accepted, value, 1, peek, length, length + 4), 0);
  EXPECT_EQ(wasi("sock_recv", accepted, value, 1, all, length, length + 4), 0);
  EXPECT_EQ(host.memory().read_bytes(buffer, 5), "hello");
  EXPECT_EQ(wasi("sock_send", accepted, value, 1, 0, length), 0);
  EXPECT_EQ(host.get<uint32_t>(length), 5u);
  // Makes the accepted socket nonblocking, so reading with nothing there gives 6 and doesn't wait.
  EXPECT_EQ(wasi("fd_fdstat_set_flags", accepted, 4), 0);
  EXPECT_EQ(wasi("sock_recv", accepted, value, 1, 0, length, length + 4), 6);

  ASSERT_EQ(os("pipe", value), 0);
  uint32_t pipe = host.get<uint32_t>(value), guest_socket = uint32_t(os("socket", 1, stream, 0));
  EXPECT_EQ(wasi("sock_accept", given, 1, value), 28);
  EXPECT_EQ(wasi("sock_accept", given, 0, end - 3), 21);
  // A socket that never listened gives 28, while the pipe on the next line, being no socket, gives
  // 57.
  EXPECT_EQ(wasi("sock_accept", guest_socket, 0, value), 28);
  EXPECT_EQ(wasi("sock_accept", pipe, 0, value), 57);
  EXPECT_EQ(wasi("sock_recv", accepted, value, 1, 4, length, length + 4), 28);
  EXPECT_EQ(wasi("sock_recv", pipe + 1, value, 1, 0, length, length + 4), 8) << "the end to write";
  // A listener can't be written: 8, as for a descriptor without that right.
  EXPECT_EQ(wasi("sock_send", given, value, 0, 0, length), 8);
  EXPECT_EQ(wasi("sock_send", accepted, value, 0, 1, length), 28);
  EXPECT_EQ(wasi("sock_shutdown", accepted, 0), 28);
  EXPECT_EQ(wasi("sock_shutdown", accepted, 4), 28);
  EXPECT_EQ(wasi("sock_shutdown", accepted, 3), 0);
}

// However long a call waits, its guest's end finds it.
TEST_P(Sockets, StopWaitingWithTheGuest) {
  int32_t listener = listening_socket();
  // The latch may be set before accept starts or while it waits; both must end in Finished. No
  // client ever connects, so nothing else could end the call.
  Thread other("other", [&] { host.latch->set({}); });
  EXPECT_THROW(os("accept", listener, 0, 0), Finished);
}

}  // namespace
}  // namespace kivo::host
