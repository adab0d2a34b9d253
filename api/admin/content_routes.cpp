/*
 * Answers content requests of a project by passing them on. The handler turns method, path, query
 * and body into one question, puts it to the installation's clerks and returns their status and
 * text as the response. What the content means is left to them; here only the size of the body and
 * the existence of the project are looked at.
 */
#include "api/admin/studio.h"
#include "common/async/blocking.h"
#include "common/text.h"
#include "core/clerks/clerks.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;

// The part of the path below "content".
std::vector<std::string> path_below(const Request& request) {
  std::vector<std::string> path;
  for (const auto& [name, value] : request.parameters) {
    if (name != "path") continue;
    // "a/b" gives "a" and "b". The route without {*path} has no such parameter and gives an empty
    // list.
    for (std::string_view rest = value; !rest.empty();) path.emplace_back(cut(rest, '/'));
  }
  return path;
}

Task<Response> serve(App& app, Request& request) {
  const std::string project = project_of(request);
  std::string body = co_await read_body(request, 2 << 20, 400, "Content request exceeds 2 MiB");
  // The project may be deleted meanwhile: then its folder is gone, and nothing is written.
  const auto view = co_await blocking([&] { return app.manager->get(project); });
  const clerk::Content question = {.project = view.data_directory,
                                   .project_number = project_number(project),
                                   .method = request.method,
                                   .path = path_below(request),
                                   .query = query_parameters(request)};
  // The body is moved along beside the question, and the clerks get 30 seconds.
  auto done = co_await app.manager->installation()->clerks->ask(project, question, std::move(body),
                                                                std::chrono::seconds(30));
  Response response = answer_text("", done.record.status);
  response.body = std::move(done.text);
  co_return response;
}

}  // namespace

void add_content_routes(http::Router& router, App& app) {
  const std::string content = "/api/platform/projects/{ref}/content";
  for (const std::string& pattern : {content, content + "/{*path}"})
    router.on("*", pattern, studio_api(app, std::bind(serve, std::ref(app), std::placeholders::_1)));
}

}  // namespace kivo::admin
