// The keys with which requests come: signed JSON Web Tokens (HS256).
#pragma once

#include "guests/lib/http_server.h"
#include "guests/lib/json.h"

namespace kivo::guests {

// On whose behalf the database is asked.
struct Caller {
  std::string role;                               // empty: the service itself
  std::string claims;                             // JSON
  std::shared_ptr<const Presence> presence = {};  // where he sent a request
  std::string address = {};                       // from where, as far as the gateway has told
};

struct Token {
  std::string claims;   // JSON, for Json::read
  std::string refusal;  // empty, or why the token is not to be trusted
};

// Checks the signature and the times in it.
Token read_token(std::string_view token, std::string_view secret);
std::string make_token(std::string_view claims, std::string_view secret);

// Whose request it is, as its `Authorization` says; without one, `anonymous`.
struct Identity {
  Caller caller;
  std::string refusal;  // as above
};
Identity identify(const Request& request, std::string_view secret, std::string_view anonymous = "anon");

}  // namespace kivo::guests
