#include "core/gateway/admission.h"

#include <algorithm>
#include <utility>

#include "common/crypto.h"
#include "common/error.h"
#include "common/http/url.h"
#include "common/json.h"
#include "common/text.h"
#include "core/gateway/requests.h"
#include "core/installation/telemetry.h"
#include "core/secrets/secrets.h"

namespace kivo::gateway {
namespace {

using http::Request;

constexpr std::string_view render_prefix = "/storage/v1/render/image/",
                           signed_prefix = "/storage/v1/object/sign/", functions_prefix = "/functions/v1/";

// S3's requests are signed, and need no key.
constexpr std::string_view s3_prefix = "/storage/v1/s3";
bool is_s3(std::string_view path) {
  return path == s3_prefix || path.starts_with(std::string(s3_prefix) + "/");
}

// Many of S3's programs can be told a host alone: what they sign begins with the bucket.
void lead_to_buckets(Request& request) {
  const auto authorization = request.headers.find("authorization");
  const bool is_signed = (authorization && authorization->starts_with("AWS4-HMAC-SHA256 ")) ||
                         http::form_value(request.query().value_or(""), "X-Amz-Algorithm");
  if (is_signed && installation::Telemetry::service(request.path()) == "other")
    request.target.insert(0, s3_prefix);
}

// ------------------------------------------------------------------------- Images

// Of a signed address the token alone says how the image is transformed.
std::map<std::string, std::string> signed_parameters(std::string_view query) {
  std::string token;
  for (auto& [name, value] : http::form_values(query)) {
    if (name != "token") continue;
    if (!token.empty()) throw Refusal{400, "repeated_token"};  // the service might believe the other one
    token = std::move(value);
  }
  const size_t first = token.find('.');
  if (first == token.npos) return {};
  const auto text = crypto::from_base64url(token.substr(first + 1, token.find('.', first + 1) - first - 1));
  Json claims;
  try {
    claims = json::parse(text.value_or(""));
  } catch (const Error&) {
    return {};
  }
  auto text_of = [&](const char* name) {
    return claims.is_object() && claims.contains(name) && claims[name].is_string()
               ? claims[name].get<std::string>()
               : "";
  };
  std::map<std::string, std::string> parameters;
  const std::string transformations = text_of("transformations");
  for (std::string_view rest = transformations; !rest.empty();) {
    std::string_view value = cut(rest, ',');
    const std::string name(cut(value, ':'));
    if (!value.empty() && value != "null" && value != "undefined") parameters[name] = value;
  }
  if (const std::string format = text_of("format"); !format.empty()) parameters["format"] = format;
  return parameters;
}

std::map<std::string, std::string> query_parameters(std::string_view query) {
  constexpr std::string_view known[] = {"width", "height", "resize", "quality", "format"};
  std::map<std::string, std::string> parameters;
  for (auto& [name, value] : http::form_values(query))
    if (std::find(std::begin(known), std::end(known), name) != std::end(known))
      parameters[name] = std::move(value);
  return parameters;
}

// What the storage service is asked for, by the address of its transformed image.
std::string_view rendered_object(std::string_view path) {
  path.remove_prefix(render_prefix.size());
  if (constexpr std::string_view with_key = "authenticated/"; path.starts_with(with_key))
    path.remove_prefix(with_key.size());
  return path;
}

std::optional<Rendering> rendering(const Request& request, const Route& route) {
  const std::string_view path = request.path();
  // Whoever got a link to a preview doesn't get the image itself by it.
  if (path.starts_with(signed_prefix) && !signed_parameters(request.query().value_or("")).empty())
    throw Refusal{400, "link_to_transformed_image"};
  if (!path.starts_with(render_prefix)) return std::nullopt;
  if (!route.image_enabled) throw Refusal{404, "image_transformation_disabled"};
  if (request.method != "GET" && request.method != "HEAD") throw Refusal{405, "invalid_render_method"};
  const std::string_view query = request.query().value_or("");
  const std::string_view accept = request.headers.get("accept");
  const bool is_signed = rendered_object(path).starts_with("sign/");
  return Rendering{is_signed ? signed_parameters(query) : query_parameters(query),
                   std::string(http::is_visible(accept) ? accept : "")};
}

// The stored image itself, whole and uncompressed. The rest of the query would mean nothing to its service.
void ask_for_source(Request& request) {
  std::string target = "/storage/v1/object/" + std::string(rendered_object(request.path()));
  char before = '?';
  for (const auto& [name, value] : http::form_values(request.query().value_or("")))
    if (name == "token" || name == "download")
      target += std::exchange(before, '&') + name + "=" + http::form_encode(value);
  request.target = std::move(target);
  request.method = "GET";
  for (const char* wish : {"range", "if-none-match", "if-modified-since", "accept-encoding"})
    request.headers.remove(wish);
}

// ---------------------------------------------------------------------- Functions

// Whether the called function wants a valid token. None for other requests.
std::optional<bool> function_wants_token(const Request& request, const Route& route) {
  std::string_view path = request.path();
  if (!path.starts_with(functions_prefix)) return std::nullopt;
  if (!route.functions_ready)
    throw Refusal{503, "edge_functions_unavailable: install the runtime and enable functions in Studio"};
  path.remove_prefix(functions_prefix.size());
  const std::string name(path.substr(0, path.find('/')));
  if (route.probes) {
    const auto probe = route.probes->find(name);
    const auto token = request.headers.find("x-kivo-function-probe");
    if (probe == route.probes->end() || !token || !crypto::equal_secrets(*token, probe->second))
      throw Refusal{503, "function_deployment_in_progress"};
  }
  const auto function = route.functions.find(name);
  if (function == route.functions.end()) throw Refusal{404, "function_not_found"};
  if (const auto trouble = route.function_troubles.find(name); trouble != route.function_troubles.end())
    throw Refusal{503, trouble->second};
  return function->second;
}

// --------------------------------------------------------------- Keys and tokens

std::optional<std::string> api_key(const Request& request) {
  const auto header = request.headers.find("apikey");
  if (header && http::is_visible(*header)) return std::string(*header);
  return http::form_value(request.query().value_or(""), "apikey");
}

void check_bearer(const Request& request, const std::string& jwt_secret) {
  const auto header = request.headers.find("authorization");
  if (!header) return;
  constexpr std::string_view scheme = "Bearer ";
  if (!header->starts_with(scheme) || !secrets::valid_jwt(header->substr(scheme.size()), jwt_secret))
    throw Refusal{401, "invalid_bearer_token"};
}

}  // namespace

std::optional<std::string> accepted_origin(const Request& request, const Route& route,
                                           const std::string& own_origin) {
  const auto origin = request.headers.find("origin");
  if (!origin || is_provider_form(request.method, request.path())) return std::nullopt;
  const auto& allowed = route.allowed_origins;
  // Pages that people uploaded run without an origin. Like everybody they may read public files, such as
  // their own scripts, and no more: any page can pretend to have none.
  const std::string_view method = request.method == "OPTIONS" ? "GET" : std::string_view(request.method);
  const bool uploaded =
      *origin == "null" && request.path().starts_with("/storage/v1/") && is_public(method, request.path());
  const bool known = uploaded || *origin == own_origin || *origin == route.public_api_url ||
                     std::find(allowed.begin(), allowed.end(), *origin) != allowed.end();
  if (!known || request.headers.count("origin") != 1) throw Refusal{403, "origin_not_allowed"};
  return std::string(*origin);
}

std::optional<Rendering> admit(Request& request, const Route& route) {
  const RouteRuntime& runtime = *route.runtime;
  // Of several the runtime might believe another one than we do.
  if (request.headers.count("apikey") > 1) throw Refusal{401, "invalid_api_key"};
  if (request.headers.count("authorization") > 1) throw Refusal{401, "invalid_bearer_token"};

  lead_to_buckets(request);
  auto rendered = rendering(request, route);
  const bool s3 = is_s3(request.path());
  if (s3 && !route.s3_enabled) throw Refusal{404, "s3_disabled"};
  const std::optional<bool> wants_token = function_wants_token(request, route);

  const std::optional<std::string> key = api_key(request);
  if (!wants_token && !s3 && !is_public(request.method, request.path()) &&
      (!key ||
       (!crypto::equal_secrets(*key, runtime.anon_key) && !crypto::equal_secrets(*key, runtime.service_key))))
    throw Refusal{401, "invalid_api_key"};
  if (wants_token == true && !request.headers.find("authorization"))
    throw Refusal{401, "invalid_bearer_token"};
  if (!s3 && wants_token != false) check_bearer(request, runtime.jwt_secret);
  if (key && !request.headers.find("authorization") && http::valid_value("Bearer " + *key))
    request.headers.set("authorization", "Bearer " + *key);

  if (wants_token) request.target.replace(0, functions_prefix.size(), "/compute/v1/");
  if (rendered) ask_for_source(request);
  return rendered;
}

void set_forwarding_headers(http::Headers& headers, const Route& route, const std::string& host,
                            std::uint16_t port, const std::string& client) {
  for (const char* claimed : {"forwarded", "x-forwarded-host", "x-forwarded-proto", "x-forwarded-port",
                              "x-forwarded-for", "x-forwarded-prefix", "x-kivo-desktop-token"})
    headers.remove(claimed);
  const std::string authority = http::authority(host, port);
  headers.set("host", authority);

  // Addresses that the services write lead back the way that clients take.
  const std::string origin = route.public_api_url.value_or("http://" + authority);
  const size_t scheme = origin.find("://");
  const std::string place = origin.substr(scheme + 3), protocol = origin.substr(0, scheme);
  const size_t colon = place.rfind(':');
  const bool has_port = colon != place.npos && place.find(']', colon) == place.npos;
  const std::string standard_port = protocol == "https" ? "443" : "80";
  const std::string its_port = has_port ? place.substr(colon + 1) : standard_port;
  headers.set("x-forwarded-host", its_port == standard_port && has_port ? place.substr(0, colon) : place);
  headers.set("x-forwarded-proto", protocol);
  headers.set("x-forwarded-port", its_port);
  headers.set("x-forwarded-for", client);
  headers.set("x-kivo-desktop-token", route.runtime->desktop_token);
}

}  // namespace kivo::gateway
