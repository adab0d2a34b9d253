#include "core/gateway/requests.h"

#include <algorithm>

#include "common/json.h"
#include "common/numbers.h"
#include "common/text.h"

namespace kivo::gateway {
namespace {

constexpr std::pair<const char*, const char*> cors_headers[] = {
    {"access-control-allow-credentials", "true"},
    {"access-control-allow-methods", "GET, HEAD, POST, PUT, PATCH, DELETE, OPTIONS"},
    {"access-control-allow-headers",
     "authorization, apikey, content-type, x-client-info, x-voveraze-api-version, "
     "x-voveraze-client-platform, x-voveraze-client-platform-version, x-voveraze-client-runtime, "
     "x-voveraze-client-runtime-version, prefer, range, accept-profile, content-profile, x-upsert, "
     "cache-control, tus-resumable, upload-length, upload-offset, upload-metadata, x-metadata, x-signature, "
     "x-http-method-override, if-match, if-none-match, if-modified-since, if-unmodified-since"},
    {"access-control-expose-headers",
     "content-range, range, location, upload-offset, upload-length, upload-expires, tus-resumable, "
     "tus-version, tus-extension, tus-max-size, etag, retry-after"}};

constexpr std::string_view uploads = "/storage/v1/upload/resumable";

}  // namespace

std::optional<std::string> authority(const http::Request& request, std::uint16_t port) {
  if (request.headers.count("host") != 1) return std::nullopt;
  const std::string value = lower_ascii(request.headers.get("host"));
  if (!request.authority().empty() && lower_ascii(request.authority()) != value) return std::nullopt;

  const size_t colon = value.rfind(':');
  if (colon == value.npos ? port != 80
                          : read_number<std::uint16_t>(std::string_view(value).substr(colon + 1)) != port)
    return std::nullopt;
  std::string host = value.substr(0, colon);
  while (host.ends_with('.')) host.pop_back();
  const std::string_view marks = host.starts_with('[') && host.ends_with(']') ? "[:.]" : "-._";
  const bool valid = std::all_of(host.begin(), host.end(), [marks](unsigned char c) {
    return std::isalnum(c) || marks.find(char(c)) != marks.npos;
  });
  if (host.empty() || !valid) return std::nullopt;
  return host;
}

bool is_provider_form(std::string_view method, std::string_view path) {
  return method == "POST" && path == "/auth/v1/callback";
}

bool asks_about_uploads(const http::Request& request) {
  // Neither a browser's question before a call, nor another call in disguise.
  return request.method == "OPTIONS" && request.path().starts_with(uploads) &&
         !request.headers.find("access-control-request-method") &&
         !request.headers.find("x-http-method-override");
}

bool is_public(std::string_view method, std::string_view path) {
  if (is_provider_form(method, path) || (method == "OPTIONS" && path.starts_with(uploads))) return true;
  if (method != "GET" && method != "HEAD") return false;
  for (std::string_view open :
       {"/auth/v1/health", "/auth/v1/verify", "/auth/v1/callback", "/auth/v1/authorize"})
    if (path == open) return true;
  for (std::string_view open : {"/storage/v1/object/public/", "/storage/v1/object/sign/", "/storage/v1/s3/",
                                "/storage/v1/render/image/public/", "/storage/v1/render/image/sign/"})
    if (path.starts_with(open)) return true;
  return false;
}

http::Response message(int status, std::string_view text) {
  http::Response response = http::reply(status, json::to_text({{"error", text}}), "application/json");
  response.headers.set("cache-control", "no-store");
  return response;
}

void add_cors(http::Headers& response, std::string_view origin, const http::Request& request) {
  response.set("access-control-allow-origin", origin);
  response.add("vary", "Origin");
  for (auto [name, value] : cors_headers) response.set(name, value);
  if (origin == "null") return response.remove("access-control-allow-credentials");  // an uploaded page
  // The project's own pages also send what S3's programs have signed, what its functions read, and what tells
  // where a request comes from: there is no end of names.
  if (const auto wishes = request.headers.find("access-control-request-headers"))
    response.set("access-control-allow-headers",
                 std::string(response.get("access-control-allow-headers")) + ", " + std::string(*wishes));
}

void remove_cors(http::Headers& headers) {
  headers.remove("access-control-allow-origin");
  for (auto [name, value] : cors_headers) headers.remove(name);
}

}  // namespace kivo::gateway
