#include "link.h"

#include <arpa/inet.h>
#include <errno.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

#define HOST(name) __attribute__((import_module("kivo_net"), import_name(name)))
HOST("tcp_connect") int host_connect(const char *address, int size, int milliseconds, int *socket);
HOST("sock_error") int host_connected(int socket, int *error, int *milliseconds);

struct link {
  int socket;
  char *host;
  long long deadline;
  SSL *tls;
};

static char error[300];
const char *link_error(void) { return error; }

static bool fail(const char *reason) {
  snprintf(error, sizeof error, "%s", reason);
  return false;
}

static long long now(void) {
  struct timespec time;
  clock_gettime(CLOCK_MONOTONIC, &time);
  return time.tv_sec * 1000LL + time.tv_nsec / 1000000;
}

// The only place that waits.
static bool wait_for(const struct link *link, int events) {
  long long left = link->deadline - now();
  struct pollfd socket = {link->socket, events, 0};
  int ready = left > 0 ? poll(&socket, 1, left) : 0;
  return ready > 0 || (ready < 0 && errno == EINTR) || fail(ready ? strerror(errno) : "it took too long");
}

static bool connected(struct link *link, int port) {
  char address[300];
  int size =
      snprintf(address, sizeof address, strchr(link->host, ':') ? "[%s]:%d" : "%s:%d", link->host, port);
  int result = size < (int)sizeof address ? host_connect(address, size, link->deadline - now(), &link->socket)
                                          : ENAMETOOLONG;
  for (int took; !result;) {
    // For reading, it would wait for the other side's first words if it's connected by now.
    if (!wait_for(link, POLLOUT)) return false;
    host_connected(link->socket, &result, &took);
    if (!result) return true;
    if (result == EINPROGRESS) result = 0;
  }
  return fail(strerror(result));
}

struct link *link_open(const char *host, int port, int milliseconds) {
  struct link *link = malloc(sizeof *link);
  char *name = strdup(host);
  if (!link || !name) __builtin_trap();
  *link = (struct link){.socket = -1, .host = name, .deadline = now() + milliseconds};
  if (connected(link, port)) return link;
  link_close(link);
  return 0;
}

static void hang_up(struct link *link) {
  if (link->tls) SSL_shutdown(link->tls);
  SSL_free(link->tls);
  if (link->socket >= 0) close(link->socket);
  link->tls = 0, link->socket = -1;
}

void link_close(struct link *link) {
  hang_up(link);
  free(link->host);
  free(link);
}

// Whether to try again what TLS couldn't finish.
static bool wait_for_tls(struct link *link, int result) {
  switch (SSL_get_error(link->tls, result)) {
    case SSL_ERROR_WANT_READ:
      return wait_for(link, POLLIN);
    case SSL_ERROR_WANT_WRITE:
      return wait_for(link, POLLOUT);
  }
  long refused = SSL_get_verify_result(link->tls);
  unsigned long code = ERR_peek_last_error();
  return fail(refused ? X509_verify_cert_error_string(refused)
              : code  ? ERR_reason_error_string(code) ?: "TLS failed"
                      : "the other side hung up");
}

// Reading the issuers takes time, so it's done once.
static SSL_CTX *settings(void) {
  static SSL_CTX *settings;
  if (settings) return settings;
  SSL_CTX *made = SSL_CTX_new(TLS_client_method());
  SSL_CTX_set_min_proto_version(made, TLS1_2_VERSION);
  SSL_CTX_set_verify(made, SSL_VERIFY_PEER, 0);
  const char *issuers = getenv("SSL_CERT_FILE");
  if (issuers && SSL_CTX_load_verify_file(made, issuers)) return settings = made;
  SSL_CTX_free(made);
  fail("no issuers of certificates in SSL_CERT_FILE");
  return 0;
}

static bool encrypted(struct link *link) {
  if (!settings()) return false;
  link->tls = SSL_new(settings());
  BIO *socket = BIO_new_fd(link->socket, BIO_NOCLOSE);
  SSL_set_bio(link->tls, socket, socket);
  if (!SSL_set1_host(link->tls, link->host)) return fail("not a name of a machine");
  char address[16];
  if (inet_pton(AF_INET, link->host, address) != 1 && !strchr(link->host, ':'))
    SSL_set_tlsext_host_name(link->tls, link->host);  // what the other side chooses its certificate by
  for (;;) {
    ERR_clear_error();
    int result = SSL_connect(link->tls);
    if (result == 1) return true;
    if (!wait_for_tls(link, result)) return false;
  }
}

bool link_encrypt(struct link *link) {
  if (encrypted(link)) return true;
  hang_up(link);  // or a caller that goes on would do so in the clear
  return false;
}

int link_read(struct link *link, void *bytes, int size) {
  for (;;) {
    int result;
    if (link->tls) {
      ERR_clear_error();
      result = SSL_read(link->tls, bytes, size);
      if (result > 0) return result;
      if (SSL_get_error(link->tls, result) == SSL_ERROR_ZERO_RETURN) return 0;
      if (!wait_for_tls(link, result)) return -1;
    } else {
      result = read(link->socket, bytes, size);
      if (result >= 0) return result;
      bool later = errno == EAGAIN || errno == EINTR || fail(strerror(errno));
      if (!later || !wait_for(link, POLLIN)) return -1;
    }
  }
}

bool link_write(struct link *link, const void *bytes, int size) {
  for (const char *next = bytes; size;) {
    int result;
    if (link->tls) {
      ERR_clear_error();
      result = SSL_write(link->tls, next, size);
      if (result <= 0 && !wait_for_tls(link, result)) return false;
    } else {
      result = write(link->socket, next, size);
      if (result < 0 && errno != EAGAIN && errno != EINTR) return fail(strerror(errno));
      if (result < 0 && !wait_for(link, POLLOUT)) return false;
    }
    if (result > 0) next += result, size -= result;
  }
  return true;
}
