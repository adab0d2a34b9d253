#include "runtime/compute/container/memory.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/netlink_diag.h>
#include <linux/rtnetlink.h>
#include <linux/sock_diag.h>
#include <linux/unix_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

namespace kivo::compute {
namespace {

constexpr std::uint64_t size_of_inode = 1024;  // about what the kernel needs for a file besides its content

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

// What a process has for itself.
std::uint64_t own_memory(const std::string& process) {
  const std::string status = read_all(process + "/status");
  std::uint64_t total = 0;
  for (const char* kind : {"RssAnon:", "VmSwap:", "VmPTE:"})
    if (const char* found = std::strstr(status.c_str(), kind))
      total += std::strtoull(found + std::strlen(kind), nullptr, 10) << 10;
  return total;
}

// Notes the shared areas that a process has mapped. Their lines look like this:
// 7f0e1c000000-7f0e1c400000 rw-s 00100000 00:01 4711    /dev/zero (deleted)
void note_areas(const std::string& process, std::map<std::uint64_t, std::uint64_t>& areas) {
  const std::string maps = read_all(process + "/maps");
  for (size_t at = 0; (at = maps.find("/dev/zero", at)) != maps.npos; ++at) {
    const size_t line = maps.rfind('\n', at) + 1;
    unsigned long long begin, end, offset, number;
    if (std::sscanf(maps.c_str() + line, "%llx-%llx %*3cs %llx %*s %llu", &begin, &end, &offset, &number) ==
        4)
      areas[number] = std::max<std::uint64_t>(areas[number], offset + end - begin);
  }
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
        if (part->rta_type == memory)
          for (int kind : {SK_MEMINFO_RMEM_ALLOC, SK_MEMINFO_WMEM_ALLOC, SK_MEMINFO_WMEM_QUEUED})
            total += numbers[kind];
        else if (unread && part->rta_type == unread)
          total += numbers[0];
      }
    }
  }
  return total;
}

}  // namespace

MemoryInUse::MemoryInUse() : sockets_(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG)) {}

std::uint64_t MemoryInUse::in_sockets() {
  // Here what was sent counts for the sender. After its end only the receiver tells of it.
  std::uint64_t total = ask<unix_diag_msg>(
      sockets_,
      unix_diag_req{
          .sdiag_family = AF_UNIX, .udiag_states = ~0U, .udiag_show = UDIAG_SHOW_MEMINFO | UDIAG_SHOW_RQLEN},
      UNIX_DIAG_MEMINFO, UNIX_DIAG_RQLEN);
  total += ask<netlink_diag_msg>(
      sockets_,
      netlink_diag_req{
          .sdiag_family = AF_NETLINK, .sdiag_protocol = NDIAG_PROTO_ALL, .ndiag_show = NDIAG_SHOW_MEMINFO},
      NETLINK_DIAG_MEMINFO);
  // The kernel goes through those of the whole machine for this, which takes milliseconds. Few hold little.
  if (const auto now = Clock::now(); now >= next_look_at_network_) {
    next_look_at_network_ = now + std::chrono::seconds(2);
    in_network_ = 0;
    int used = 0;
    std::sscanf(read_all("/proc/net/sockstat").c_str(), "sockets: used %d", &used);
    if (used <= 64) return total;
    for (unsigned char family : {AF_INET, AF_INET6})
      for (unsigned char protocol : {IPPROTO_TCP, IPPROTO_UDP})
        in_network_ += ask<inet_diag_msg>(sockets_,
                                          inet_diag_req_v2{.sdiag_family = family,
                                                           .sdiag_protocol = protocol,
                                                           .idiag_ext = 1 << (INET_DIAG_SKMEMINFO - 1),
                                                           .idiag_states = ~0U},
                                          INET_DIAG_SKMEMINFO);
  }
  return total + in_network_;
}

std::uint64_t MemoryInUse::measure() {
  std::uint64_t total = written_files() + in_sockets();
  std::map<std::uint64_t, std::uint64_t> areas;
  DIR* processes = opendir("/proc");
  while (dirent* entry = processes ? readdir(processes) : nullptr) {
    if (*entry->d_name < '1' || *entry->d_name > '9') continue;
    const std::string process = std::string("/proc/") + entry->d_name;
    total += own_memory(process);
    note_areas(process, areas);
  }
  if (processes) closedir(processes);
  for (auto& [number, size] : areas) {
    if (const auto known = areas_.find(number); known != areas_.end()) size = std::max(size, known->second);
    total += size;
  }
  areas_ = std::move(areas);
  return total;
}

}  // namespace kivo::compute
