/*
 * Decides by user whether a connection may reach the administration: the process's effective user
 * may, and under root also the user named by SUDO_UID.
 */
#include "service/admin/owner.h"

#include <pwd.h>
#include <unistd.h>

#include <charconv>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "common/http/owner.h"

namespace kivo::admin {
namespace {

// Those who may come in.
std::vector<uid_t> owners() {
  std::vector<uid_t> users = {::geteuid()};
  const char* behind = ::geteuid() == 0 ? std::getenv("SUDO_UID") : nullptr;
  uid_t user;
  // user has no value unless the parsing succeeds, so it is read only then.
  if (behind && std::from_chars(behind, behind + std::strlen(behind), user).ec == std::errc())
    users.push_back(user);
  return users;
}

std::string name_of(uid_t user) {
  passwd entry, *found = nullptr;
  char texts[4096];
  ::getpwuid_r(user, &entry, texts, sizeof texts, &found);
  // A user without an entry is shown by number, which can give: Only root or user 1001 can open
  // this administration.
  return found ? found->pw_name : "user " + std::to_string(user);
}

}  // namespace

std::string refuse_other_users(const http::Address& client, const http::Address& listener) {
  const auto user = http::owner(client, listener);
  std::string names;
  for (const uid_t each : owners()) {
    if (user == each) return "";
    names += (names.empty() ? "" : " or ") + name_of(each);
  }
  return "Only " + names + " can open this administration.\n";
}

}  // namespace kivo::admin
