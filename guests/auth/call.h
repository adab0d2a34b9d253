// One request, and what all answers need.
#pragma once

#include <unordered_map>

#include "guests/auth/settings.h"
#include "guests/lib/database.h"
#include "guests/lib/text.h"

namespace kivo::guests::auth {

// What may happen only so often within that time. Names of different things must differ.
struct Limit {
  std::string name;
  size_t most;
  Time within;
};

// Counts that, for as long as the service is awake.
class Limits {
 public:
  Time wait(const Limit& limit) const;  // until it may happen once more; 0: it may
  void count(const Limit& limit);
  void give_back(const std::string& name);  // what didn't happen after all

 private:
  struct Seen {
    Time end;
    size_t times;
  };
  std::unordered_map<std::string, Seen> seen_;
  Time tidied_ = 0;
};

struct Service {
  const Settings settings;
  Database database{{.login = settings.login}};
  Limits limits = {};
};

// Who asks, as the access token says and the database confirms.
struct Account {
  std::string id, session, level, email, password;
  std::string renewal;      // of the session, from which the token comes
  bool has_factor = false;  // a second one that works
};

struct Call {
  Service& service;
  Request& request;
  Response& response;
  // For whom the database is asked: it serves others whatever he asks for.
  Caller caller = {.role = "", .claims = "", .address = request.client()};
  std::vector<Parameter> parameters = {};
  std::string source = {};
  Json body = {};
  std::vector<std::string> places = {};  // what stands in the path where the route has a gap
  Account account = {};
  std::vector<std::string> counted = {};  // limits that a refusal gives back, unless a mail went out

  std::string parameter(std::string_view name) const;
  std::string text(std::string_view name) const { return body[name].text().value_or(""); }
  bool has(std::string_view name) const { return body[name] && !body[name].is_null(); }
  std::string redirect() const;  // where people are led afterwards

  void answer(std::string json) const;
  void lead_to(std::string address) const;

  // The status comes from the code, if it isn't given.
  void refuse(std::string_view code, std::string_view message, int status = 0) const;
  void refuse(const Rows& rows) const;
  void refuse(const Token& token) const { refuse("bad_jwt", token.refusal); }

  // Refuses what has happened too often, and says when it goes on.
  void put_off(std::string_view code, std::string_view why, Time wait) const;
};

// Whether a change failed because somebody has the address: also who only signed up with it, but can't be
// deleted, as the project's own tables refer to him.
bool is_taken(const Rows& rows);

// Whether a failure may pass: the database can't be reached, or has too much to do.
bool may_pass(const Rows& rows);

// An ID as the database writes it, in small letters. None for anything else.
std::optional<std::string> read_id(std::string_view text);

// Refuses a body that has members beside these, or of other kinds, as misunderstood() has them.
bool knows_members(const Call& call, std::string_view known);

}  // namespace kivo::guests::auth
