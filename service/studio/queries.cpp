#include "service/studio/queries.h"

#include <map>
#include <vector>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/error.h"
#include "common/json.h"
#include "common/mutex.h"
#include "common/sql.h"
#include "common/utf8.h"
#include "service/studio/deputy.h"
#include "service/studio/reader_role.h"
#include "service/studio/sql_parser.h"

namespace kivo::studio {

using namespace std::chrono_literals;
using projects::DatabaseError;

namespace {

constexpr std::size_t largest_text = 16 << 20;

constexpr auto time_to_run = 30s;
// For those who change the same database: at most three others can be first, each with its own time to run.
constexpr auto longest_turn = 100s, short_turn = 5s;

// The server's own limits, which hold when we are no longer there to end a statement. Without the last
// setting a quoted text could end where we don't expect it.
constexpr const char* settings =
    "-c statement_timeout=30000 -c transaction_timeout=0 -c idle_in_transaction_session_timeout=30000 "
    "-c standard_conforming_strings=on";

// The same for sessions that only show or change rows, though they are the owner's: what people have tied to
// these runs with their own rights.
DatabaseAccount to_touch_rows(DatabaseAccount owner) {
  owner.settings += " -c kivo.shows_rows=on";
  return owner;
}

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
Task<T> in_time(Duration limit, Task<T> task, std::string message, const char* code) {
  try {
    co_return co_await at_most(limit, std::move(task));
  } catch (const Error& error) {
    if (error.code() != "timed_out") throw;
  }
  throw Error(message, code);
}

// Whether it's a statement that can't write, whatever functions it calls. PostgreSQL knows best: it plans to
// run such a one in several processes, if that is said to cost nothing. To try it out in a transaction that
// only reads isn't enough, as functions may catch the refusal.
Task<bool> only_reads(DatabaseSession& session, const std::string& sql) {
  constexpr std::size_t long_text = 100'000;  // which is worth no second reading
  if (sql.size() > long_text) co_return false;
  co_await session.execute(
      "begin read only; "
      "select pg_catalog.set_config('log_min_messages', 'panic', true) "
      "where pg_catalog.has_parameter_privilege('log_min_messages', 'set'); "
      "set local debug_parallel_query = on; set local max_parallel_workers_per_gather = 1; "
      "set local parallel_setup_cost = 0; set local parallel_tuple_cost = 0; "
      "set local min_parallel_table_scan_size = 0");
  bool reads = false;
  try {
    const Answer plan = co_await ask(session, "explain (costs off, format json) " + sql, true);
    reads = plan.rows.find(R"("Node Type":"Gather)") != plan.rows.npos;
  } catch (const DatabaseError& error) {  // which it says again when the text runs
    if (error.ends_session()) throw;
  }
  co_await session.execute("rollback");
  co_return reads;
}

// One text at a time changes a database. Those who only read could take the lock, too, and keep it: their
// sessions end for that. False if it never got free.
Task<bool> take_write_lock(DatabaseSession& session) {
  const std::string free = "select pg_catalog.pg_try_advisory_lock(675820105) as taken";
  if ((co_await ask(session, free, true)).rows == R"([{"taken":true}])") co_return true;
  const std::string wait =
      "set local search_path = pg_catalog; set local lock_timeout = '" + std::to_string(short_turn / 1s) +
      "s'; select pg_terminate_backend(pid) from pg_locks join pg_stat_activity using (pid) "
      "where locktype = 'advisory' and objid = 675820105 and usename = '" +
      std::string(ReaderRole::name) + "'; select pg_advisory_lock(675820105)";
  for (auto waited = 0s; waited < longest_turn; waited += short_turn) try {
      co_await session.execute(wait);
      co_return true;
    } catch (const DatabaseError& error) {
      if (error.code() != "55P03") throw;  // it isn't free yet
    }
  co_return false;
}

Task<std::unique_ptr<DatabaseSession>> sign_in(DatabaseAccount account, const char* trouble) {
  try {
    co_return co_await at_most(5s, DatabaseSession::open(std::move(account)));
  } catch (const Error&) {
    throw Error::because(trouble, "unreachable");
  }
}

// A session that runs a text, with all that it takes. When it is dropped before the text has ended, the
// server is told, and the places are free once it knows.
class Running {
 public:
  Running(Tasks& endings, DatabaseAccount owner, std::string who, std::vector<Permits::Permit> places)
      : owner(std::move(owner)), who(std::move(who)), endings_(endings), places_(std::move(places)) {}
  Running(const Running&) = delete;
  ~Running() {
    if (!session || (idle && deputy.empty())) return;
    const Executor here = session->executor();
    endings_.start(here, "ending a statement",
                   end(std::move(session), std::move(lock), idle, std::move(deputy), std::move(owner),
                       std::move(places_)));
  }

  // Runs the text. Nothing if it turns out to write, and has to wait for its turn.
  Task<std::optional<Answer>> ask(const std::string& sql, bool single) {
    Answer answer;
    bool writes = false;
    try {
      answer = co_await studio::ask(*session, sql, single || reads);
    } catch (const DatabaseError& error) {
      constexpr const char* read_only = "25006";
      writes = reads && error.code() == read_only;
      if (!writes) throw;
    }
    if (writes) {
      co_await session->execute("rollback");
      reads = commits = false;
      co_return std::nullopt;
    }
    if (commits)
      co_await session->execute("commit");
    else if (answer.in_transaction && !single)
      throw Error("The SQL begins a transaction and doesn't end it, so its changes were undone; add COMMIT");
    co_return answer;
  }

  DatabaseAccount owner;  // of the database
  std::unique_ptr<DatabaseSession> session;
  std::unique_ptr<DatabaseSession> lock;    // holds that of those who write, where `session` doesn't
  std::string deputy;                       // the session's role, if it was made for it
  const std::string who;                    // asks
  std::shared_ptr<const std::string> turn;  // the same, while it's the one who changes the database
  std::string waited;                       // what to say of others who were first
  bool idle = true;                         // no text runs in it
  bool reads = false;                       // the text, as far as anybody knows
  bool commits = false;                     // the transaction that was begun for the text

 private:
  static Task<> end(std::unique_ptr<DatabaseSession> session, std::unique_ptr<DatabaseSession> /* lock */,
                    bool idle, std::string deputy, DatabaseAccount owner, std::vector<Permits::Permit>) {
    const int process = session->process_id();
    session.reset();  // it may wait until we take what it sends
    if (!idle) co_await outcome(at_most(3s, DatabaseSession::end_process(owner, process)));
    if (!deputy.empty()) co_await outcome(at_most(3s, Deputy::remove(owner, std::move(deputy))));
  }

  Tasks& endings_;
  std::vector<Permits::Permit> places_;
};

}  // namespace

struct Queries::State {
  explicit State(std::shared_ptr<projects::Manager> manager) : manager(std::move(manager)) {}

  static Task<Answer> run(std::shared_ptr<State> state, std::string project, std::string sql, Access access,
                          std::optional<TableName> table, std::string who);
  Permits of_project(const std::string& project, bool looks) {
    Lock lock(mutex);
    return projects.try_emplace({project, looks}, 4).first->second;
  }
  Task<> prepare(Running& running, const std::string& sql, Access access);
  Task<> prepare_for_owner(Running& running, Access access, const TableName& table);
  Task<> take_turn(Running& running);
  void note_failure(const std::string& project, const std::string& code, Access access) {
    manager->installation()->telemetry->logs().record(
        project, "postgres", "Database operation failed",
        {{"code", code.empty() ? "query_failed" : code}, {"read_only", access != Access::write}});
  }

  const std::shared_ptr<projects::Manager> manager;
  Permits queue{most_calls}, places{8}, places_to_look{8};
  Mutex mutex;  // over the maps
  std::map<std::pair<std::string, bool>, Permits> projects GUARDED_BY(mutex);
  std::map<std::uint16_t, std::weak_ptr<const std::string>> turns GUARDED_BY(mutex);  // by port
  ReaderRole reader;
  Signal stopping;
  Tasks endings;

  static constexpr int most_calls = 32;
};

// For who changes the database.
Task<> Queries::State::take_turn(Running& running) {
  const auto whose = [&] {
    Lock lock(mutex);
    const auto who = turns[running.owner.port].lock();
    return who ? *who : "another program";
  };
  const std::string first = whose();
  const auto began = std::chrono::steady_clock::now();
  const bool taken = co_await take_write_lock(*running.session);
  const auto seconds = (std::chrono::steady_clock::now() - began) / 1s;
  const std::string time = std::to_string(seconds) + " seconds";
  if (!taken)
    throw Error(
        "This SQL didn't run: for " + time + " it waited until " + whose() + " had changed the database",
        "timed_out");
  if (seconds > 0)
    running.waited = "; before, it waited " + time + " until " + first + " had changed the database";
  running.turn = std::make_shared<std::string>(running.who);
  Lock lock(mutex);
  turns[running.owner.port] = running.turn;
}

// Leaves a session that is ready for the text.
Task<> Queries::State::prepare(Running& running, const std::string& sql, Access access) {
  auto& session = running.session;
  if (access == Access::write) {
    running.reads = running.commits = co_await only_reads(*session, sql);
    if (running.reads)
      co_await session->execute("begin read only");
    else
      co_await take_turn(running);
    co_return;
  }
  if (access == Access::read_only) {
    const DatabaseAccount account = co_await reader.prepare(*session, running.owner);
    session = co_await sign_in(account, "Cannot connect with read-only identity");
  }
  // Functions that somebody has made to look like the system's must not run as the owner.
  co_await session->execute(access == Access::look ? "begin read only; set local search_path = pg_catalog"
                                                   : "begin read only");
}

// Goes on in a session that has the rights of that role and no others.
Task<> become(Running& running, std::string role) {
  running.deputy = Deputy::new_name();
  const DatabaseAccount account =
      co_await Deputy::make(*running.session, running.owner, running.deputy, role);
  running.lock =
      std::exchange(running.session, co_await sign_in(account, "Cannot connect with another role's rights"));
  co_await running.session->execute("set role " + sql::name(role));
}

Task<> prepare_for_viewer(Running& running, const std::string& claims) {
  const Json token = json::parse(claims);
  const Json role = json::member(token, "role");
  if (role != "anon" && role != "authenticated") throw Error("A viewer is anon or authenticated");
  co_await become(running, role);
  co_await running.session->execute("begin read only; select pg_catalog.set_config('request.jwt.claims', " +
                                    sql::literal(claims) + ", true)");
}

// The same for a text with the rights of that table's owner.
Task<> Queries::State::prepare_for_owner(Running& running, Access access, const TableName& table) {
  if (table.viewer) co_return co_await prepare_for_viewer(running, *table.viewer);
  const bool writes = access == Access::write;
  const std::string name = sql::name(table.schema) + "." + sql::name(table.name),
                    begin = writes ? "begin" : "begin read only";
  if (writes) co_await take_turn(running);
  // Nobody can put another table in its place before the text has ended.
  co_await running.session->execute(begin + "; prepare kivo_table as select from " + name);
  const std::string question =
      "select r.rolname as name, r.rolsuper or r.rolname operator(pg_catalog.=) any "
      "('{voveraze_auth_admin,voveraze_storage_admin,voveraze_realtime_admin}') as trusted from "
      "pg_catalog.pg_class c join pg_catalog.pg_roles r "
      "on r.oid operator(pg_catalog.=) c.relowner where c.oid operator(pg_catalog.=) " +
      sql::literal(name) + "::pg_catalog.regclass";
  const Json role = json::parse((co_await ask(*running.session, question, true)).rows).at(0);
  if (role.at("trusted") == true) {
    running.commits = writes;
    co_return;
  }
  co_await running.session->execute("rollback");
  co_await become(running, role.at("name"));
  if (!writes) co_await running.session->execute(begin);
}

Task<Answer> Queries::State::run(std::shared_ptr<State> state, std::string project, std::string sql,
                                 Access access, std::optional<TableName> table, std::string who) {
  check_text(sql);
  std::vector<Permits::Permit> places = {state->queue.try_take()};
  if (!places.front()) throw Error("Administration query queue is full", "busy");
  const bool looks = access == Access::look;  // pages stay quick while long texts have all other places
  Permits project_places = state->of_project(project, looks);
  places.push_back(co_await in_time(
      5s, project_places.take(),
      "Project query queue timed out: four other texts of this project ran for 5 seconds", "busy"));
  places.push_back(
      co_await in_time(5s, (looks ? state->places_to_look : state->places).take(),
                       "Administration query queue timed out: eight other texts ran for 5 seconds", "busy"));
  if (access == Access::read_only) co_await blocking([&] { check_read_only(sql); });

  const auto runtime = state->manager->runtimes().find(project);
  if (!runtime) throw Error("A running project is required", "not_running");
  Running running(
      state->endings,
      {.port = runtime->database_port, .password = runtime->database_password, .settings = settings},
      std::move(who), std::move(places));
  running.session = co_await sign_in(looks || table ? to_touch_rows(running.owner) : running.owner,
                                     "Cannot connect to the project database");
  const auto to_prepare = access == Access::write ? longest_turn + 45s : 45s;
  co_await in_time(
      to_prepare,
      table ? state->prepare_for_owner(running, access, *table) : state->prepare(running, sql, access),
      "SQL query timed out: the database wasn't ready for it within " + std::to_string(to_prepare / 1s) +
          " seconds",
      "timed_out");

  running.idle = false;
  const bool single = access != Access::write || table;
  const auto too_slow = [&] {
    return "SQL query timed out after " + std::to_string(time_to_run / 1s) + " seconds" + running.waited;
  };
  const auto began = std::chrono::steady_clock::now();
  try {
    auto answer = co_await in_time(time_to_run, running.ask(sql, single), too_slow(), "query_timed_out");
    if (!answer) {
      co_await state->take_turn(running);
      answer = co_await in_time(time_to_run, running.ask(sql, single), too_slow(), "query_timed_out");
    }
    running.idle = true;
    co_return std::move(*answer);
  } catch (const DatabaseError& error) {
    running.idle = true;
    const bool too_long = error.message() == "canceling statement due to statement timeout" &&
                          std::chrono::steady_clock::now() - began > time_to_run - 1s;
    if (too_long) throw Error(too_slow(), "timed_out");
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
  co_return (co_await answer(std::move(project), std::move(sql), access)).rows;
}

Task<Answer> Queries::answer(std::string project, std::string sql, Access access,
                             std::optional<TableName> table, std::string who) {
  const auto state = state_;
  try {
    co_return co_await until(state->stopping, State::run(state, std::move(project), std::move(sql), access,
                                                         std::move(table), std::move(who)));
  } catch (const Error& error) {
    if (error.code() != "cancelled") throw;
  }
  throw Error("Application is shutting down", "closing");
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
