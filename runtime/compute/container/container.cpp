/*
 * Starts the process that becomes the container and talks to it over a pair of sockets.
 * start_container becomes an ordinary user, clones a child into new namespaces and waits for the
 * files that it sends back: the socket for names first, then the listeners. The child runs live(),
 * which arranges its descriptors, maps its user and goes on in run_inside; a failure there comes
 * back as text through the console and becomes the Error. sockets_inside and ask_to_end later send
 * their requests over the same link.
 */
#include "runtime/compute/container/container.h"

#include <fcntl.h>
#include <grp.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>

#include "common/error.h"
#include "common/files.h"
#include "common/process.h"
#include "runtime/compute/container/inside.h"
#include "runtime/compute/container/tree.h"

namespace kivo::compute {
namespace {

int check(long result, const char* what) {
  if (result < 0) throw Error::system(what);
  return int(result);
}

void write_file(const char* path, const std::string& text) {
  const Fd file(check(open(path, O_WRONLY | O_CLOEXEC), path));
  // A single write for the whole text, as the kernel demands for the maps of users and groups.
  check(write(file.get(), text.data(), text.size()), path);
}

void become_ordinary() {
  const uid_t user = app_user();
  if (geteuid() == user) return;
  // The user changes last, since the calls before it need root's rights.
  check(setgroups(0, nullptr), "the groups");
  check(setresgid(user, user, user), "the group");
  check(setresuid(user, user, user), "the user");
  check(prctl(PR_SET_DUMPABLE, 1), "dumpable");  // or the maps of users can't be written
}

// Everybody inside can read the first process's arguments, which name folders of the machine.
void forget_arguments() {
  const std::string arguments = files::read("/proc/self/cmdline", 1 << 20);
  // The size counts each argument with its zero byte: `kivo-wasm compute-guest web` has 10 + 14 +
  // 4 = 28.
  std::memset(program_invocation_name, 0, arguments.size());  // the first one; the others follow it
}

// The first process inside, up to the end of the container.
[[noreturn]] void live(const ContainerPlan& plan, const Account& user, const Fd& link, const Fd& console) {
  try {
    // When the first process of a PID namespace dies, the kernel kills all others in it, so the
    // parent's end reaches everything inside.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    forget_arguments();
    const int nothing = check(open("/dev/null", O_RDWR | O_CLOEXEC), "/dev/null");
    // Copies from 10 up, so that the calls below don't overwrite a descriptor that is still
    // needed.
    const int link_above = check(fcntl(link.get(), F_DUPFD_CLOEXEC, 10), "descriptors");
    const int console_above = check(fcntl(console.get(), F_DUPFD_CLOEXEC, 10), "descriptors");
    check(dup2(nothing, 0), "descriptors");
    check(dup2(console_above, 1), "descriptors");
    check(dup2(console_above, 2), "descriptors");
    check(dup3(link_above, link_inside, O_CLOEXEC), "descriptors");
    check(syscall(SYS_close_range, link_inside + 1, ~0U, 0), "descriptors");
    // Must come before gid_map, which the kernel otherwise refuses to a process without
    // privileges.
    write_file("/proc/self/setgroups", "deny");
    // For user 1000 this is "0 1000 1": root inside is that user outside, and no other user is
    // mapped.
    write_file("/proc/self/uid_map", "0 " + std::to_string(user.user) + " 1");
    write_file("/proc/self/gid_map", "0 " + std::to_string(user.group) + " 1");
    run_inside(plan);
  } catch (const std::exception& error) {
    dprintf(2, "%s\n", error.what());
  }
  _exit(125);
}

}  // namespace

Container start_container(const ContainerPlan& plan) {
  int ends[2];
  check(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends), "a pair of sockets");
  Fd link(ends[0]), its_link(ends[1]);
  Pipe console = make_pipe();
  check(chdir(plan.tree.c_str()), plan.tree.c_str());  // an ordinary user may not get there any more
  become_ordinary();
  const Account user{geteuid(), getegid()};  // which the new namespaces don't know yet
  constexpr int spaces = CLONE_NEWUSER | CLONE_NEWNS | CLONE_NEWPID | CLONE_NEWNET | CLONE_NEWIPC |
                         CLONE_NEWUTS | CLONE_NEWCGROUP;
  const pid_t init =
      check(syscall(SYS_clone, spaces | SIGCHLD, nullptr, nullptr, nullptr, nullptr), "new namespaces");
  if (init == 0) live(plan, user, its_link, console.write);

  // If this process kept these ends, receive_files and the reading of the console would not notice
  // the child's end and could wait forever.
  its_link.reset();
  console.write.reset();
  std::vector<Fd> received = receive_files(link.get());
  if (received.empty()) {
    std::string reason = files::read(console.read, 64 << 10);
    waitpid(init, nullptr, 0);
    while (reason.ends_with('\n')) reason.pop_back();
    throw Error(reason.empty() ? "the container did not start" : reason);
  }
  Container made{.init = init, .link = std::move(link), .console = std::move(console.read)};
  made.names = std::move(received.front());
  for (size_t i = 1; i < received.size(); ++i) made.doors.push_back(std::move(received[i]));
  return made;
}

std::vector<Fd> sockets_inside(const Container& container) {
  // MSG_NOSIGNAL makes a closed link an error here, and not a SIGPIPE that ends this process.
  if (send(container.link.get(), &wants_sockets, 1, MSG_NOSIGNAL) != 1) return {};
  return receive_files(container.link.get());
}

void ask_to_end(const Container& container) {
  (void)!send(container.link.get(), &wants_end, 1, MSG_NOSIGNAL);
}

}  // namespace kivo::compute
