// What a project's database holds, as SQL that lists it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "common/clerk_protocol.h"

namespace kivo::studio {

// "tables", "views", "materialized-views", "foreign-tables", "types", "policies", "triggers", "extensions",
// "publications", "column-privileges".
std::vector<std::string> catalogue_names();

// One SELECT that gives the list, a row for each thing. The query text chooses, as in a URL:
// "included_schemas=public,shop&name=films&include_columns=true&limit=10". Throws an Error that names what it
// doesn't understand.
std::string catalogue_sql(std::string_view name, std::string_view query = "");

// The tables of these schemas, or without any of all but the system's own: whole, with what is known of them
// but for their size, or only with what a list says of each.
std::string tables_sql(const std::vector<std::string>& schemas, bool whole);

// The version and name of every migration, oldest first. A database without any has no such table: the error
// is 42P01 or 3F000 then.
constexpr const char* list_migrations_sql =
    "select version, name from voveraze_migrations.schema_migrations order by version";
const clerk::TableName migrations_table = {"voveraze_migrations", "schema_migrations"};

}  // namespace kivo::studio
