/*
 * Puts questions about a project's database to clerks and limits how many run at once. A call
 * takes a place in the queue or is refused, then waits for one of its project's places and, unless
 * it only looks, for one shared by all projects. Only then does it look up the running database
 * and take a clerk. stop raises a signal that ends the calls under way, then waits until it holds
 * the whole queue itself.
 */
#include "api/studio/queries.h"

#include <map>
#include <vector>

#include "common/async/signal.h"
#include "common/failures.h"
#include "common/json.h"
#include "common/mutex.h"
#include "common/utf8.h"

namespace kivo::studio {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t largest_text = 16 << 20;

// A clerk knows its limits, and what it was waiting for: this one is for a clerk that hangs itself.
constexpr auto longest_answer = 6min;

void check_text(const std::string& sql) {
  // Trimmed first, so a text of nothing but white space is refused too.
  if (sql.size() > largest_text || trim(sql).empty()) throw Error("SQL must contain 1 byte to 16 MiB");
  // PostgreSQL's protocol ends a string at a zero byte, so the rest would be lost.
  if (sql.find('\0') != sql.npos) throw Error("SQL must not contain a zero byte");
}

// Awaits a place for five seconds.
Task<Permits::Permit> take(Permits places, std::string project, const char* message) {
  try {
    co_return co_await at_most(5s, places.take(std::move(project)));
  } catch (const Error& error) {
    // Only running out of time becomes "busy"; other errors, a cancellation among them, go on as
    // they are.
    if (error.code() != "timed_out") throw;
  }
  throw Error(message, "busy");
}

}  // namespace

struct Queries::State {
  explicit State(std::shared_ptr<projects::Manager> manager) : manager(std::move(manager)) {}

  // Static, with its own pointer to the state, so the state lives as long as the call does.
  template <class Question>
  static Task<clerks::Answer<Question>> run(std::shared_ptr<State> state, std::string project,
                                            std::string sql, Question question);
  // A project has two sets of four places, one for looks and one for everything else, each made at
  // first use.
  Permits of_project(const std::string& project, bool looks) {
    Lock lock(mutex);
    return projects.try_emplace({project, looks}, 4).first->second;
  }
  // Records the code and the access, but neither the SQL nor the error's message.
  void note_failure(const std::string& project, const std::string& code, Access access) {
    manager->installation()->telemetry->logs().record(
        project, "postgres", "Database operation failed",
        {{"code", code.empty() ? "query_failed" : code}, {"read_only", access != Access::write}});
  }

  const std::shared_ptr<projects::Manager> manager;
  Permits queue{most_calls, most_calls, 8}, places{8, 4, 2};
  Mutex mutex;
  std::map<std::pair<std::string, bool>, Permits> projects GUARDED_BY(mutex);
  Signal stopping;

  // stop takes this many places, so it must stay the size of the queue.
  static constexpr int most_calls = 32;
};

template <class Question>
Task<clerks::Answer<Question>> Queries::State::run(std::shared_ptr<State> state, std::string project,
                                                   std::string sql, Question question) {
  // Questions other than Query are recorded as read-only and may come without SQL.
  Access access = Access::read_only;
  if constexpr (std::is_same_v<Question, Query>) {
    check_text(sql);
    access = question.access;
  }
  // Shared with the clerk, so the places stay taken while either still holds them.
  const auto places = std::make_shared<std::vector<Permits::Permit>>();
  places->push_back(state->queue.try_take(project));
  if (!places->front()) throw Error("Administration query queue is full", "busy");
  const bool looks = access == Access::look;  // pages stay quick while long texts have all other places
  // The project's place comes first: a call that waits behind its own project holds none of the
  // shared places.
  places->push_back(
      co_await take(state->of_project(project, looks), project,
                    "Project query queue timed out: four other texts of this project ran for 5 seconds"));
  if (!looks)
    places->push_back(co_await take(
        state->places, project, "Administration query queue timed out: eight other texts ran for 5 seconds"));

  // Looked up after the waiting, during which the project may have stopped or restarted.
  const auto runtime = state->manager->runtimes().find(project);
  if (!runtime) throw named_error("not_running");
  question.database = {runtime->sql_port, runtime->database_password};
  clerks::Clerk clerk = co_await state->manager->installation()->clerks->take(project, places);
  try {
    auto answer = co_await clerk.ask(std::move(question), std::move(sql), longest_answer);
    // SQL that the database refuses comes back as an answer, not an exception, so it is noted
    // here.
    if constexpr (std::is_same_v<Question, Query>)
      if (answer.record.refused) state->note_failure(project, *answer.record.refused, access);
    co_return answer;
  } catch (const Error& error) {
    if (error.code().empty() || error.code() == "too_much")
      state->note_failure(project, error.code(), access);
    // The limit can strike after a write has taken effect, so the message mustn't sound as if
    // nothing had happened.
    if (error.code() == "too_much" && access == Access::write)
      throw Error(error.message() + ". See whether the SQL has changed anything", error.code());
    throw;
  }
}

Queries::Queries(std::shared_ptr<projects::Manager> manager)
    : state_(std::make_shared<State>(std::move(manager))) {}
Queries::~Queries() = default;

template <class Question>
Task<clerks::Answer<Question>> Queries::run(std::string project, std::string sql, Question question) {
  // Keeps the state alive across the await, whatever becomes of this object.
  const auto state = state_;
  try {
    co_return co_await until(state->stopping,
                             State::run(state, std::move(project), std::move(sql), std::move(question)));
  } catch (const Error& error) {
    if (error.code() != "cancelled") throw;
  }
  throw Error(sentence_of("shutting_down"), "closing");
}
// The template's body is in this file only, so a new kind of question needs a line here to link.
template Task<clerks::Answer<Query>> Queries::run(std::string, std::string, Query);
template Task<clerks::Answer<clerk::Tables>> Queries::run(std::string, std::string, clerk::Tables);
template Task<clerks::Answer<clerk::Advice>> Queries::run(std::string, std::string, clerk::Advice);
template Task<clerks::Answer<clerk::Types>> Queries::run(std::string, std::string, clerk::Types);

Task<http::Body> Queries::describe(std::string sql) {
  // Refuses at once instead of waiting, and draws on the same places as the projects' longer
  // texts.
  const auto place = state_->places.try_take("parser");
  if (!place) throw Error("Administration parser is busy", "busy");
  clerks::Clerk clerk = co_await state_->manager->installation()->clerks->take("", place);
  co_return (co_await clerk.ask(clerk::Describe(), std::move(sql), 30s)).text;
}

// Every call has its place until the server knows of its end.
Task<> Queries::stop() {
  const auto state = state_;
  // Comes before the taking of places; otherwise stop would wait for each call to run its full
  // length.
  state->stopping.raise();
  std::vector<Permits::Permit> all;
  for (int i = 0; i < State::most_calls; i++) all.push_back(co_await state->queue.take());
}

}  // namespace kivo::studio
