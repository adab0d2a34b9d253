// A project's edge functions: their source, their switch, their secrets and what they print.
#include "api/admin/studio.h"
#include "api/studio/logs.h"
#include "common/async/blocking.h"
#include "common/clock.h"
#include "common/failures.h"
#include "common/ids.h"
#include "common/numbers.h"
#include "core/projects/functions.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;
using operations::Action, operations::Reporter;
using projects::Manager, projects::Requester;

// 9 × 1048576 = 9437184 bytes, for the deploy route alone. The other routes keep the router's
// default.
constexpr std::uint64_t largest_upload = 9 << 20;

// --------------------------------------------------------------------------------------- Looking

Task<Response> list_functions(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  co_return answer(co_await blocking([&]() -> Json {
    const functions::Tree tree = app.manager->functions(id);
    const auto view = app.manager->get(id);
    const auto route = app.manager->routes().find(view.hostname);
    Json functions = tree.list();
    for (Json& function : functions) {
      // Without a route there is no map to search, and trouble is an iterator that belongs to
      // none. The test of route therefore comes first below, before the comparison.
      const auto trouble = route ? route->function_troubles.find(function.value("slug", ""))
                                 : std::map<std::string, std::string>::const_iterator();
      if (route && trouble != route->function_troubles.end()) function["error"] = trouble->second;
    }
    // True only for a runtime that is up without its functions. A stopped project has no runtime,
    // so ready can be true for it while runtimeActive is false.
    const bool runs_without = route && route->runtime && !route->functions_ready;  // since it started before
    return {{"settings", record::to_json(tree.settings())},
            {"ready", app.manager->runs_functions(id) && !runs_without},
            {"runtimeActive", route && route->runtime && route->functions_ready && !route->probes},
            {"projectState", record::to_json(view.state)},
            {"functions", std::move(functions)}};
  }));
}

Task<Response> show_function(App& app, Request& request) {
  auto function =
      co_await projects::read_function(*app.manager, request.parameter("id"), request.parameter("slug"));
  Response response = answer_text("");
  response.body = std::move(function.text);
  co_return response;
}

// Only names leave here, never the values. The revision goes with them because save_secret asks
// for an expectedRevision.
Task<Response> list_secrets(App& app, Request& request) {
  co_return answer(co_await blocking([&]() -> Json {
    const auto project = app.manager->installation()->registry.get(request.parameter("id"));
    Json names = Json::array();
    for (const auto& [name, value] :
         app.manager->installation()->secrets->get(project.credential_ref).functions)
      names.push_back(name);
    return {{"names", names}, {"revision", project.configuration_revision}};
  }));
}

Task<Response> show_logs(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  // Without "before" the window has no upper end. The unit is microseconds since 1970, as
  // own_error uses it for the same window.
  std::int64_t before = INT64_MAX;
  std::string slug;
  for (const auto& [name, value] : query_parameters(request)) {
    if (name == "slug") {
      slug = value;
    } else if (name == "before") {
      const auto time = read_number<std::int64_t>(value);
      if (!time) throw ApiError(400, "before must be a whole number");
      before = *time;
    } else {
      // Refused and not ignored, so that a misspelt "slug" doesn't quietly bring the log without
      // its filter.
      throw ApiError(400, "Unknown parameter: " + name);
    }
  }
  // The result is dropped: the call is there to throw for a project that can't be had, before its
  // log is asked for.
  co_await blocking([&] { app.manager->get(id); });
  auto page = co_await studio::ask_log(*app.manager->installation(), id,
                                       clerk::FunctionLog{.window = {.to = before}, .function = slug});
  Response response = answer_text("");
  // The log goes on as a body, unread. own_error, which needs the content, reads the same kind of
  // answer in full.
  response.body = std::move(page.text);
  co_return response;
}

// -------------------------------------------------------------------------------------- Changing

template <class T>
T member(const Json& body, const char* name) {
  const Json value = json::member(body, name);
  // Checked before get, which converts between kinds of numbers: for std::uint64_t it would turn
  // 3.7 into 3 and true into 1. So 3 is accepted, while 3.7, -3 and "3" are answered with 400.
  // Types other than string and bool are taken for unsigned numbers.
  const bool fits = std::is_same_v<T, std::string> ? value.is_string()
                    : std::is_same_v<T, bool>      ? value.is_boolean()
                                                   : value.is_number_unsigned();
  if (!fits) throw ApiError(400, std::string(name) + " required");
  return value.get<T>();
}

using FunctionChange = std::function<Task<Json>(std::shared_ptr<Manager>, Requester)>;

// As long as the session lasts that asks for it, and, if it can be cancelled, until it is.
Task<Response> begin(App& app, Request& request, std::string kind, Json body, FunctionChange change,
                     bool cancellable = false) {
  const auto is_signed_in = session_of(app, request);
  // The key is also the id by which the runner is asked about cancelling, and the cancel route has
  // to name the same one. A request without a key therefore gets a new one before begin_operation
  // sees it.
  if (!request.headers.find("idempotency-key")) request.headers.set("idempotency-key", new_uuid());
  const std::string id(request.headers.get("idempotency-key"));
  // Everything but app is captured by value, since the action can run on after the request has
  // been answered.
  const Action action = [&app, is_signed_in, change, cancellable, id](Reporter report) {
    // An operation that can't be cancelled gets a Signal of its own, which nothing here raises, so
    // check needs no second case.
    const Signal cancelled = cancellable ? app.runner.cancelled(id) : Signal();
    // Whoever carries out the change calls this through the Requester. It is a coroutine whose
    // captures live in the closure, so the Requester has to be kept while a check runs. If the
    // operation is cancelled and the session over, the cancellation is what gets reported.
    const auto check = [is_signed_in, cancelled]() -> Task<> {
      if (cancelled.raised()) throw named_error("operation_cancelled");
      if (!is_signed_in()) throw named_error("administration_session_expired");
      co_return;
    };
    return change(app.manager, {check, report});
  };
  co_return co_await begin_operation(app, request, std::move(kind), request.parameter("id"), std::move(body),
                                     action);
}

// The error that has ended a function since then, as it stands in its log.
Task<std::string> own_error(const Manager& manager, std::string project, std::string function,
                            std::int64_t since) {
  auto page = co_await studio::ask_log(
      *manager.installation(), project,
      clerk::FunctionLog{.window = {.from = since, .to = INT64_MAX}, .function = function});
  // For a function "hello" the mark is "compute[hello]: error: ". A line "compute[hello]: error:
  // no such module" then gives "no such module"; the first line that begins so is taken.
  const std::string text = co_await page.text.text(), mark = "compute[" + function + "]: error: ";
  co_return co_await blocking([&]() -> std::string {
    const Json log = json::parse(text);
    for (const Json& line : log["records"])
      if (const std::string said = line["event_message"]; said.starts_with(mark))
        return said.substr(mark.size());
    // Reached when no line carries the mark. It completes the sentence that deploy_and_explain
    // begins.
    return "its log says why";
  });
}

Task<Json> deploy_and_explain(std::shared_ptr<Manager> manager, std::string project, Json upload,
                              std::string hash, Requester requester) {
  // Taken before the deployment starts, so that errors from earlier runs of the same function stay
  // outside the window.
  const auto began = std::int64_t(unix_microseconds());
  // Read now, because upload is moved from below.
  const std::string function = upload.value("name", "");
  std::optional<Json> deployed;
  // The failure is kept as a value because own_error has to be awaited afterwards, and C++ allows
  // no co_await in a catch block.
  const auto failure = co_await outcome(store(
      projects::deploy_function(manager, project, std::move(upload), hash, std::move(requester)), deployed));
  if (!failure) co_return std::move(*deployed);
  // Only a function that was deployed but didn't start has an error in its log to look for. Other
  // failures pass unchanged.
  if (failure->code() != "function_not_started") throw *failure;
  // The code stays the same and only the message grows, so whoever tells errors apart by code sees
  // no difference.
  throw Error(failure->message() + ": " + co_await own_error(*manager, project, function, began),
              failure->code());
}

// Of the changes begun in these routes this is the only one that passes cancellable.
Task<Response> deploy(App& app, Request& request) {
  const std::string project = request.parameter("id");
  const Json body = co_await read_json(request);
  const Json expected = json::member(body, "expectedSourceHash");
  // A new function has no source to compare with, and no_function stands for that. A hash that is
  // missing or isn't a string is treated alike.
  const std::string hash = expected.is_string() ? expected.get<std::string>() : projects::no_function;
  co_return co_await begin(
      app, request, "functions.deploy", body,
      [project, body, hash](std::shared_ptr<Manager> manager, Requester requester) {
        return deploy_and_explain(manager, project, body, hash, requester);
      },
      true);
}

Task<Response> remove(App& app, Request& request) {
  const std::string project = request.parameter("id"), slug = request.parameter("slug");
  const Json body = co_await read_json(request);
  const auto hash = member<std::string>(body, "expectedSourceHash");
  // The slug comes from the address, so it is put beside the body for begin_operation to have
  // both.
  co_return co_await begin(app, request, "functions.delete", {{"slug", slug}, {"input", body}},
                           [=](std::shared_ptr<Manager> manager, Requester requester) {
                             // The outer lambda only starts the coroutine. The inner one captures
                             // nothing and takes all it needs as parameters, which are copied into
                             // its frame; captures of the outer one could be gone while the
                             // coroutine is still suspended.
                             return [](auto manager, auto project, auto slug, auto hash,
                                       Requester requester) -> Task<Json> {
                               co_await projects::delete_function(manager, project, slug, hash, requester);
                               co_return Json{{"deleted", true}};
                             }(manager, project, slug, hash, requester);
                           });
}

Task<Response> save_settings(App& app, Request& request) {
  const std::string project = request.parameter("id");
  const Json body = co_await read_json(request);
  const bool enabled = member<bool>(body, "enabled");
  // Handed on as the caller gave it; nothing is compared here.
  const auto revision = member<std::uint64_t>(body, "revision");
  co_return co_await begin(
      app, request, "functions.configure", body, [=](std::shared_ptr<Manager> manager, Requester requester) {
        return [](auto manager, auto project, bool enabled, std::uint64_t revision,
                  Requester requester) -> Task<Json> {
          co_return record::to_json(
              co_await projects::save_function_settings(manager, project, enabled, revision, requester));
        }(manager, project, enabled, revision, requester);
      });
}

Task<Response> save_secret(App& app, Request& request) {
  const std::string project = request.parameter("id");
  const Json body = co_await read_json(request);
  const auto name = member<std::string>(body, "name");
  const auto revision = member<std::uint64_t>(body, "expectedRevision");
  std::optional<std::string> value;
  // Only the JSON value true means deletion and leaves value empty. With "delete" absent, false or
  // "true", a string in "value" is required.
  if (body.value("delete", Json()) != true) value = member<std::string>(body, "value");
  co_return co_await begin(
      app, request, "functions.secret", body, [=](std::shared_ptr<Manager> manager, Requester requester) {
        return [](auto manager, auto project, auto name, auto value, std::uint64_t revision,
                  Requester requester) -> Task<Json> {
          co_await projects::save_function_secret(manager, project, name, value, revision, requester);
          co_return Json{{"stored", true}};
        }(manager, project, name, value, revision, requester);
      });
}

Task<Response> cancel(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  // Cancelling only raises the signal that begin's check looks at. The operation ends at its next
  // check, so the document returned here may still show it running.
  app.runner.cancel(id);
  co_return answer(co_await blocking([&] { return app.operations->get(id); }));
}

}  // namespace

void add_function_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  const std::string functions = "/api/admin/v1/projects/{id}/functions";
  const auto on = [&](const char* method, const std::string& pattern, auto handler,
                      std::uint64_t limit = http::Router::default_body_limit) {
    // Each handler is bound to app by reference, through std::ref; a plain argument would be
    // copied into the binding.
    router.on(method, pattern, api(std::bind(handler, std::ref(app), _1)), limit);
  };
  on("GET", functions, list_functions);
  on("POST", functions, deploy, largest_upload);
  on("GET", functions + "/secrets", list_secrets);
  on("PUT", functions + "/secrets", save_secret);
  on("PUT", functions + "/settings", save_settings);
  on("GET", functions + "/logs", show_logs);
  on("GET", functions + "/{slug}", show_function);
  on("DELETE", functions + "/{slug}", remove);
  on("POST", "/api/admin/v1/functions/operations/{id}/cancel", cancel);
}

}  // namespace kivo::admin
