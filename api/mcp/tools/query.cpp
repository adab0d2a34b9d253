/*
 * Runs SQL for tools and words its failures for assistants. ask marks the question as an
 * assistant's, awaits the answer and turns a refusal into an error with its code; refuse then
 * rewrites that error or passes it on. rows builds on ask for read-only queries whose result lands
 * under one member.
 */
#include "api/mcp/tools/query.h"

#include "common/error.h"

namespace kivo::mcp {

void refuse(const Error& error) {
  const std::string &code = error.code(), &reason = error.message();
  if (code == "too_large") throw Error("The result is larger than 32 MiB; select fewer rows or columns");
  if (code == "not_running") throw Error(stands_still, code);
  // Codes of the database are SQLSTATEs, five characters long like 42P01, and are put before the
  // message. Longer ones such as "timed_out" go on unchanged.
  const bool says_the_database = code.size() == 5;
  if (!says_the_database) throw error;
  std::string message = code + ": " + reason;
  if (reason.starts_with("extension ") && reason.ends_with(" is not available"))
    message += "\nlist_extensions gives all that this database can have.";
  throw Error(message, code);
}

Task<clerks::Answer<Query>> ask(const Call& call, std::string sql, Query question) {
  question.asker = clerk::Asker::assistant;
  try {
    auto answer = co_await call.services.queries.run(call.project, std::move(sql), std::move(question));
    // Thrown inside the try on purpose, so that a refusal passes through refuse like any other
    // failure.
    if (answer.record.refused) throw Error(co_await answer.text.text(), *answer.record.refused);
    co_return answer;
  } catch (const Error& error) {
    refuse(error);
  }
}

Task<http::Body> rows(const Call& call, std::string member, std::string sql,
                      std::optional<studio::TableName> table) {
  // The member becomes a JSON pointer: "tables" turns into "/tables".
  auto found = co_await ask(call, std::move(sql),
                            {.access = Access::read_only,
                             .table = std::move(table),
                             .result = clerk::ToolResult{"/" + std::move(member)}});
  co_return std::move(found.text);
}

}  // namespace kivo::mcp
