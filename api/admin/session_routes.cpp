/*
 * Signs browsers in and out. A login comes with a password or a launch token; once accepted, Auth
 * issues a session, whose token and CSRF value go out as two cookies. Later requests are matched
 * to the session by the kivo_admin cookie, and session_of() gives other code a way to ask whether
 * it still holds.
 */
#include "api/admin/answers.h"
#include "api/admin/app.h"
#include "common/async/blocking.h"
#include "common/version.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;

struct Login {
  std::optional<std::string> password;
  std::optional<std::string> launch_token;
};
BOOST_DESCRIBE_STRUCT(Login, (), (password, launch_token))

Task<bool> accepted(Login login, Auth& auth) {
  // With a password beside it the token is refused before redeem() is called, so it isn't used up.
  if (login.launch_token) co_return !login.password && auth.redeem(*login.launch_token);
  if (!login.password) co_return false;
  co_return co_await blocking([&] { return auth.check_password(*login.password); });
}

Task<Response> sign_in(App& app, Request& request) {
  const Login login = co_await read_record<Login>(request);
  // Has to come before the password is checked. Launch tokens are let past this limit.
  if (!login.launch_token && !app.auth.allow_login())
    throw ApiError(429, "Too many sign-in attempts; retry in a minute");
  if (!co_await accepted(login, app.auth)) throw ApiError(401, "Sign-in failed");

  const Auth::Session session = app.auth.issue();
  // 28800 seconds are 8 hours. Browsers may drop a Secure cookie that comes over plain HTTP, so
  // the mark depends on the origin.
  const std::string life =
      std::string("SameSite=Strict; Path=/; Max-Age=28800") + (app.origin.secure() ? "; Secure" : "");
  Response response = answer({{"csrf", session.csrf}});
  response.headers.add("set-cookie", "kivo_admin=" + session.token + "; HttpOnly; " + life);
  // Without HttpOnly, since the page's script has to be able to read this one.
  response.headers.add("set-cookie", "kivo_csrf=" + session.csrf + "; " + life);
  co_return response;
}

Task<Response> show_session(App& app, Request& request) {
  const auto token = cookie(request.headers, "kivo_admin");
  const auto csrf = token ? app.auth.csrf(*token) : std::nullopt;
  if (!csrf) throw ApiError(401, "Sign in");
  co_return answer({{"csrf", *csrf}});
}

Task<Response> sign_out(App& app, Request& request) {
  if (const auto token = cookie(request.headers, "kivo_admin")) app.auth.revoke(*token);
  Response response = answer(Json::object());
  // A browser removes a cookie only if the path matches the one it was set with. This is done
  // without a session too.
  for (const char* name : {"kivo_admin", "kivo_csrf"})
    response.headers.add("set-cookie", std::string(name) + "=; Path=/; Max-Age=0; SameSite=Strict");
  co_return response;
}

Task<Response> show_capabilities(App& app, Request&) {
  co_return answer(
      {{"native", bool(app.launch_at_login)}, {"studio", bool(app.bundle)}, {"version", version}});
}

}  // namespace

std::function<bool()> session_of(App& app, const Request& request) {
  const auto token = cookie(request.headers, "kivo_admin");
  if (!token) throw ApiError(400, "Administration session required");
  // Keeps its own copy of the token, as the request may be gone when this is called, but refers to
  // the App's Auth, which must outlive it. After a sign-out it returns false.
  return [&auth = app.auth, token = *token] { return auth.csrf(token).has_value(); };
}

void add_session_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  router.on("POST", "/api/admin/v1/login", api(std::bind(sign_in, std::ref(app), _1)))
      .on("GET", "/api/admin/v1/session", api(std::bind(show_session, std::ref(app), _1)))
      .on("DELETE", "/api/admin/v1/session", api(std::bind(sign_out, std::ref(app), _1)))
      .on("GET", "/api/admin/v1/capabilities", api(std::bind(show_capabilities, std::ref(app), _1)));
}

}  // namespace kivo::admin
