// What tools take and give, as JSON Schemas:
//
//   schema::object({{"schemas?", schema::list(schema::text())}, {"verbose?", schema::boolean()}})
//
// A member whose name ends in "?" may be absent. Others than the named ones are refused.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <utility>

#include "common/json.h"

namespace kivo::mcp::schema {

using Members = std::initializer_list<std::pair<std::string, Json>>;

Json object(Members members);
Json list(Json of);
Json text(std::string description = "");
Json choice(std::initializer_list<const char*> texts);
Json boolean();
Json integer(std::int64_t lowest);
Json number();
Json anything();
Json nullable(Json schema);
Json any_of(std::initializer_list<Json> schemas);

Json id();    // 32 hexadecimal digits, as of projects
Json uuid();  // in lower case

Json described(Json schema, std::string description);

// Adds a member, as object() would.
void add(Json& object, const std::string& name, Json schema);

// Where the value doesn't fit, and why: "`config.fileSizeLimit` must be an integer". Understands what the
// functions above write, and throws for any other keyword.
std::optional<std::string> violation(const Json& schema, const Json& value);

}  // namespace kivo::mcp::schema
