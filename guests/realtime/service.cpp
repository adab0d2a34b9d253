/*
 * Reads from a token who is calling, names the owner that his connections are counted for, and
 * shapes errors as JSON.
 */
#include "guests/realtime/service.h"

#include "guests/lib/text.h"

namespace kivo::guests::realtime {

Login without_rights(Login login) {
  login.user = "authenticator";
  return login;
}

std::string read_caller(const Service& service, const std::string& token, Caller& caller, std::int64_t& end) {
  const Token read = read_token(token, service.secret);
  if (!read.refusal.empty()) return read.refusal;
  const Json claims = *Json::read(read.claims);
  caller.role = claims["role"].text().value_or("anon");
  caller.claims = read.claims;
  // The time may have a fraction, which is cut off: 1700000000.5 becomes 1700000000. What can't be
  // read as a whole number gives 0.
  const std::string_view seconds = claims["exp"].source();
  end = whole_number(seconds.substr(0, seconds.find('.'))).value_or(0);
  return "";
}

Owner owner_of(const Caller& caller, const std::string& address) {
  // Without a "sub" the address takes its place, so such callers with one role at one address
  // count as a single user.
  return {address, caller.role + ' ' + (*Json::read(caller.claims))["sub"].text().value_or(address)};
}

void answer_error(Response& response, int status, std::string_view message) {
  response.status = status;
  response.headers.set("Content-Type", "application/json");
  response.body = json::object({{"message", message}});
}

}  // namespace kivo::guests::realtime
