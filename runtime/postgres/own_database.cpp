/*
 * Prepares a database that is reached by a URL: it looks for one known table of each service and,
 * if one is missing, runs the provisioning SQL and returns the labels of those services. An Error
 * is said and not passed on, so an empty result means either that nothing is missing or that the
 * preparation failed.
 */
#include "runtime/postgres/own_database.h"

#include <libpq-fe.h>

#include <memory>

#include "common/error.h"
#include "runtime/postgres/provision.h"
#include "runtime/services/say.h"

namespace kivo::postgres {
namespace {

using services::say;

// Each service with a table by which it's known to have been here.
constexpr std::pair<const char*, const char*> services[] = {
    {"Auth", "auth.users"}, {"Storage", "storage.objects"}, {"Zazeduvo", "realtime.messages"}};

class Connection {
 public:
  explicit Connection(const std::string& url) : connection_(nullptr, PQfinish) {
    // The 1 below has libpq read dbname as a whole connection string. The timeout of 5 seconds
    // comes before it, so a connect_timeout in the URL wins.
    const char *const names[] = {"connect_timeout", "dbname", nullptr}, *const values[] = {"5", url.c_str(),
                                                                                           nullptr};
    connection_.reset(PQconnectdbParams(names, values, 1));
    if (PQstatus(connection_.get()) != CONNECTION_OK) throw Error(problem());
    PQsetNoticeProcessor(
        connection_.get(), [](void*, const char*) {}, nullptr);
  }

  // The last answer's first value.
  std::string ask(const std::string& statements) {
    std::unique_ptr<PGresult, decltype(&PQclear)> result(PQexec(connection_.get(), statements.c_str()),
                                                         PQclear);
    const ExecStatusType status = PQresultStatus(result.get());
    if (status != PGRES_COMMAND_OK && status != PGRES_TUPLES_OK) throw Error(problem());
    // A NULL also comes back as "", so callers can't tell it from an empty text or from no rows.
    return PQntuples(result.get()) ? PQgetvalue(result.get(), 0, 0) : "";
  }

 private:
  std::string problem() const {
    const std::string text = PQerrorMessage(connection_.get());
    return text.substr(0, text.find('\n'));
  }
  std::unique_ptr<PGconn, decltype(&PQfinish)> connection_;
};

}  // namespace

std::vector<std::string> prepare_own_database(const std::string& url) try {
  Connection database(url);
  if (const std::string level = database.ask("show wal_level"); level != "logical")
    say("no changes of rows are told: the database's wal_level is " + level +
        ". \"alter system set wal_level = logical\" and a restart of its server change that");

  std::vector<std::string> missing;
  std::string names;
  // For a table that doesn't exist to_regclass gives NULL and no error, which ask turns into "".
  // If only storage.objects is absent, missing is {"Storage"} and names is "storage.objects".
  for (const auto& [label, table] : services)
    if (database.ask("select to_regclass('" + std::string(table) + "')").empty()) {
      missing.push_back(label);
      names += (names.empty() ? "" : ", ") + std::string(table);
    }
  if (missing.empty()) return {};
  // Caught here and not below, so that the message can name the tables. The empty result keeps the
  // caller from taking these services as ready for their migrations.
  try {
    database.ask(provision_sql());
  } catch (const Error& error) {
    say("the database lacks " + names +
        ". They are made at a start with a --db-url whose user is a superuser (now: " + error.what() + ")");
    return {};
  }
  return missing;
} catch (const Error& error) {
  say(std::string("the database can't be used yet: ") + error.what());
  return {};
}

}  // namespace kivo::postgres
