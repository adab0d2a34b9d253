#include "clerk/query.h"

#include <algorithm>

#include "clerk/answer.h"
#include "clerk/asker.h"
#include "clerk/deputy.h"
#include "clerk/finished.h"
#include "clerk/leavings.h"
#include "clerk/migrations.h"
#include "clerk/reader_role.h"
#include "clerk/refusal.h"
#include "clerk/sql_parser.h"
#include "common/async/signal.h"
#include "common/error.h"
#include "common/failures.h"
#include "common/numbers.h"
#include "common/sql.h"

namespace kivo::clerk {
namespace {

using namespace std::chrono_literals;

constexpr auto time_to_run = 30s;
// For those who change the same database: at most three others can be first, each with its own time to run.
constexpr auto longest_turn = 100s, short_turn = 5s;

// The server's own limits, which hold when we are no longer there to end a statement. Without the last
// setting a quoted text could end where we don't expect it.
constexpr const char* settings =
    "-c statement_timeout=30000 -c transaction_timeout=0 -c idle_in_transaction_session_timeout=30000 "
    "-c standard_conforming_strings=on";

// By which those who wait for a session are told whose it is.
constexpr std::pair<Asker, const char*> programs[] = {{Asker::studio, "the Studio"},
                                                      {Asker::assistant, "an assistant"}};

// A text that runs, with all that it takes.
struct Running {
  explicit Running(const Query& question)
      : database(question.database),
        owner{.port = database.port, .password = database.password, .settings = settings} {
    for (const auto& [asker, program] : programs)
      if (asker == question.asker) owner.program = program;
  }

  const Database database;
  Account owner;  // of the database
  std::unique_ptr<Session> session;
  std::unique_ptr<Session> lock;  // holds that of those who write, where `session` doesn't
  std::string deputy;             // the session's role, if it was made for it
  std::string waited;             // what to say of others who were first
  bool idle = true;               // no text runs in it
  bool reads = false;             // the text, as far as anybody knows
  bool commits = false;           // the transaction that was begun for the text
};

// The same for sessions that only show or change rows, though they are the owner's: what people have tied to
// these runs with their own rights.
Account to_touch_rows(Account owner) {
  owner.settings += " -c kivo.shows_rows=on";
  return owner;
}

void check_read_only(const std::string& sql) {
  if (statement_kinds(sql) != std::vector<std::string>{"SelectStmt"})
    throw Error("Read-only SQL must be a single SELECT statement");
}

// Awaits the task for `limit` at most; an Error with that message says that it took longer.
template <class T>
Task<T> in_time(Duration limit, Task<T> task, std::string message) {
  try {
    co_return co_await at_most(limit, std::move(task));
  } catch (const Error& error) {
    if (error.code() != "timed_out") throw;
  }
  throw Error(message, "timed_out");
}

Task<std::unique_ptr<Session>> sign_in(Account account, std::string trouble) {
  try {
    co_return co_await at_most(5s, Session::open(account));
  } catch (const Error& error) {
    const bool changed = error.code() == "28P01" && account.user == "postgres";  // which SQL can do
    throw Error::because(trouble + ": " + (changed ? sentence_of("other_password") : error.message()),
                         "unreachable");
  }
}

// ------------------------------------------------------------------------------------ Whose turn it is

// Whether it's a statement that can't write, whatever functions it calls. PostgreSQL knows best: it plans to
// run such a one in several processes, if that is said to cost nothing. To try it out in a transaction that
// only reads isn't enough, as functions may catch the refusal.
Task<bool> only_reads(Session& session, const std::string& sql) {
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

// Who changes the database just now.
Task<std::string> whose_turn(Session& session) {
  const std::string question =
      "select a.application_name as name from pg_catalog.pg_locks l join pg_catalog.pg_stat_activity a on "
      "a.pid operator(pg_catalog.=) l.pid where l.granted and l.locktype operator(pg_catalog.=) 'advisory' "
      "and l.objid operator(pg_catalog.=) 675820105";
  const std::string rows = (co_await ask(session, question, true)).rows;
  for (const auto& [asker, program] : programs)
    if (rows == R"([{"name":")" + std::string(program) + R"("}])") co_return program;
  co_return "another program";
}

// One text at a time changes a database. Those who only read could take the lock, too, and keep it: their
// sessions end for that. False if it never got free.
Task<bool> wait_for_turn(Session& session) {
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

// For who changes the database.
Task<> take_turn(Running& running) {
  Session& session = *running.session;
  const std::string free = "select pg_catalog.pg_try_advisory_lock(675820105) as taken";
  if ((co_await ask(session, free, true)).rows == R"([{"taken":true}])") co_return;
  const std::string first = co_await whose_turn(session);
  const auto began = std::chrono::steady_clock::now();
  const bool taken = co_await wait_for_turn(session);
  const auto seconds = (std::chrono::steady_clock::now() - began) / 1s;
  const std::string time = std::to_string(seconds) + " seconds";
  if (!taken)
    throw Error("This SQL didn't run: for " + time + " it waited until " + co_await whose_turn(session) +
                    " had changed the database",
                "busy");
  if (seconds > 0)
    running.waited = "; before, it waited " + time + " until " + first + " had changed the database";
}

// ------------------------------------------------------------------------------- Sessions for the text

// Leaves a session that is ready for the text.
Task<> prepare(Running& running, const std::string& sql, Access access) {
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
    const Account account = co_await ReaderRole::prepare(*session, running.owner);
    session = co_await sign_in(account, "Cannot connect with read-only identity");
  }
  // Functions that somebody has made to look like the system's must not run as the owner.
  co_await session->execute(access == Access::look ? "begin read only; set local search_path = pg_catalog"
                                                   : "begin read only");
}

// Goes on in a session that has the rights of that role and no others.
Task<> become(Running& running, std::string role) {
  running.deputy = Deputy::new_name();
  leave({running.database, 0, running.deputy});
  const Account account = co_await Deputy::make(*running.session, running.owner, running.deputy, role);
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
Task<> prepare_for_owner(Running& running, Access access, const TableName& table) {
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

// ---------------------------------------------------------------------------------------- Running it

// Runs the text. Nothing if it turns out to write, and has to wait for its turn.
Task<std::optional<Answer>> try_to_run(Running& running, const std::string& sql, bool single) {
  Session& session = *running.session;
  Answer answer;
  bool writes = false;
  try {
    answer = co_await ask(session, sql, single || running.reads);
  } catch (const DatabaseError& error) {
    constexpr const char* read_only = "25006";
    writes = running.reads && error.code() == read_only;
    if (!writes) throw;
  }
  if (writes) {
    co_await session.execute("rollback");
    running.reads = running.commits = false;
    co_return std::nullopt;
  }
  if (running.commits)
    co_await session.execute("commit");
  else if (answer.in_transaction && !single)
    throw Error("The SQL begins a transaction and doesn't end it, so its changes were undone; add COMMIT");
  co_return answer;
}

Task<Answer> run(Running& running, const Query& question, const std::string& sql) {
  const Access access = question.access;
  const auto& table = question.table;
  running.session =
      co_await sign_in(access == Access::look || table ? to_touch_rows(running.owner) : running.owner,
                       "Cannot connect to the project database");
  const auto to_prepare = access == Access::write ? longest_turn + 45s : 45s;
  co_await in_time(to_prepare,
                   table ? prepare_for_owner(running, access, *table) : prepare(running, sql, access),
                   "SQL query timed out: the database wasn't ready for it within " +
                       std::to_string(to_prepare / 1s) + " seconds");

  running.idle = false;
  leave({running.database, running.session->process_id(), running.deputy});
  const bool single = access != Access::write || table;
  const auto too_slow = [&] {
    return "SQL query timed out after " + std::to_string(time_to_run / 1s) + " seconds" + running.waited;
  };
  const auto began = std::chrono::steady_clock::now();
  try {
    auto answer = co_await in_time(time_to_run, try_to_run(running, sql, single), too_slow());
    if (!answer) {
      co_await take_turn(running);
      answer = co_await in_time(time_to_run, try_to_run(running, sql, single), too_slow());
    }
    running.idle = true;
    co_return std::move(*answer);
  } catch (const DatabaseError& error) {
    running.idle = true;
    const bool too_long =
        error.code() == "57014" && std::chrono::steady_clock::now() - began > time_to_run - 1s;
    if (too_long) throw Error(too_slow(), "timed_out");
    throw;
  } catch (const Error& error) {
    if (error.code() == "too_large") throw Error("result limit", error.code());
    throw;
  }
}

// Nothing of it is left when this returns.
Task<Answer> run_and_end(const Query& question, const std::string& sql) {
  Running running(question);
  std::optional<Answer> answer;
  std::exception_ptr failure;
  try {
    answer = co_await run(running, question, sql);
  } catch (...) {
    failure = std::current_exception();
  }
  const int process = running.idle ? 0 : running.session->process_id();
  running.session.reset();  // it may wait until we take what it sends
  running.lock.reset();
  co_await end({running.database, process, running.deputy});
  if (failure) std::rethrow_exception(failure);
  co_return std::move(*answer);
}

// -------------------------------------------------------------------------------------- What is told

// Leaves as many of the first rows as may come back, and returns how many; nothing where all may. `rows` is
// the text of a JSON array.
std::optional<std::size_t> keep_first(std::string& rows, std::size_t most, std::size_t most_rows) {
  std::size_t end = 0, depth = 0, count = 0;
  bool quoted = false;
  for (std::size_t i = 0; i < std::min(most, rows.size()) && count < most_rows; i++) {
    const char c = rows[i];
    if (quoted) {
      if (c == '\\') i++;
      quoted = c != '"';
    } else if (c == '"') {
      quoted = true;
    } else if (c == '[' || c == '{') {
      depth++;
    } else if ((c == ']' || c == '}') && --depth == 1) {
      end = i + 1;
      count++;
    }
  }
  if (rows.size() <= most && (count < most_rows || end + 1 == rows.size())) return std::nullopt;
  rows.resize(end);
  rows = count ? rows + "]" : "[]";
  return count;
}

// The same error, of a text that began with this many characters of ours.
DatabaseError without_start(const DatabaseError& error, std::size_t start) {
  auto fields = error.fields();
  if (const auto place = read_number<std::size_t>(error.field('P')); start > 0 && place) {
    if (*place > start)
      fields['P'] = std::to_string(*place - start);
    else
      fields.erase('P');
  }
  return DatabaseError(std::move(fields));
}

std::string migration(const Query& question, const std::string& text) {
  try {
    return migration_sql(text, *question.migration);
  } catch (const SyntaxError& error) {
    if (question.asker != Asker::assistant) throw;
    throw Error(error.message() + line_at(text, error.position));
  }
}

}  // namespace

Reply<Query> query(const Query& question, const std::string& text) {
  const std::string sql = question.migration ? migration(question, text) : text;
  if (question.access == Access::read_only) check_read_only(sql);
  Reply<Query> reply;
  try {
    Answer answer = wait_for(run_and_end(question, sql));
    reply.record.counts = std::move(answer.counts);
    for (const std::string& name : answer.hidden)  // as far as there is room
      if (reply.record.hidden.size() < 20 && name.size() < 100) reply.record.hidden.insert(name);
    reply.text = std::move(answer.rows);
    if (question.most || question.most_rows)
      reply.record.shown = keep_first(reply.text, question.most.value_or(reply.text.size()),
                                      question.most_rows.value_or(SIZE_MAX));
    if (question.notices) reply.text += answer.notices;
    if (question.result) reply.text = finished(*question.result, json::parse(reply.text));
  } catch (const DatabaseError& refusal) {
    const DatabaseError error = without_start(refusal, question.migration ? migration_start.size() : 0);
    reply.record.refused = error.code();
    reply.text = question.asker == Asker::assistant ? reason_of(error, text)
                                                    : json::to_text(describe_refusal(error, text));
  }
  return reply;
}

std::string rows_text(const Database& database, const std::string& sql) {
  const Query question = {.access = Access::read_only, .asker = Asker::assistant, .database = database};
  Reply<Query> reply = query(question, sql);
  if (reply.record.refused) throw Error(std::move(reply.text), *reply.record.refused);
  return std::move(reply.text);
}

Json rows(const Database& database, const std::string& sql) { return json::parse(rows_text(database, sql)); }

Reply<Describe> describe(const Describe&, const std::string& sql) {
  return {{}, json::to_text(describe_sql(sql))};
}

}  // namespace kivo::clerk
