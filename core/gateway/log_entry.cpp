#include "core/gateway/log_entry.h"

#include <algorithm>

#include "common/error.h"
#include "common/text.h"

namespace kivo::gateway {
namespace {

constexpr std::string_view start_of_token = "eyJ";

// The beginning of a text from outside: an entry that is too long would be lost. What follows one of the
// marks may be a secret.
std::string shown(std::string_view text, size_t most, std::initializer_list<std::string_view> marks) {
  size_t end = std::min(text.size(), most);
  for (const std::string_view mark : marks) end = std::min(end, text.find(mark));
  while (!starts_character(text, end)) --end;
  std::string result(text.substr(0, end));
  std::ranges::replace_if(
      result, [](unsigned char c) { return c < ' '; }, ' ');
  return end < text.size() ? result + "…" : result;
}

// Without the query, also where a client has made it part of the path. Behind a function's name stands what
// its callers agree on with it, which may be a password.
std::string shown_path(std::string_view path) {
  constexpr std::string_view functions = "/functions/v1/";
  size_t end = path.npos;
  if (path.starts_with(functions)) end = path.find('/', functions.size());
  const bool whole = end == path.npos;
  return shown(path.substr(0, end), 300, {"=", "%3D", "%3d", start_of_token}) + (whole ? "" : "/…");
}

}  // namespace

std::string told_error(const http::Response& response) {
  const std::string* body = response.body.content();
  if (response.status < 400 || !body || !response.headers.get("content-type").starts_with("application/json"))
    return "";
  Json told;
  try {
    told = json::parse(*body);
  } catch (const Error&) {
    return "";
  }
  const auto first = [&](std::initializer_list<const char*> members) {
    for (const char* member : members)
      if (told.is_object() && told.contains(member) && told[member].is_string())
        return told[member].get<std::string>();
    return std::string();
  };
  const std::string code = first({"error_code", "error", "code"}), reason = first({"message", "msg"});
  return code + (code.empty() || reason.empty() ? "" : ": ") + reason;
}

LogEntry log_entry(const http::Request& request, std::string_view service, int status,
                   const std::string& error, std::chrono::milliseconds took) {
  const std::string method = shown(request.method, 32, {});
  LogEntry entry = {method + " " + std::string(service) + ": HTTP " + std::to_string(status),
                    {{"duration_ms", took.count()}, {"method", method}, {"status_code", status}}};
  if (status >= 400) entry.metadata["path"] = shown_path(request.path());
  if (!error.empty()) entry.metadata["error"] = shown(error, 500, {start_of_token});
  return entry;
}

}  // namespace kivo::gateway
