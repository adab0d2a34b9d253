// One request, and what all answers need. Who may do what is up to the policies on storage.buckets and
// storage.objects, which see the role and the claims of the request's key.
#pragma once

#include "guests/lib/database.h"
#include "guests/lib/text.h"
#include "guests/storage/conditions.h"

namespace kivo::guests::storage {

// Who waits for a row that somebody else holds has a session that others need: so he doesn't wait for long.
inline Login impatient(Login login) {
  login.settings.emplace_back("lock_timeout", "10s");
  return login;
}

struct Service {
  Login login;
  std::string secret;             // of keys
  std::string link_secret;        // of links to files, which are no keys
  std::int64_t largest;           // file
  std::string uploads_path;       // of resumable ones, as clients reach them
  std::string s3_prefix;          // before the paths that S3 clients sign
  std::string s3_key, s3_secret;  // empty: S3 is off
  Database database{{.login = impatient(login)}};
};

// What went wrong, for answers in either form. Status 0: nothing.
struct Refusal {
  int status = 0;
  std::string error, message;
  explicit operator bool() const { return status; }
};
Refusal refusal_of(const Rows& rows);

constexpr std::int64_t most_names = 10'000;  // that a call takes or lists

struct Call {
  Service& service;
  Request& request;
  Response& response;
  Caller caller = {};  // whom the database is asked for; without a role, the service itself
  std::vector<Parameter> parameters = {};
  std::string source = {};
  Json body = {};
  std::string bucket = {}, name = {};  // what the path says
  Conditions conditions = {};

  std::string parameter(std::string_view name) const;
  std::string text(std::string_view name) const { return body[name].text().value_or(""); }
  std::string header(std::string_view name) const { return request.headers.get(name); }

  // A member of the body that lists names. None after a refusal.
  std::optional<Json> names(std::string_view member) const;

  void answer(std::string json) const;
  void answer(Rows rows) const;  // with the first value, which is JSON; refuses errors, and if there is none
  void answer_list(
      Rows rows) const;  // the same, with the number of its entries behind it: too many are refused
  void refuse(int status, std::string_view error, std::string_view message) const;
  void refuse(const Refusal& why) const { refuse(why.status, why.error, why.message); }
  void refuse(const Rows& rows) const { refuse(refusal_of(rows)); }
};

// Whether an object can have this name: it has to be a path without empty parts and dots alone. S3's file
// managers make an object "holidays/" for a folder.
bool is_name(std::string_view name);

// What stands for a bucket in addresses. Of some words, an upload would be taken for another call.
bool is_bucket_name(std::string_view name);

std::string owner_of(const Caller& caller);  // the user that a key is for, or ""

}  // namespace kivo::guests::storage
