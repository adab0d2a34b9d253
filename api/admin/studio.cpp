/*
 * Small helpers for the routes that serve the Studio's pages. They make sure that a bundle is
 * there, find the project a request is about, read bodies within a limit and parse them without
 * holding up the loop.
 */
#include "api/admin/studio.h"

#include <charconv>

#include "common/async/blocking.h"
#include "common/error.h"
#include "common/http/url.h"
#include "core/records/rules.h"

namespace kivo::admin {

http::Handler studio_api(const App& app, http::Handler handler) {
  return api([&app, handler = std::move(handler)](http::Request& request) -> Task<http::Response> {
    // Asked at each request and not when the route is added, so the routes exist without a bundle
    // too and answer 503.
    if (!app.bundle) throw ApiError(503, "Studio assets are not installed");
    co_return co_await handler(request);
  });
}

const std::string& project_of(const http::Request& request, const char* invalid, const char* mismatched) {
  // The reference points into the request and is valid no longer than that.
  const std::string& project = request.parameter("ref");
  if (!records::is_id(project)) throw ApiError(400, invalid);
  // The header is optional; if sent, it must name the same project as the address.
  if (const auto shown = request.headers.find("x-kivo-project"); shown && *shown != project)
    throw ApiError(400, mismatched);
  return project;
}

std::uint64_t project_number(const std::string& project) {
  std::uint64_t number = 0;
  // Reads up to 12 hexadecimal digits, so the number stays below 2^48, which JavaScript holds
  // exactly. "00000000001f" gives 31.
  std::from_chars(project.data(), project.data() + std::min<std::size_t>(12, project.size()), number, 16);
  return number;
}

Task<std::string> read_body(http::Request& request, std::size_t limit, int status, const char* message) {
  request.body.limit(limit);
  try {
    co_return co_await request.body.text();
  } catch (const Error&) {
    throw ApiError(status, message);
  }
}

Task<Json> parse_body(std::string body) {
  constexpr std::size_t quickly_read = 64 << 10;  // a long one would hold up other requests
  if (body.empty()) co_return Json::object();
  // Up to 65536 bytes are parsed right here; one byte more goes to a blocking thread.
  if (body.size() <= quickly_read) co_return json::parse(body);
  co_return co_await blocking([&] { return json::parse(body); });
}

std::map<std::string, std::string> query_parameters(const http::Request& request) {
  std::map<std::string, std::string> parameters;
  for (auto& [name, value] : http::form_values(request.query().value_or("")))
    parameters[name] = std::move(value);
  return parameters;
}

ApiError no_platform_endpoint(const http::Request& request) {
  if (request.method == "GET") return {404, "Unknown platform endpoint"};
  return {405, "Unsupported platform operation"};
}

}  // namespace kivo::admin
