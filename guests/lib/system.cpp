#include "guests/lib/system.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

namespace kivo::guests::sys {
namespace {

int from_environment(const char* name, int number) {
  const char* list = getenv(name);
  while (list && number--) list = (list = strchr(list, ',')) ? list + 1 : nullptr;
  return list ? atoi(list) : -1;
}

}  // namespace

int given_listener(int number) { return from_environment("KIVO_LISTEN_FDS", number); }
int signals() { return from_environment("KIVO_SIGNAL_FD", 0); }

}  // namespace kivo::guests::sys

#ifdef __wasm__

#include <malloc.h>
#include <wasi/api.h>

#include <new>

#define HOST(module, name) __attribute__((import_module(module), import_name(name)))
extern "C" {
HOST("vidizud_os", "socket") int os_socket(int domain, int type, int protocol);
HOST("vidizud_os", "bind") int os_bind(int socket, const void* address, int size);
HOST("vidizud_os", "listen") int os_listen(int socket, int backlog);
HOST("vidizud_os", "accept") int os_accept(int socket, void* address, int* size);
HOST("vidizud_os", "setsockopt")
int os_setsockopt(int socket, int level, int name, const void* value, int size);
HOST("kivo_net", "tcp_connect")
int os_tcp_connect(const char* address, int size, int milliseconds, int* socket);
HOST("kivo_net", "sock_error") int os_sock_error(int socket, int* error, int* milliseconds);
HOST("kivo", "discard") int os_discard(std::uintptr_t address, size_t size);
}

// Without exceptions `new` would give 0 when nothing is left, and what is written there lands in the guest's
// own data. So the guest ends, and is started anew.
[[gnu::constructor]] static void end_without_memory() {
  std::set_new_handler([] {
    static constexpr char why[] = "no memory is left\n";
    (void)!write(STDERR_FILENO, why, sizeof why - 1);
    __builtin_trap();
  });
}

// A guest's memory never shrinks. What large texts leave behind takes no room until it's used again.
void operator delete(void* memory) noexcept {
  constexpr std::uintptr_t page = 4096;
  const size_t size = memory ? malloc_usable_size(memory) : 0;
  if (size >= 1 << 20) {
    const std::uintptr_t at = std::uintptr_t(memory), begin = (at + page - 1) / page * page;
    os_discard(begin, (at + size) / page * page - begin);
  }
  free(memory);
}

namespace kivo::guests::sys {

void poll(std::vector<Asked>& asked, std::int64_t timeout) {
  static std::vector<__wasi_subscription_t> wishes;
  static std::vector<__wasi_event_t> events;
  wishes.resize(asked.size() + 1);
  events.resize(asked.size() + 1);
  for (size_t i = 0; i < asked.size(); ++i) {
    wishes[i].userdata = i;
    wishes[i].u.tag = asked[i].writing ? __WASI_EVENTTYPE_FD_WRITE : __WASI_EVENTTYPE_FD_READ;
    wishes[i].u.u.fd_read.file_descriptor = asked[i].descriptor;
  }
  __wasi_subscription_t& clock = wishes.back();
  clock.userdata = asked.size();
  clock.u.tag = __WASI_EVENTTYPE_CLOCK;
  clock.u.u.clock = {__WASI_CLOCKID_MONOTONIC, std::uint64_t(timeout) * 1'000'000, 0, 0};
  __wasi_size_t count = 0;
  if (__wasi_poll_oneoff(wishes.data(), events.data(), asked.size() + (timeout >= 0), &count)) return;
  for (size_t i = 0; i < count; ++i)
    if (events[i].userdata < asked.size()) asked[events[i].userdata].ready = true;
}

int listen(int port) {
  struct {
    std::uint16_t family = 1;  // IPv4
    std::uint8_t port[2], ipv4[4] = {127, 0, 0, 1}, ipv6[16] = {};
    std::uint32_t scope = 0;
  } address = {.port = {std::uint8_t(port >> 8), std::uint8_t(port)}};
  constexpr int stream = 6;
  const int socket = os_socket(address.family, stream, 0);
  if (socket < 0) return socket;
  int failure = os_bind(socket, &address, sizeof address);
  if (!failure) failure = os_listen(socket, 1024);
  if (!failure) return fcntl(socket, F_SETFL, O_NONBLOCK), socket;
  close(socket);
  return failure;
}

int accept(int listener) {
  const int socket = os_accept(listener, nullptr, nullptr), on = 1;
  if (socket < 0) return socket;
  fcntl(socket, F_SETFL, O_NONBLOCK);
  os_setsockopt(socket, 6, 1, &on, sizeof on);  // small messages go out at once
  return socket;
}

int connect(const std::string& host, int port, int timeout) {
  const bool ipv6 = host.find(':') != host.npos;
  const std::string address = (ipv6 ? "[" + host + "]" : host) + ":" + std::to_string(port);
  int socket;
  const int failure = os_tcp_connect(address.data(), int(address.size()), timeout, &socket);
  return failure ? -failure : socket;
}

int connected(int descriptor) {
  int failure = 0, took;
  const int refused = os_sock_error(descriptor, &failure, &took);
  return refused ? refused : failure;
}

}  // namespace kivo::guests::sys

#else

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

namespace kivo::guests::sys {

void poll(std::vector<Asked>& asked, std::int64_t timeout) {
  std::vector<pollfd> entries;
  for (const Asked& one : asked)
    entries.push_back({one.descriptor, short(one.writing ? POLLOUT : POLLIN), 0});
  if (::poll(entries.data(), entries.size(), int(std::min<std::int64_t>(timeout, 1 << 30))) < 0) return;
  for (size_t i = 0; i < asked.size(); ++i) asked[i].ready = entries[i].revents;
}

int listen(int port) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(std::uint16_t(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0), on = 1;
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (!bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) && !::listen(listener, 1024))
    return listener;
  const int failure = -errno;
  close(listener);
  return failure;
}

int accept(int listener) {
  const int socket = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC), on = 1;
  if (socket < 0) return -errno;
  setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return socket;
}

int connect(const std::string& host, int port, int) {
  addrinfo wish = {}, *found;
  wish.ai_socktype = SOCK_STREAM;
  if (getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wish, &found)) return -EHOSTUNREACH;
  const int other = socket(found->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0), on = 1;
  setsockopt(other, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  const int failure =
      ::connect(other, found->ai_addr, found->ai_addrlen) && errno != EINPROGRESS ? -errno : 0;
  freeaddrinfo(found);
  if (!failure) return other;
  close(other);
  return failure;
}

int connected(int descriptor) {
  int failure = 0;
  socklen_t size = sizeof failure;
  return getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &failure, &size) ? errno : failure;
}

}  // namespace kivo::guests::sys

#endif
