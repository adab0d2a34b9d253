/*
 * Passes requests of the page on to the services of a running project. The handler has reach find
 * the gateway's address and the project's keys, builds a new request from the old one, has it
 * signed with the service key and streams the answer back. Headers cross only by name, in both
 * directions: what the two lists leave out, cookies among them, goes no further.
 */
#include <algorithm>

#include "api/admin/gateway.h"
#include "api/admin/studio.h"
#include "common/async/blocking.h"
#include "common/async/signal.h"
#include "common/failures.h"

namespace kivo::admin {

using http::Request, http::Response;

Task<Reach> reach(App& app, std::string project) {
  if (app.manager->closing()) throw named_error("shutting_down");
  const auto view = co_await blocking([&] { return app.manager->get(project); });
  const auto route = app.manager->routes().find(view.hostname);
  // A route can be there without a runtime, and the keys below are read from the runtime, so both
  // are tested.
  if (!route || !route->runtime) throw Error("Start the project before opening Studio");
  const std::uint16_t port = app.manager->api_port();
  // The connection goes to this machine, while host names the project: the hostname is what routes
  // are found by.
  co_return Reach{{"127.0.0.1", port},
                  view.hostname + ":" + std::to_string(port),
                  route->runtime->service_key,
                  route->runtime->anon_key};
}

void sign(http::Headers& headers, const Reach& reach) {
  // In pass_through none of these three headers is taken over from the browser, so what is set
  // here is all the gateway gets of them.
  headers.set("host", reach.host);
  headers.set("apikey", reach.service_key);
  headers.set("authorization", "Bearer " + reach.service_key);
}

namespace {

http::Headers chosen(const http::Headers& headers, std::initializer_list<std::string_view> names) {
  http::Headers kept;
  for (const auto [name, value] : headers)
    if (std::any_of(names.begin(), names.end(),
                    [&](std::string_view each) { return http::same_name(each, name); }))
      kept.add(name, value);
  // Headers are added and not set, so one that occurs twice is kept twice.
  return kept;
}

// What a project answers is shown, never followed: a browser would go where a redirection leads with the
// session of whoever looks at it, and do there what he didn't ask for.
http::Headers shown(const Response& response) {
  http::Headers headers =
      chosen(response.headers, {"etag", "location", "content-type", "content-range", "accept-ranges",
                                "upload-offset", "tus-resumable", "content-disposition"});
  // Only for 3xx: 307 / 100 is 3. A 201 keeps its location, by which a tus client finds the upload
  // it has just created.
  if (const auto location = headers.find("location"); location && response.status / 100 == 3) {
    // Copied first, as remove can take away what location points into.
    const std::string place(*location);
    headers.remove("location");
    headers.set("x-kivo-leads-to", place);
  }
  return headers;
}

// Passes on whatever the page asks of the project's services, bodies of any size both ways.
Task<Response> pass_through(App& app, Request& request) {
  const std::string& project =
      project_of(request, "Invalid project reference", "Project context does not match this request");
  Reach to;
  try {
    to = co_await reach(app, project);
  } catch (const Error&) {
    // Whatever reach throws, a shutdown or an unknown project included, becomes this one answer.
    throw ApiError(409, sentence_of("not_running"));
  }
  const std::string target = request.path_and_query();  // as it came, which the gateway judges
  // Lifts the route's limit before the body is read; it is streamed on, not collected.
  request.body.limit(UINT64_MAX);
  // Adding the 8 characters of "/gateway" keeps the slash after it:
  // "/api/admin/v1/projects/p/gateway/rest/v1/t?a=1" becomes "/rest/v1/t?a=1".
  Request forwarded = {
      .method = request.method,
      .target = target.substr(target.find("/gateway/") + std::string_view("/gateway").size()),
      .headers = chosen(request.headers, {"accept", "prefer", "range", "x-upsert", "content-type",
                                          "if-none-match", "cache-control", "content-range", "upload-length",
                                          "upload-offset", "tus-resumable", "upload-metadata"}),
      .body = request.body};
  sign(forwarded.headers, to);
  try {
    // Ends the wait for the project once the browser has gone.
    Response response = co_await until(request.gone, app.client.send(to.gateway, std::move(forwarded)));
    response.headers = shown(response);
    co_return response;
  } catch (const Error&) {
    throw ApiError(502,
                   "Studio request failed; check that the project and administration service are running");
  }
}

}  // namespace

void add_gateway_routes(http::Router& router, App& app) {
  router.on("*", "/api/admin/v1/projects/{ref}/gateway/{*path}",
            api(std::bind(pass_through, std::ref(app), std::placeholders::_1)));
}

}  // namespace kivo::admin
