/*
 * Takes programs from registration to a request that waits for a person. register_client() checks
 * and stores a client with its redirect addresses; park() later reads that record back and accepts
 * only a redirect that matches one of them. It then finds the profile by the requested resource
 * and stores everything the answer will need under a new id. Both check what they can before they
 * touch the database, and prune it before they ask for room.
 */
#include "api/oauth/authorization.h"

#include <algorithm>

#include "api/oauth/credentials.h"
#include "api/oauth/profiles.h"
#include "api/oauth/tables.h"
#include "common/crypto.h"
#include "common/utf8.h"
#include "core/records/rules.h"

namespace kivo::oauth {
namespace {

// This machine, as programs on it name it.
constexpr std::string_view here[] = {"http://127.0.0.1", "http://localhost", "http://[::1]"};

// A browser is sent there with the code, so it has to be a place on this machine or one that TLS proves. In
// the path browsers take all characters, and in a name those of all languages.
void validate_redirect(const std::string& uri) {
  if (uri.size() > 2048 || trim(uri) != uri || uri.find('#') != uri.npos ||
      records::has_control_characters(uri))
    throw Error("Invalid redirect URI");
  std::string origin = uri.substr(0, uri.find_first_of("/?", uri.find("//") + 2));
  // Only this copy changes, so that names in other scripts pass the origin check: the two bytes of
  // "ü" become "xx".
  for (char& byte : origin)
    if (byte & 0x80) byte = 'x';
  origin = within("Invalid redirect URI", [&] { return records::validate_origin(origin); });
  if (origin.starts_with("https://")) return;
  for (std::string_view host : here)
    if (origin.starts_with(host) && (origin.size() == host.size() || origin[host.size()] == ':')) return;
  throw Error("Redirect requires HTTPS or loopback HTTP");
}

// A program on this machine gets another port each time it waits for an answer.
std::string without_local_port(const std::string& uri) {
  for (std::string_view host : here)
    if (uri.starts_with(std::string(host) + ":"))
      return std::string(host) +
             uri.substr(std::min(uri.find_first_not_of("0123456789", host.size() + 1), uri.size()));
  return uri;
}

bool is_registered(const Client& client, const std::string& redirect) {
  return std::ranges::any_of(client.redirect_uris, [&](const std::string& known) {
    return without_local_port(known) == without_local_port(redirect);
  });
}

}  // namespace

// The result points into the argument, which has to outlive it.
std::string_view authority(std::string_view origin) { return origin.substr(origin.find("//") + 2); }

const std::string& Origins::reached_by(std::string_view host) const {
  if (host == authority(local)) return local;
  if (remote && host == authority(*remote)) return *remote;
  throw Error("Invalid Host");
}

Client register_client(SQLite::Database& database, const Registration& asked) {
  if (asked.token_endpoint_auth_method.value_or("none") != "none")
    throw Error("Only public clients are supported");
  if (asked.redirect_uris.empty() || asked.redirect_uris.size() > 16) throw Error("Invalid redirect list");
  for (const std::string& uri : asked.redirect_uris) validate_redirect(uri);
  // The grant and response types keep the defaults of Client, whatever the program asked for.
  Client client = {.client_id = records::new_id(),
                   .client_name = asked.client_name.value_or("AI agent"),
                   .redirect_uris = asked.redirect_uris,
                   .client_id_issued_at = unix_seconds()};
  validate_label(client.client_name, "Invalid client name");
  prune(database);
  require_room(database, "mcp_oauth_clients");
  sqlite::run(database, "INSERT INTO mcp_oauth_clients VALUES(?1,?2)", client.client_id,
              record::to_text(client));
  return client;
}

std::string park(SQLite::Database& database, const AuthorizationRequest& asked, const Origins& origins,
                 const std::string& issuer) {
  if (asked.response_type != "code" || asked.code_challenge_method != "S256")
    throw Error("Authorization requires code and PKCE S256");
  const auto challenge = crypto::from_base64url(asked.code_challenge);
  // An S256 challenge is a SHA-256 digest, hence exactly 32 bytes once decoded.
  if (!challenge || challenge->size() != 32) throw Error("Invalid PKCE challenge");
  if (asked.state.value_or("").size() > 2048) throw Error("Invalid state");
  const std::string scope = asked.scope.value_or("");
  // Takes one word off per round. An empty scope and "voveraze voveraze" pass; "voverazes" fails,
  // because the rest after the 8 letters doesn't begin with a space.
  for (std::string_view words = trim(scope); !words.empty(); words = trim(words)) {
    if (!words.starts_with("voveraze")) throw Error("Unsupported scope");
    words.remove_prefix(8);
    if (!words.empty() && leading_space(words) == 0) throw Error("Unsupported scope");
  }

  prune(database);
  require_room(database, "mcp_oauth_pending");
  const Client client = read_document<Client>(database, "mcp_oauth_clients", asked.client_id);
  // Checked again although the client's addresses were checked at registration, since this one may
  // differ from them in its port.
  validate_redirect(asked.redirect_uri);
  if (!is_registered(client, asked.redirect_uri)) throw Error("Redirect URI does not match registration");
  const Binding bound = profile_at(database, asked.resource, origins);
  // The profile belongs to one origin, and a request that came in under another is refused.
  if (issuer != bound.profile.origin) throw Error("Issuer does not match resource");

  // Filled by position: the order must follow the members of Pending, and as most are strings, the
  // compiler wouldn't notice two that are swapped.
  const Pending pending = {client,         asked.redirect_uri, asked.code_challenge,
                           asked.resource, asked.state,        bound.id};
  const std::string id = records::new_id();
  // The last column is the end of the request, 600 seconds from now.
  sqlite::run(database, "INSERT INTO mcp_oauth_pending VALUES(?1,?2,?3)", id, record::to_text(pending),
              now() + 600);
  return id;
}

}  // namespace kivo::oauth
