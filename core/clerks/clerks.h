// Clerks work out what a project chose, such as the answers of its database: each is a process of its own,
// which belongs to one project and has one question at a time. It may take 512 MB, and the time that it's
// given. Whatever it costs, nobody else notices.
//
//   auto clerk = co_await clerks.take(project);
//   auto answer = co_await clerk.ask(clerk::LogQuery{.window = window, .most = 80'000}, sql, 10s);
//   answer.record.total;  // what we go on by ourselves
//   answer.text;          // finished, to be handed on
//
// What can be asked stands in common/clerk_protocol.h, and is answered in clerk/.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "common/async/permits.h"
#include "common/clerk_protocol.h"
#include "common/http/message.h"

namespace kivo::clerks {

template <class Question>
struct Answer {
  typename Question::Answer record;
  http::Body text;  // a long one stays in the clerk's file until it's sent
};

// Works for one project until it's dropped. What it was doing then ends, on the database's server, too.
class Clerk {
 public:
  Clerk(Clerk&&) noexcept;
  ~Clerk();

  // Throws what the clerk refuses, with its code, and "too_much" where it took more memory or time than it
  // may: then it's gone, and nobody knows whether a change has happened.
  template <class Question>
  Task<Answer<Question>> ask(Question question, std::string text, Duration time) {
    auto [record, body] = co_await ask(Question::name, record::to_text(question), std::move(text), time);
    co_return Answer<Question>{record::from_text<typename Question::Answer>(record), std::move(body)};
  }

 private:
  friend class Clerks;
  struct Work;
  explicit Clerk(std::unique_ptr<Work> work);
  Task<std::pair<std::string, http::Body>> ask(std::string name, std::string record, std::string text,
                                               Duration time);
  static Task<clerk::Message> answer(Work& work);
  Task<> settle(std::string leavings);

  std::unique_ptr<Work> work_;
};

class Clerks {
 public:
  // The program lies beside ours. A "kivo-painter" may take twice the memory.
  explicit Clerks(std::string program = "kivo-clerk");
  ~Clerks();

  // One of the project's that waits, else a new one. They wait for a minute. Whatever isn't a single
  // project's own, such as a passphrase, names none: then it's always a new one, and nobody gets it
  // afterwards. `place` is kept until it's free again, and nothing of what it did goes on.
  Task<Clerk> take(std::string project = "", std::shared_ptr<void> place = nullptr);

  // For a question that concerns nothing but files of ours and of the project. It has four of them at a time;
  // more wait, so that nobody fills the machine by asking for the same page again and again.
  template <class Question>
  Task<Answer<Question>> ask(std::string project, Question question, std::string text, Duration time) {
    auto place = co_await readers_.take(project);
    Clerk clerk = co_await take(std::move(project), std::move(place));
    co_return co_await clerk.ask(std::move(question), std::move(text), time);
  }

  // Ends those that wait, and returns when the databases know, too. Others end with their question.
  Task<> stop();

 private:
  friend class Clerk;
  struct State;
  std::shared_ptr<State> state_;
  Permits readers_{INT_MAX, 4};
};

}  // namespace kivo::clerks
