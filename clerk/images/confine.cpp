#include "clerk/images/confine.h"

#include <sched.h>
#include <seccomp.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <memory>

#include "common/error.h"

namespace kivo::images {

static constexpr const char* allowed_calls[] = {
    "brk",
    "clock_gettime",
    "close",
    "exit",
    "exit_group",
    "fstat",
    "futex",
    "gettid",
    "lseek",
    "madvise",
    "memfd_create",
    "mmap",
    "mprotect",
    "mremap",
    "munmap",
    "read",
    "recvmsg",
    "restart_syscall",
    "rseq",
    "rt_sigprocmask",
    "rt_sigreturn",
    "sched_getaffinity",
    "sched_yield",
    "sendmsg",
    "set_robust_list",
    "write",
};

void confine() {
  ::dup2(0, 2);  // where we are told of errors may be a terminal, which can be read
  const std::unique_ptr<void, decltype(&seccomp_release)> filter(seccomp_init(SCMP_ACT_ERRNO(EPERM)),
                                                                 seccomp_release);
  const auto set = [&](std::uint32_t answer, const char* name, auto... when) {
    if (seccomp_rule_add(filter.get(), answer, seccomp_syscall_resolve_name(name), sizeof...(when), when...) <
        0)
      throw Error("the kernel's filter refuses a rule");
  };
  for (const char* name : allowed_calls) set(SCMP_ACT_ALLOW, name);
  set(SCMP_ACT_ALLOW, "clone", SCMP_A0(SCMP_CMP_MASKED_EQ, CLONE_THREAD, CLONE_THREAD));
  set(SCMP_ACT_ERRNO(ENOSYS), "clone3");  // its flags can't be read here; libraries fall back to clone
  if (seccomp_load(filter.get()) < 0) throw Error("the kernel's filter for system calls can't be loaded");
}

}  // namespace kivo::images
