#include "clerk/tables.h"

#include "clerk/finished.h"
#include "clerk/query.h"

namespace kivo::clerk {
namespace {

bool says_something(const Json& value) { return !value.is_null() && value != Json::array(); }

void copy(Json& to, const Json& from, std::initializer_list<const char*> members) {
  for (const char* member : members)
    if (const Json value = from.value(member, Json()); says_something(value)) to[member] = value;
}

std::string qualified(const Json& row, const char* schema, const char* name) {
  return row.value(schema, "") + "." + row.value(name, "");
}

Json compact_column(const Json& column) {
  constexpr std::pair<const char*, const char*> flags[] = {{"is_identity", "identity"},
                                                           {"is_generated", "generated"},
                                                           {"is_nullable", "nullable"},
                                                           {"is_updatable", "updatable"},
                                                           {"is_unique", "unique"}};
  Json options = Json::array();
  for (const auto& [flag, option] : flags)
    if (column.value(flag, Json()) == true) options.push_back(option);
  Json compact = {{"name", column.value("name", Json())},
                  {"data_type", column.value("data_type", Json())},
                  {"format", column.value("format", Json())},
                  {"options", std::move(options)}};
  copy(compact, column, {"default_value", "identity_generation", "enums", "check", "comment"});
  return compact;
}

Json compact_key(const Json& key) {
  return {{"name", key.value("constraint_name", Json())},
          {"source_table", qualified(key, "source_schema", "source_table_name")},
          {"source_columns", key.value("source_columns", Json())},
          {"target_table", qualified(key, "target_table_schema", "target_table_name")},
          {"target_columns", key.value("target_columns", Json())}};
}

Json compact_table(const Json& table, bool verbose) {
  Json compact = {{"name", qualified(table, "schema", "name")},
                  {"rls_enabled", table.value("rls_enabled", Json())},
                  {"rows", table.value("live_rows_estimate", Json())}};
  copy(compact, table, {"comment", "partition_of"});
  if (!verbose) return compact;
  compact.update({{"columns", Json::array()}, {"primary_keys", Json::array()}});
  for (const Json& column : table.at("columns")) compact["columns"].push_back(compact_column(column));
  for (const Json& column : table.at("primary_keys")) compact["primary_keys"].push_back(column.at("name"));
  for (const Json& key : table.at("relationships"))
    compact["foreign_key_constraints"].push_back(compact_key(key));
  return compact;
}

}  // namespace

Reply<Tables> describe_tables(const Tables& question, const std::string& sql) {
  Json tables = Json::array();
  for (const Json& table : rows(question.database, sql))
    tables.push_back(compact_table(table, question.verbose));
  return {{}, finished(question.result, std::move(tables))};
}

}  // namespace kivo::clerk
