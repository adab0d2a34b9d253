// Moves to the hosted platform: what there is to take along, reviews, and how they are carried out.
#include "api/admin/answers.h"
#include "api/admin/app.h"
#include "common/async/blocking.h"
#include "common/clock.h"
#include "common/failures.h"
#include "core/moves/review/review.h"
#include "core/moves/review/selection.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;
using moves::Run;
using operations::Reporter;

// The record says a moment late that a move has begun, and a moment early that it's over.
Json view(App& app, Run run) {
  if (app.moves.current() == run.id) run.status = "running";
  return moves::view(run);
}

Response answer_runs(App& app, std::vector<Run> runs) {
  Json all = Json::array();
  for (Run& run : runs) all.push_back(view(app, std::move(run)));
  return answer(all);
}

// What there is to choose from. Tables and buckets are known while the project runs.
Task<Response> show_options(App& app, Request& request) {
  const std::string id = request.parameter("id");
  const records::Project project = app.manager->installation()->registry.get(id);
  Json tables = Json::array(), buckets = Json::array();
  if (project.state == records::State::running) {
    const auto details = co_await app.manager->internal_connections(id);
    const auto reader =
        co_await moves::Reader::open(moves::local_database(*app.manager->installation(), details));
    tables = record::to_json(co_await moves::list_tables(reader));
    buckets = co_await moves::read_buckets(reader);
  }
  Json providers = Json::array(), secrets = Json::array();
  for (const auto& [name, provider] : project.auth.providers) providers.push_back(name);
  const auto known =
      co_await blocking([&] { return app.manager->installation()->secrets->get(project.credential_ref); });
  for (const auto& [name, value] : known.functions) secrets.push_back(name);
  Json functions = Json::array();
  for (const Json& function : co_await blocking([&] { return app.manager->functions(id).list(); }))
    functions.push_back(function.value("slug", Json()));
  co_return answer({{"tables", std::move(tables)},
                    {"buckets", std::move(buckets)},
                    {"supportedProviders", records::supported_providers},
                    {"providers", std::move(providers)},
                    {"smtpConfigured", project.auth.smtp.enabled},
                    {"functions", std::move(functions)},
                    {"functionSecretNames", std::move(secrets)}});
}

// What no move takes along, for people to do it by hand.
Task<Response> show_companion(App& app, Request& request) {
  const std::string id = request.parameter("id");
  const auto view = co_await blocking([&] { return app.manager->get(id); });
  const Json companion = {
      {"sourceProject", id},
      {"exportedAt", unix_seconds()},
      {"instructions",
       "Saved SQL doesn't move with a project. To keep a snippet, create a new query in the hosted project's "
       "SQL editor, and paste the text that stands here as content.sql. Each one's folder_id names its "
       "folder."}};
  auto all = co_await app.manager->installation()->clerks->ask(
      id, clerk::AllContent{view.data_directory}, json::to_text(companion), std::chrono::seconds(30));
  Response response = answer_text("");
  response.body = std::move(all.text);
  co_return response;
}

Task<Json> run_review(Loops& loops, std::shared_ptr<projects::Manager> manager, std::string project,
                      moves::Prepare asked, Reporter report) {
  report("inspecting_source_and_destination");
  const moves::Reach reach = [manager, connection = asked.connection_id] {
    return moves::reach_destination(manager->installation(), connection);
  };
  co_return moves::view(co_await moves::prepare_review(loops, manager, project, std::move(asked), reach));
}

Task<Response> start_review(App& app, Request& request) {
  const std::string project = request.parameter("id");
  const Json body = co_await read_json(request);
  const auto asked =
      within(sentence_of("migration_selections"), [&] { return record::from_json<moves::Prepare>(body); });
  co_return co_await begin_operation(
      app, request, "migration.plan", project, body,
      [&loops = app.moves.loops(), manager = app.manager, project, asked](Reporter report) {
        return run_review(loops, manager, project, asked, report);
      });
}

Task<Response> list_of_project(App& app, Request& request) {
  const std::string id = request.parameter("id");
  co_return answer_runs(app, co_await blocking([&] {
                          app.manager->get(id);
                          return moves::list_runs(*app.manager->installation(), id);
                        }));
}

Task<Response> list_all(App& app, Request&) {
  co_return answer_runs(app,
                        co_await blocking([&] { return moves::list_runs(*app.manager->installation()); }));
}

Task<Response> show(App& app, Request& request) {
  const std::string id = request.parameter("id");
  co_return answer(
      view(app, co_await blocking([&] { return moves::read_run(*app.manager->installation(), id); })));
}

// How many files are there already. Asked for again and again while they are copied.
Task<Response> count_files(App& app, Request& request) {
  const std::string id = request.parameter("id");
  co_return answer({{"arrived", co_await blocking([&] {
                       return moves::count_receipts(*app.manager->installation(), id);
                     })}});
}

// Begins it, or goes on where it stopped.
Task<Response> execute(App& app, Request& request) {
  const std::string id = request.parameter("id");
  const auto hash = hosted::text_of(co_await read_json(request), "reviewHash");
  if (!hash) throw Error("Reviewed plan hash required");
  const Run run = co_await blocking([&] { return moves::read_run(*app.manager->installation(), id); });
  if (*hash != run.review_hash) throw named_error("review_changed");
  const auto is_signed_in = session_of(app, request);
  const bool runs = app.moves.current() == id;
  if (!runs && run.status != "prepared" && !run.can_resume())
    throw Error("Migration cannot safely resume at this phase");
  if (!run.plan.blockers.empty()) throw Error("Resolve preflight blockers first");
  Json view = moves::view(run);
  if (app.moves.start(app.manager, run, is_signed_in)) view["status"] = "starting";
  co_return answer(view);
}

Task<Response> cancel(App& app, Request& request) {
  app.moves.cancel(request.parameter("id"));
  return show(app, request);
}

Task<Response> release_source(App& app, Request& request) {
  co_return answer(view(app, co_await moves::release_source(app.manager, request.parameter("id"))));
}

Task<Response> remove(App& app, Request& request) {
  const std::string id = request.parameter("id");
  const auto held = app.moves.hold(named_error("wait_for_move", " before removing its capture"), id);
  co_await blocking([&] { moves::remove_run(*app.manager->installation(), id); });
  co_return answer({{"removed", true}});
}

}  // namespace

void add_move_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  const std::string api_root = "/api/admin/v1/", project = api_root + "projects/{id}/migrations",
                    all = api_root + "migrations";
  auto on = [&](const char* method, const std::string& pattern, auto handler, std::uint64_t limit) {
    router.on(method, pattern, api(std::bind(handler, std::ref(app), _1)), limit);
  };
  constexpr std::uint64_t usual = http::Router::default_body_limit;
  on("GET", project, list_of_project, usual);
  on("GET", project + "/options", show_options, usual);
  on("GET", project + "/companion", show_companion, usual);
  on("POST", project + "/plan", start_review, 1 << 20);  // it may name a thousand tables
  on("GET", all, list_all, usual);
  on("GET", all + "/{id}", show, usual);
  on("GET", all + "/{id}/report", show, usual);
  on("GET", all + "/{id}/files", count_files, usual);
  on("DELETE", all + "/{id}", remove, usual);
  on("POST", all + "/{id}/execute", execute, usual);
  on("POST", all + "/{id}/resume", execute, usual);
  on("POST", all + "/{id}/cancel", cancel, usual);
  on("POST", all + "/{id}/release-source", release_source, usual);
}

}  // namespace kivo::admin
