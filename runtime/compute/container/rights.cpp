#include "runtime/compute/container/rights.h"

#include <fcntl.h>
#include <linux/capability.h>
#include <sched.h>
#include <seccomp.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <memory>

#include "common/error.h"
#include "common/fd.h"

namespace kivo::compute {
namespace {

void check(long result, const char* what) {
  if (result < 0) throw Error::system(what);
}

// What servers don't need and attacks on the kernel like to start from. memfd, message queues, System V
// memory and what vmsplice leaves in pipes are out since no limit would count them.
constexpr const char* refused_calls[] = {
    "acct",
    "add_key",
    "bpf",
    "chroot",
    "fanotify_init",
    "fsconfig",
    "fsmount",
    "fsopen",
    "fspick",
    "init_module",
    "finit_module",
    "io_setup",  // the machine has places for few
    "io_uring_enter",
    "io_uring_register",
    "io_uring_setup",
    "kcmp",
    "kexec_load",
    "kexec_file_load",
    "keyctl",
    "memfd_create",
    "memfd_secret",
    "mount",
    "mount_setattr",
    "move_mount",
    "mq_open",
    "msgget",
    "name_to_handle_at",
    "open_by_handle_at",
    "open_tree",
    "perf_event_open",
    "personality",
    "pidfd_getfd",
    "pivot_root",
    "process_vm_readv",
    "process_vm_writev",
    "ptrace",
    "quotactl",
    "quotactl_fd",
    "reboot",
    "request_key",
    "semget",
    "setns",
    "shmget",
    "swapon",
    "syslog",
    "umount2",
    "unshare",
    "userfaultfd",
    "vmsplice",
};

Fd filter_calls() {
  const std::unique_ptr<void, decltype(&seccomp_release)> filter(seccomp_init(SCMP_ACT_ALLOW),
                                                                 seccomp_release);
  auto refuse = [&](int call, int error, auto... when) {
    if (seccomp_rule_add(filter.get(), SCMP_ACT_ERRNO(std::uint16_t(error)), call, sizeof...(when), when...) <
        0)
      throw Error("the kernel's filter refuses a rule");
  };
  for (const char* name : refused_calls)
    if (const int call = seccomp_syscall_resolve_name(name); call != __NR_SCMP_ERROR) refuse(call, EPERM);
  refuse(SCMP_SYS(clone), EPERM, SCMP_A0(SCMP_CMP_MASKED_EQ, CLONE_NEWUSER, CLONE_NEWUSER));
  refuse(SCMP_SYS(clone3), ENOSYS);  // its flags can't be read here; libraries fall back to clone
  refuse(SCMP_SYS(fcntl), EPERM, SCMP_A1(SCMP_CMP_MASKED_EQ, 0xffffffffU, F_SETPIPE_SZ));  // or they are many
  refuse(SCMP_SYS(ioctl), EPERM, SCMP_A1(SCMP_CMP_MASKED_EQ, 0xffffffffU, TIOCSTI));
  for (unsigned family = 0; family < AF_MAX; ++family)
    if (family != AF_UNIX && family != AF_INET && family != AF_INET6 && family != AF_NETLINK)
      refuse(SCMP_SYS(socket), EAFNOSUPPORT, SCMP_A0(SCMP_CMP_MASKED_EQ, 0xffffffffU, family));
  if (seccomp_rule_add(filter.get(), SCMP_ACT_NOTIFY, SCMP_SYS(mmap), 1,
                       SCMP_A3(SCMP_CMP_MASKED_EQ, MAP_SHARED, MAP_SHARED)) < 0 ||
      seccomp_load(filter.get()) < 0)
    throw Error("the kernel's filter for system calls can't be loaded");
  return Fd(seccomp_notify_fd(filter.get()));
}

void limit(__rlimit_resource what, rlim_t most) {
  rlimit both;
  check(getrlimit(what, &both), "a limit");
  both.rlim_cur = both.rlim_max = std::min(both.rlim_max, most);
  check(setrlimit(what, &both), "a limit");
}

}  // namespace

void give_up_rights() {
  // Among all programs of the machine, apps go first when memory runs out.
  if (const Fd score(open("/proc/self/oom_score_adj", O_WRONLY | O_CLOEXEC)); score)
    (void)!write(score.get(), "1000", 4);
  for (int right = 0; prctl(PR_CAPBSET_READ, right) >= 0; ++right) prctl(PR_CAPBSET_DROP, right);
  __user_cap_header_struct head{_LINUX_CAPABILITY_VERSION_3, 0};
  // An app has none, as none are left to a program that begins.
  const __user_cap_data_struct only_looking[2]{{1 << CAP_SYS_PTRACE, 1 << CAP_SYS_PTRACE, 0}, {}};
  check(syscall(SYS_capset, &head, only_looking), "the rights");
  check(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), "no new privileges");
  // Root by another name would still command the kernel, whatever rights it has given up.
  if (Fd(open("/proc/sys/kernel/core_pattern", O_WRONLY | O_CLOEXEC)))
    throw Error("apps would run as the machine's root, as there is no other user");
}

Fd limit_app(unsigned memory_mb) {
  limit(RLIMIT_CORE, 0);
  // As many descriptors may also be on their way between processes, with 253 more in the last message. The
  // kernel counts those for each user, whose other programs can pass none from 1024 on.
  limit(RLIMIT_NOFILE, 768);
  limit(RLIMIT_SIGPENDING, 1024);  // the same goes for signals
  limit(RLIMIT_NPROC, 256);        // counts what runs inside, threads included
  // Engines reserve much that they don't use, half a gigabyte for each worker. This only stops what grows
  // faster than anybody looks.
  limit(RLIMIT_DATA, (std::uint64_t(memory_mb) + 10240) << 20);
  return filter_calls();
}

}  // namespace kivo::compute
