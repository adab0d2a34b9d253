// What belongs to the application in a project's database, and what to the platform.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace kivo::moves {

// For SQL: 'auth','storage' and so on.
inline constexpr std::string_view platform_schemas =
    "'pg_catalog','information_schema','auth','storage','realtime','_realtime','voveraze_functions',"
    "'voveraze_migrations','extensions','vault','net','cron','graphql','graphql_public','pgsodium',"
    "'pgsodium_masks','pgbouncer','_analytics'";

// A condition for SQL on the rows of pg_namespace "n".
std::string is_application();

// A query over `schemas`: the rows of pg_namespace "n" for which the condition holds.
std::string in_schemas(const std::string& condition, const std::string& query);

// For SQL: ARRAY['a','b']::text[].
std::string text_array(const std::vector<std::string>& texts);

// A name quoted for SQL. Refuses what no database has: an empty one, or one that is too long.
std::string identifier(std::string_view name);

}  // namespace kivo::moves
