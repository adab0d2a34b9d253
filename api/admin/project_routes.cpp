/*
 * Serves the admin API's own paths for projects and operations, and holds the way by which the
 * Studio's handlers start their changes too. A change handler takes what it needs from the request
 * and gives begin_change a closure; begin_operation picks the operation's id, hands the work to
 * app.runner and answers 202. The client then looks the operation up under that id. Reads answer
 * directly, without an operation.
 */
#include "api/admin/answers.h"
#include "api/admin/app.h"
#include "api/mcp/server.h"
#include "common/async/blocking.h"
#include "common/http/url.h"
#include "common/ids.h"
#include "core/projects/connection.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;
using operations::Action, operations::Reporter;
using projects::Manager, records::ProjectView;

// ----------------------------------------------------------------------- Looking

// With how each is reached, and with `branchOf` where an assistant has made the project as a branch of
// another one, whose name it may share.
Task<Response> list_projects(App& app, Request&) {
  co_return answer(co_await blocking([&] {
    Json projects = Json::array();
    for (const ProjectView& project : app.manager->list_all()) {
      // The reference points into the array and holds only until the next emplace_back, so
      // "branchOf" has to be added in the same round.
      Json& shown = projects.emplace_back(projects::listed(project));
      if (const auto parent = app.assistants.services().branches.parent(project.id))
        shown["branchOf"] = *parent;
    }
    return projects;
  }));
}

Task<Response> show_project(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  co_return answer_text(record::to_text(co_await blocking([&] { return app.manager->get(id); })));
}

// Answers directly and not through begin_change, whose result would be kept with the operation.
Task<Response> reveal_credentials(App& app, Request& request) {
  co_return answer_text(record::to_text(co_await app.manager->connections(request.parameter("id"))));
}

// ---------------------------------------------------------------------- Changing

Task<Response> create_project(App& app, Request& request) {
  const Json body = co_await read_json(request);
  // Turned into a record before the operation begins, so a body that doesn't fit fails in this
  // request. The body as sent goes along with the operation, while the closure works with the
  // record.
  auto asked = record::from_json<records::CreateProject>(body);
  co_return co_await begin_change(app, request, "create", {}, body,
                                  [asked](std::shared_ptr<Manager> manager) -> Task<Json> {
                                    co_return record::to_json(co_await manager->create(asked));
                                  });
}

Task<Response> update_project(App& app, Request& request) {
  // Copied, because the closure holds it for an operation that can outlast the request.
  const std::string id = request.parameter("id");
  const Json body = co_await read_json(request);
  auto asked = record::from_json<records::UpdateProject>(body);
  co_return co_await begin_change(app, request, "update", id, body,
                                  [id, asked](std::shared_ptr<Manager> manager) -> Task<Json> {
                                    co_return record::to_json(co_await manager->update(id, asked));
                                  });
}

Task<Response> start_project(App& app, Request& request) {
  const std::string id = request.parameter("id");
  // The body isn't read at all; the operation gets null in its place.
  co_return co_await begin_change(app, request, "start", id, nullptr,
                                  [id](std::shared_ptr<Manager> manager) -> Task<Json> {
                                    co_return record::to_json(co_await manager->start(id));
                                  });
}

Task<Response> stop_project(App& app, Request& request) {
  const std::string id = request.parameter("id");
  co_return co_await begin_change(app, request, "stop", id, nullptr,
                                  [id](std::shared_ptr<Manager> manager) -> Task<Json> {
                                    co_return record::to_json(co_await manager->stop(id));
                                  });
}

Task<Response> delete_project(App& app, Request& request) {
  const std::string id = request.parameter("id");
  co_return co_await begin_change(app, request, "delete", id, nullptr,
                                  [id](std::shared_ptr<Manager> manager) -> Task<Json> {
                                    co_await manager->remove(id);
                                    // Nothing is left to show, so the result is null, where the
                                    // Studio's deletion gives an empty object.
                                    co_return nullptr;
                                  });
}

// --------------------------------------------------------------------- Following

Task<Response> show_operation(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  try {
    co_return answer(with_download_state(app, co_await blocking([&] { return app.operations->get(id); })));
  } catch (const std::exception&) {
    // What the lookup throws becomes a 404 with the same message. Error::current() has to be
    // called within the catch, while the exception is being handled.
    throw ApiError(404, Error::current().message());
  }
}

// Those of one kind don't get lost among the many calls of assistants.
Task<Response> list_operations(App& app, Request& request) {
  // A missing query and a missing "kind" both end as an empty string, so list() always gets a
  // text.
  const std::string kind = http::form_value(request.query().value_or(""), "kind").value_or("");
  std::vector<Json> all = co_await blocking([&] { return app.operations->list(kind); });
  for (Json& operation : all) operation = with_download_state(app, std::move(operation));
  co_return answer(all);
}

}  // namespace

// Fits a change of the manager to what begin_operation takes. The closure shares ownership of the
// manager, so that lives as long as the operation needs it. The Reporter is dropped, so these
// changes report no progress; work that does calls begin_operation itself. A change that is a
// coroutine reads its captures from the stored closure, which therefore has to live until its task
// is done.
Task<Response> begin_change(App& app, const Request& request, std::string kind,
                            std::optional<std::string> project, Json body, Change change) {
  co_return co_await begin_operation(
      app, request, std::move(kind), std::move(project), std::move(body),
      [manager = app.manager, change = std::move(change)](Reporter) { return change(manager); });
}

// A client that sends an Idempotency-Key chooses the operation's id: with "abc" the answer is
// {"operationId":"abc"}. Sending the request again then names the same id, where without a key
// each request gets a new one.
Task<Response> begin_operation(App& app, const Request& request, std::string kind,
                               std::optional<std::string> project, Json body, Action action) {
  const auto key = request.headers.find("idempotency-key");
  // The key is used as an id and repeated in the answer, so one that isn't visible text is refused
  // before anything starts.
  if (key && !http::is_visible(*key)) throw ApiError(400, "Invalid Idempotency-Key");
  const std::string id = key ? std::string(*key) : new_uuid();
  try {
    // The id alone isn't moved, as the answer below still needs it.
    co_await app.runner.start(id, std::move(kind), std::move(project), std::move(body), std::move(action));
  } catch (const std::exception&) {
    // Covers what start() itself throws, which the client gets at once in place of an id.
    throw ApiError(409, Error::current().message());
  }
  co_return answer({{"operationId", id}}, 202);
}

void add_project_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  const std::string projects = "/api/admin/v1/projects", project = projects + "/{id}";
  // The handlers keep a reference to the app through std::ref, so the app has to outlive the
  // router.
  auto on = [&](const char* method, const std::string& pattern, auto handler) {
    router.on(method, pattern, api(std::bind(handler, std::ref(app), _1)));
  };
  on("GET", projects, list_projects);
  on("POST", projects, create_project);
  on("GET", project, show_project);
  on("PATCH", project, update_project);
  on("DELETE", project, delete_project);
  on("POST", project + "/start", start_project);
  on("POST", project + "/stop", stop_project);
  on("POST", project + "/credentials/reveal", reveal_credentials);
}

void add_operation_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  router.on("GET", "/api/admin/v1/operations", api(std::bind(list_operations, std::ref(app), _1)))
      .on("GET", "/api/admin/v1/operations/{id}", api(std::bind(show_operation, std::ref(app), _1)));
}

}  // namespace kivo::admin
