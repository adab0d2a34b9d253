/*
 * Serves a project's stored Studio content under its content path, for any method. serve() turns
 * the HTTP request into a ContentRequest, and serve_content() works on the studio folder in the
 * project's data directory. File and manager work goes through blocking().
 */
#include "common/async/blocking.h"
#include "common/text.h"
#include "service/admin/studio.h"
#include "service/studio/content.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;

// The part of the path below "content".
std::vector<std::string> path_below(const Request& request) {
  // The pattern without {*path} has no such parameter, which leaves the path empty.
  std::vector<std::string> path;
  for (const auto& [name, value] : request.parameters) {
    if (name != "path") continue;
    for (std::string_view rest = value; !rest.empty();) path.emplace_back(cut(rest, '/'));
  }
  return path;
}

Task<Response> serve(App& app, Request& request) {
  const std::string project = project_of(request);
  studio::ContentRequest asked = {
      .method = request.method, .path = path_below(request), .query = query_parameters(request)};
  // 2 << 20 is 2097152 bytes; a larger body is answered with 400.
  std::string body = co_await read_body(request, 2 << 20, 400, "Content request exceeds 2 MiB");
  try {
    asked.body = co_await parse_body(std::move(body));
  } catch (const Error&) {
    throw ApiError(400, "Invalid JSON");
  }

  // The project may be deleted meanwhile: then its folder is gone, and nothing is written.
  const auto view = co_await blocking([&] { return app.manager->get(project); });
  // Held until serve() returns, so it covers the whole work on the folder.
  const auto alone = co_await app.saved_sql.write();
  const auto done = co_await blocking([&] {
    return studio::serve_content(std::filesystem::path(view.data_directory) / "studio",
                                 project_number(project), asked);
  });
  co_return answer(done.value, done.status);
}

}  // namespace

// Handlers keep a reference to the app, which has to outlast the router.
void add_content_routes(http::Router& router, App& app) {
  const std::string content = "/api/platform/projects/{ref}/content";
  for (const std::string& pattern : {content, content + "/{*path}"})
    router.on("*", pattern, studio_api(app, std::bind(serve, std::ref(app), std::placeholders::_1)));
}

}  // namespace kivo::admin
