// Values and names written into SQL, for texts that can't take parameters. Whatever the value holds, the
// database reads it as this one value.
//
//   "comment on table " + sql::name(table) + " is " + sql::literal(comment)
#pragma once

#include <string>
#include <string_view>

namespace kivo::sql {

// 'it''s'; with a backslash E'a\\b', which means the same in every session. Refuses a zero byte, which no
// database takes.
std::string literal(std::string_view text);

// "a ""name""", always quoted. Refuses a zero byte, too.
std::string name(std::string_view text);

}  // namespace kivo::sql
