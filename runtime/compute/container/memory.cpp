#include "runtime/compute/container/memory.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/inet_diag.h>
#include <linux/kcmp.h>
#include <linux/netlink.h>
#include <linux/netlink_diag.h>
#include <linux/rtnetlink.h>
#include <linux/sock_diag.h>
#include <linux/unix_diag.h>
#include <netinet/in.h>
#include <sched.h>
#include <seccomp.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace kivo::compute {
namespace {

// About what the kernel needs for a file besides its content, for a part of a process's memory and for a
// socket, and what a pipe can take. Who watches descriptors pays more than they take, as the kernel lets each
// user watch so many.
constexpr std::uint64_t size_of_inode = 1024, size_of_mapping = 200, size_of_socket = 4096,
                        size_of_pipe = 65536, size_of_watch = 1024;

constexpr const char* anonymous = "\nRssAnon:";  // whole lines: a process may have any name

std::uint64_t written_files() {
  struct statvfs written {};
  statvfs("/", &written);
  return (written.f_blocks - written.f_bfree) * written.f_frsize +
         (written.f_files - written.f_ffree) * size_of_inode;
}

std::string read_all(const std::string& path) {
  std::string text;
  char piece[16384];
  const Fd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  for (ssize_t size; file && (size = read(file.get(), piece, sizeof piece)) > 0;) text.append(piece, size);
  return text;
}

std::uint64_t count(const std::string& text, std::string_view what) {
  std::uint64_t found = 0;
  for (size_t at = 0; (at = text.find(what, at)) != text.npos; at += what.size()) ++found;
  return found;
}

// The numbers that stand in a folder of /proc, with its path before them.
std::vector<std::string> numbers_in(const std::string& folder) {
  std::vector<std::string> found;
  DIR* entries = opendir(folder.c_str());
  while (dirent* entry = entries ? readdir(entries) : nullptr)
    if (*entry->d_name >= '0' && *entry->d_name <= '9') found.push_back(folder + "/" + entry->d_name);
  if (entries) closedir(entries);
  return found;
}

// A thread that tells of its process's memory, and what it says: the first one may have ended.
std::pair<std::string, std::string> find_status(const std::string& process) {
  std::string status = read_all(process + "/status");
  if (status.find(anonymous) != status.npos) return {process, status};
  for (const std::string& thread : numbers_in(process + "/task")) {
    status = read_all(thread + "/status");
    if (status.find(anonymous) != status.npos) return {thread, status};
  }
  return {};
}

// The number that the newest process has.
std::uint64_t newest_process() {
  const std::string load = read_all("/proc/loadavg");
  return std::strtoull(load.c_str() + load.rfind(' ') + 1, nullptr, 10);
}

std::uint64_t number_after(const std::string& text, const char* name) {
  const char* found = std::strstr(text.c_str(), name);
  return found ? std::strtoull(found + std::strlen(name), nullptr, 10) : 0;
}

// What a process has for itself.
std::uint64_t own_memory(const std::string& status) {
  return (number_after(status, anonymous) + number_after(status, "\nVmSwap:") +
          number_after(status, "\nVmPTE:"))
         << 10;
}

// Its share, where it has the same pages as those that it has forked or was forked from. Takes milliseconds.
std::uint64_t share_of_memory(const std::string& thread, const std::string& status) {
  const auto itself = number_after(status, "\nPid:"), parent = number_after(status, "\nPPid:");
  if (syscall(SYS_kcmp, itself, parent, KCMP_VM, 0, 0) == 0) return 0;  // it's about to run another program
  const std::string sums = read_all(thread + "/smaps_rollup");
  return (number_after(sums, "Pss_Anon:") + number_after(sums, "SwapPss:") + number_after(status, "\nVmPTE:"))
         << 10;
}

// Notes the shared areas among a process's mappings. Their lines look like this:
// 7f0e1c000000-7f0e1c400000 rw-s 00100000 00:01 4711    /dev/zero (deleted)
void note_areas(const std::string& maps, std::map<std::uint64_t, std::uint64_t>& areas) {
  for (size_t at = 0; (at = maps.find("/dev/zero", at)) != maps.npos; ++at) {
    const size_t line = maps.rfind('\n', at) + 1;
    unsigned long long begin, end, offset, number;
    if (std::sscanf(maps.c_str() + line, "%llx-%llx %*3cs %llx %*s %llu", &begin, &end, &offset, &number) ==
        4)
      areas[number] = std::max<std::uint64_t>(areas[number], offset + end - begin);
  }
}

bool is_zero_device(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISCHR(status.st_mode) && status.st_rdev == makedev(1, 5);
}

// What a thread's descriptors keep in the kernel. Pipes are noted: several processes may have the same.
std::uint64_t watches(const std::string& thread, std::set<std::string>& pipes) {
  std::uint64_t total = 0;
  for (const std::string& descriptor : numbers_in(thread + "/fd")) {
    char target[32];
    const ssize_t size = readlink(descriptor.c_str(), target, sizeof target);
    const std::string_view name(target, size_t(std::max<ssize_t>(size, 0)));
    if (name.starts_with("pipe:")) pipes.emplace(name);
    if (name == "anon_inode:[eventpoll]")
      total += size_of_watch *
               count(read_all(thread + "/fdinfo" + descriptor.substr(descriptor.rfind('/'))), "tfd:");
  }
  return total;
}

// How the kernel is asked for one kind of sockets, and where its answer has what they hold.
template <class Question>
struct Inquiry {
  nlmsghdr head{sizeof(Inquiry), SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST | NLM_F_DUMP, 0, 0};
  Question question{};
};

template <class Answer, class Question>
std::uint64_t ask(const Fd& sockets, const Question& question, unsigned short memory,
                  unsigned short unread = 0) {
  const Inquiry<Question> inquiry{.question = question};
  if (send(sockets.get(), &inquiry, sizeof inquiry, 0) < 0) return 0;
  alignas(nlmsghdr) static char answers[32768];
  std::uint64_t total = 0;
  for (ssize_t size; (size = recv(sockets.get(), answers, sizeof answers, 0)) > 0;) {
    auto left = unsigned(size);
    for (auto* head = reinterpret_cast<nlmsghdr*>(answers); NLMSG_OK(head, left);
         head = NLMSG_NEXT(head, left)) {
      if (head->nlmsg_type == NLMSG_DONE || head->nlmsg_type == NLMSG_ERROR) return total;
      auto* part =
          reinterpret_cast<rtattr*>(static_cast<char*>(NLMSG_DATA(head)) + NLMSG_ALIGN(sizeof(Answer)));
      for (unsigned rest = head->nlmsg_len - NLMSG_SPACE(sizeof(Answer)); RTA_OK(part, rest);
           part = RTA_NEXT(part, rest)) {
        const auto* numbers = static_cast<std::uint32_t*>(RTA_DATA(part));
        if (part->rta_type == memory) {
          for (int kind :
               {SK_MEMINFO_RMEM_ALLOC, SK_MEMINFO_WMEM_ALLOC, SK_MEMINFO_WMEM_QUEUED, SK_MEMINFO_OPTMEM})
            total += numbers[kind];
        } else if (unread && part->rta_type == unread)
          total += numbers[0];
      }
    }
  }
  return total;
}

}  // namespace

MemoryInUse::MemoryInUse(Fd wishes)
    : wishes_(std::move(wishes)), sockets_(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG)) {}

void MemoryInUse::grant() {
  seccomp_notif* wish = nullptr;
  seccomp_notif_resp* answer = nullptr;
  if (seccomp_notify_alloc(&wish, &answer) < 0) return;
  if (seccomp_notify_receive(wishes_.get(), wish) == 0) {
    const std::string thread = "/proc/" + std::to_string(wish->pid);
    const __u64* arguments = wish->data.args;  // of mmap()
    const std::uint64_t size = arguments[1];
    const bool is_area =
        arguments[3] & MAP_ANONYMOUS || is_zero_device(thread + "/fd/" + std::to_string(int(arguments[4])));
    answer->id = wish->id;
    answer->flags = SECCOMP_USER_NOTIF_FLAG_CONTINUE;
    if (seccomp_notify_respond(wishes_.get(), answer) == 0 && is_area) note_new_area(thread, size);
  }
  seccomp_notify_free(wish, answer);
}

// Sees the area before much can be written to it, so that nothing escapes by being unmapped again.
void MemoryInUse::note_new_area(const std::string& thread, std::uint64_t size) {
  const auto end = Clock::now() + std::chrono::milliseconds(20);  // there may be none
  do {
    std::map<std::uint64_t, std::uint64_t> areas;
    note_areas(read_all(thread + "/maps"), areas);
    for (const auto& [number, mapped] : areas)
      if (areas_.emplace(number, std::max(size, mapped)).second) return;
    sched_yield();
  } while (Clock::now() < end);
  largest_unseen_ = std::max(largest_unseen_, size);
}

std::uint64_t MemoryInUse::in_unix_sockets() {
  // Here what was sent counts for the sender. After its end only the receiver tells of it.
  std::uint64_t total = ask<unix_diag_msg>(
      sockets_,
      unix_diag_req{
          .sdiag_family = AF_UNIX, .udiag_states = ~0U, .udiag_show = UDIAG_SHOW_MEMINFO | UDIAG_SHOW_RQLEN},
      UNIX_DIAG_MEMINFO, UNIX_DIAG_RQLEN);
  return total + ask<netlink_diag_msg>(sockets_,
                                       netlink_diag_req{.sdiag_family = AF_NETLINK,
                                                        .sdiag_protocol = NDIAG_PROTO_ALL,
                                                        .ndiag_show = NDIAG_SHOW_MEMINFO},
                                       NETLINK_DIAG_MEMINFO);
}

// The kernel goes through the sockets of the whole machine for this. Few hold little.
std::uint64_t MemoryInUse::in_network() {
  int used = 0;
  std::sscanf(read_all("/proc/net/sockstat").c_str(), "sockets: used %d", &used);
  std::uint64_t total = used * size_of_socket;
  if (used <= 64) return total;
  for (unsigned char family : {AF_INET, AF_INET6})
    for (unsigned char protocol : {IPPROTO_TCP, IPPROTO_UDP})
      total += ask<inet_diag_msg>(sockets_,
                                  inet_diag_req_v2{.sdiag_family = family,
                                                   .sdiag_protocol = protocol,
                                                   .idiag_ext = 1 << (INET_DIAG_SKMEMINFO - 1),
                                                   .idiag_states = ~0U},
                                  INET_DIAG_SKMEMINFO);
  return total;
}

bool MemoryInUse::exceeds(std::uint64_t limit) {
  // Who goes from process to process is none of those that were there a moment ago. So where many are new,
  // they all stand still for the look.
  constexpr std::uint64_t many = 20;
  const std::uint64_t newest = newest_process();
  const bool still = newest > std::exchange(newest_, newest) + many;
  if (still) kill(-1, SIGSTOP);
  const bool exceeded = counts_more_than(limit);
  if (still) kill(-1, SIGCONT);
  return exceeded;
}

bool MemoryInUse::counts_more_than(std::uint64_t limit) {
  const std::uint64_t most = measure(false);
  if (most <= limit || (most <= limit + counted_twice_ && Clock::now() < next_exact_look_)) return false;
  const std::uint64_t total = measure(true);
  counted_twice_ = most - std::min(most, total);
  next_exact_look_ = Clock::now() + std::chrono::seconds(1);
  return total > limit;
}

std::uint64_t MemoryInUse::measure(bool exactly) {
  const bool all = Clock::now() >= next_count_;
  if (all) {
    next_count_ = Clock::now() + std::chrono::seconds(2);
    rarely_counted_ = in_network();
  }
  std::uint64_t total = written_files() + in_unix_sockets();
  std::map<std::uint64_t, std::uint64_t> areas;
  std::set<std::string> pipes;
  for (const std::string& process : numbers_in("/proc")) {
    const auto [thread, status] = find_status(process);
    if (thread.empty()) continue;
    const std::string maps = read_all(thread + "/maps");
    note_areas(maps, areas);
    total += (exactly ? share_of_memory(thread, status) : own_memory(status)) +
             count(maps, "\n") * size_of_mapping;
    if (all) rarely_counted_ += watches(thread, pipes);
  }
  rarely_counted_ += pipes.size() * size_of_pipe;
  for (auto& [number, size] : areas) {
    const auto known = areas_.find(number);
    size = std::max(size, known == areas_.end() ? largest_unseen_ : known->second);
    total += size;
  }
  areas_ = std::move(areas);
  return total + rarely_counted_;
}

}  // namespace kivo::compute
