#include "core/moves/inspection/reader.h"

#include <libpq-fe.h>
#include <linux/tcp.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <boost/url.hpp>
#include <cstdlib>
#include <vector>

#include "common/async/abortable.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/clock.h"
#include "common/failures.h"
#include "common/print.h"
#include "core/hosted/rules.h"
#include "core/records/rules.h"
#include "core/supervision/redaction.h"

namespace kivo::moves {
namespace {

using namespace std::chrono_literals;
using Result = std::unique_ptr<PGresult, decltype(&PQclear)>;

constexpr std::size_t largest_answer = 32 << 20;

// The library would apply what users have set for their own databases: PGSERVICE, PGOPTIONS and others. They
// go before main(), while no thread reads the environment.
const bool settings_dropped = [] {
  std::vector<std::string> names;
  for (char** entry = environ; *entry; entry++)
    if (const std::string_view text = *entry; text.starts_with("PG"))
      names.emplace_back(text.substr(0, text.find('=')));
  for (const std::string& name : names) ::unsetenv(name.c_str());
  return true;
}();

// Dates, numbers and names are written alike by every server, no rule hides rows from us, and no function of
// the project's takes the place of the database's own. Nobody ends a session that waits for the other side.
constexpr const char* preparation =
    "SET search_path = pg_catalog; SET standard_conforming_strings = on; SET timezone = 'UTC'; SET datestyle "
    "= 'ISO, YMD'; SET intervalstyle = 'postgres'; SET extra_float_digits = 1; SET bytea_output = 'hex'; SET "
    "quote_all_identifiers = off; SET row_security = off; SET lock_timeout = '10s'; SET statement_timeout = "
    "'10min'; SELECT set_config(name, '0', false) FROM pg_settings WHERE name IN "
    "('idle_in_transaction_session_timeout', 'idle_session_timeout', 'transaction_timeout')";

void check(const Database& database, const Result& result) {
  const ExecStatusType status = PQresultStatus(result.get());
  if (status == PGRES_TUPLES_OK || status == PGRES_COMMAND_OK) return;
  const char* code = result ? PQresultErrorField(result.get(), PG_DIAG_SQLSTATE) : nullptr;
  throw database_error(database, code ? code : "");
}

std::uint64_t received(PGconn* connection) {
  tcp_info info = {};
  socklen_t size = sizeof info;
  ::getsockopt(PQsocket(connection), IPPROTO_TCP, TCP_INFO, &info, &size);
  return info.tcpi_bytes_received;
}

// How long somebody waits for a server, and for how much: the library keeps whatever that sends. Not at all
// once the task has been aborted.
class Patience {
 public:
  explicit Patience(const std::atomic<bool>& unwanted, std::chrono::seconds time = 70s)
      : unwanted_(unwanted), time_(time), end_(std::chrono::steady_clock::now() + time) {}

  void wait(PGconn* connection, short events) {
    if (!most_) most_ = received(connection) + 2 * largest_answer;
    pollfd socket = {.fd = PQsocket(connection), .events = events, .revents = 0};
    do {
      if (unwanted_ || std::chrono::steady_clock::now() >= end_)
        throw Error("Migration database operation timed out after " + time_span(time_));
      check_amount(connection);
    } while (::poll(&socket, 1, 500) == 0);
  }

  // Waits for the server and takes in what it sends, which may be all of it at once. False if it has gone.
  bool receive(PGconn* connection, short events) {
    wait(connection, events);
    const bool connected = PQconsumeInput(connection);
    check_amount(connection);
    return connected;
  }

 private:
  void check_amount(PGconn* connection) const {
    if (received(connection) > *most_) throw Error("The database sends more than a move can take in");
  }

  const std::atomic<bool>& unwanted_;
  const std::chrono::seconds time_;
  const std::chrono::steady_clock::time_point end_;
  std::optional<std::uint64_t> most_;  // that may have been received by then
};

// The last result, or the first error. Servers end what takes too long, but one that hangs doesn't.
Result send(PGconn* connection, const std::string& statements, Patience patience) {
  PQsendQuery(connection, statements.c_str());
  while (PQflush(connection) == 1)
    if (!patience.receive(connection, POLLIN | POLLOUT)) break;
  for (Result last(nullptr, PQclear);;) {
    while (PQisBusy(connection))
      if (!patience.receive(connection, POLLIN)) break;
    Result next(PQgetResult(connection), PQclear);
    if (!next) return last;
    const ExecStatusType status = PQresultStatus(next.get());
    if (status == PGRES_COPY_IN || status == PGRES_COPY_OUT) return next;  // which nobody here takes part in
    if (PQresultStatus(last.get()) != PGRES_FATAL_ERROR || !last) last = std::move(next);
  }
}

void run(const Database& database, PGconn* connection, const std::string& statements, Patience patience) {
  check(database, send(connection, statements, patience));
}

std::shared_ptr<PGconn> connect(const Database& database, const std::atomic<bool>& unwanted) {
  const std::string port = std::to_string(database.port), certificate = database.root_certificate;
  const bool local = certificate.empty();
  const std::pair<const char*, const char*> settings[] = {
      {"host", database.host.c_str()},
      {"port", port.c_str()},
      {"user", database.user.c_str()},
      {"password", database.password.c_str()},
      {"dbname", "postgres"},
      {"sslmode", local ? "disable" : "verify-full"},
      {"sslrootcert", local ? nullptr : certificate.c_str()},
      {"sslcert", no_file},
      {"sslcrl", no_file},
      {"gssencmode", "disable"},
      {"client_encoding", "UTF8"},
      {"keepalives_idle", "10"},
      {"keepalives_interval", "5"},
      {"keepalives_count", "3"},
      {"tcp_user_timeout", "20000"},  // then the next address has its turn
  };
  std::vector<const char*> names, values;
  for (const auto& [name, value] : settings) {
    names.push_back(name);
    values.push_back(value);
  }
  names.push_back(nullptr);
  values.push_back(nullptr);
  const std::shared_ptr<PGconn> connection(PQconnectStartParams(names.data(), values.data(), 0), PQfinish);
  PQsetNoticeProcessor(
      connection.get(), [](void*, const char*) {}, nullptr);
  Patience patience(unwanted);
  for (auto next = PGRES_POLLING_WRITING; next != PGRES_POLLING_OK; next = PQconnectPoll(connection.get())) {
    if (PQstatus(connection.get()) == CONNECTION_BAD) {
      print_reason(database, PQerrorMessage(connection.get()));
      throw database_error(database, "");
    }
    patience.wait(connection.get(), next == PGRES_POLLING_READING ? POLLIN : POLLOUT);
  }
  PQsetnonblocking(connection.get(), 1);
  run(database, connection.get(), preparation, Patience(unwanted));
  return connection;
}

Json read(const Database& database, PGconn* connection, const std::string& select, Patience patience) {
  // Measured over there, so that no answer can fill our memory.
  const std::string text =
      "WITH answer(value) AS MATERIALIZED (" + select +
      ") SELECT CASE WHEN octet_length(value::text) <= " + std::to_string(largest_answer) +
      " THEN value::text ELSE '' END FROM answer WHERE value IS NOT NULL";
  const Result result = send(connection, text, patience);
  check(database, result);
  if (PQntuples(result.get()) != 1) throw Error("Invalid migration inventory response");
  const std::string_view answer(PQgetvalue(result.get(), 0, 0), PQgetlength(result.get(), 0, 0));
  if (answer.empty()) throw Error("Migration tool output exceeds limit");
  return within("Invalid migration inventory response", [&] { return json::parse(answer); });
}

}  // namespace

Error database_error(const Database& database, const std::string& sqlstate) {
  // It has gone, ends, starts, or has no room just now.
  const bool passes =
      sqlstate.empty() || sqlstate.starts_with("08") || sqlstate.starts_with("57P") || sqlstate == "53300";
  std::string told;
  if (database.root_certificate.empty())
    told = sentence_of("own_database_failed") + (sqlstate.empty() ? "" : " (SQLSTATE " + sqlstate + ")");
  else if (sqlstate.empty())
    told = sentence_of("hosted_database_gone");
  else
    told = sentence_of("hosted_database_refused") + sqlstate + ")";
  const char* withheld = sqlstate.empty() ? "credentials and SQL" : "SQL and row contents";
  return Error(told + "; " + withheld + " were not logged", passes ? "unanswered" : "");
}

void print_reason(const Database& database, std::string_view said) {
  const std::string line(said.substr(0, said.find('\n')));
  const std::string shown = supervision::Redaction({database.password}).apply(line, 0, {});
  if (!shown.empty()) print_line("Moving to the hosted platform: " + shown.substr(0, 1000));
}

Database local_database(const records::ConnectionDetails& details) {
  return {
      .host = "127.0.0.1", .user = "postgres", .password = details.database_password, .port = details.port};
}

Database hosted_database(installation::Installation& installation, const std::string& project_ref,
                         const std::string& address) {
  const std::string checked =
      hosted::validate_database_url(hosted::read_platform(installation), project_ref, address);
  const boost::urls::url url(boost::urls::parse_uri(checked).value());
  const std::filesystem::path certificate = hosted::folder(installation) / "root.crt";
  if (!std::filesystem::is_regular_file(certificate))
    throw Error("The hosted platform's root certificate is missing; write it to " + certificate.string());
  Database database = {.host = std::string(url.encoded_host()),
                       .user = url.user(),
                       .password = url.password(),
                       .root_certificate = certificate};
  if (records::has_control_characters(database.user) || records::has_control_characters(database.password))
    throw Error("Invalid database credential");
  return database;
}

Task<> change(Database database, std::string statements) {
  co_await abortable_blocking([&](const std::atomic<bool>& unwanted) {
    const std::shared_ptr<PGconn> connection = connect(database, unwanted);
    run(database, connection.get(), "BEGIN; " + statements + "\nCOMMIT", Patience(unwanted, 600s));
  });
}

Task<Reader> Reader::open(Database database) {
  Reader reader(std::move(database));
  co_await reader.connect();
  co_return reader;
}

Task<> Reader::connect() const {
  for (int attempt = 1;; attempt++) {
    const auto failure = co_await outcome(abortable_blocking([&](const std::atomic<bool>& unwanted) {
      connection_ = kivo::moves::connect(database_, unwanted);
      run(database_, connection_.get(), "BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY",
          Patience(unwanted));
    }));
    if (!failure) co_return;
    if (attempt == 3) throw *failure;
    co_await sleep_for(attempt * 500ms);
  }
}

Task<Json> Reader::ask(std::string select, std::chrono::seconds patience) const {
  std::optional<Json> answer;
  for (int attempt = 1;; attempt++) {
    const auto failure = co_await outcome(store(abortable_blocking([&](const std::atomic<bool>& unwanted) {
                                                  return read(database_, connection_.get(), select,
                                                              Patience(unwanted, patience));
                                                }),
                                                answer));
    if (!failure) co_return std::move(*answer);
    if (failure->code() != "unanswered" || attempt == 3) throw *failure;
    co_await connect();
  }
}

}  // namespace kivo::moves
