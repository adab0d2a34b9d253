#include "service/mcp/tools/query.h"

#include "common/error.h"
#include "common/numbers.h"
#include "common/text.h"
#include "core/projects/database.h"
#include "service/mcp/tools/untrusted.h"
#include "service/studio/sql_parser.h"

namespace kivo::mcp {
namespace {

// The text's bytes from `begin` to `end`, and what else belongs to their first and last character.
std::string_view piece(std::string_view text, size_t begin, size_t end) {
  while (!starts_character(text, begin)) --begin;
  while (!starts_character(text, end)) ++end;
  return text.substr(begin, end - begin);
}

// What the database says of a refusal, and where it was: a function that a trigger has called stands nowhere
// in the text.
std::string reason_of(const projects::DatabaseError& error, std::string_view sql) {
  constexpr size_t longest_place = 1000;
  const auto field = [&](char letter) {
    const auto found = error.fields().find(letter);
    return found == error.fields().end() ? std::string() : found->second;
  };
  std::string reason = error.message();
  for (const char letter : {'D', 'H'})  // its detail, and how it may be mended
    if (const std::string more = field(letter); !more.empty()) reason += "\n" + more;
  reason += line_at(sql, read_number<size_t>(field('P')).value_or(0));
  reason += line_at(field('q'), read_number<size_t>(field('p')).value_or(0));
  if (const std::string place = field('W'); !place.empty())
    reason += "\nIn " + std::string(piece(place, 0, std::min(place.size(), longest_place)));
  return reason;
}

}  // namespace

std::string line_at(std::string_view sql, size_t position) {
  constexpr size_t around = 100;
  if (position == 0 || (sql.size() <= 2 * around && sql.find('\n') == sql.npos)) return "";
  size_t at = 0;
  for (size_t count = 0; at < sql.size(); ++at)
    if (starts_character(sql, at) && ++count == position) break;
  const size_t begin = at == 0 ? 0 : sql.rfind('\n', at - 1) + 1,
               end = std::min(sql.find('\n', at), sql.size());
  return "\nIn this line: " +
         std::string(piece(sql, at - std::min(at - begin, around), std::min(end, at + around)));
}

Task<studio::Answer> answer(const Call& call, std::string sql, studio::Access access,
                            std::optional<studio::TableName> table) {
  try {
    co_return co_await call.services.queries.answer(call.project, sql, access, std::move(table),
                                                    "an assistant");
  } catch (const studio::SyntaxError& error) {
    throw Error(error.message() + line_at(sql, error.position));
  } catch (const projects::DatabaseError& error) {
    const std::string& message = error.message();
    if (message.starts_with("extension ") && message.ends_with(" is not available"))
      throw Error(error.code() + ": " + untrusted_reason(message) +
                      "\nlist_extensions gives all that this database can have.",
                  error.code());
    throw Error(error.code() + ": " + untrusted_reason(reason_of(error, sql)), error.code());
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
