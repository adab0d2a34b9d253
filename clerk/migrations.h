// Changes of a database's structure that leave a record in it.
#pragma once

#include <string>
#include <string_view>

namespace kivo::clerk {

// One text that applies the migration and records it, both or neither. Throws for what is no SQL, and for
// what would end the transaction.
std::string migration_sql(const std::string& query, const std::string& name);

// Throws for what migration_sql() would refuse.
void check_migration(const std::string& query, const std::string& name);

// What stands before the migration's own text: errors count their positions from there.
extern const std::string_view migration_start;

}  // namespace kivo::clerk
