// SQL that people, pages and assistants run in a project's database, and what else they ask about it.
//
//   auto found = co_await queries.run(project, "select 1 as one", Query{.access = Access::read_only});
//   found.text;  // [{"one":1}]
#pragma once

#include <memory>
#include <string>

#include "common/async/permits.h"
#include "core/clerks/clerks.h"
#include "core/projects/manager.h"

namespace kivo::studio {

using clerk::Access, clerk::Query, clerk::TableName;

class Queries {
 public:
  explicit Queries(std::shared_ptr<projects::Manager> manager);
  ~Queries();

  // What a clerk answers to the question, where it's also said what can be asked for. Throws Error with one
  // of these codes where it isn't the text's fault: "busy", "not_running", "timed_out", "closing",
  // "too_much".
  //
  // Others that wait for the text are told who has it. A call that is aborted leaves nothing behind on the
  // server either:
  //
  //   co_await until(request.gone, queries.run(...));
  template <class Question>  // Query, or clerk::Tables, Advice, Types
  Task<clerks::Answer<Question>> run(std::string project, std::string sql, Question question);

  // What the text does, in JSON, without running it. Throws "busy", too.
  Task<http::Body> describe(std::string sql);

  // Aborts what runs and refuses everything from now on. Returns when the servers know.
  Task<> stop();

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace kivo::studio
