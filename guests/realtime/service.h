// What all clients share.
#pragma once

#include "guests/realtime/changes.h"
#include "guests/realtime/pace.h"
#include "guests/realtime/places.h"

namespace kivo::guests::realtime {

// What policies and types run is others' work, and can go back to the rights of who signed in. These are
// none; all of the project's own roles have one password.
Login without_rights(Login login);

struct Service {
  Login login;
  std::string secret;
  Database database{{.login = login, .usual = 2, .most = 4}};
  Database members_database{{.login = without_rights(login)}};  // for what is asked with their rights
  Database renewals{{.login = without_rights(login), .usual = 2, .most = 4}};  // likewise, whoever comes anew
  Hub hub = {};
  Follower follower{login, database, members_database, hub};
  Places places{{1900, 20'000, 64 << 20}};  // of the 2000 clients that can be served; the others ask and go
  Pace pace = {};                           // of what people tell others
  Pace attention = {};                      // of all that we are told, as even to refuse it takes time
  std::int64_t wishes = 0;                  // so many were there
};

constexpr size_t most_said = 256 << 10;  // in one message
constexpr char too_long[] = "A message has at most 256 KiB";

// Whom a token stands for, and until when; or why not.
std::string read_caller(const Service& service, const std::string& token, Caller& caller, std::int64_t& end);

// Who has the connections of a caller: a user, or all who come from one address with the same key.
Owner owner_of(const Caller& caller, const std::string& address);

void answer_error(Response& response, int status, std::string_view message);

}  // namespace kivo::guests::realtime
