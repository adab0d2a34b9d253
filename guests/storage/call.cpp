#include "guests/storage/call.h"

#include <algorithm>

namespace kivo::guests::storage {

std::string Call::parameter(std::string_view name) const {
  const std::string* value = find(parameters, name);
  return value ? *value : "";
}

std::optional<Json> Call::names(std::string_view member) const {
  const Json list = body[member];
  bool fine = list.is_array();
  std::int64_t count = 0;
  for (Json name : list) fine &= name.is_text() && ++count <= most_names;
  if (fine) return list;
  refuse(400, "InvalidRequest", std::string(member) + " is a list of names, of at most 10000");
  return {};
}

void Call::answer(std::string json) const {
  response.headers.set("Content-Type", "application/json");
  response.body = std::move(json);
}

void Call::answer(Rows rows) const {
  if (rows.failed()) return refuse(rows);
  if (!rows.count()) return refuse(404, "not_found", "Object not found");
  answer(rows.take());
}

void Call::answer_list(Rows rows) const {
  if (!rows.failed() && whole_number(rows.text(0, 1)) > most_names)
    return refuse(400, "InvalidRequest",
                  "There are more than 10000 entries: ask for them with limit and offset");
  answer(std::move(rows));
}

void Call::refuse(int status, std::string_view error, std::string_view message) const {
  response.status = status;
  answer(json::object({{"statusCode", std::to_string(status)}, {"error", error}, {"message", message}}));
}

Refusal refusal_of(const Rows& rows) {
  struct Reason {
    std::string_view code;  // the beginning of it
    int status;
    const char *error, *message;
  };
  constexpr Reason reasons[] = {{"23505", 409, "Duplicate", "The resource already exists"},
                                {"23503", 409, "InvalidRequest", "The bucket is missing, or not empty"},
                                {"42501", 403, "Unauthorized", nullptr},
                                {"22", 400, "InvalidRequest", nullptr},
                                {"23", 400, "InvalidRequest", nullptr},
                                {"08", 503, "SlowDown", nullptr},
                                {"40", 503, "SlowDown", nullptr},
                                {"5", 503, "SlowDown", nullptr},
                                {"", 500, "InternalError", nullptr}};
  const Reason* reason = reasons;
  while (!rows.code.starts_with(reason->code)) ++reason;
  return {reason->status, reason->error, reason->message ? reason->message : rows.message};
}

bool is_name(std::string_view name) {
  if (name.empty() || name.size() > 1024) return false;
  for (const char c : name)
    if (static_cast<unsigned char>(c) < ' ' || c == 0x7f) return false;
  if (name.ends_with('/')) name.remove_suffix(1);
  for (size_t at = 0; at <= name.size();) {
    const size_t end = std::min(name.find('/', at), name.size());
    const std::string_view part = name.substr(at, end - at);
    if (part.empty() || part == "." || part == "..") return false;
    at = end + 1;
  }
  return true;
}

bool is_bucket_name(std::string_view name) {
  return !name.empty() && name.size() <= 100 && !is_among(name, ". .. list list-v2 sign") &&
         std::ranges::all_of(name, [](char c) {
           return std::isalnum(static_cast<unsigned char>(c)) ||
                  std::string_view("!-_.*'() &$@=;:+,").find(c) != std::string_view::npos;
         });
}

std::string owner_of(const Caller& caller) {
  const auto claims = Json::read(caller.claims);
  return claims ? (*claims)["sub"].text().value_or("") : "";
}

}  // namespace kivo::guests::storage
