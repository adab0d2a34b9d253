#include "common/http/owner.h"

#include <arpa/inet.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <sys/socket.h>

#include "common/fd.h"

namespace kivo::http {

std::optional<uid_t> owner(const Address& client, const Address& listener) {
  struct {
    nlmsghdr head;
    inet_diag_req_v2 question;
  } request = {};
  request.head = {sizeof request, SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST, 0, 0};
  request.question.sdiag_family = AF_INET;
  request.question.sdiag_protocol = IPPROTO_TCP;
  request.question.idiag_states = ~0U;
  inet_diag_sockid& connection = request.question.id;  // as the client's end sees it
  connection.idiag_sport = htons(client.port);
  connection.idiag_dport = htons(listener.port);
  connection.idiag_cookie[0] = connection.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
  if (::inet_pton(AF_INET, client.host.c_str(), connection.idiag_src) != 1 ||
      ::inet_pton(AF_INET, listener.host.c_str(), connection.idiag_dst) != 1)
    return std::nullopt;

  const Fd kernel(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  alignas(nlmsghdr) char answer[4096];
  if (::send(kernel.get(), &request, sizeof request, 0) < 0) return std::nullopt;
  const ssize_t size = ::recv(kernel.get(), answer, sizeof answer, 0);
  const auto* head = reinterpret_cast<const nlmsghdr*>(answer);
  if (size < ssize_t(NLMSG_LENGTH(sizeof(inet_diag_msg))) || head->nlmsg_type != SOCK_DIAG_BY_FAMILY)
    return std::nullopt;
  const auto* found = static_cast<const inet_diag_msg*>(NLMSG_DATA(head));
  if (found->idiag_inode == 0) return std::nullopt;
  return found->idiag_uid;
}

}  // namespace kivo::http
