// The network for guests in C, which the C library lacks.
//
// Each function returns a descriptor, or a negated errno number. read(), write(), close(),
// poll(), recv(), send() and shutdown() work on all of these, and wait as usual.
#pragma once

#include <poll.h>
#include <stdint.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

// Listens on 127.0.0.1 at a port that was prepared for this guest; 0 takes any free port.
static inline int net_listen(int port);

// A listener that this guest was started with: the first one is number 0.
static inline int net_given_listener(int number);

// Waits for the next client of a listener.
static inline int net_accept(int listener);

// Waits until it is connected to a machine, by name or address.
static inline int net_connect(const char* host, int port);

// From here the guest reads a byte for each signal that it is sent.
static inline int net_signals(void);
enum { net_terminate = 15 };  // asks it to end

// ---------------------------------------------------------------------------------------

#ifndef __wasm__
#include "guests/lib/native_net.h"  // to try a guest as a program of this machine
#else
#define NET_IMPORT(module, name) __attribute__((import_module(module), import_name(name)))
NET_IMPORT("vidizud_os", "socket") int net_os_socket(int domain, int type, int protocol);
NET_IMPORT("vidizud_os", "bind") int net_os_bind(int socket, const void* address, int size);
NET_IMPORT("vidizud_os", "listen") int net_os_listen(int socket, int backlog);
NET_IMPORT("vidizud_os", "accept") int net_os_accept(int socket, void* address, int* size);
NET_IMPORT("vidizud_os", "connect") int net_os_connect(int socket, const void* address, int size);
NET_IMPORT("kivo_net", "resolve") int net_os_resolve(const char* name, int size, int family, int* channel);

enum { net_ipv4 = 1, net_ipv6 = 2, net_stream = 6 };

struct net_address {
  uint16_t family;
  uint8_t port[2];  // the higher byte first
  uint8_t ipv4[4];
  uint8_t ipv6[16];
  uint32_t scope;
};

static inline int net_open(const struct net_address* address, int (*use)(int, const void*, int)) {
  int socket = net_os_socket(address->family, net_stream, 0);
  if (socket < 0) return socket;
  int result = use(socket, address, sizeof *address);
  if (result == 0) return socket;
  close(socket);
  return result;
}

static inline int net_listen(int port) {
  struct net_address address = {.family = net_ipv4, .port = {port >> 8, port}, .ipv4 = {127, 0, 0, 1}};
  int socket = net_open(&address, net_os_bind);
  if (socket < 0) return socket;
  int result = net_os_listen(socket, 128);
  if (result == 0) return socket;
  close(socket);
  return result;
}

static inline int net_accept(int listener) { return net_os_accept(listener, 0, 0); }

static inline int net_connect(const char* host, int port) {
  int channel, result = net_os_resolve(host, strlen(host), 0, &channel);
  if (result) return -result;
  struct pollfd answered = {channel, POLLIN, 0};
  poll(&answered, 1, -1);
  char status;
  struct {
    uint8_t kind, bytes[16];
  } found;
  result = -23;  // no such host
  if (read(channel, &status, 1) == 1 && status == 0)
    while (result < 0 && read(channel, &found, sizeof found) == sizeof found) {
      struct net_address address = {.port = {port >> 8, port}};
      address.family = found.kind == 4 ? net_ipv4 : net_ipv6;
      if (found.kind == 4)
        memcpy(address.ipv4, found.bytes, sizeof address.ipv4);
      else
        memcpy(address.ipv6, found.bytes, sizeof address.ipv6);
      result = net_open(&address, net_os_connect);
    }
  close(channel);
  return result;
}

static inline int net_from_environment(const char* name, int number) {
  const char* list = getenv(name);
  while (list && number--) list = (list = strchr(list, ',')) ? list + 1 : 0;
  return list ? atoi(list) : -44;  // no such entry
}

static inline int net_given_listener(int number) { return net_from_environment("KIVO_LISTEN_FDS", number); }
static inline int net_signals(void) { return net_from_environment("KIVO_SIGNAL_FD", 0); }
#endif
