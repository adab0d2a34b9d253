#include "service/mcp/tools/query.h"

#include "common/error.h"
#include "common/numbers.h"
#include "core/projects/database.h"
#include "service/mcp/tools/untrusted.h"
#include "service/studio/sql_parser.h"

namespace kivo::mcp {

std::string line_at(std::string_view sql, size_t position) {
  constexpr size_t longest = 200;
  if (position == 0 || sql.find('\n') == sql.npos) return "";
  size_t at = 0;
  for (size_t count = 0; at < sql.size(); ++at)
    if ((sql[at] & 0xc0) != 0x80 && ++count == position) break;
  const size_t begin = at == 0 ? 0 : sql.rfind('\n', at - 1) + 1;
  return "\nIn this line: " + std::string(sql.substr(begin, std::min(sql.find('\n', at) - begin, longest)));
}

Task<studio::Answer> answer(const Call& call, std::string sql, studio::Access access,
                            std::optional<studio::TableName> table) {
  try {
    co_return co_await call.services.queries.answer(call.project, sql, access, std::move(table),
                                                    "an assistant");
  } catch (const studio::SyntaxError& error) {
    throw Error(error.message() + line_at(sql, error.position));
  } catch (const projects::DatabaseError& error) {
    std::string reason = error.message();
    for (const char field : {'D', 'H'})  // its detail, and how it may be mended
      if (const auto more = error.fields().find(field); more != error.fields().end())
        reason += "\n" + more->second;
    if (const auto place = error.fields().find('P'); place != error.fields().end())
      reason += line_at(sql, read_number<size_t>(place->second).value_or(0));
    throw Error(error.code() + ": " + untrusted_reason(reason), error.code());
  } catch (const Error& error) {
    if (error.message() == "result limit")
      throw Error("The result is larger than 32 MiB; select fewer rows or columns");
    if (error.code() == "not_running") throw Error(stands_still, error.code());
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
