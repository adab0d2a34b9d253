#include "guests/lib/token.h"

#include <ctime>

#include "guests/lib/crypto.h"
#include "guests/lib/text.h"

namespace kivo::guests {
namespace {

constexpr std::int64_t leeway = 30;  // seconds, between two clocks

// A point in time, which may have a fraction.
std::optional<std::int64_t> seconds(Json value) {
  if (!value.is_number()) return {};
  const std::string_view source = value.source();
  if (source.find_first_of("eE") != source.npos) return {};
  const auto whole = Json::read(source.substr(0, source.find('.')));
  return whole ? whole->number() : std::nullopt;
}

std::string refusal_of(Json claims) {
  if (!claims.is_object()) return "Invalid token";
  const std::int64_t now = time(nullptr);
  const Json end = claims["exp"], start = claims["nbf"];
  if ((end && !seconds(end)) || (start && !seconds(start))) return "Invalid token";
  if (end && *seconds(end) + leeway < now) return "JWT expired";
  if (start && *seconds(start) > now + leeway) return "JWT not yet valid";
  return "";
}

}  // namespace

Token read_token(std::string_view token, std::string_view secret) {
  const Token invalid{.claims = "", .refusal = "Invalid token"};
  const size_t signed_size = token.rfind('.');
  if (signed_size == token.npos) return invalid;
  std::string_view body = token.substr(0, signed_size);
  const auto signature = from_base64(token.substr(signed_size + 1), Base64::url);
  if (!signature || !same_secret(*signature, hmac_sha256(secret, body))) return invalid;

  const auto header = from_base64(cut(body, '.'), Base64::url);
  auto claims = from_base64(body, Base64::url);
  const auto read = header ? Json::read(*header) : std::nullopt;
  if (!claims || !read || (*read)["alg"].text() != "HS256" || (*read)["crit"]) return invalid;
  const auto parsed = Json::read(*claims);
  if (!parsed) return invalid;
  // These roles would mean the service itself.
  if (const Json role = (*parsed)["role"];
      role && (role.text().value_or("").empty() || role.text() == "none"))
    return invalid;
  Token result{.claims = std::string(parsed->source()), .refusal = refusal_of(*parsed)};
  return result;
}

std::string make_token(std::string_view claims, std::string_view secret) {
  std::string token =
      to_base64(R"({"alg":"HS256","typ":"JWT"})", Base64::url) + '.' + to_base64(claims, Base64::url);
  const std::string signature = hmac_sha256(secret, token);
  return token += '.' + to_base64(signature, Base64::url);
}

Identity identify(const Request& request, std::string_view secret, std::string_view anonymous) {
  const std::string address = request.client();
  Identity identity{
      .caller = {std::string(anonymous), json::object({{"role", anonymous}}), request.presence, address},
      .refusal = ""};
  const std::string* header = request.headers.find("authorization");
  if (!header) return identity;
  std::string_view value = *header;
  if (!same_letters(cut(value, ' '), "bearer")) return {{}, "Invalid token"};

  // The same few keys come again and again.
  struct Known {
    std::string token;
    Caller caller;
  };
  static Known known[8];
  static size_t next = 0;
  const std::string_view token = trim_blanks(value);
  for (const Known& one : known)
    if (!token.empty() && same_secret(one.token, token)) {
      const auto claims = Json::read(one.caller.claims);
      return {{one.caller.role, one.caller.claims, request.presence, address}, refusal_of(*claims)};
    }

  Token read = read_token(token, secret);
  if (!read.refusal.empty()) return {{}, std::move(read.refusal)};
  if (const Json role = (*Json::read(read.claims))["role"]) identity.caller.role = role.text().value_or("");
  identity.caller.claims = std::move(read.claims);
  known[next++ % std::size(known)] = {std::string(token), {identity.caller.role, identity.caller.claims}};
  return identity;
}

}  // namespace kivo::guests
