// SQL that tools run in a project's database.
#pragma once

#include "service/mcp/tools/tool.h"

namespace kivo::mcp {

using studio::Access, studio::Query;

// What a clerk answers. What the database refuses is an error whose message begins with its code, which
// code() gives too. Its words follow, marked as those of others.
Task<clerks::Answer<Query>> ask(const Call& call, std::string sql, Query question);

// The rows alone, as the text of a JSON array.
Task<std::string> query(const Call& call, std::string sql, Access access = Access::read_only);

// The same, parsed.
Task<Json> rows(const Call& call, std::string sql);

}  // namespace kivo::mcp
