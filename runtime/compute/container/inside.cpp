/*
 * Works as the first process of a container. run_inside() opens the doors, enters the tree, gives
 * up rights and forks. The child limits itself, passes a descriptor back and becomes the app; the
 * parent sends the doors to the host and stays in a loop, where it answers single-byte requests,
 * grants wishes for shared memory, buries ended processes and checks the memory in use. When it
 * exits, the container ends with it.
 */
#include "runtime/compute/container/inside.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>

#include "common/error.h"
#include "runtime/compute/container/memory.h"
#include "runtime/compute/container/rights.h"
#include "runtime/compute/container/spaces.h"

namespace kivo::compute {
namespace {

constexpr size_t most_files = 253;  // in one message
constexpr size_t sockets_at_once = 16;
constexpr std::chrono::milliseconds look_interval(100);  // at the memory in use

[[noreturn]] void run_app(const ContainerPlan& plan, const Fd& parent) {
  const std::string memory = "MEMORY_MB=" + std::to_string(plan.memory_mb),
                    port = "PORT=" + std::to_string(plan.port);
  const char* environment[] = {memory.c_str(), port.c_str(), "HOME=/tmp",
                               "PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin", nullptr};
  const char* command[] = {"/.kivo/init", nullptr};
  setsid();
  for (int number = 1; number < NSIG; ++number) std::signal(number, SIG_DFL);
  std::vector<Fd> wishes;
  wishes.push_back(limit_app(plan.memory_mb));
  send_files(parent.get(), wishes);
  execve(command[0], const_cast<char**>(command), const_cast<char**>(environment));
  throw Error::system(command[0]);
}

void answer(char request) {
  if (request == wants_end) kill(-1, SIGTERM);  // all but ourselves
  if (request != wants_sockets) return;
  std::vector<Fd> sockets;
  // A socket belongs to the network namespace where it was made, so through these the host can
  // reach the app's loopback address.
  for (size_t i = 0; i < sockets_at_once; ++i)
    sockets.emplace_back(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  send_files(link_inside, sockets);
}

// Buries orphans and ends with the app. Then the kernel kills all others.
void wait_for_ends(pid_t app) {
  int status;
  // Loops because one SIGCHLD can stand for several ends. An app killed by SIGTERM, which is 15,
  // gives status 143.
  for (pid_t ended; (ended = waitpid(-1, &status, WNOHANG)) > 0;)
    if (ended == app) _exit(WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status));
}

}  // namespace

[[noreturn]] void run_inside(const ContainerPlan& plan) {
  limit_shares();
  claim_all_addresses();
  std::vector<Fd> doors = open_doors(plan.doors);
  enter_tree(plan);
  give_up_rights();
  prctl(PR_SET_DUMPABLE, 0);  // closes what /proc tells of this process, and with it the host's memory
  // By default this signal is ignored and wouldn't interrupt poll(). With a handler, an end is
  // mostly noticed at once instead of after up to look_interval.
  std::signal(SIGCHLD, [](int) {});
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) < 0)
    throw Error::system("a pair of sockets");
  Fd parent(ends[0]), child(ends[1]);
  const pid_t app = fork();
  if (app < 0) throw Error::system("a new process");
  if (app == 0) run_app(plan, child);
  // With this copy open, receive_files() would wait forever if the app's process ended before it
  // sent anything.
  child.reset();
  std::vector<Fd> wishes = receive_files(parent.get());
  if (wishes.empty()) _exit(125);  // the app's process has said why
  // Sent even without doors, as the message also tells the host that the app's process has come
  // this far.
  send_files(link_inside, doors);
  doors.clear();  // nobody in here may take what comes
  MemoryInUse memory(std::move(wishes.front()));
  auto next_look = std::chrono::steady_clock::now();
  while (true) {
    pollfd ready[] = {{link_inside, POLLIN, 0}, {memory.wishes(), POLLIN, 0}};
    poll(ready, std::size(ready), int(look_interval.count()));
    if (ready[1].revents & POLLIN) memory.grant();
    // Takes any event, as a closed link may show only as a hang-up. read() then gives 0, and the
    // container ends with its host process.
    if (ready[0].revents) {
      char byte;
      if (read(link_inside, &byte, 1) != 1) _exit(0);
      answer(byte);
    }
    wait_for_ends(app);
    if (std::chrono::steady_clock::now() < next_look) continue;
    next_look = std::chrono::steady_clock::now() + look_interval;
    if (memory.exceeds(std::uint64_t(plan.memory_mb) << 20)) {
      dprintf(2, "more than %u MB of memory in use\n", plan.memory_mb);
      _exit(137);
    }
  }
}

void send_files(int link, const std::vector<Fd>& files) {
  if (files.size() > most_files) throw Error("too many ports");
  char byte = 0, control[CMSG_SPACE(most_files * sizeof(int))] = {};
  iovec data{&byte, 1};
  msghdr message{};
  message.msg_iov = &data;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = CMSG_SPACE(files.size() * sizeof(int));
  cmsghdr* head = CMSG_FIRSTHDR(&message);
  head->cmsg_level = SOL_SOCKET;
  head->cmsg_type = SCM_RIGHTS;
  // The length without the padding at the end. For three descriptors on a 64-bit system cmsg_len
  // is 16 + 12 = 28, while msg_controllen is 32.
  head->cmsg_len = CMSG_LEN(files.size() * sizeof(int));
  for (size_t i = 0; i < files.size(); ++i) {
    const int number = files[i].get();
    std::memcpy(CMSG_DATA(head) + i * sizeof number, &number, sizeof number);
  }
  if (sendmsg(link, &message, MSG_NOSIGNAL) < 0) throw Error::system("cannot pass descriptors");
}

std::vector<Fd> receive_files(int link) {
  char byte, control[CMSG_SPACE(most_files * sizeof(int))];
  iovec data{&byte, 1};
  msghdr message{};
  message.msg_iov = &data;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = sizeof control;
  ssize_t size;
  while ((size = recvmsg(link, &message, MSG_CMSG_CLOEXEC)) < 0 && errno == EINTR) {
  }
  cmsghdr* head = size > 0 ? CMSG_FIRSTHDR(&message) : nullptr;
  std::vector<Fd> files;
  // Undoes this: 28 - 16 leaves 12 bytes, read at 0, 4 and 8. Each number is a new descriptor of
  // this process, which its Fd owns.
  for (size_t at = 0; head && at + sizeof(int) <= head->cmsg_len - CMSG_LEN(0); at += sizeof(int)) {
    int number;
    std::memcpy(&number, CMSG_DATA(head) + at, sizeof number);
    files.emplace_back(number);
  }
  return files;
}

}  // namespace kivo::compute
