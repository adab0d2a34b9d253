// The SELECT of each catalogue. Every one has a column for its schema (see catalogue.cpp); lists are JSON or
// text[].
#pragma once

#include <string_view>

namespace kivo::studio::texts {

// What a relation's own columns are, for "$columns" in the next ones; `c` is the relation and `n` its schema.
extern const std::string_view columns;

extern const std::string_view tables;  // holds $bytes, too: nothing, or how large it is
extern const std::string_view views, materialized_views, foreign_tables;
extern const std::string_view types;  // holds $table_types and $array_types, each true or false
extern const std::string_view policies, triggers, extensions, publications, column_privileges;

}  // namespace kivo::studio::texts
