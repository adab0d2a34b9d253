#include "api/admin/guard.h"

#include <algorithm>

#include "api/admin/answers.h"
#include "common/crypto.h"
#include "common/failures.h"
#include "common/http/url.h"
#include "common/text.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;

constexpr std::string_view open_paths[] = {"/",         "/sign-in",     "/projects",
                                           "/recovery", "/favicon.svg", "/api/admin/v1/login"};

bool needs_session(std::string_view path) {
  return !path.starts_with("/manage-assets/") &&
         std::find(std::begin(open_paths), std::end(open_paths), path) == std::end(open_paths);
}

bool only_reads(const Request& request) { return request.method == "GET" || request.method == "HEAD"; }

bool is_visit(const Request& request) { return request.headers.get("sec-fetch-dest") == "document"; }

// Only a page that a person looks at leads to the sign-in. Assistants hand out links to notebooks.
bool is_page(const Request& request, std::string_view path) {
  if (path.starts_with("/api/admin/v1/mcp/notebooks/")) return request.method == "GET" && is_visit(request);
  return request.method == "GET" && !path.starts_with("/api/") && !path.starts_with("/_serverFn/");
}

std::optional<Response> refusal(const Request& request, const Origin& origin, const Auth& auth) {
  const http::Headers& headers = request.headers;
  const std::string_view authority = request.authority();
  if (headers.count("host") != 1 || headers.get("host") != origin.host ||
      (!authority.empty() && authority != origin.host))
    return refuse(421, "Unknown administration host");

  const auto sender = headers.find("origin");
  if (sender ? *sender != origin.text : !only_reads(request))
    return refuse(403, "Administration origin rejected");

  const std::string_view path = request.path();
  if (!needs_session(path)) return std::nullopt;

  // A page on another port of this machine asks with the session, too, and its pictures have no origin. They
  // could call a project's functions. It may lead a person here, but not to a project's services.
  const std::string_view site = headers.get("sec-fetch-site");
  const bool leads = is_visit(request) && path.find("/gateway/") == path.npos;
  if ((site == "same-site" || site == "cross-site") && !leads)
    return refuse(403, "Administration origin rejected");

  const auto token = cookie(headers, "kivo_admin");
  const auto csrf = token ? auth.csrf(*token) : std::nullopt;
  if (!csrf && is_page(request, path)) {
    Response response = http::reply(303);
    response.headers.set("location", "/sign-in?returnTo=" + http::form_encode(request.path_and_query()));
    return response;
  }
  if (!csrf) return refuse(401, sentence_of("signed_out"));
  if (!only_reads(request) && !crypto::equal_secrets(headers.get("x-kivo-csrf"), *csrf))
    return refuse(403, "Invalid administration request token");
  return std::nullopt;
}

}  // namespace

std::optional<std::string> cookie(const http::Headers& headers, std::string_view name) {
  std::optional<std::string> found;
  for (const auto field : headers) {
    if (!http::same_name(field.name, "cookie")) continue;
    for (std::string_view rest = field.value; !rest.empty();) {
      const std::string_view piece = trim_blanks(cut(rest, ';'));
      const size_t equals = piece.find('=');
      if (equals == piece.npos || piece.substr(0, equals) != name || !http::is_visible(piece)) continue;
      if (found) return std::nullopt;
      found = piece.substr(equals + 1);
    }
  }
  return found;
}

http::Handler guarded(http::Handler handler, Origin origin, const Auth& auth) {
  return
      [handler = std::move(handler), origin = std::move(origin), &auth](Request& request) -> Task<Response> {
        if (auto refused = refusal(request, origin, auth)) co_return std::move(*refused);
        co_return co_await handler(request);
      };
}

http::Handler with_security_headers(http::Handler handler) {
  return [handler = std::move(handler)](Request& request) -> Task<Response> {
    const std::string_view path = request.path();
    const bool from_project =
        path.starts_with("/api/admin/v1/projects/") && path.find("/gateway/") != path.npos;
    Response response = co_await handler(request);
    http::Headers& headers = response.headers;
    headers.set("cache-control", "no-store");
    headers.set("x-content-type-options", "nosniff");
    headers.set("referrer-policy", "no-referrer");
    headers.set("x-frame-options", "DENY");
    if (from_project) {
      headers.set("content-security-policy",
                  "sandbox; default-src 'none'; frame-ancestors 'none'; base-uri 'none'");
      headers.set("content-disposition", "attachment");
    } else {
      headers.set(
          "content-security-policy",
          "default-src 'self'; script-src 'self' 'unsafe-inline' 'wasm-unsafe-eval'; worker-src 'self' "
          "blob:; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; font-src 'self' data:; "
          "connect-src 'self'; object-src 'none'; frame-ancestors 'none'; base-uri 'self'");
    }
    co_return response;
  };
}

}  // namespace kivo::admin
