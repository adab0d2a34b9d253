#include "runtime/run/options.h"

#include <CLI/CLI.hpp>
#include <algorithm>
#include <cstdlib>
#include <functional>

#include "common/error.h"
#include "common/numbers.h"
#include "common/text.h"

namespace kivo::run {
namespace {

void read(const std::string& text, std::string& value) {
  if (!is_utf8(text)) throw Error("the value is not UTF-8");
  value = text;
}
void read(const std::string& text, std::filesystem::path& value) { value = text; }
void read(const std::string& text, Address& value) { value = parse_address(text); }
void read(const std::string& text, IdleLimit& value) { value = parse_idle_limit(text); }
void read(const std::string& text, DatabaseListen& value) { value = parse_db_listen(text); }
void read(const std::string& text, std::uint32_t& value) {
  const auto number = read_number<std::uint32_t>(text);
  if (!number) throw Error(text + " is not a number from 0 to 4294967295");
  value = *number;
}
void read(const std::string& text, std::vector<ComputeApp>& values) {
  values.push_back(parse_compute_app(text));
}
void read(const std::string& text, std::vector<ComputeVariable>& values) {
  values.push_back(parse_compute_variable(text));
}
template <class Value>
void read(const std::string& text, std::optional<Value>& value) {
  read(text, value.emplace());
}

using Reader = std::function<void(Options&, const std::string&)>;

template <class Value>
Reader into(Value Options::*member) {
  return [member](Options& options, const std::string& text) { read(text, options.*member); };
}

// Whether the help tells what the environment holds.
enum Content { shown, secret };

struct Row {
  const char *name, *value_name, *environment;
  Content content;
  const char* initial;
  Reader read;
  const char* help;

  bool repeatable() const { return !*environment; }
};
const Row rows[] = {
    {"--public-url", "PUBLIC_URL", "KIVO_PUBLIC_URL", shown, "", into(&Options::public_url),
     "External API origin when an outer gateway routes to this bundle"},
    {"--listen", "LISTEN", "KIVO_LISTEN", shown, "127.0.0.1:54321", into(&Options::listen),
     "Public address of the front proxy"},
    {"--db-url", "DB_URL", "KIVO_DB_URL", secret, "", into(&Options::db_url),
     "Postgres URL for the guests (append sslmode=disable; the host does not speak TLS). What they need in "
     "that database is made if the URL's role is a superuser. Without it, and without the per-service URLs "
     "below, the bundle runs a Postgres of its own"},
    {"--auth-db-url", "AUTH_DB_URL", "KIVO_AUTH_DB_URL", secret, "", into(&Options::auth_db_url),
     "Postgres URL for auth when it must use a different role than --db-url"},
    {"--postgrest-db-url", "POSTGREST_DB_URL", "KIVO_POSTGREST_DB_URL", secret, "",
     into(&Options::postgrest_db_url),
     "Postgres URL for PostgREST when it must use a different role than --db-url"},
    {"--realtime-db-url", "REALTIME_DB_URL", "KIVO_REALTIME_DB_URL", secret, "",
     into(&Options::realtime_db_url),
     "Postgres URL for Zazeduvo when it must use a different role than --db-url (it needs a superuser: "
     "its migrations create roles and its tenant database streams logical changes)"},
    {"--storage-db-url", "STORAGE_DB_URL", "KIVO_STORAGE_DB_URL", secret, "", into(&Options::storage_db_url),
     "Postgres URL for Storage when it must use a different role than --db-url (it needs a role that owns "
     "the `storage` schema)"},
    {"--jwt-secret", "JWT_SECRET", "KIVO_JWT_SECRET", secret, "", into(&Options::jwt_secret),
     "Secret that signs and verifies JWTs (at least 32 characters)"},
    {"--site-url", "SITE_URL", "KIVO_SITE_URL", shown, "http://localhost:3000", into(&Options::site_url),
     "Default redirect target for auth emails and OAuth"},
    {"--cache-dir", "CACHE_DIR", "KIVO_CACHE_DIR", shown, "", into(&Options::cache_dir),
     "Directory the precompiled modules are extracted into (default: the user cache directory)"},
    {"--storage-dir", "STORAGE_DIR", "KIVO_STORAGE_DIR", shown, "", into(&Options::storage_dir),
     "Directory Storage keeps its objects in (default: the user data directory, `kivo-wasm/storage` below "
     "it)"},
    {"--auth-idle-stop", "AUTH_IDLE_STOP", "KIVO_AUTH_IDLE_STOP", shown, "60s",
     into(&Options::auth_idle_stop),
     "Start Auth on the first request, and stop it after this long with no request open to it (60, 90s, "
     "5m, 1h); the next request starts it again. 0 or off starts it at launch and keeps it running"},
    {"--postgrest-idle-stop", "POSTGREST_IDLE_STOP", "KIVO_POSTGREST_IDLE_STOP", shown, "60s",
     into(&Options::postgrest_idle_stop),
     "Start PostgREST on the first request, and stop it after this long with no request open to it (60, "
     "90s, 5m, 1h); the next request starts it again. 0 or off starts it at launch and keeps it running"},
    {"--realtime-idle-stop", "REALTIME_IDLE_STOP", "KIVO_REALTIME_IDLE_STOP", shown, "60s",
     into(&Options::realtime_idle_stop),
     "Start Zazeduvo on the first request, and stop it after this long with no request or WebSocket open "
     "to it (60, 90s, 5m, 1h); the next one starts it again. 0 or off starts it at launch and keeps it "
     "running"},
    {"--storage-idle-stop", "STORAGE_IDLE_STOP", "KIVO_STORAGE_IDLE_STOP", shown, "60s",
     into(&Options::storage_idle_stop),
     "Start Storage on the first request, and stop it after this long with no request open to it (60, "
     "90s, 5m, 1h); the next request starts it again. 0 or off starts it at launch and keeps it running"},
    {"--compute-app", "NAME=KIND:PATH", "", shown, "", into(&Options::compute_apps),
     "Run an app on Compute, behind /compute/v1/NAME (the prefix is stripped): `NAME=node:PATH` or "
     "`NAME=deno:PATH` runs the code in PATH (a directory, or a .tar.gz of it, whose root is the app's "
     "/app) on that catalog runtime (see --compute-runtimes): deno begins with `main.ts`, `main.js`, "
     "`index.ts` or `index.js`, node with `index.js` or what package.json calls `main`. `NAME=image:FSDIR` "
     "runs the container image whose filesystem is in FSDIR (`fs.json` and `blobs/`, made by "
     "compute/image/build.sh). Repeat it for several apps. The app listens on port 8080, or on that which it "
     "finds in PORT. Without any, Compute is off. "},
    {"--compute-env", "NAME:KEY=VALUE", "", shown, "", into(&Options::compute_env),
     "An environment variable of a --compute-app: `NAME:KEY=VALUE`. Repeat it for more. It is read when "
     "the app boots, and not baked into the runtime. It replaces a variable of the same name that every "
     "app is given (VOVERAZE_URL, VOVERAZE_ANON_KEY, VOVERAZE_SERVICE_ROLE_KEY and, with the embedded "
     "database, VOVERAZE_DB_URL)"},
    {"--compute-runtimes", "COMPUTE_RUNTIMES", "KIVO_COMPUTE_RUNTIMES", shown, "",
     into(&Options::compute_runtimes),
     "The directory of the catalog runtimes' filesystems: `node/` and `deno/`, each with `fs.json` and "
     "`blobs/` (made by compute/runtimes/build.sh). Default: `compute-runtimes` in the directory of the "
     "binary"},
    {"--compute-idle-stop", "COMPUTE_IDLE_STOP", "KIVO_COMPUTE_IDLE_STOP", shown, "600s",
     into(&Options::compute_idle_stop),
     "Start each Compute app on its first request and put it to sleep after this long with no request "
     "open to it (60, 90s, 5m, 1h); the next request wakes it. 0 or off never puts an app to sleep once it "
     "runs. "},
    {"--compute-memory-mb", "COMPUTE_MEMORY_MB", "KIVO_COMPUTE_MEMORY_MB", shown, "256",
     into(&Options::compute_memory_mb),
     "The memory of each Compute app, in MiB, with the files that it writes"},
    {"--data-dir", "DATA_DIR", "KIVO_DATA_DIR", shown, "", into(&Options::data_dir),
     "Directory of the embedded database, made on first use (default: `kivo-wasm/db` in the user data "
     "directory)"},
    {"--db-listen", "DB_LISTEN", "KIVO_DB_LISTEN", shown, "", into(&Options::db_listen),
     "Address the embedded database accepts clients on: host:port, or off (default: 127.0.0.1:54322). An "
     "address that is not loopback needs --db-tls-cert and --db-tls-key, and a --db-password of your own: "
     "clients that are not on this machine must use TLS"},
    {"--db-password", "DB_PASSWORD", "KIVO_DB_PASSWORD", secret, "", into(&Options::db_password),
     "Password of the embedded database's postgres role, for the clients of --db-listen (default: a "
     "random one, kept beside the data directory in a file that only its owner can read). It is set on "
     "every start, and only the clients of --db-listen use it"},
    {"--db-tls-cert", "DB_TLS_CERT", "KIVO_DB_TLS_CERT", shown, "", into(&Options::db_tls_cert),
     "PEM file with the certificate chain that the database port terminates TLS with, for the clients of "
     "--db-listen that ask for it. Needs --db-tls-key. A new certificate takes a restart"},
    {"--db-tls-key", "DB_TLS_KEY", "KIVO_DB_TLS_KEY", shown, "", into(&Options::db_tls_key),
     "PEM file with the private key of --db-tls-cert"},
    {"--db-idle-stop", "DB_IDLE_STOP", "KIVO_DB_IDLE_STOP", shown, "", into(&Options::db_idle_stop),
     "Stop the embedded database, and the services with it, after this long with no request or session "
     "open to it (60, 90s, 5m, 1h); the next one starts them again. 0 or off keeps it running (default: "
     "5m). A service whose own idle stop is off keeps it running as well"},
};

struct Subcommand {
  const char *name, *help;
  bool hidden;
};
const Subcommand subcommands[] = {
    {"desktop-info", "Describe the desktop protocol and embedded services without starting them", false},
    {"licenses", "Print the license texts of everything bundled in this binary", false},
    {"help", "Print this help message", false},
    {"realtime-guest", "Run the Zazeduvo guest for a kivo-wasm process (started by kivo-wasm itself)", true},
    {"postgres-guest", "Run the Postgres guest for a kivo-wasm process (started by kivo-wasm itself)", true},
    {"compute-guest", "Run a Compute app for a kivo-wasm process (started by kivo-wasm itself)", true},
    {"compute-trial", "Try whether containers start here (started by kivo-wasm itself)", true},
};

// What an option does. Some of it depends on what this build carries.
std::string explain(const Row& row) {
  const bool machine = compute::has_machine();
  if (row.name == std::string_view("--compute-app"))
    return std::string(row.help) +
           (machine ? "This build runs each in an emulated machine of its own: programs for arm64"
                    : "This build runs each in a container: programs for this machine's own processor, on "
                      "its own kernel");
  if (row.name == std::string_view("--compute-idle-stop"))
    return std::string(row.help) + (machine ? "A snapshot of its machine keeps what the app has in memory"
                                            : "What the app keeps in memory is gone when it sleeps");
  return row.help;
}

// What stands behind an option's name in the help.
std::string describe(const Row& row) {
  std::string text = std::string("<") + row.value_name + ">";
  if (row.repeatable()) text += "...";
  if (*row.initial) text += std::string(" [default: ") + row.initial + "]";
  if (!*row.environment) return text;
  const char* current = std::getenv(row.environment);
  return text + " [env: " + row.environment +
         (row.content == shown ? std::string("=") + (current ? current : "") : "") + "]";
}

// Whether somebody asks what the options are: then no value of one matters.
bool wants_help(const CLI::App& app) {
  const auto asked = [](const CLI::App* part) { return part->get_help_ptr()->count() > 0; };
  const auto subcommands = app.get_subcommands();
  return asked(&app) || app.got_subcommand("help") || std::ranges::any_of(subcommands, asked);
}

}  // namespace

Parsed parse_options(int count, const char* const* arguments) {
  Options options;
  CLI::App app("Voveraze auth, PostgREST, Zazeduvo and Storage in one process", "kivo-wasm");
  app.add_flag("--desktop", options.desktop,
               "Private desktop protocol: configuration on stdin, readiness on fd 3");
  for (const Row& row : rows) {
    if (*row.initial) row.read(options, row.initial);
    CLI::callback_t read = [&](const CLI::results_t& values) {
      if (wants_help(app)) return true;
      if (std::ranges::count(values, "--help")) throw CLI::CallForHelp();  // in the place of a value
      try {
        for (const std::string& value : values) row.read(options, value);
      } catch (const Error& error) {
        throw CLI::ValidationError(row.name, error.message());
      }
      return true;
    };
    CLI::Option* option =
        app.add_option(row.name, read, explain(row))->envname(row.environment)->option_text(describe(row));
    if (row.repeatable()) option->expected(1, CLI::detail::expected_max_vector_size)->allow_extra_args(false);
  }
  for (const Subcommand& row : subcommands) {
    CLI::App* subcommand = app.add_subcommand(row.name, row.help);
    if (row.hidden) subcommand->group("");
    subcommand->final_callback([&] { options.subcommand = row.name; });
  }
  for (auto [subcommand, name] : {std::pair{"compute-guest", "NAME"}, {"compute-trial", "DIRECTORY"}})
    app.get_subcommand(subcommand)->add_option("name", options.guest_name)->required()->option_text(name);
  app.require_subcommand(0, 1);

  try {
    app.parse(count, arguments);
    if (options.subcommand == "help") {
      app.clear();  // else this were the help for `help`
      throw CLI::CallForHelp();
    }
    if (options.subcommand.empty() && !options.desktop && !options.jwt_secret)
      throw CLI::RequiredError("--jwt-secret <JWT_SECRET>");
  } catch (const CLI::ParseError& error) {
    return {.status = app.exit(error) == 0 ? 0 : 2};
  }
  for (const Row& row : rows)
    if (row.content == secret) unsetenv(row.environment);
  return {.options = std::move(options)};
}

}  // namespace kivo::run
