#include "core/moves/inspection/names.h"

#include "common/error.h"
#include "common/sql.h"

namespace kivo::moves {

std::string is_application(std::string_view schema) {
  const std::string name(schema);
  return "(" + name + " NOT IN (" + std::string(platform_schemas) + ") AND " + name + " !~ '^pg_')";
}

std::string identifier(std::string_view name) {
  if (name.empty() || name.size() > 63) throw Error("Unsupported database identifier");
  return sql::name(name);
}

}  // namespace kivo::moves
