// What the guest imports from its host, besides the C library's own imports. Functions that ask for a value
// return it or a negated error number, as all of vidizud_os do; the others return 0 or an error number.
#pragma once

#include <stdint.h>

#define HOST(module, name) __attribute__((import_module(module), import_name(name)))

HOST("kivo_proc", "ctl") volatile unsigned *host_control(void);
HOST("kivo_proc", "getpid") int host_getpid(void);
HOST("kivo_proc", "getppid") int host_getppid(void);
HOST("kivo_proc", "cwd") int host_cwd(char *buffer, int size);
HOST("kivo_proc", "spawn") int host_spawn(const char *arguments, int size, const char *cwd, int cwd_size);
HOST("kivo_proc", "waitpid") int host_waitpid(int pid, int *status);
HOST("kivo_proc", "kill") int host_kill(int pid, int signal);
HOST("kivo_proc", "die") _Noreturn void host_die(int signal);
HOST("kivo_proc", "setitimer") int host_setitimer(int64_t value, int64_t interval, int64_t old[2]);
HOST("kivo_proc", "time") int host_time(int monotonic, int64_t *nanoseconds);
HOST("kivo_proc", "native_stack_left") int host_stack_left(void);

HOST("kivo_fd", "dup") int host_dup(int fd);

HOST("kivo_mem", "map") int host_map(unsigned size, void **address);
HOST("kivo_mem", "unmap") int host_unmap(void *address, unsigned size);

HOST("kivo_ipc", "shmget") int host_shmget(int key, unsigned size, int flags);
HOST("kivo_ipc", "shmat") int host_shmat(int id, const void *address, void **result);
HOST("kivo_ipc", "shmdt") int host_shmdt(const void *address);
HOST("kivo_ipc", "shmstat") int host_shmstat(int id, int record[5]);
HOST("kivo_ipc", "shmrm") int host_shmrm(int id);
HOST("kivo_ipc", "semget") int host_semget(int key, int count, int flags);
HOST("kivo_ipc", "semrm") int host_semrm(int id);

HOST("kivo_dl", "open") int host_load(const char *path, int size);
HOST("kivo_dl", "sym") int host_symbol(int library, const char *name, int size, void **result);
HOST("kivo_dl", "error") int host_load_error(char *buffer, int size);

struct host_address;  // network.c
HOST("vidizud_os", "pipe") int host_pipe(int ends[2]);
HOST("vidizud_os", "socket") int host_socket(int domain, int type, int protocol);
HOST("vidizud_os", "bind") int host_bind(int fd, const struct host_address *address, int size);
HOST("vidizud_os", "listen") int host_listen(int fd, int backlog);
HOST("vidizud_os", "accept") int host_accept(int fd, struct host_address *address, int *size);
HOST("vidizud_os", "connect") int host_connect(int fd, const struct host_address *address, int size);
HOST("vidizud_os", "getsockname") int host_getsockname(int fd, struct host_address *address, int *size);
HOST("vidizud_os", "getsockopt")
int host_getsockopt(int fd, int level, int option, void *value, int *size);
HOST("vidizud_os", "setsockopt")
int host_setsockopt(int fd, int level, int option, const void *value, int size);
HOST("vidizud_os", "sendto")
int host_sendto(int fd, const void *data, int size, int flags, const struct host_address *to, int to_size);
HOST("vidizud_os", "recvfrom")
int host_recvfrom(int fd, void *data, int size, int flags, struct host_address *from, int *from_size);
HOST("kivo_net", "resolve") int host_resolve(const char *name, int size, int family, int *channel);

#undef HOST

// The host's answers as POSIX has them.
#include <errno.h>
static inline int fail(int error) {
  errno = error;
  return -1;
}
static inline int value(int result) { return result < 0 ? fail(-result) : result; }
static inline int done(int error) { return error ? fail(error) : 0; }
