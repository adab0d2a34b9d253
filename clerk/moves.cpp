#include "clerk/moves.h"

#include "clerk/asker.h"
#include "clerk/run.h"
#include "common/async/signal.h"

namespace kivo::clerk {
namespace {

constexpr std::size_t largest_answer = 32 << 20;

// Dates, numbers and names are written alike by every server, no rule hides rows from us, and no function of
// the project's takes the place of the database's own. Nobody ends a session that waits for the other side.
constexpr const char* preparation =
    "SET search_path = pg_catalog; SET standard_conforming_strings = on; SET timezone = 'UTC'; SET datestyle "
    "= 'ISO, YMD'; SET intervalstyle = 'postgres'; SET extra_float_digits = 1; SET bytea_output = 'hex'; SET "
    "quote_all_identifiers = off; SET row_security = off; SET lock_timeout = '10s'; SET statement_timeout = "
    "'10min'; SELECT set_config(name, '0', false) FROM pg_settings WHERE name IN "
    "('idle_in_transaction_session_timeout', 'idle_session_timeout', 'transaction_timeout')";

Task<std::unique_ptr<Session>> sign_in(const MovedDatabase& database) {
  auto session = co_await Session::open({.port = database.port,
                                         .user = database.user,
                                         .password = database.password,
                                         .host = database.host,
                                         .root_certificate = database.root_certificate});
  co_await session->execute(preparation);
  co_return session;
}

Task<std::string> ask(Session& session, const MovedDatabase& database, const std::string& text) {
  if (database.host.empty()) leave({{database.port, database.password}, session.process_id(), ""});
  co_return co_await last_value(session, text);
}

}  // namespace

Reply<Look> look(const Look& question, const std::string& select) {
  loop();  // which the session must not outlive
  static std::unique_ptr<Session> session;
  const std::chrono::seconds time(question.seconds);
  try {
    if (!session) {
      session = wait_for(at_most(time, sign_in(question.database)));
      wait_for(at_most(time, session->execute("BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY")));
    }
    if (select.empty()) return {};
    // Measured over there, so that nothing larger is sent.
    constexpr const char* too_large = "too large";  // which no answer is, as they are JSON
    const std::string text =
        "WITH answer(value) AS MATERIALIZED (" + select + ") SELECT CASE WHEN octet_length(value::text) > " +
        std::to_string(largest_answer) + " THEN '" + too_large + "' ELSE value::text END FROM answer";
    std::string answer = wait_for(at_most(time, ask(*session, question.database, text)));
    if (answer == too_large) throw Error("The database's answer is too large", "too_large");
    return {{}, std::move(answer)};
  } catch (...) {
    session.reset();
    throw;
  }
}

Reply<Change> change(const Change& question, const std::string& statements) {
  const std::chrono::seconds time(question.seconds);
  const auto session = wait_for(at_most(time, sign_in(question.database)));
  wait_for(at_most(time, ask(*session, question.database, "BEGIN; " + statements + "\nCOMMIT")));
  return {};
}

}  // namespace kivo::clerk
