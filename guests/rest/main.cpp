// The REST service: tables and functions over HTTP, with the rights of the request's key.
#include <algorithm>
#include <cstdio>

#include "common/text_file.h"
#include "guests/lib/settings.h"
#include "guests/lib/system.h"
#include "guests/rest/answers.h"

// Gives an OpenAPI 2.0 document of what the caller may use in a schema.
KIVO_TEXT_FILE(description_sql, "guests/rest/describe.sql");

namespace kivo::guests {
namespace {

struct Service {
  std::string secret = needed("PGRST_JWT_SECRET"), anonymous = needed("PGRST_DB_ANON_ROLE");
  Database database;
  Knowledge knowledge{database, setting("PGRST_DB_SCHEMAS", "public")};

  // Up to three of this program run at a time, and the database has a hundred sessions for everybody.
  explicit Service(const Login& login)
      : database({.login = login, .usual = 8, .most = 16, .channel = "pgrst", .notified = [this] {
                    knowledge.forget();
                  }}) {}
};
Service* service;
Database& database() { return service->database; }

Task<> describe(Call& call) {
  const std::string prefix = call.request.headers.get("x-forwarded-prefix");
  call.failure =
      co_await database().look_up(call.caller, description_sql, {call.chosen, prefix.empty() ? "/" : prefix});
  if (call.failure.failed()) co_return;
  call.response.headers.set("Content-Type", "application/openapi+json; charset=utf-8");
  call.response.body = call.failure.take();
}

// `name` is that of a function or table; empty for neither.
Task<> answer(Call& call, const std::string& name, bool function) {
  const std::string& method = call.request.method;
  const bool reading = reads(call.request);
  const bool known =
      reading ||
      (!name.empty() && (method == "POST" || (!function && (method == "PATCH" || method == "DELETE"))));
  if (!known) co_return refuse(call.response, 405, "PGRST117", "There is no " + method + " here");

  const std::string* profile = call.request.headers.find(reading ? "accept-profile" : "content-profile");
  const Names& exposed = call.schema->exposed;
  const std::string* other = call.request.headers.find(reading ? "content-profile" : "accept-profile");
  call.chosen = profile ? *profile : exposed[0];
  if (other && *other != call.chosen)
    co_return refuse(call.response, 400, "PGRST100",
                     reading ? "To read from another schema, name it as Accept-Profile"
                             : "To write to another schema, name it as Content-Profile");
  if (std::find(exposed.begin(), exposed.end(), call.chosen) == exposed.end()) {
    refuse(call.response, 406, "PGRST126", "The schema \"" + call.chosen + "\" isn't exposed");
    call.missed = true;
    co_return;
  }
  if (!read_accept(call) || !read_preferences(call)) co_return;
  if (function) co_return co_await call_function(call, name);
  if (name.empty()) co_return co_await describe(call);

  if (const auto unclear = read_query(call.parameters, {"columns", "on_conflict"}, call.query))
    co_return refuse(call, *unclear);
  if (!reading) co_return co_await change_rows(call, name);
  for (const char* name : {"columns", "on_conflict"})
    if (find(call.parameters, name)) co_return refuse(call, Unclear{name});
  if (!read_range(call)) co_return;
  Statement statement(*call.schema, call.chosen);
  co_await read_rows(call, statement, statement.table(name));
}

// Whether an error may come from what was known of the database before it changed.
bool may_be_outdated(const Call& call, bool function) {
  const bool embedded = std::any_of(call.query.selected.begin(), call.query.selected.end(),
                                    [](const Selected& one) { return one.embedded != nullptr; });
  return call.missed || ((embedded || is_undoable(call) || function) && call.failure.code.starts_with("42") &&
                         call.failure.code != "42501");
}

Task<> handle(Request& request, Response& response) {
  if (request.listener == 1) {  // whoever started us asks whether we answer yet
    response.status = request.path == "/ready" ? 200 : 404;
    co_return;
  }
  Identity identity = identify(request, service->secret, service->anonymous);
  if (!identity.refusal.empty()) co_return refuse(response, 401, "PGRST301", identity.refusal);
  std::string_view path = std::string_view(request.path).substr(1);
  const bool function = path.starts_with("rpc/");
  if (function) path.remove_prefix(4);
  const auto name = decoded_text(path);
  if (!name || path.find('/') != path.npos)
    co_return refuse(response, 404, "PGRST125", "There is no such address");
  auto parameters = read_parameters(request.query);
  if (!parameters) co_return refuse(response, 400, "PGRST100", "The parameters are not well formed");
  // A key, which is a token. Anything else is a filter like others: without it, a change would find more
  // rows.
  std::erase_if(*parameters,
                [](const Parameter& one) { return one.name == "apikey" && one.value.starts_with("eyJ"); });

  Rows failure;
  auto schema = co_await service->knowledge.get(failure);
  if (!schema) co_return refuse_rows(response, failure, identity.caller);
  std::optional<std::string> body;
  for (bool again = false;; again = true) {
    Call call{database(), request, response, schema, "", identity.caller, *parameters, std::move(body)};
    co_await answer(call, *name, function);
    if (!again && may_be_outdated(call, function)) {
      auto newer = co_await service->knowledge.get(failure, schema.get());
      if (newer && newer != schema) {
        schema = std::move(newer);
        body = std::move(call.body);
        response.status = 200;
        response.headers = {};
        continue;
      }
    }
    if (call.failure.failed()) co_await refuse_failure(call);
    co_return;
  }
}

}  // namespace
}  // namespace kivo::guests

int main() {
  using namespace kivo::guests;
  const auto login = read_login(needed("PGRST_DB_URI"), "postgrest");
  if (!login) {
    std::fprintf(stderr, "PGRST_DB_URI must be postgres://USER:PASSWORD@HOST:PORT/NAME\n");
    return 1;
  }
  Login with_limit = *login;
  with_limit.settings.emplace_back("statement_timeout", "60s");
  with_limit.settings.emplace_back("lock_timeout", "20s");
  service = new Service(with_limit);
  return run(serve({sys::given_listener(0), sys::given_listener(1)}, handle, true));
}
