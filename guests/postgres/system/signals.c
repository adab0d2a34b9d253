// Signals and timers, and the waits that signals end.
#include <setjmp.h>
#include <sys/time.h>

#include "host.h"
#include "port.h"

volatile unsigned *os_pending;
sigset_t os_blocked;
static struct sigaction actions[NSIG];

__attribute__((constructor)) static void find_control(void) { os_pending = host_control(); }

static void run_signal(int signal) {
  const struct sigaction action = actions[signal];
  if (action.sa_handler == SIG_IGN) return;
  if (action.sa_handler == SIG_DFL) {
    if (signal == SIGCHLD || signal == SIGURG || signal == SIGWINCH || signal == SIGCONT) return;
    host_die(signal);
  }
  sigset_t before = os_blocked;
  os_blocked |= action.sa_mask | 1u << signal;
  if (action.sa_flags & SA_SIGINFO) action.sa_sigaction(signal, &(siginfo_t){.si_signo = signal}, 0);
  else action.sa_handler(signal);
  os_blocked = before;
}

void os_run_signals(void) {
  for (unsigned ready; (ready = *os_pending & ~os_blocked);) {
    int signal = __builtin_ctz(ready);
    __atomic_fetch_and(os_pending, ~(1u << signal), __ATOMIC_SEQ_CST);  // the host sets bits meanwhile
    run_signal(signal);
  }
}

int sigaction(int signal, const struct sigaction *next, struct sigaction *old) {
  if (signal < 1 || signal >= NSIG) return fail(EINVAL);
  if (old) *old = actions[signal];
  if (next) actions[signal] = *next;
  return 0;
}

int sigprocmask(int how, const sigset_t *set, sigset_t *old) {
  if (old) *old = os_blocked;
  if (!set) return 0;
  os_blocked = how == SIG_BLOCK ? os_blocked | *set : how == SIG_UNBLOCK ? os_blocked & ~*set : *set;
  os_run_signals();
  return 0;
}

int pthread_sigmask(int how, const sigset_t *set, sigset_t *old) { return sigprocmask(how, set, old); }

int sigpending(sigset_t *set) {
  *set = *os_pending;
  return 0;
}

// Asked only for SIGPIPE, which nobody sends.
int sigwait(const sigset_t *set, int *signal) { return ENOSYS; }

_Noreturn void siglongjmp(sigjmp_buf env, int value) {
  if (env->saves) os_blocked = env->blocked;
  longjmp(env, value);
}

// The server signals groups of processes, but each of its processes is a group of its own.
int kill(pid_t pid, int signal) {
  int result = done(host_kill(pid < 0 ? -pid : pid, signal));
  os_run_signals();
  return result;
}

int raise(int signal) { return kill(getpid(), signal); }

// Entries without a descriptor don't count.
#undef poll
static int wait_for(struct pollfd *list, nfds_t count, int timeout) {
  struct pollfd used[count + 1];
  nfds_t places[count + 1], size = 0;
  for (nfds_t i = 0; i < count; i++) {
    list[i].revents = 0;
    if (list[i].fd < 0) continue;
    places[size] = i;
    used[size++] = list[i];
  }
  int result = poll(used, size, timeout);
  if (result > 0)
    while (size--) list[places[size]].revents = used[size].revents;
  return result;
}

int os_poll(struct pollfd *list, nfds_t count, int timeout) {
  if (*os_pending & ~os_blocked) {
    os_run_signals();
    return fail(EINTR);
  }
  int result = wait_for(list, count, timeout), error = errno;
  if (*os_pending & ~os_blocked) {
    os_run_signals();
    if (result <= 0) return fail(EINTR);
  }
  errno = error;
  return result;
}

static int64_t microseconds(struct timeval time) { return time.tv_sec * 1000000LL + time.tv_usec; }
static struct timeval from_microseconds(int64_t time) {
  return (struct timeval){time / 1000000, time % 1000000};
}

int setitimer(int which, const struct itimerval *restrict next, struct itimerval *restrict old) {
  int64_t before[2];
  int error = host_setitimer(microseconds(next->it_value), microseconds(next->it_interval), before);
  if (old) *old = (struct itimerval){from_microseconds(before[1]), from_microseconds(before[0])};
  return done(error);
}
