// guests/lib/net.h for a guest that was built for this machine, to run it under a sanitizer.
// Whoever starts it sets the variables that the runtime sets for guests, and ignores SIGPIPE.
#pragma once

#include <netdb.h>
#include <netinet/in.h>
#include <stdio.h>
#include <sys/socket.h>

static inline int net_listen(int port) {
  struct sockaddr_in address = {
      .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
  int listener = socket(AF_INET, SOCK_STREAM, 0), on = 1;
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  return bind(listener, (struct sockaddr*)&address, sizeof address) || listen(listener, 128) ? -1 : listener;
}

static inline int net_accept(int listener) { return accept(listener, 0, 0); }

static inline int net_connect(const char* host, int port) {
  char service[12];
  snprintf(service, sizeof service, "%d", port);
  struct addrinfo wish = {.ai_socktype = SOCK_STREAM}, *found;
  if (getaddrinfo(host, service, &wish, &found)) return -1;
  int other = socket(found->ai_family, SOCK_STREAM, 0);
  int result = connect(other, found->ai_addr, found->ai_addrlen);
  freeaddrinfo(found);
  return result ? -1 : other;
}

static inline int net_given_listener(int number) {
  const char* list = getenv("KIVO_LISTEN_FDS");
  while (list && number--) list = (list = strchr(list, ',')) ? list + 1 : 0;
  return list ? atoi(list) : -1;
}

static inline int net_signals(void) { return atoi(getenv("KIVO_SIGNAL_FD")); }
