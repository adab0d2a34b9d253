// SQL that tools run in a project's database.
#pragma once

#include "service/mcp/tools/tool.h"

namespace kivo::mcp {

// The rows as the text of a JSON array. What the database refuses is an error whose message begins with the
// database's code, which code() gives too. Its words follow, marked as those of others.
Task<std::string> query(const Call& call, std::string sql, studio::Access access = studio::Access::read_only);

// The same, read.
Task<Json> rows(const Call& call, std::string sql);

}  // namespace kivo::mcp
