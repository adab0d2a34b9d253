#include "runtime/run/checks.h"

#include <algorithm>
#include <boost/url/parse.hpp>
#include <boost/url/url.hpp>
#include <cstdlib>

#include "common/error.h"
#include "common/http/url.h"
#include "common/password.h"
#include "common/text.h"
#include "runtime/postgres/data_dir.h"
#include "runtime/run/paths.h"

namespace kivo::run {
namespace {

bool is_origin(const std::string& text) {
  auto url = boost::urls::parse_uri(text);
  return url && (url->scheme() == "http" || url->scheme() == "https") && !url->encoded_host().empty() &&
         !url->has_userinfo() && !url->has_query() && !url->has_fragment() &&
         (url->encoded_path().empty() || url->encoded_path() == "/");
}

void check_jwt_secret(const std::string& secret) {
  if (count_characters(secret) < 32) throw Error("--jwt-secret must be at least 32 characters");
  if (secret.find_first_of(std::string_view("\0\r\n", 3)) != secret.npos)
    throw Error("--jwt-secret must not hold a zero byte or a line break");
}

// Not all of the services see to that themselves.
std::string with_prepared_password(const std::string& url) {
  const auto parsed = boost::urls::parse_uri(url);
  if (!parsed || prepared_password(parsed->password()) == parsed->password()) return url;
  boost::urls::url prepared(*parsed);
  return prepared.set_password(prepared_password(parsed->password())).buffer();
}

// The services would go on without the encryption that it asks for.
void check_encryption(const char* option, const std::string& url) {
  const size_t query = url.find('?');
  if (query == url.npos) return;
  const std::string mode = http::form_value(url.substr(query + 1), "sslmode").value_or("disable");
  if (mode != "disable" && mode != "allow" && mode != "prefer")
    throw Error(std::string(option) + " has sslmode=" + mode +
                ", but the services speak no TLS with a database: set sslmode=disable");
}

ExternalDatabase external_database(const Options& options) {
  const std::pair<const char*, bool> embedded[] = {
      {"--data-dir", options.data_dir.has_value()},
      {"--db-listen", options.db_listen.has_value()},
      {"--db-password", options.db_password.has_value()},
      {"--db-tls-cert", options.db_tls_cert.has_value()},
      {"--db-tls-key", options.db_tls_key.has_value()},
      {"--db-idle-stop", options.db_idle_stop.has_value()},
  };
  for (auto [name, given] : embedded)
    if (given)
      throw Error(std::string(name) + " configures the embedded database, which runs without --db-url");
  auto url = [&](const char* name, const std::optional<std::string>& own) {
    const std::string& given = own ? *own : *options.db_url;
    check_encryption(own ? name : "--db-url", given);
    return with_prepared_password(given);
  };
  return {url("--auth-db-url", options.auth_db_url), url("--postgrest-db-url", options.postgrest_db_url),
          url("--realtime-db-url", options.realtime_db_url), url("--storage-db-url", options.storage_db_url)};
}

void check_listener(const Address& address, const Options& options) {
  if (address.is_loopback()) return;
  const std::string refusal = "--db-listen " + address.text() + " is not a loopback address: it needs ";
  if (!options.db_tls_cert)
    throw Error(refusal +
                "--db-tls-cert and --db-tls-key, as clients that are not on this machine must use TLS");
  if (!options.db_password) throw Error(refusal + "a --db-password of your own, other than the default");
}

// Auth would query the database in the background, which would then never be idle.
void check_index_worker() {
  for (const char* name :
       {"AUTHD_INDEX_WORKER_ENSURE_USER_SEARCH_INDEXES_EXIST", "AUTHD_INDEX_WORKER_MAX_USERS_THRESHOLD"}) {
    const char* value = std::getenv(name);
    if (value && *value)
      throw Error(
          std::string(name) +
          " starts auth's index worker, which queries the database in the background and would keep it from "
          "ever being idle: unset it, or set --db-idle-stop to off");
  }
}

EmbeddedDatabase embedded_database(const Options& options) {
  if (options.auth_db_url || options.postgrest_db_url || options.realtime_db_url || options.storage_db_url)
    throw Error(
        "--auth-db-url, --postgrest-db-url, --realtime-db-url and --storage-db-url refine --db-url, which is "
        "missing");

  EmbeddedDatabase database{.password = options.db_password};
  if (auto directory = options.data_dir ? options.data_dir : user_data_dir("db"))
    database.data_dir = *directory;
  else
    throw Error("set --data-dir or HOME: there is no default directory for the database");
  if (database.password) {
    if (database.password->empty()) throw Error("--db-password must not be empty");
    within("--db-password", [&] { postgres::check_password_text(*database.password); });
  }
  if (options.db_tls_cert.has_value() != options.db_tls_key.has_value())
    throw Error("--db-tls-cert and --db-tls-key go together: give both or neither");
  if (options.db_tls_cert) database.tls = proxy::load_db_tls(*options.db_tls_cert, *options.db_tls_key);
  database.listen = options.db_listen.value_or(DatabaseListen{Address{"127.0.0.1", 54322}}).address;
  if (database.listen) check_listener(*database.listen, options);
  database.idle_limit = options.db_idle_stop.value_or(std::chrono::minutes(5));
  if (database.idle_limit) check_index_worker();
  return database;
}

}  // namespace

Database check_options(const Options& options) {
  if (options.public_url && !is_origin(*options.public_url))
    throw Error("--public-url must be an http(s) origin without credentials, query or path");
  check_jwt_secret(*options.jwt_secret);
  if (options.db_url) return external_database(options);
  return embedded_database(options);
}

}  // namespace kivo::run
