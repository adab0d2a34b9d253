// Loaded into PostgreSQL's programs, to change four things for which they have no setting.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <linux/prctl.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

// How programs.cpp hands them over.
enum { handed_listener = 3, handed_lock = 4, handed_programs = 5, handed_preload = 6 };

static pid_t server;       // its first process; 0 in all other programs
static int listener = -1;  // its own number for the socket that it was handed

// The server's processes keep what it was handed, but the programs that it runs get nothing of it.
__attribute__((constructor)) static void enter(void) {
  if (!getenv("KIVO_SERVE")) return;
  server = getpid();
  unsetenv("KIVO_SERVE");
  unsetenv("LD_PRELOAD");
  unsetenv("LD_LIBRARY_PATH");
  fcntl(handed_lock, F_SETFD, FD_CLOEXEC);
  fcntl(handed_programs, F_SETFD, FD_CLOEXEC);
  close(handed_preload);
}

// The first socket that the server binds becomes the one that it was handed.
int bind(int descriptor, const struct sockaddr* address, socklen_t size) {
  if (!server || listener >= 0) return (int)syscall(SYS_bind, descriptor, address, size);
  listener = dup3(handed_listener, descriptor, O_CLOEXEC);
  close(handed_listener);
  return listener < 0 ? -1 : 0;
}

// The server is about to look for clients. It would send away those that have waited for it, until the
// process that recovers the data has ended: so let that end first.
int epoll_ctl(int set, int action, int descriptor, struct epoll_event* event) {
  static int started;
  siginfo_t ended;
  if (descriptor == listener && getpid() == server && !started++) waitid(P_ALL, 0, &ended, WEXITED | WNOWAIT);
  return (int)syscall(SYS_epoll_ctl, set, action, descriptor, event);
}

// Each of the server's processes asks for a signal at the end of the first one, but only takes a note of it,
// which a busy query never reads. It can't miss SIGKILL.
int prctl(int option, unsigned long a, unsigned long b, unsigned long c, unsigned long d) {
  if (!server || option != PR_SET_PDEATHSIG) return (int)syscall(SYS_prctl, option, a, b, c, d);
  int result = (int)syscall(SYS_prctl, option, SIGKILL, 0, 0, 0);
  if (getppid() != server) _exit(1);  // it ended before we asked
  return result;
}

// A program finds its files by its own path, which is one through a descriptor: the real one may lead through
// directories that its account can't enter.
char* realpath(const char* path, char* resolved) {
  if (!strncmp(path, "/proc/self/fd/", 14)) return resolved ? strcpy(resolved, path) : strdup(path);
  char* (*next)(const char*, char*) = (char* (*)(const char*, char*))dlsym(RTLD_NEXT, "realpath");
  return next(path, resolved);
}
