#include "service/mcp/tools/query.h"

#include "common/error.h"
#include "core/projects/database.h"
#include "service/mcp/tools/untrusted.h"

namespace kivo::mcp {

Task<studio::Answer> answer(const Call& call, std::string sql, studio::Access access,
                            std::optional<studio::TableName> table) {
  try {
    co_return co_await call.services.queries.answer(call.project, std::move(sql), access, std::move(table),
                                                    "an assistant");
  } catch (const projects::DatabaseError& error) {
    std::string reason = error.message();
    for (const char field : {'D', 'H'})  // its detail, and how it may be mended
      if (const auto more = error.fields().find(field); more != error.fields().end())
        reason += "\n" + more->second;
    throw Error(error.code() + ": " + untrusted_reason(reason), error.code());
  } catch (const Error& error) {
    if (error.message() == "result limit")
      throw Error("The result is larger than 32 MiB; select fewer rows or columns");
    if (error.code() == "not_running")
      throw Error("A running project is required; restore_project starts it", error.code());
    throw;
  }
}

Task<std::string> query(const Call& call, std::string sql, studio::Access access) {
  co_return (co_await answer(call, std::move(sql), access)).rows;
}

Task<Json> rows(const Call& call, std::string sql) {
  co_return json::parse(co_await query(call, std::move(sql)));
}

}  // namespace kivo::mcp
