// What a database refuses, for those who wrote the SQL.
#pragma once

#include <string>
#include <string_view>

#include "clerk/database.h"
#include "common/json.h"

namespace kivo::clerk {

// For an editor: the parts of the error, all of them texts and named for what they are (`message`, `code`,
// `position`, `hint`...), and `formattedError`: everything in lines, with the place in `sql` marked by "^".
Json describe_refusal(const DatabaseError& error, const std::string& sql);

// For an assistant: what the database says, and where it was.
std::string reason_of(const DatabaseError& error, std::string_view sql);

// "\nIn this line: …" with what stands around the text's character at `position`, counted from 1. Nothing for
// a short text of a single line.
std::string line_at(std::string_view sql, std::size_t position);

}  // namespace kivo::clerk
