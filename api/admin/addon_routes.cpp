// What edge functions run on, which a person installs and removes.
#include "api/admin/answers.h"
#include "api/admin/app.h"
#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/failures.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;

// The status is read through blocking(), outside the coroutine's own thread of work. remove() and
// cancel() end by awaiting this function, so their answer is the state after the change.
Task<Response> show(App& app, Request&) {
  co_return answer(
      co_await blocking([&] { return app.manager->addon().status(app.manager->can_run_functions()); }));
}

// Adds to such a refusal which projects have to stop.
Error name_users(const App& app, const Error& refusal) {
  // Refusals with another code go back word for word.
  if (refusal.code() != "addon_in_use") return refusal;
  std::string names;
  // A project is named when its hostname has a route with a runtime and with functions ready. For
  // Shop and Blog the message gains ": Shop, Blog"; when none qualifies it stays as it was.
  for (const auto& project : app.manager->list())
    if (const auto route = app.manager->routes().find(project.hostname);
        route && route->runtime && route->functions_ready)
      names += (names.empty() ? ": " : ", ") + project.name;
  return Error(refusal.message() + names);
}

Task<Response> install(App& app, Request& request) {
  if (!app.manager->can_run_functions())
    throw ApiError(400, "This application requires the Compute-enabled runtime");
  // Handed to install(), which can await it to learn whether the person is still signed in. It
  // throws once the session from which the request came has ended.
  const auto check = [is_signed_in = session_of(app, request)]() -> Task<> {
    if (!is_signed_in()) throw named_error("administration_session_expired");
    co_return;
  };
  std::optional<std::string> operation;
  // The operation's identifier is filled in only on success. A refusal is thrown first, so the
  // dereference below never meets an empty optional.
  if (const auto refusal = co_await outcome(store(app.manager->addon().install(check), operation)))
    throw name_users(app, *refusal);
  co_return answer({{"operationId", *operation}});
}

Task<Response> remove(App& app, Request& request) {
  if (const auto refusal = co_await outcome(blocking([&] { app.manager->addon().remove(); })))
    throw name_users(app, *refusal);
  co_return co_await show(app, request);
}

Task<Response> cancel(App& app, Request& request) {
  const Json body = co_await read_json(request);
  const Json operation = json::member(body, "operationId");
  // Checked before the call, because the conversion of the JSON value to a string would fail for a
  // number or a missing member.
  if (!operation.is_string()) throw ApiError(400, "operationId required");
  app.manager->addon().cancel(operation);
  co_return co_await show(app, request);
}

}  // namespace

void add_addon_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  // std::ref keeps each handler on the one App; std::bind would otherwise copy it.
  const std::string addon = "/api/admin/v1/functions/addon";
  router.on("GET", addon, api(std::bind(show, std::ref(app), _1)))
      .on("POST", addon, api(std::bind(install, std::ref(app), _1)))
      .on("DELETE", addon, api(std::bind(remove, std::ref(app), _1)))
      .on("POST", addon + "/cancel", api(std::bind(cancel, std::ref(app), _1)));
}

}  // namespace kivo::admin
