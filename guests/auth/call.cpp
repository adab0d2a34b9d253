#include "guests/auth/call.h"

#include <algorithm>

namespace kivo::guests::auth {
namespace {

struct Code {
  std::string_view name;
  int status;
};
constexpr Code codes[] = {
    {"bad_json", 400},
    {"validation_failed", 400},
    {"invalid_credentials", 400},
    {"email_not_confirmed", 400},
    {"refresh_token_not_found", 400},
    {"refresh_token_already_used", 400},
    {"bad_code_verifier", 400},
    {"no_authorization", 401},
    {"bad_jwt", 403},
    {"not_admin", 403},
    {"user_banned", 403},
    {"session_not_found", 403},
    {"otp_expired", 403},
    {"insufficient_aal", 403},
    {"reauthentication_needed", 403},
    {"user_not_found", 404},
    {"not_found", 404},
    {"flow_state_not_found", 404},
    {"method_not_allowed", 405},
    {"email_exists", 422},
    {"user_already_exists", 422},
    {"weak_password", 422},
    {"same_password", 422},
    {"signup_disabled", 422},
    {"provider_disabled", 422},
    {"phone_provider_disabled", 422},
    {"anonymous_provider_disabled", 422},
    {"mfa_verification_failed", 422},
    {"mfa_challenge_expired", 422},
    {"over_email_send_rate_limit", 429},
    {"over_request_rate_limit", 429},
    {"not_supported", 501},
};

}  // namespace

Time Limits::wait(const Limit& limit) const {
  const auto found = seen_.find(limit.name);
  if (found == seen_.end() || found->second.times < limit.most) return 0;
  return std::max<Time>(found->second.end - now(), 0);
}

void Limits::count(const Limit& limit) {
  const Time today = now();
  if (today > tidied_ + minute) {
    std::erase_if(seen_, [&](const auto& one) { return one.second.end <= today; });
    tidied_ = today;
  }
  Seen& seen = seen_[limit.name];
  if (seen.end <= today) seen = {today + limit.within, 0};
  ++seen.times;
}

void Limits::give_back(const std::string& name) {
  if (const auto found = seen_.find(name); found != seen_.end() && found->second.times) --found->second.times;
}

std::string Call::parameter(std::string_view name) const {
  const std::string* value = find(parameters, name);
  return value ? *value : "";
}

std::string Call::redirect() const {
  const std::string wanted = parameter("redirect_to");
  return !wanted.empty() && may_lead_to(service.settings, wanted) ? wanted : service.settings.site;
}

void Call::answer(std::string json) const {
  response.headers.set("Content-Type", "application/json");
  response.headers.set("Cache-Control", "no-store");
  response.body = std::move(json);
}

void Call::lead_to(std::string address) const {
  response.status = 303;
  response.headers.set("Location", std::move(address));
  response.headers.set("Cache-Control", "no-store");
  response.headers.set("Referrer-Policy", "no-referrer");
}

void Call::refuse(std::string_view code, std::string_view message, int status) const {
  response.status = status ? status : 500;
  for (const Code& known : codes)
    if (known.name == code && !status) response.status = known.status;
  answer(json::object({{"code", response.status}, {"error_code", code}, {"msg", message}}));
}

void Call::refuse(const Rows& rows) const {
  const std::string_view kind = std::string_view(rows.code).substr(0, 2);
  if (is_taken(rows)) return refuse("email_exists", "A user with this address exists already");
  if (is_among(kind, "22 23") || rows.code == "P0001") return refuse("validation_failed", rows.message);
  refuse("unexpected_failure", rows.message, may_pass(rows) ? 503 : 500);
}

void Call::put_off(std::string_view code, std::string_view why, Time wait) const {
  const std::string seconds = std::to_string((wait + second - 1) / second);
  response.headers.set("Retry-After", seconds);
  refuse(code, std::string(why) + ". Please wait " + seconds + (seconds == "1" ? " second" : " seconds"));
}

bool knows_members(const Call& call, std::string_view known) {
  const std::string why = misunderstood(call.body, known);
  if (call.body["phone"])
    call.refuse("phone_provider_disabled", "Accounts have no phone numbers here");
  else if (!why.empty())
    call.refuse("validation_failed", why);
  else
    return true;
  return false;
}

bool is_taken(const Rows& rows) {
  const auto breaks = [&](const char* rule) { return rows.constraint.starts_with(rule); };
  return (rows.code == "23505" && (breaks("users_lower") || breaks("users_email"))) ||
         (rows.code == "23503" && rows.message.find("delete on table \"users\"") != std::string::npos);
}

bool may_pass(const Rows& rows) { return is_among(rows.code.substr(0, 2), "08 40 53 55 57"); }

std::optional<std::string> read_id(std::string_view text) {
  if (text.size() != 36) return {};
  for (size_t at = 0; at < text.size(); ++at) {
    const bool gap = at == 8 || at == 13 || at == 18 || at == 23;
    if (gap ? text[at] != '-' : !std::isxdigit(static_cast<unsigned char>(text[at]))) return {};
  }
  return lower_ascii(text);
}

}  // namespace kivo::guests::auth
