#include "common/http/owner.h"

#include <arpa/inet.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <pwd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <charconv>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "common/fd.h"

namespace kivo::http {
namespace {

// Those who may come in.
std::vector<uid_t> users_behind_this() {
  std::vector<uid_t> users = {::geteuid()};
  const char* behind = ::geteuid() == 0 ? std::getenv("SUDO_UID") : nullptr;
  uid_t user;
  if (behind && std::from_chars(behind, behind + std::strlen(behind), user).ec == std::errc())
    users.push_back(user);
  return users;
}

std::string name_of(uid_t user) {
  passwd entry, *found = nullptr;
  char texts[4096];
  ::getpwuid_r(user, &entry, texts, sizeof texts, &found);
  return found ? found->pw_name : "user " + std::to_string(user);
}

}  // namespace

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

std::function<std::string(const Address&, const Address&)> only_this_user(const Address& listener,
                                                                          const std::string& what) {
  if (!owner(listener, {"0.0.0.0", 0})) return {};  // our own end
  return [what](const Address& client, const Address& listener) -> std::string {
    const auto user = owner(client, listener);
    std::string names;
    for (const uid_t each : users_behind_this()) {
      if (user == each) return "";
      names += (names.empty() ? "" : " or ") + name_of(each);
    }
    return "Only " + names + " can " + what + ".\n";
  };
}

}  // namespace kivo::http
