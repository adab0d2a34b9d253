/*
 * Runs a tool's SQL on behalf of the assistant and rewords what goes wrong. rows() parses the text
 * that query() gives, and query() reads it from the answer that ask() lets through. A refusal
 * arrives as a record, not as an exception, so ask() must check it before anybody takes the text
 * for rows.
 */
#include "service/mcp/tools/query.h"

#include "common/error.h"
#include "service/mcp/tools/untrusted.h"

namespace kivo::mcp {

Task<clerks::Answer<Query>> ask(const Call& call, std::string sql, Query question) {
  question.asker = clerk::Asker::assistant;
  std::optional<clerks::Answer<Query>> answer;
  try {
    answer = co_await call.services.queries.run(call.project, std::move(sql), std::move(question));
  } catch (const Error& error) {
    if (error.code() == "too_large")
      throw Error("The result is larger than 32 MiB; select fewer rows or columns");
    if (error.code() == "not_running") throw Error(stands_still, error.code());
    throw;
  }
  if (!answer->record.refused) co_return std::move(*answer);
  const std::string &code = *answer->record.refused, reason = co_await answer->text.text();
  std::string message = code + ": " + untrusted_reason(reason);
  // Tested on the database's own words, before untrusted_reason() has marked them.
  if (reason.starts_with("extension ") && reason.ends_with(" is not available"))
    message += "\nlist_extensions gives all that this database can have.";
  throw Error(message, code);
}

Task<std::string> query(const Call& call, std::string sql, Access access) {
  auto answer = co_await ask(call, std::move(sql), {.access = access});
  co_return co_await answer.text.text();
}

Task<Json> rows(const Call& call, std::string sql) {
  co_return json::parse(co_await query(call, std::move(sql)));
}

}  // namespace kivo::mcp
