/*
 * Opens the way to a hosted project and asks what a move must know before it writes there: its
 * settings, its support for file owners, and whether its database is still empty.
 * reach_destination() turns a connection into the client that read_settings() and
 * check_ownership() ask. What the platform answers is checked for its shape before it is used, and
 * a missing credential or limit ends in an Error.
 */
#include "core/migrations/destination.h"

#include <algorithm>

#include "common/async/blocking.h"
#include "common/clock.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/https/client.h"
#include "common/ids.h"
#include "common/utf8.h"
#include "core/migrations/names.h"

namespace kivo::migrations {
namespace {

using hosted::text_of;

// For a quarter of an hour, the storage service takes whoever has it for the file's owner.
std::string owner_token(const std::string& secret, const std::string& owner) {
  // A JSON Web Token: header and claims, each in base64url and joined by a dot, then their HMAC.
  // The signature covers the encoded text, so it must be computed over exactly what is sent. Made
  // at 1000, the token ends at 1900.
  const std::uint64_t now = unix_seconds();
  const Json claims = {
      {"exp", now + 900}, {"iat", now}, {"iss", "voveraze"}, {"role", "service_role"}, {"sub", owner}};
  const std::string text = crypto::to_base64url(R"({"alg":"HS256","typ":"JWT"})") + "." +
                           crypto::to_base64url(json::to_text(claims));
  return text + "." + crypto::to_base64url(crypto::hmac_sha256(secret, text));
}

// Takes the first entry of that name whose key is text; one without it is passed over and the
// search goes on.
std::string service_key(const Json& keys) {
  if (!keys.is_array()) throw Error("Hosted keys unavailable");
  for (const Json& key : keys)
    if (text_of(key, "name") == "service_role")
      if (const auto text = text_of(key, "api_key")) return *text;
  throw Error("Hosted service key unavailable");
}

Json selected_secrets(const Json& all, const std::vector<std::string>& names) {
  if (!all.is_array()) throw Error("Hosted function secret inventory unavailable");
  std::vector<Json> selected;
  for (const Json& secret : all)
    if (const auto name = text_of(secret, "name"); name && std::ranges::count(names, *name))
      selected.push_back(secret);
  // Only entries with a name get here, so it can be dereferenced. Sorting makes two inventories
  // comparable whatever order the platform lists them in. A selected name that it doesn't list is
  // simply absent.
  std::ranges::stable_sort(selected, {}, [](const Json& secret) { return *text_of(secret, "name"); });
  return selected;
}

}  // namespace

Task<Destination> reach_destination(std::shared_ptr<projects::Manager> manager, std::string connection) {
  const hosted::Reached reached = co_await hosted::reach(manager, std::move(connection));
  const std::string& project_ref = reached.connection.project_ref;
  co_return co_await blocking([&] {
    const hosted::Platform platform = hosted::read_platform(*manager);
    return Destination{
        .connection = reached.connection,
        .client = hosted::ManagementClient(platform, reached.credentials.access_token),
        .by_account = reached.credentials.oauth_account_id.has_value(),
        .database = hosted_database(*manager, project_ref, reached.credentials.database_url),
        .storage_url = "https://" + project_ref + "." + platform.project_domain + "/storage/v1"};
  });
}

Task<HostedSettings> read_settings(const Destination& destination, const Selection& selection) {
  const std::string project = "/projects/" + destination.connection.project_ref;
  const hosted::ManagementClient& client = destination.client;
  const Json described = co_await client.get(project);
  // Asked first, so that a project that isn't ready costs no further requests.
  if (text_of(described, "status") != "ACTIVE_HEALTHY") throw Error("Hosted project is not ready");
  HostedSettings settings;
  settings.auth = co_await client.get(project + "/config/auth");
  settings.functions = co_await client.get(project + "/functions");
  if (!selection.function_secrets.empty())
    settings.function_secrets =
        selected_secrets(co_await client.get(project + "/secrets"), selection.function_secrets);
  // Stays empty for accounts and for moves without files. Otherwise a missing, negative or textual
  // limit is an error and isn't taken for no limit.
  if (selection.files && !destination.by_account) {
    const Json storage = co_await client.get(project + "/config/storage");
    const Json limit = storage.is_object() ? storage.value("fileSizeLimit", Json()) : Json();
    if (!limit.is_number_unsigned()) throw Error("Destination file-size limit unavailable");
    settings.largest_file = limit.get<std::uint64_t>();
  }
  co_return settings;
}

Task<> check_ownership(const Destination& destination, std::string owner) {
  const std::string project = "/projects/" + destination.connection.project_ref;
  Json api;
  try {
    api = co_await destination.client.get(project + "/postgrest");
  } catch (const Error&) {  // told below
  }
  // A failed request leaves `api` null and the secret empty, so it ends in the same message as a
  // secret that is too short.
  const std::string secret = text_of(api, "jwt_secret").value_or("");
  if (secret.size() < 32 || secret.size() > 8192)
    throw Error(
        "Voveraze did not provide the signing credential needed to preserve file owners. Reconnect with Data "
        "API read "
        "and secret-read access, or use a personal access token.");
  const std::string key = service_key(co_await destination.client.get(project + "/api-keys"));
  if (!is_uuid(lower_case(owner))) throw Error("File owner is not a valid Auth user ID");

  // The proof is a real request signed for this owner. Only a status from 200 to 299 passes; no
  // answer at all gets a message of its own.
  https::Request request = {.url = destination.storage_url + "/bucket"};
  request.headers.set("authorization", "Bearer " + owner_token(secret, owner));
  request.headers.set("apikey", key);
  int status = 0;
  try {
    status = (co_await https::send(std::move(request))).status;
  } catch (const Error&) {
    throw Error("Cannot verify destination file-ownership support");
  }
  if (status < 200 || status > 299) throw Error("Storage request failed (" + std::to_string(status) + ")");
}

Task<bool> is_empty(const Reader& reader) {
  // Builds one more condition for the query: something in `public` that no extension brought
  // along. pg_depend marks the members of an extension with deptype 'e', so a function that came
  // with one doesn't count, while one that a user wrote does.
  const auto own = [](const std::string& catalog, const std::string& schema) {
    return " OR EXISTS(SELECT 1 FROM " + catalog + " o JOIN pg_namespace n ON n.oid=o." + schema +
           " WHERE n.nspname='public' AND NOT EXISTS(SELECT 1 FROM pg_depend d WHERE d.classid='" + catalog +
           "'::regclass AND d.objid=o.oid AND d.deptype='e'))";
  };
  const Json answer = co_await reader.ask(
      "SELECT to_json(NOT (EXISTS(SELECT 1 FROM auth.users) OR EXISTS(SELECT 1 FROM storage.buckets) OR "
      "EXISTS(SELECT 1 "
      "FROM storage.objects) OR EXISTS(SELECT 1 FROM pg_namespace n WHERE n.nspname<>'public' AND " +
      is_application() + ")" + own("pg_class", "relnamespace") + own("pg_proc", "pronamespace") +
      own("pg_type", "typnamespace") +
      " OR EXISTS(SELECT 1 FROM pg_policies WHERE schemaname IN ('auth','storage'))))");
  // Any answer but true counts as not empty.
  co_return answer == true;
}

}  // namespace kivo::migrations
