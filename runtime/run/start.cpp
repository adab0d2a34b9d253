/*
 * Binds the ports of a run, starts the embedded database or takes over the URLs of an external
 * one, and builds the table of services on top. Results are handed on through two records:
 * `Started`, which the caller gets, and `Surroundings`, a local that gathers what services and
 * apps are told. Steps fill in what later ones read, so their order in `start` matters: the HTTP
 * port, the database, the certificates, the service table, the routes.
 */
#include "runtime/run/start.h"

#include <cstdlib>
#include <string>
#include <utility>

#include "common/error.h"
#include "common/password.h"
#include "common/text.h"
#include "runtime/compute/apps.h"
#include "runtime/postgres/data_dir.h"
#include "runtime/postgres/own_database.h"
#include "runtime/postgres/package.h"
#include "runtime/postgres/urls.h"
#include "runtime/run/environments.h"
#include "runtime/run/paths.h"
#include "runtime/run/test_hooks.h"
#include "runtime/services/say.h"

namespace kivo::run {
namespace {

using services::say;

// One who listens on all addresses is reached on each.
Address reached_from_here(const Address& listening) {
  if (listening.host == "0.0.0.0") return {"127.0.0.1", listening.port};
  if (listening.host == "::") return {"::1", listening.port};
  return listening;
}

std::string auth_url(const Options& options, const Address& listening) {
  std::string origin = options.public_url.value_or("http://" + listening.text());
  if (!options.public_url && (listening.host == "0.0.0.0" || listening.host == "::"))
    origin = "http://localhost:" + std::to_string(listening.port);
  while (origin.ends_with('/')) origin.pop_back();
  return origin + "/auth/v1";
}

TestHooks read_test_hooks() {
  // An unset variable gives null, which is read as an empty text: no faults.
  const char* text = std::getenv("KIVO_TEST_TIER");
  return parse_test_hooks(text ? text : "");
}

// The ports where people and their programs reach the database.
std::vector<proxy::SqlPort> listen(const EmbeddedDatabase& database,
                                   const std::optional<DesktopSettings>& desktop) {
  std::map<std::string, proxy::SessionSettings> wanted;  // by address
  if (desktop) wanted = desktop->db_ports;
  const std::string main = database.listen ? database.listen->text() : "";
  // An entry from the desktop settings stays as it is, so a main address that is listed there too
  // keeps its session settings and is bound once.
  if (database.listen) wanted.try_emplace(main);
  std::vector<proxy::SqlPort> ports;
  for (const auto& [address, settings] : wanted)
    within("--db-listen " + address, [&] {
      ports.push_back({.name = address == main ? "postgres" : "",
                       .listener = http::Listener(parse_address(address)).release(),
                       .access = {.tls = database.tls, .settings = settings}});
    });
  return ports;
}

// Starts the database, which takes a moment, and notes how services and apps will reach it.
void start_database(Executor loop, const EmbeddedDatabase& database,
                    const std::optional<std::filesystem::path>& cache_dir, const TestHooks& hooks,
                    bool with_apps, Started& run, Surroundings& surroundings) {
  if (!postgres::bundled()) throw Error("this build does not bundle Postgres: pass --db-url");
  // A reference into `run`: the port for apps, added further down, lands in the same list. Binding
  // comes before the data directory is prepared, so an address that is in use ends the start
  // before that.
  std::vector<proxy::SqlPort>& ports = run.ports.sql = listen(database, surroundings.desktop);

  auto [data_dir, lock] = within("--data-dir", [&] { return postgres::prepare_data_dir(database.data_dir); });
  if (!is_utf8(data_dir.string())) throw Error("the data directory's path is not UTF-8");
  // Without a given password the one kept for the data directory is used, so the directory has to
  // be prepared by now.
  const std::string password =
      database.password ? prepared_password(*database.password) : postgres::kept_password(data_dir);
  http::Listener listener{Address{}};
  // Read before the socket is released to the tier; the URLs and the proxied ports below need this
  // number.
  const std::uint16_t port = listener.address().port;
  run.data_dir = surroundings.data_dir = data_dir;
  run.tier = std::make_unique<postgres::Tier>(loop, postgres::Tier::Settings{
                                                        .data_dir = data_dir,
                                                        .jwt_secret = surroundings.jwt_secret,
                                                        .password = password,
                                                        .listener = listener.release(),
                                                        .lock = std::move(lock),
                                                        .cache_dir = cache_dir,
                                                        .idle_limit = database.idle_limit,
                                                        .faults = hooks.tier,
                                                    });
  surroundings.database_password = password;
  // Apps get a listener of their own among the proxied ports, with access set by
  // `compute::users()`, and are told its address instead of the tier's port.
  if (with_apps) {
    http::Listener apps{Address{}};
    surroundings.database = apps.address();
    ports.push_back({.name = "", .listener = apps.release(), .access = {.users = compute::users()}});
  }
  // Has to follow both the making of the tier and the adding of the port for apps, or an entry
  // would lack its state and inner port.
  for (proxy::SqlPort& each : ports) each.database = run.tier->state(), each.inner_port = port;
  run.tier->start();

  // The services connect to the tier's own listener, not to the ports in `run.ports.sql`. The four
  // roles share one password.
  auto url = [&](const char* role) { return postgres::role_database_url(role, password, port); };
  surroundings.urls = {url("voveraze_auth_admin"), url("authenticator"), url("voveraze_admin"),
                       url("voveraze_storage_admin")};
}

}  // namespace

Started start(Executor loop, const Options& options, const Database& database,
              const std::optional<DesktopSettings>& desktop) {
  compute::check_names(options.compute_apps, options.compute_env);
  // The HTTP port is bound first, because the auth URL and the proxy's address below are made from
  // the address of the bound listener.
  Started run{.data_dir = {},
              .tier = {},
              .unprepared = {},
              .table = {},
              .ports = {.http = http::Listener(options.listen)}};
  const auto cache_dir = find_cache_dir(options.cache_dir);
  if (cache_dir) within("--cache-dir", [&] { check_dir(*cache_dir); });

  TestHooks hooks;
  // `options.jwt_secret` must hold a value by now.
  Surroundings surroundings{.jwt_secret = *options.jwt_secret,
                            .auth_url = auth_url(options, run.ports.http.address()),
                            .site_url = options.site_url,
                            .desktop = desktop,
                            .proxy = reached_from_here(run.ports.http.address())};
  // With an external database `run.tier` and `run.data_dir` stay empty, and the test hooks aren't
  // read: a malformed KIVO_TEST_TIER stops only a run with the embedded one.
  if (auto external = std::get_if<ExternalDatabase>(&database)) {
    surroundings.urls = *external;
    run.unprepared = postgres::prepare_own_database(external->realtime);
  } else {
    hooks = read_test_hooks();
    start_database(loop, std::get<EmbeddedDatabase>(database), cache_dir, hooks,
                   !options.compute_apps.empty(), run, surroundings);
  }
  surroundings.certificates = find_certificates();
  // `Settings` refers to `options` and `surroundings` instead of copying them, and `surroundings`
  // ends with this function, so the table mustn't keep those references beyond its constructor.
  // What the services are told has to be complete before this point.
  run.table = std::make_unique<ServiceTable>(
      loop, ServiceTable::Settings{options, surroundings, run.tier ? run.tier->state() : nullptr, cache_dir,
                                   hooks});
  run.ports.routes = run.table->routes();
  if (desktop) run.ports.desktop_token = desktop->gateway_token;
  return run;
}

}  // namespace kivo::run
