/*
 * Serves the OAuth endpoints: two descriptions for discovery, registration, authorization, token
 * exchange and revocation. Each handler reads its input into a record, does its database work on
 * the blocking pool and answers in JSON, except that authorization parks the request and sends the
 * browser to the consent page. endpoint() wraps every handler and turns what it throws into an
 * answer. An exception inside a transaction undoes its changes before that answer is made.
 */
#include "api/oauth/routes.h"

#include "api/oauth/profiles.h"
#include "common/async/blocking.h"
#include "common/error.h"
#include "common/http/url.h"

namespace kivo::oauth {
namespace {

using http::Request, http::Response;

// 16 KiB, given to the router with each route.
constexpr std::uint64_t largest_body = 16'384;

// What no program should have sent, told to its developer.
struct Unreadable {
  int status;
  std::string reason;
};

bool has_type(const Request& request, std::string_view type) {
  const std::string_view given = request.headers.get("content-type");
  // Compares just what stands before the first semicolon or space, so "application/json;
  // charset=utf-8" counts as "application/json". With neither present, find_first_of gives npos
  // and the whole value is compared.
  return http::same_name(given.substr(0, given.find_first_of("; ")), type);
}

template <class T>
T read_fields(std::string_view form) {
  Json fields = Json::object();
  for (auto& [name, value] : http::form_values(form))
    if (!fields.emplace(name, std::move(value)).second) throw Unreadable{400, "Repeated field: " + name};
  try {
    return record::from_json<T>(fields);
  } catch (const Error& error) {
    // Rethrown as Unreadable so that the developer sees the message; as an Error it would end in
    // the general answer of endpoint().
    throw Unreadable{400, error.message()};
  }
}

template <class T>
Task<T> read_form(Request& request) {
  // Checked before the body is awaited, so a wrong type is refused without reading it.
  if (!has_type(request, "application/x-www-form-urlencoded"))
    throw Unreadable{415, "Expected request with `Content-Type: application/x-www-form-urlencoded`"};
  co_return read_fields<T>(co_await request.body.text());
}

Task<Registration> read_registration(Request& request) {
  if (!has_type(request, "application/json"))
    throw Unreadable{415, "Expected request with `Content-Type: application/json`"};
  const std::string text = co_await request.body.text();
  try {
    co_return record::from_text<Registration>(text);
  } catch (const Error& error) {
    throw Unreadable{400, error.message()};
  }
}

Response reply(const std::string& json, int status) {
  Response response = http::reply(status, json, "application/json");
  response.headers.set("cache-control", "no-store");
  response.headers.set("pragma", "no-cache");
  return response;
}

// Answers with what `handler` gives, or with `code`: strangers don't learn what was wrong.
http::Handler endpoint(const char* code, std::function<Task<Response>(Request&)> handler) {
  // The task uses `handler` from within this closure, so the closure has to live until the task
  // has finished.
  return [code, handler = std::move(handler)](Request& request) -> Task<Response> {
    try {
      co_return co_await handler(request);
    } catch (const Unreadable& fault) {
      // Unreadable isn't a std::exception, so without this clause it would escape the one below.
      // It is answered in plain text with its own status.
      co_return http::reply(fault.status, fault.reason);
    } catch (const std::exception&) {
      const Error error = Error::current();
      // These three concern the transfer of the body rather than OAuth, so they pass through
      // unchanged.
      if (error.code() == "body_too_large" || error.code() == "bad_body" || error.code() == "body_ended")
        throw;  // the server's own to answer
      co_return reply(
          json::to_text(
              {{"error", code}, {"error_description", "Invalid, expired, or unauthorized OAuth request"}}),
          400);
    }
  };
}

// Must agree with what the other endpoints do. Clients have no secret, hence "none" as the way
// they authenticate at the token endpoint, and the last entry promises the "iss" that answer()
// adds to the redirect.
Json describe_server(const std::string& issuer) {
  return {{"issuer", issuer},
          {"authorization_endpoint", issuer + "/oauth/authorize"},
          {"token_endpoint", issuer + "/oauth/token"},
          {"registration_endpoint", issuer + "/oauth/register"},
          {"revocation_endpoint", issuer + "/oauth/revoke"},
          {"response_types_supported", Json::array({"code"})},
          {"grant_types_supported", Json::array({"authorization_code", "refresh_token"})},
          {"token_endpoint_auth_methods_supported", Json::array({"none"})},
          {"code_challenge_methods_supported", Json::array({"S256"})},
          {"scopes_supported", Json::array({"voveraze"})},
          {"authorization_response_iss_parameter_supported", true}};
}

Json describe_resource(const std::string& issuer, const std::string& profile) {
  // Built by address(), because profile_at() accepts a resource just when it equals that text.
  return {{"resource", address(issuer, profile)},
          {"authorization_servers", Json::array({issuer})},
          {"scopes_supported", Json::array({"voveraze"})},
          {"bearer_methods_supported", Json::array({"header"})}};
}

}  // namespace

void add_routes(http::Router& router, const Endpoints& endpoints) {
  // Handlers capture these by reference and run long after this function has returned. That works
  // because both refer to parts of `endpoints` and not to locals.
  Store& store = endpoints.store;
  const auto& origins = endpoints.origins;
  const auto on = [&](const char* method, const char* path, const char* code, auto handler) {
    router.on(method, path, endpoint(code, std::move(handler)), largest_body);
  };

  on("GET", "/.well-known/oauth-authorization-server", "invalid_request",
     [&origins](Request& request) -> Task<Response> {
       // origins() is asked anew for each request, so a change of address shows without adding the
       // routes again.
       co_return reply(json::to_text(describe_server(origins().reached_by(request.headers.get("host")))),
                       200);
     });
  on("GET", "/.well-known/oauth-protected-resource/mcp/{id}", "invalid_request",
     [&](Request& request) -> Task<Response> {
       const std::string& id = request.parameter("id");
       // A transaction takes a lock and waits for the disk, which would hold up other requests if
       // it ran here directly.
       const Profile profile = co_await blocking([&] {
         return store.transaction([&](auto& database) { return find_profile(database, id, origins()); });
       });
       co_return reply(json::to_text(describe_resource(profile.origin, id)), 200);
     });
  on("POST", "/oauth/register", "invalid_request", [&](Request& request) -> Task<Response> {
    const Registration asked = co_await read_registration(request);
    const Client client = co_await blocking(
        [&] { return store.transaction([&](auto& database) { return register_client(database, asked); }); });
    co_return reply(record::to_text(client), 201);
  });
  on("GET", "/oauth/authorize", "invalid_request", [&](Request& request) -> Task<Response> {
    const auto asked = read_fields<AuthorizationRequest>(request.query().value_or(""));
    // Kept in a local because `issuer` may refer into it, and both are used after the coroutine
    // has been suspended.
    const Origins known = origins();
    const std::string& issuer = known.reached_by(request.headers.get("host"));
    const std::string id = co_await blocking([&] {
      return store.transaction([&](auto& database) { return park(database, asked, known, issuer); });
    });
    // 303 has the browser fetch the consent page with GET. The parked request's identifier goes at
    // the end of the address.
    Response response = http::reply(303);
    response.headers.set("location", endpoints.consent_page + id);
    response.headers.set("cache-control", "no-store");
    co_return response;
  });
  // Shared by all token requests. It is a local, so the handler holds it by value through the
  // shared pointer, where a reference would dangle once this function returns.
  const auto renewals = std::make_shared<Renewals>();
  on("POST", "/oauth/token", "invalid_grant", [&, renewals](Request& request) -> Task<Response> {
    const auto asked = co_await read_form<TokenRequest>(request);
    // A copy, since the Origins that it comes from is gone at the end of this statement.
    const std::string issuer = origins().reached_by(request.headers.get("host"));
    co_return reply(
        record::to_text(co_await blocking([&] { return exchange(store, *renewals, asked, issuer); })), 200);
  });
  on("POST", "/oauth/revoke", "invalid_request", [&](Request& request) -> Task<Response> {
    const auto asked = co_await read_form<Revocation>(request);
    // The action returns nothing, so transaction() takes its void branch and commits right after
    // it.
    co_await blocking(
        [&] { store.transaction([&](auto& database) { revoke_connection(database, asked); }); });
    co_return reply("{}", 200);
  });
}

}  // namespace kivo::oauth
