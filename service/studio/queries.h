// SQL that people, pages and assistants run in a project's database.
//
//   std::string rows = co_await queries.run(project, "select 1 as one", Access::read_only);  // [{"one":1}]
//
// Each text has a session of its own, which ends with it: what it left open is undone, what it set is
// forgotten.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "common/async/permits.h"
#include "core/projects/database.h"
#include "core/projects/manager.h"
#include "service/studio/answer.h"

namespace kivo::studio {

enum class Access {
  write,      // as the database's owner; such texts of a project run one after another, if they do write
  read_only,  // a single SELECT, which sees everything and changes nothing
  look,       // a SELECT of our own: as the owner, but without waiting for those who write
};

struct TableName {
  std::string schema, name;
  std::optional<std::string> viewer = std::nullopt;  // a token's claims, for what the API would show
};

class Queries {
 public:
  explicit Queries(std::shared_ptr<projects::Manager> manager);
  ~Queries();

  // The rows of the last statement that had any, as the text of a JSON array of objects whose members are in
  // the order of the columns; "[]" without rows. Throws projects::DatabaseError where the database refuses
  // the text, else an Error, with one of these codes where it isn't the text's fault: "busy", "not_running",
  // "timed_out", "closing".
  //
  // The text has 30 seconds, once it is its turn. Others that wait for it are told who has it. A call that is
  // aborted leaves nothing behind on the server either:
  //
  //   co_await until(request.gone, queries.run(...));
  Task<std::string> run(std::string project, std::string sql, Access access);

  // The same, with all that there is to say. With a table, which may be a view, the text is a single
  // statement of our own that shows or changes its rows. It has the rights of that table's owner: what he has
  // tied to them runs, too. With a viewer, it has his rights and changes nothing.
  Task<Answer> answer(std::string project, std::string sql, Access access,
                      std::optional<TableName> table = std::nullopt, std::string who = "somebody");

  // One of the few places in which SQL is run or understood, for others who parse it. Empty when none is
  // free.
  Permits::Permit try_place();

  // Aborts what runs and refuses everything from now on. Returns when the servers know.
  Task<> stop();

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace kivo::studio
