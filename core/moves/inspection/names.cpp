#include "core/moves/inspection/names.h"

#include "common/error.h"
#include "common/sql.h"

namespace kivo::moves {

std::string is_application() {
  return "(n.nspname NOT IN (" + std::string(platform_schemas) + ") AND n.nspname !~ '^pg_')";
}

std::string in_schemas(const std::string& condition, const std::string& query) {
  return "WITH schemas AS (SELECT * FROM pg_namespace n WHERE " + condition + ") SELECT * FROM (" + query +
         ") answer";
}

std::string text_array(const std::vector<std::string>& texts) {
  std::string values;
  for (const std::string& text : texts) values += (values.empty() ? "" : ",") + sql::literal(text);
  return "ARRAY[" + values + "]::text[]";
}

std::string identifier(std::string_view name) {
  if (name.empty() || name.size() > 63) throw Error("Unsupported database identifier");
  return sql::name(name);
}

}  // namespace kivo::moves
