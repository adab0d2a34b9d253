// Describes a schema to programs.
#pragma once

#include <string>

namespace kivo::guests {

// A statement that gives an OpenAPI 2.0 document of what the caller may use in the schema $1.
extern const char description_sql[];

}  // namespace kivo::guests
