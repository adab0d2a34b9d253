/*
 * Asks the kernel over netlink what the container's sockets hold, and estimates the memory behind
 * them that it doesn't count. Each call of Sockets::memory() runs local() and network(), which
 * send their questions through ask() and add up the answers in a Held. The counted part is taken
 * as it is; the possible part is only a ceiling for memory that the caller can't explain. That
 * estimate rests on what earlier calls left in the object, so one Sockets has to be kept and asked
 * again and again.
 */
#include "runtime/compute/container/sockets.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/netlink_diag.h>
#include <linux/rtnetlink.h>
#include <linux/sock_diag.h>
#include <linux/unix_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

namespace kivo::compute {
namespace {

// Bytes that are sent from a file can keep a page each, also of a file that is gone, and the kernel counts
// such a page as a single byte. But it needs this much to keep track of each: so there are this many at most.
constexpr std::uint64_t size_of_page = 4096, tracking = 45;
std::uint64_t possible_pages(std::uint64_t memory) { return memory / tracking * size_of_page; }
// Each page also needs a byte of its own, so few bytes lower the ceiling. With 10000 of memory and
// 100 bytes, 9900 / 45 would allow 220 pages, but the bytes fill at most 100, which makes 409600.
// The inner minimum keeps the subtraction from wrapping.
std::uint64_t possible_pages(std::uint64_t memory, std::uint64_t bytes) {
  return std::min((memory - std::min(memory, bytes)) / tracking, bytes) * size_of_page;
}

// How the kernel is asked for one kind of sockets, and what its answer has besides.
template <class Question>
struct Inquiry {
  nlmsghdr head{sizeof(Inquiry), SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST | NLM_F_DUMP, 0, 0};
  Question question{};
};

struct Details {
  const rtattr* first;
  unsigned size;
  const std::uint32_t* operator[](unsigned short type) const {  // null if there is none
    // RTA_NEXT reduces this number, so a copy is used and the next lookup starts whole again.
    unsigned left = size;
    for (const rtattr* part = first; RTA_OK(part, left); part = RTA_NEXT(part, left))
      if (part->rta_type == type) return static_cast<const std::uint32_t*>(RTA_DATA(part));
    return nullptr;
  }
};

// Calls `take` for each socket in the answer. What it gets points into a buffer that the next
// recv() overwrites, so it must copy what it keeps. A question that can't be sent counts as no
// sockets.
template <class Answer, class Question>
void ask(const Fd& sockets, const Question& question, auto take) {
  const Inquiry<Question> inquiry{.question = question};
  if (send(sockets.get(), &inquiry, sizeof inquiry, 0) < 0) return;
  alignas(nlmsghdr) static char answers[32768];
  for (ssize_t size; (size = recv(sockets.get(), answers, sizeof answers, 0)) > 0;) {
    auto left = unsigned(size);
    for (auto* head = reinterpret_cast<nlmsghdr*>(answers); NLMSG_OK(head, left);
         head = NLMSG_NEXT(head, left)) {
      // A dump may come in several pieces. Without this return, recv() would wait for one more
      // after the last.
      if (head->nlmsg_type == NLMSG_DONE || head->nlmsg_type == NLMSG_ERROR) return;
      const char* content = static_cast<char*>(NLMSG_DATA(head));
      take(*reinterpret_cast<const Answer*>(content),
           Details{reinterpret_cast<const rtattr*>(content + NLMSG_ALIGN(sizeof(Answer))),
                   unsigned(head->nlmsg_len - NLMSG_SPACE(sizeof(Answer)))});
    }
  }
}

std::uint64_t memory_of(const std::uint32_t* numbers) {
  if (!numbers) return 0;
  return std::uint64_t(numbers[SK_MEMINFO_RMEM_ALLOC]) + numbers[SK_MEMINFO_WMEM_ALLOC] +
         numbers[SK_MEMINFO_WMEM_QUEUED];
}

}  // namespace

Sockets::Sockets() : link_(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG)) {}

Sockets::Held Sockets::local() {
  // Here what was sent counts for the sender. After its end only the receiver tells of it, in bytes.
  constexpr std::uint64_t most_sent = 425984;
  std::map<std::uint32_t, std::uint64_t> sent;
  struct Unread {
    std::uint32_t sender, bytes;
    bool all_bytes;  // and not only those of the first message
  };
  // Matched in a second pass, as a receiver may be listed before its sender.
  std::vector<Unread> unread;
  Held held;
  ask<unix_diag_msg>(link_,
                     unix_diag_req{.sdiag_family = AF_UNIX,
                                   .udiag_states = ~0U,
                                   .udiag_show = UDIAG_SHOW_MEMINFO | UDIAG_SHOW_RQLEN | UDIAG_SHOW_PEER},
                     [&](const unix_diag_msg& socket, const Details& details) {
                       const std::uint32_t *bytes = details[UNIX_DIAG_RQLEN],
                                           *sender = details[UNIX_DIAG_PEER];
                       held.counted += sent[socket.udiag_ino] = memory_of(details[UNIX_DIAG_MEMINFO]);
                       // For a listening socket the number means waiting connections, not bytes.
                       if (!bytes || !*bytes || socket.udiag_state == TCP_LISTEN) return;
                       held.counted += *bytes;
                       unread.push_back({sender ? *sender : 0, *bytes, socket.udiag_type == SOCK_STREAM});
                     });
  for (const Unread& one : unread) {
    const auto found = sent.find(one.sender);
    // A sender that isn't listed is taken at its worst: 425984 / 45 gives 9466 pages, about 37
    // MiB.
    const std::uint64_t memory = found == sent.end() ? most_sent : found->second;
    held.possible += one.all_bytes ? possible_pages(memory, one.bytes) : possible_pages(memory);
  }
  ask<netlink_diag_msg>(
      link_,
      netlink_diag_req{
          .sdiag_family = AF_NETLINK, .sdiag_protocol = NDIAG_PROTO_ALL, .ndiag_show = NDIAG_SHOW_MEMINFO},
      [&](const netlink_diag_msg&, const Details& details) {
        held.counted += memory_of(details[NETLINK_DIAG_MEMINFO]);
      });
  return held;
}

Sockets::Held Sockets::network() {
  Held held;
  for (unsigned char family : {AF_INET, AF_INET6})
    for (unsigned char protocol : {IPPROTO_TCP, IPPROTO_UDP})
      ask<inet_diag_msg>(link_,
                         inet_diag_req_v2{.sdiag_family = family,
                                          .sdiag_protocol = protocol,
                                          .idiag_ext = 1 << (INET_DIAG_SKMEMINFO - 1),
                                          .idiag_states = ~0U},
                         [&](const inet_diag_msg& socket, const Details& details) {
                           const std::uint64_t memory = memory_of(details[INET_DIAG_SKMEMINFO]),
                                               bytes = socket.idiag_rqueue + socket.idiag_wqueue;
                           held.counted += memory;
                           // For UDP the kernel gives queue lengths as memory, its own overhead
                           // included, so they can't serve as bytes of data.
                           held.possible += protocol == IPPROTO_TCP ? possible_pages(memory, bytes)
                                                                    : possible_pages(memory);
                         });
  return held;
}

std::uint64_t Sockets::memory(std::uint64_t unexplained) {
  const Held near = local(), far = network();
  const std::uint64_t counted = near.counted + far.counted, possible = near.possible + far.possible,
                      known = unexplained_before_ + counted;
  // The baseline moves only while sockets can hide less than 1 MiB. Otherwise pages that they do
  // hide would slip into it and no longer show.
  if (possible < 1 << 20) unexplained_before_ = unexplained;
  // Other programs' memory comes and goes. What sockets keep is there each time.
  const std::uint64_t hidden = std::min(possible, unexplained - std::min(unexplained, known));
  lately_ = std::min(lately_, hidden);
  if (Clock::now() >= next_second_) {
    next_second_ = Clock::now() + std::chrono::seconds(1);
    // If 80 are hidden at first, 60 half a second later and 90 when the second ends, before_
    // becomes 60 and lately_ 90, so 60 is added. The first call sets before_ to 0, so nothing
    // hidden is added until a second has passed.
    before_ = std::exchange(lately_, hidden);
  }
  return counted + std::min(lately_, before_);
}

}  // namespace kivo::compute
