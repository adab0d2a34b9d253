// SQL that tools run in a project's database.
#pragma once

#include "service/mcp/tools/tool.h"

namespace kivo::mcp {

// "\nIn this line: …" with what stands around the text's character at `position`, counted from 1. Nothing for
// a short text of a single line.
std::string line_at(std::string_view sql, size_t position);

// What the database answers. What it refuses is an error whose message begins with its code, which code()
// gives too. Its words follow, marked as those of others.
// With a table, a SELECT of our own shows its rows, with its owner's rights.
Task<studio::Answer> answer(const Call& call, std::string sql, studio::Access access,
                            std::optional<studio::TableName> table = std::nullopt);

// The rows alone, as the text of a JSON array.
Task<std::string> query(const Call& call, std::string sql, studio::Access access = studio::Access::read_only);

// The same, parsed.
Task<Json> rows(const Call& call, std::string sql);

}  // namespace kivo::mcp
