/*
 * Calls the process functions by their import names, once for a plain guest and once for a
 * threaded one. Parameters and results pass through guest memory: small records at `out`, bulk
 * data at `buffer`. The tests read pipes through fd_read and look at the memory itself to see what
 * was filled or cleared.
 */
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <csignal>

#include "runtime/host/host_calls.h"

namespace kivo::host {
namespace {

constexpr uint32_t out = 64, buffer = 65536, page = 65536, end = HostCalls::memory_size;

class Process : public testing::TestWithParam<HostCalls::Kind> {
 protected:
  // Writing to a pipe that nobody reads would otherwise kill the test program instead of returning
  // an error.
  Process() { std::signal(SIGPIPE, SIG_IGN); }

  // The result stays signed, as these functions report errors as negative numbers while those
  // behind wasi() report them as positive ones.
  int32_t os(const char* function, auto... parameters) {
    return host(std::string("vidizud_os.") + function, uint32_t(parameters)...);
  }
  int32_t wasi(const char* function, auto... parameters) {
    return host(std::string("wasi_snapshot_preview1.") + function, uint32_t(parameters)...);
  }
  struct Ends {
    uint32_t read, write;
  };
  Ends pipe() {
    EXPECT_EQ(os("pipe", out), 0);
    return {host.get<uint32_t>(out), host.get<uint32_t>(out + 4)};
  }
  // The result of a read of up to 100 bytes into `buffer`.
  int32_t read(uint32_t fd) {
    // One vector at `out`, the address and then the length. The number of bytes read arrives at
    // `out + 8`.
    host.put(out, buffer), host.put(out + 4, 100u);
    return wasi("fd_read", fd, out, 1, out + 8);
  }

  HostCalls host{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(Guests, Process, testing::Values(HostCalls::Kind::plain, HostCalls::Kind::threaded),
                         [](const auto& kind) { return kind.index ? "threaded" : "plain"; });

TEST_P(Process, HasPipes) {
  auto [read_end, write_end] = pipe();
  // Flag 4 is WASI's nonblock: a read of the empty pipe then returns 6, "again", instead of
  // waiting.
  ASSERT_EQ(wasi("fd_fdstat_set_flags", read_end, 4), 0);
  EXPECT_EQ(read(read_end), 6);
  host.put(buffer, "bytes"), host.put(out, buffer), host.put(out + 4, 5u);
  // Both numbers stand for the same writing end, so the reader sees the end of the data only when
  // both are closed.
  int32_t twin = os("dup", write_end);
  EXPECT_EQ(wasi("fd_write", twin, out, 1, out + 8), 0);
  EXPECT_EQ(wasi("fd_close", write_end), 0);
  EXPECT_EQ(read(read_end), 0);
  EXPECT_EQ(host.get<uint32_t>(out + 8), 5u);
  EXPECT_EQ(read(read_end), 6) << "the other number is still open";
  EXPECT_EQ(wasi("fd_close", twin), 0);
  EXPECT_EQ(read(read_end), 0);
  EXPECT_EQ(host.get<uint32_t>(out + 8), 0u);

  auto [unread, lone] = pipe();
  EXPECT_EQ(wasi("fd_close", unread), 0);
  // 64 is a broken pipe, as the reading end is gone.
  EXPECT_EQ(wasi("fd_write", lone, out, 1, out + 8), 64);
  // Address 2 isn't aligned for the two numbers, and at `end - 4` the second would lie outside.
  EXPECT_EQ(os("pipe", 2), -28);
  EXPECT_EQ(os("pipe", end - 4), -21);
  EXPECT_EQ(os("dup", 99), -8);
}

TEST_P(Process, IsAloneInItsWorld) {
  char name[256];
  ASSERT_EQ(gethostname(name, sizeof name), 0);
  const uint32_t size = uint32_t(strlen(name));
  // One byte short, as the closing zero needs room too.
  EXPECT_EQ(os("gethostname", buffer, size), -37);
  EXPECT_EQ(os("gethostname", buffer, size + 1), 0);
  EXPECT_STREQ(reinterpret_cast<char*>(host.memory().at(buffer, size + 1)), name);
  EXPECT_EQ(os("getpid"), getpid());
  EXPECT_EQ(os("getifaddrs", 1, 2), 0);
  EXPECT_EQ(os("path_mode", 1, 2, 3), -52);
  EXPECT_EQ(os("chmod", 1, 2, 3), -63);
  EXPECT_EQ(wasi("sched_yield"), 0);
  EXPECT_EQ(wasi("proc_raise", 15), 52);

  int32_t bridge = os("forker");
  EXPECT_GT(bridge, 2);
  EXPECT_EQ(os("forker"), -20);
  EXPECT_EQ(os("forker_write", 1, 2, 3, 4, 5), -2);
  EXPECT_EQ(wasi("fd_fdstat_set_flags", bridge, 4), 0);
  EXPECT_EQ(read(uint32_t(bridge)), 6) << "quiet, but not at its end";
}

TEST_P(Process, FillsMemoryWithChance) {
  EXPECT_EQ(wasi("random_get", buffer, 0), 0);
  EXPECT_EQ(wasi("random_get", buffer, end - buffer), 0);
  // Looks at both ends of the range. Sixteen random bytes are all zero once in 2^128 tries.
  for (uint32_t place : {buffer, end - 16})
    EXPECT_NE(host.memory().read_bytes(place, 16), std::string(16, '\0'));
  EXPECT_EQ(wasi("random_get", buffer, end - buffer + 1), 21);
}

TEST_P(Process, GivesMemoryBack) {
  const std::string bytes(3 * page, 'x'), zeros(page, '\0');
  host.put(page, bytes);
  // Of three pages only the middle one goes, so both neighbours show whether the edges are right.
  EXPECT_EQ(os("discard", 2 * page, page), 0);
  EXPECT_EQ(host.memory().read_bytes(page, 3 * page), bytes.substr(0, page) + zeros + bytes.substr(0, page));
  EXPECT_EQ(os("discard", page, 0), 0);
  EXPECT_EQ(os("discard", page, 4096), -28);
  EXPECT_EQ(os("discard", 0, 2 * end), -21);

  if (GetParam() == HostCalls::Kind::threaded) {
    EXPECT_EQ(host("kivo.discard", page, 4096), 0) << "only for memory of one thread";
    return;
  }
  // Here 4096 bytes are the unit, so a range may begin within a guest page: 8192 bytes are cleared
  // between two stretches that keep their 'x'.
  EXPECT_EQ(host("kivo.discard", page + 4096, 8192), 1);
  EXPECT_EQ(host.memory().read_bytes(page, 16384),
            std::string(4096, 'x') + std::string(8192, '\0') + std::string(4096, 'x'));
  // The same unaligned range is an error for the one function and declined by the other, while a
  // range beyond the memory is an error for both.
  EXPECT_THROW(host("kivo.discard", 4096, 100), Error);
  EXPECT_EQ(host("revid_host.discard_pages", 4096, 100), 0);
  EXPECT_THROW(host("revid_host.discard_pages", end, 4096), Error);
}

TEST_P(Process, HearsOfItsTermination) {
  if (GetParam() == HostCalls::Kind::plain) return;  // takes a second, and memory plays no part
  // The number 15, SIGTERM, as four bytes with the lowest first.
  const std::string record("\x0f\0\0\0", 4);
  auto heard = [&](uint32_t fd) {
    EXPECT_EQ(read(fd), 0);
    return host.memory().read_bytes(buffer, host.get<uint32_t>(out + 8));
  };
  auto [first, first_in] = pipe();
  os("signal_fd", first);  // nothing to write to
  os("signal_fd", first_in);
  host.guest->signals->request_termination();
  EXPECT_EQ(heard(first), record);
  EXPECT_EQ(heard(first), record) << "again, for as long as the guest lives";

  EXPECT_EQ(wasi("fd_close", first), 0);
  EXPECT_EQ(wasi("fd_close", first_in), 0);
  // This pipe is registered after the request was made, and still hears of it.
  auto [second, second_in] = pipe();
  os("signal_fd", second_in);
  EXPECT_EQ(heard(second), record);

  // The thread goes with the guest.
  std::weak_ptr<Signals> signals = host.guest->signals;
  // The latch is set before the test drops its own reference. The loop below then ends once no
  // other owner is left.
  host.latch->set({});
  host.guest->signals = nullptr;
  while (!signals.expired()) usleep(1000);
}

}  // namespace
}  // namespace kivo::host
