// Sockets, and names of machines.
#include <arpa/inet.h>
#include <netdb.h>
#include <stdlib.h>
#include <string.h>

#include "host.h"
#include "port.h"

// An address as the host has it. Ports and addresses lie in network order, as in C.
struct host_address {
  uint16_t family, port;
  uint32_t ipv4;
  uint8_t ipv6[16];
  uint32_t scope;
};

static struct host_address outward(const struct sockaddr *address) {
  struct host_address out = {address ? address->sa_family : AF_UNSPEC};
  if (out.family == AF_INET) {
    const struct sockaddr_in *in = (const void *)address;
    out.port = in->sin_port;
    out.ipv4 = in->sin_addr.s_addr;
  } else if (out.family == AF_INET6) {
    const struct sockaddr_in6 *in = (const void *)address;
    out.port = in->sin6_port;
    memcpy(out.ipv6, &in->sin6_addr, 16);
    out.scope = in->sin6_scope_id;
  }
  return out;
}

static void inward(const struct host_address *from, struct sockaddr *address, socklen_t *size) {
  struct sockaddr_in v4 = {.sin_family = AF_INET, .sin_port = from->port, .sin_addr = {from->ipv4}};
  struct sockaddr_in6 v6 = {.sin6_family = AF_INET6, .sin6_port = from->port, .sin6_scope_id = from->scope};
  memcpy(&v6.sin6_addr, from->ipv6, 16);
  const int is_v6 = from->family == AF_INET6;
  const socklen_t whole = is_v6 ? sizeof v6 : sizeof v4;
  memcpy(address, is_v6 ? (void *)&v6 : &v4, *size < whole ? *size : whole);
  *size = whole;
}

// A path leads nowhere from here. It's connect() that says so, as where nobody listens.
int socket(int domain, int type, int protocol) {
  return value(host_socket(domain == AF_UNIX ? AF_INET : domain, type, protocol));
}
int listen(int fd, int backlog) { return value(host_listen(fd, backlog)); }
int bind(int fd, const struct sockaddr *address, socklen_t size) {
  struct host_address to = outward(address);
  return value(host_bind(fd, &to, sizeof to));
}
int connect(int fd, const struct sockaddr *address, socklen_t size) {
  if (address->sa_family == AF_UNIX) return fail(ENOENT);
  struct host_address to = outward(address);
  return value(host_connect(fd, &to, sizeof to));
}
int accept(int fd, struct sockaddr *restrict address, socklen_t *restrict size) {
  struct host_address from;
  int length = sizeof from, result = value(host_accept(fd, &from, &length));
  if (result >= 0 && address) inward(&from, address, size);
  return result;
}
int getsockname(int fd, struct sockaddr *restrict address, socklen_t *restrict size) {
  struct host_address own;
  int length = sizeof own, result = value(host_getsockname(fd, &own, &length));
  if (result >= 0) inward(&own, address, size);
  return result;
}
int getsockopt(int fd, int level, int option, void *restrict data, socklen_t *restrict size) {
  return value(host_getsockopt(fd, level, option, data, (int *)size));
}
int setsockopt(int fd, int level, int option, const void *data, socklen_t size) {
  return value(host_setsockopt(fd, level, option, data, size));
}
ssize_t sendto(int fd, const void *data, size_t size, int flags, const struct sockaddr *to,
               socklen_t to_size) {
  struct host_address there = outward(to);
  return value(host_sendto(fd, data, size, flags, &there, sizeof there));
}
ssize_t recvfrom(int fd, void *restrict data, size_t size, int flags, struct sockaddr *restrict from,
                 socklen_t *restrict from_size) {
  struct host_address there;
  int length = sizeof there, result = value(host_recvfrom(fd, data, size, flags, &there, &length));
  if (result >= 0 && from) inward(&there, from, from_size);
  return result;
}

// The answers lie in one block.
struct answer {
  struct addrinfo info;
  struct sockaddr_in v4;
  struct sockaddr_in6 v6;
};
enum { most_answers = 16 };

static void add_answer(struct answer *answers, int *count, int family, const void *address, in_port_t port) {
  struct answer *answer = answers + *count;
  answer->info = (struct addrinfo){.ai_family = family, .ai_socktype = SOCK_STREAM};
  if (family == AF_INET) {
    answer->v4 = (struct sockaddr_in){.sin_family = AF_INET, .sin_port = port};
    memcpy(&answer->v4.sin_addr, address, 4);
    answer->info.ai_addr = (struct sockaddr *)&answer->v4;
    answer->info.ai_addrlen = sizeof answer->v4;
  } else {
    answer->v6 = (struct sockaddr_in6){.sin6_family = AF_INET6, .sin6_port = port};
    memcpy(&answer->v6.sin6_addr, address, 16);
    answer->info.ai_addr = (struct sockaddr *)&answer->v6;
    answer->info.ai_addrlen = sizeof answer->v6;
  }
  if ((*count)++) answer[-1].info.ai_next = &answer->info;
}

// The host looks names up. It sends a byte that is 0 when it found any, then a record for each address.
static int look_up(const char *name, struct answer *answers, in_port_t port) {
  int channel, count = 0;
  if (host_resolve(name, strlen(name), 0, &channel)) return 0;
  struct pollfd answered = {channel, POLLIN, 0};
  while (os_poll(&answered, 1, -1) < 0 && errno == EINTR) continue;
  char status;
  struct {
    uint8_t kind, address[16];
  } found;
  if (read(channel, &status, 1) == 1 && !status)
    while (count < most_answers && read(channel, &found, sizeof found) == sizeof found)
      add_answer(answers, &count, found.kind == 4 ? AF_INET : AF_INET6, found.address, port);
  close(channel);
  return count;
}

int getaddrinfo(const char *restrict name, const char *restrict service,
                const struct addrinfo *restrict hints, struct addrinfo **restrict result) {
  struct answer *answers = calloc(most_answers, sizeof *answers);
  if (!answers) return EAI_MEMORY;
  const in_port_t port = htons(service ? atoi(service) : 0);
  const int flags = hints ? hints->ai_flags : 0;
  if (!name) name = flags & AI_PASSIVE ? "0.0.0.0" : "127.0.0.1";

  int count = 0;
  uint8_t number[16];
  if (inet_pton(AF_INET, name, number) == 1) add_answer(answers, &count, AF_INET, number, port);
  else if (inet_pton(AF_INET6, name, number) == 1) add_answer(answers, &count, AF_INET6, number, port);
  else if (!(flags & AI_NUMERICHOST)) count = look_up(name, answers, port);
  *result = &answers->info;
  if (count) return 0;
  free(answers);
  return EAI_NONAME;
}
void freeaddrinfo(struct addrinfo *list) { free(list); }
const char *gai_strerror(int code) {
  return code == EAI_MEMORY ? "Out of memory" : "Name or service not known";
}

int getnameinfo(const struct sockaddr *restrict address, socklen_t size, char *restrict host,
                socklen_t host_size, char *restrict service, socklen_t service_size, int flags) {
  const struct sockaddr_in *v4 = (const void *)address;
  const struct sockaddr_in6 *v6 = (const void *)address;
  const int is_v6 = address->sa_family == AF_INET6;
  if (host && host_size &&
      !inet_ntop(address->sa_family, is_v6 ? (void *)&v6->sin6_addr : &v4->sin_addr, host, host_size))
    return EAI_OVERFLOW;
  if (service && service_size) snprintf(service, service_size, "%d", ntohs(v4->sin_port));
  return 0;
}
