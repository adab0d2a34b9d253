/*
 * Gathers what a plan needs to know of the hosted project. reach_destination turns a connection
 * into a client, a database and storage addresses; read_settings asks the platform's management
 * API with that client; inspect reads the database and condenses both into a Target. The
 * fingerprint in it shows later whether the project has changed since. is_empty decides whether
 * anything of the user's is already there.
 */
#include "core/moves/inspection/destination.h"

#include <algorithm>

#include "common/async/blocking.h"
#include "common/crypto.h"
#include "common/error.h"
#include "core/moves/inspection/inventory.h"
#include "core/moves/inspection/names.h"

namespace kivo::moves {
namespace {

using hosted::text_of;

// Entries without a name are passed over, and a selected name that the platform doesn't list adds
// nothing.
Json selected_secrets(const Json& all, const std::vector<std::string>& names) {
  if (!all.is_array()) throw Error("Hosted function secret inventory unavailable");
  std::vector<Json> selected;
  for (const Json& secret : all)
    if (const auto name = text_of(secret, "name"); name && std::ranges::count(names, *name))
      selected.push_back(secret);
  // Makes the result independent of the order in which the platform lists them. The dereference
  // holds because only entries with a name were taken.
  std::ranges::stable_sort(selected, {}, [](const Json& secret) { return *text_of(secret, "name"); });
  return selected;
}

}  // namespace

Task<Destination> reach_destination(std::shared_ptr<installation::Installation> installation,
                                    std::string connection) {
  const hosted::Reached reached = co_await hosted::reach(installation, std::move(connection));
  const std::string& project_ref = reached.connection.project_ref;
  // The lambda refers to reached and project_ref, which stay alive in this coroutine until it's
  // done. For the ref "abc", the API's host begins with "abc." and that for uploads with
  // "abc.storage.".
  co_return co_await blocking([&] {
    const hosted::Platform platform = hosted::read_platform(*installation);
    return Destination{
        .connection = reached.connection,
        .client = hosted::ManagementClient(platform, reached.credentials.access_token),
        .by_account = reached.credentials.oauth_account_id.has_value(),
        .database = hosted_database(*installation, project_ref, reached.credentials.database_url),
        .storage = {.address = "https://" + project_ref + "." + platform.project_domain,
                    .upload_address = "https://" + project_ref + ".storage." + platform.project_domain}};
  });
}

Task<HostedSettings> read_settings(const Destination& destination, const Selection& selection) {
  const std::string project = "/projects/" + destination.connection.project_ref;
  const hosted::ManagementClient& client = destination.client;
  const Json described = co_await client.get(project);
  // Asked first, so nothing else is read from a project that isn't up. A missing status differs
  // from the expected one, too, and throws.
  if (text_of(described, "status") != "ACTIVE_HEALTHY") throw Error("Hosted project is not ready");
  HostedSettings settings;
  settings.auth = co_await client.get(project + "/config/auth");
  settings.functions = co_await client.get(project + "/functions");
  // Secrets are requested only if some are selected; otherwise the list stays an empty array.
  if (!selection.function_secrets.empty())
    settings.function_secrets =
        selected_secrets(co_await client.get(project + "/secrets"), selection.function_secrets);
  // largest_file stays unset without files or with an account, so users of it must handle its
  // absence. A missing, negative or fractional limit throws instead of passing as no limit.
  if (selection.files && !destination.by_account) {
    const Json storage = co_await client.get(project + "/config/storage");
    const Json limit = json::member(storage, "fileSizeLimit");
    if (!limit.is_number_unsigned()) throw Error("Destination file-size limit unavailable");
    settings.largest_file = limit.get<std::uint64_t>();
  }
  co_return settings;
}

Task<Target> inspect(const Destination& destination, const HostedSettings& settings) {
  const Reader reader = co_await Reader::open(destination.database);
  const Inventory inventory = co_await reader.understood(take_inventory(reader));
  // The functions must be exactly an empty array, so null doesn't pass for none.
  const bool empty = co_await is_empty(reader) && settings.functions == Json::array();
  // A change to the database inventory, the auth settings or the functions gives another
  // fingerprint. The selected secrets and the file-size limit aren't part of it.
  const Json all = Json::array({inventory.fingerprint, settings.auth, settings.functions});
  const hosted::Connection& connection = destination.connection;
  co_return Target{.project_ref = connection.project_ref,
                   .name = connection.name,
                   .organization_slug = connection.organization_slug,
                   .region = connection.region,
                   .fingerprint = crypto::to_hex(crypto::sha256(json::to_text(all))),
                   .postgres_major = inventory.postgres_major,
                   .empty = empty};
}

Task<bool> is_empty(const Reader& reader) {
  // What came with an extension isn't anybody's own, nor are the types and functions that go with each
  // relation and type.
  const auto own = [](const std::string& catalog, const std::string& schema,
                      const std::string& condition = "true") {
    // Adds one more reason for not being empty: an object in public that meets the condition. In
    // pg_depend, 'e' marks members of an extension and 'i' what PostgreSQL made as part of another
    // object. So an extension's view doesn't count, but a table of one's own does.
    return " OR EXISTS(SELECT 1 FROM " + catalog + " o JOIN pg_namespace n ON n.oid=o." + schema +
           " WHERE n.nspname='public' AND " + condition +
           " AND NOT EXISTS(SELECT 1 FROM pg_depend d WHERE d.classid='" + catalog +
           "'::regclass AND d.objid=o.oid AND d.deptype IN ('e','i')))";
  };
  // One hit is enough to make the answer false. An application schema besides public counts even
  // with nothing in it, and so does a policy on the auth or storage tables.
  const Json answer = co_await reader.ask(
      "SELECT to_json(NOT (EXISTS(SELECT 1 FROM auth.users) OR EXISTS(SELECT 1 FROM storage.buckets) OR "
      "EXISTS(SELECT 1 FROM storage.objects) OR EXISTS(SELECT 1 FROM pg_namespace n WHERE "
      "n.nspname<>'public' AND " +
      is_application() + ")" + own("pg_class", "relnamespace", "o.relkind IN ('r','p','v','m','f','S')") +
      own("pg_proc", "pronamespace") + own("pg_type", "typnamespace") +
      " OR EXISTS(SELECT 1 FROM pg_policies WHERE schemaname IN ('auth','storage'))))");
  // Only a plain true means empty; any other answer is taken as not empty.
  co_return answer == true;
}

}  // namespace kivo::moves
