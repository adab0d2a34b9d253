#include "service/studio/queries.h"

#include <map>
#include <mutex>
#include <vector>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/error.h"
#include "common/utf8.h"
#include "service/studio/reader_role.h"
#include "service/studio/rows.h"
#include "service/studio/sql_parser.h"

namespace kivo::studio {

using namespace std::chrono_literals;
using projects::DatabaseError;

namespace {

constexpr std::size_t largest_text = 16 << 20;

// The server's own limits, which hold when we are no longer there to end a statement. Without the last
// setting a quoted text could end where we don't expect it.
constexpr const char* settings =
    "-c statement_timeout=30000 -c transaction_timeout=0 -c idle_in_transaction_session_timeout=30000 "
    "-c standard_conforming_strings=on";

void check_text(const std::string& sql) {
  if (sql.size() > largest_text || trim(sql).empty()) throw Error("SQL must contain 1 byte to 16 MiB");
  if (sql.find('\0') != sql.npos) throw Error("SQL must not contain a zero byte");
}

void check_read_only(const std::string& sql) {
  if (statement_kinds(sql) != std::vector<std::string>{"SelectStmt"})
    throw Error("Read-only SQL must be a single SELECT statement");
}

// Awaits the task for `limit` at most; an Error with that message and code says that it took longer.
template <class T>
Task<T> in_time(Duration limit, Task<T> task, const char* message, const char* code) {
  try {
    co_return co_await at_most(limit, std::move(task));
  } catch (const Error& error) {
    if (error.code() != "timed_out") throw;
  }
  throw Error(message, code);
}

// Gives the rows, or throws once the session is ready for another text.
Task<std::string> collect(DatabaseSession& session, const std::string& sql, Access access) {
  access == Access::write ? co_await session.begin(sql) : co_await session.begin_single(sql);
  Rows rows;
  std::optional<DatabaseError> refusal;
  while (true) {
    const auto message = session.arrived();
    if (!message) {
      constexpr std::size_t notice = 1 << 20;
      co_await session.read(rows.room() + notice);
      continue;
    }
    switch (message->type) {
      case 'T':
        rows.describe(message->content);
        break;
      case 'D':
        rows.add(message->content);
        break;
      case 'C':
        rows.complete();
        break;
      case 'G':
      case 'H':
      case 'W':
        throw Error("COPY from or to the client isn't possible here; use a program such as psql");
      case 'E':
        refusal = DatabaseSession::error(*message);
        if (refusal->ends_session()) throw *refusal;
        break;
      case 'Z':
        if (refusal) throw *refusal;
        if (access == Access::write && message->content == "T")
          throw Error(
              "The SQL begins a transaction and doesn't end it, so its changes were undone; add COMMIT");
        co_return rows.take();
    }
  }
}

// One text at a time changes a database. Those who only read could take the lock, too, and keep it: their
// sessions end for that.
Task<> take_write_lock(DatabaseSession& session) {
  const std::string free = "select pg_catalog.pg_try_advisory_lock(675820105) as taken";
  if (co_await collect(session, free, Access::write) == R"([{"taken":true}])") co_return;
  const std::string wait =
      "set local search_path = pg_catalog; set local lock_timeout = '5s'; "
      "select pg_terminate_backend(pid) from pg_locks join pg_stat_activity using (pid) "
      "where locktype = 'advisory' and objid = 675820105 and usename = '" +
      std::string(ReaderRole::name) + "'; select pg_advisory_lock(675820105)";
  for (int tries = 0; tries < 6; tries++) try {
      co_return co_await session.execute(wait);
    } catch (const DatabaseError& error) {
      if (error.code() != "55P03") throw;  // it isn't free yet
    }
  throw Error("SQL query timed out", "timed_out");
}

// A session that runs a text, with the places that it takes. When it is dropped before the text has ended,
// the server is told, and the places are free once it knows.
class Running {
 public:
  Running(Tasks& endings, DatabaseAccount owner, std::vector<Permits::Permit> places)
      : endings_(endings), owner_(std::move(owner)), places_(std::move(places)) {}
  Running(const Running&) = delete;
  ~Running() {
    if (!session || idle) return;
    const Executor here = session->executor();
    endings_.start(here, "ending a statement",
                   end(std::move(session), std::move(owner_), std::move(places_)));
  }

  std::unique_ptr<DatabaseSession> session;
  bool idle = true;  // no text runs in it

 private:
  static Task<> end(std::unique_ptr<DatabaseSession> session, DatabaseAccount owner,
                    std::vector<Permits::Permit>) {
    const int process = session->process_id();
    session.reset();  // it may wait until we take what it sends
    co_await outcome(at_most(3s, DatabaseSession::end_process(std::move(owner), process)));
  }

  Tasks& endings_;
  DatabaseAccount owner_;
  std::vector<Permits::Permit> places_;
};

}  // namespace

struct Queries::State {
  explicit State(std::shared_ptr<projects::Manager> manager) : manager(std::move(manager)) {}

  static Task<std::string> run(std::shared_ptr<State> state, std::string project, std::string sql,
                               Access access);
  Permits of_project(const std::string& project) {
    std::lock_guard lock(mutex);
    return projects.try_emplace(project, 4).first->second;
  }
  Task<std::unique_ptr<DatabaseSession>> prepare(DatabaseAccount owner, Access access);
  void note_failure(const std::string& project, const std::string& code, Access access) {
    manager->installation()->telemetry->logs().record(
        project, "postgres", "Database operation failed",
        {{"code", code.empty() ? "query_failed" : code}, {"read_only", access != Access::write}});
  }

  const std::shared_ptr<projects::Manager> manager;
  Permits queue{most_calls}, places{8};
  std::mutex mutex;  // over the map
  std::map<std::string, Permits> projects;
  ReaderRole reader;
  Signal stopping;
  Tasks endings;

  static constexpr int most_calls = 32;
};

// A session that is ready for a text with this access.
Task<std::unique_ptr<DatabaseSession>> Queries::State::prepare(DatabaseAccount owner, Access access) {
  std::unique_ptr<DatabaseSession> session;
  try {
    session = co_await at_most(5s, DatabaseSession::open(owner));
  } catch (const Error&) {
    throw Error::because("Cannot connect to the project database", "unreachable");
  }
  if (access == Access::write) {
    co_await take_write_lock(*session);
    co_return session;
  }
  if (access == Access::read_only) {
    const DatabaseAccount account = co_await reader.prepare(*session, owner);
    try {
      session = co_await at_most(5s, DatabaseSession::open(account));
    } catch (const Error&) {
      throw Error::because("Cannot connect with read-only identity", "unreachable");
    }
  }
  // Functions that somebody has made to look like the system's must not run as the owner.
  co_await session->execute(access == Access::look ? "begin read only; set local search_path = pg_catalog"
                                                   : "begin read only");
  co_return session;
}

Task<std::string> Queries::State::run(std::shared_ptr<State> state, std::string project, std::string sql,
                                      Access access) {
  check_text(sql);
  std::vector<Permits::Permit> places = {state->queue.try_take()};
  if (!places.front()) throw Error("Administration query queue is full", "busy");
  Permits project_places = state->of_project(project);
  places.push_back(co_await in_time(5s, project_places.take(), "Project query queue timed out", "busy"));
  places.push_back(
      co_await in_time(5s, state->places.take(), "Administration query queue timed out", "busy"));
  if (access == Access::read_only) co_await blocking([&] { check_read_only(sql); });

  const auto runtime = state->manager->runtimes().find(project);
  if (!runtime) throw Error("A running project is required", "not_running");
  const DatabaseAccount owner = {
      .port = runtime->database_port, .password = runtime->database_password, .settings = settings};
  Running running(state->endings, owner, std::move(places));
  running.session = co_await in_time(45s, state->prepare(owner, access), "SQL query timed out", "timed_out");

  running.idle = false;
  try {
    std::string rows = co_await in_time(30s, collect(*running.session, sql, access), "SQL query timed out",
                                        "query_timed_out");
    running.idle = true;
    co_return rows;
  } catch (const DatabaseError& error) {
    running.idle = true;
    state->note_failure(project, error.code(), access);
    throw;
  } catch (const Error& error) {
    if (error.code() == "query_timed_out") throw Error(error.message(), "timed_out");
    if (error.code() == "too_large") throw Error("result limit");
    state->note_failure(project, "", access);
    throw;
  }
}

Queries::Queries(std::shared_ptr<projects::Manager> manager)
    : state_(std::make_shared<State>(std::move(manager))) {}
Queries::~Queries() = default;

Task<std::string> Queries::run(std::string project, std::string sql, Access access) {
  const auto state = state_;
  try {
    co_return co_await until(state->stopping, State::run(state, std::move(project), std::move(sql), access));
  } catch (const Error& error) {
    if (error.code() != "cancelled") throw;
  }
  throw Error("Application is shutting down", "busy");
}

Permits::Permit Queries::try_place() { return state_->places.try_take(); }

// Every call has its place until the server knows of its end.
Task<> Queries::stop() {
  const auto state = state_;
  state->stopping.raise();
  std::vector<Permits::Permit> all;
  for (int i = 0; i < State::most_calls; i++) all.push_back(co_await state->queue.take());
}

}  // namespace kivo::studio
