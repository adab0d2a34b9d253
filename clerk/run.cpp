#include "clerk/run.h"

#include "clerk/asker.h"
#include "clerk/leavings.h"
#include "common/async/signal.h"
#include "common/failures.h"

namespace kivo::clerk {
namespace {

using namespace std::chrono_literals;

// The first column of a row, as the database's protocol has it.
std::string first_value(std::string_view row) {
  const auto number = [&](std::size_t at, std::size_t size) {
    std::uint32_t value = 0;
    for (const unsigned char byte : row.substr(at, size)) value = value << 8 | byte;
    return value;
  };
  const std::uint32_t size = row.size() < 6 || !number(0, 2) ? 0 : number(2, 4);
  return size == UINT32_MAX ? "" : std::string(row.substr(std::min<std::size_t>(6, row.size()), size));
}

Task<std::unique_ptr<Session>> open(const Database& database, std::string settings) {
  return Session::open(
      {.port = database.port, .password = database.password, .settings = std::move(settings)});
}

Task<std::string> run_in(std::unique_ptr<Session> session, const Database& database, const std::string& text,
                         Duration limit) {
  const Leavings leavings = {database, session->process_id(), ""};
  leave(leavings);
  std::exception_ptr failure;
  try {
    co_return co_await at_most(limit, last_value(*session, text));
  } catch (const Error& error) {
    if (error.code() != "timed_out") throw;
    failure = std::current_exception();
  }
  session.reset();
  co_await end(leavings);
  std::rethrow_exception(failure);
}

}  // namespace

Task<std::string> last_value(Session& session, const std::string& text) {
  constexpr std::size_t largest_answer = 64 << 20;
  co_await session.begin(text);
  std::string value;
  std::optional<DatabaseError> refusal;
  while (true) {
    const auto message = session.arrived();
    if (!message) {
      co_await session.read(largest_answer);
      continue;
    }
    if (message->type == 'D') value = first_value(message->content);
    if (message->type == 'G') throw Error("A migration can't copy data from a program; insert it instead");
    if (message->type == 'E') refusal = Session::error(*message);
    if (message->type == 'Z' || (refusal && refusal->ends_session())) break;
  }
  if (refusal) throw *refusal;
  co_return value;
}

std::string run(const Database& database, std::string settings, std::string text, Duration limit) {
  return wait_for(run_in(wait_for(open(database, std::move(settings))), database, text, limit));
}

Reply<SignIn> sign_in(const SignIn& question, const std::string& text) {
  const std::string patient = "-c transaction_timeout=0 -c statement_timeout=0 -c lock_timeout=0";
  std::unique_ptr<Session> session;
  try {
    session = wait_for(at_most(20s, open(question.database, patient)));
  } catch (const std::exception&) {
    const bool says_why = !Error::current().code().empty();  // the database, or that it took too long
    throw Error::because(sentence_of("no_sign_in"), says_why ? "" : "no_sign_in");
  }
  if (!text.empty()) wait_for(run_in(std::move(session), question.database, text, 15s));
  return {};
}

}  // namespace kivo::clerk
