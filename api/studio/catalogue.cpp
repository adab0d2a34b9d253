/*
 * Turns a catalogue's name and a URL query into one SELECT, without touching a database. The fixed
 * text has its marks filled in, is wrapped in an outer select, and then gets its conditions and
 * bounds. What the caller sends gets into the SQL only as quoted literals, as numbers, or by
 * choosing between fixed pieces; keep it so when adding options. tables_sql takes the same path
 * with choices made in code.
 */
#include "api/studio/catalogue.h"

#include <map>
#include <optional>

#include "api/studio/catalogue_texts.h"
#include "common/error.h"
#include "common/http/url.h"
#include "common/numbers.h"
#include "common/sql.h"
#include "common/text.h"

namespace kivo::studio {
namespace {

// Filled by position in the table below, so the order of its members matters.
struct Catalogue {
  std::string_view text;
  std::vector<std::pair<std::string, std::string>> options;  // a query's parameter, and its mark in the text
  // Counts only when the query neither names schemas to include nor asks for the system's.
  bool hides_system_schemas = true;
  // The output column that the schema filters compare.
  std::string schema = "schema";
};

// Built on the first call and shared from then on. The transparent std::less<> lets a string_view
// be looked up without making a string.
const std::map<std::string, Catalogue, std::less<>>& catalogues() {
  static const std::map<std::string, Catalogue, std::less<>> all = {
      {"tables", {texts::tables, {{"include_columns", "$columns"}}}},
      {"views", {texts::views, {{"include_columns", "$columns"}}}},
      {"materialized-views", {texts::materialized_views, {{"include_columns", "$columns"}}, false}},
      {"foreign-tables", {texts::foreign_tables, {}, false}},
      {"types",
       {texts::types, {{"include_table_types", "$table_types"}, {"include_array_types", "$array_types"}}}},
      {"policies", {texts::policies, {}}},
      {"triggers", {texts::triggers, {}}},
      {"extensions", {texts::extensions, {}}},
      {"publications", {texts::publications, {}}},
      {"column-privileges", {texts::column_privileges, {}, true, "relation_schema"}},
  };
  return all;
}

constexpr std::string_view system_schemas = "'pg_catalog','information_schema','pg_toast'";

// Replaces the first occurrence only, so a text may hold each mark once. A mark that isn't there
// is no error.
void replace(std::string& text, std::string_view mark, std::string_view with) {
  if (const std::size_t at = text.find(mark); at != text.npos) text.replace(at, mark.size(), with);
}

using Parameters = std::map<std::string, std::string>;

// Absent is the same as "false"; anything but the two words, such as "1", throws.
bool read_flag(const Parameters& parameters, const std::string& name) {
  const auto found = parameters.find(name);
  if (found == parameters.end() || found->second == "false") return false;
  if (found->second != "true") throw Error("Invalid " + name);
  return true;
}

std::optional<std::uint32_t> number_in(const Parameters& parameters, const std::string& name) {
  const auto found = parameters.find(name);
  if (found == parameters.end()) return std::nullopt;
  const auto number = read_signed_number<std::uint32_t>(found->second);
  if (!number) throw Error("Invalid " + name);
  return number;
}

// No texts give an empty string, and "in ()" isn't valid SQL, so callers deal with that case
// themselves.
std::string literals(const auto& texts) {
  std::string list;
  for (const std::string_view text : texts) list += (list.empty() ? "" : ",") + sql::literal(text);
  return list;
}

// "'public','shop'"; empty where no schema is named.
std::string read_schemas(const Parameters& parameters, const std::string& name) {
  const auto found = parameters.find(name);
  if (found == parameters.end() || found->second.empty()) return "";
  const std::string& list = found->second;
  if (list.size() > 65'536 || list.find('\0') != list.npos) throw Error("Invalid schema filter");
  return literals(split(list, ','));
}

// What isn't among the columns, the database doesn't look for.
std::string select_from(const std::string& text, const std::string& columns = "*") {
  // The outer select lets a where use output names such as schema, which SQL doesn't allow in the
  // select that defines them.
  return "select " + columns + " from (\n" + text + "\n) catalog";
}

// Whoever doesn't need the size of tables does well to go without: it's looked up in their files.
std::string select_with_size(std::string text) {
  // The comma belongs to the replacement, so that the list of columns stays valid when the mark is
  // removed instead.
  replace(text, "$bytes", "pg_total_relation_size(c.oid) as bytes,");
  return "select *, pg_size_pretty(bytes) as size from (\n" + text + "\n) catalog";
}

// Starts with a comma because the mark follows the last column of a list.
std::string columns_or_not(bool wanted) { return wanted ? "," + std::string(texts::columns) : ""; }

}  // namespace

std::vector<std::string> catalogue_names() {
  std::vector<std::string> names;
  for (const auto& [name, catalogue] : catalogues()) names.push_back(name);
  return names;
}

std::string catalogue_sql(std::string_view name, std::string_view query) {
  const auto found = catalogues().find(name);
  if (found == catalogues().end()) throw Error("Unknown catalog");
  const Catalogue& catalogue = found->second;
  Parameters parameters;
  // When a parameter comes twice, the later value counts.
  for (auto& [key, value] : http::form_values(query)) parameters[key] = value;

  std::string text(catalogue.text);
  for (const auto& [option, mark] : catalogue.options) {
    const bool wanted = read_flag(parameters, option);
    replace(text, mark, mark == "$columns" ? columns_or_not(wanted) : wanted ? "true" : "false");
  }
  // Only a text whose mark has no option still holds it here: foreign tables are given with their
  // columns every time.
  replace(text, "$columns", columns_or_not(true));
  const bool sized = name == "tables" && !read_flag(parameters, "without_size");
  if (!sized) replace(text, "$bytes", "");

  std::string conditions;
  // The first condition opens the where and later ones join it: " where schema in ('public') and
  // schema not in ('shop')".
  auto add = [&](const std::string& condition) {
    conditions += (conditions.empty() ? " where " : " and ") + catalogue.schema + condition;
  };
  const std::string included = read_schemas(parameters, "included_schemas");
  // Read even when schemas are named, so a bad value throws either way. Naming "pg_catalog" lists
  // it without this flag.
  const bool system_too = read_flag(parameters, "include_system_schemas");
  if (!included.empty())
    add(" in (" + included + ")");
  else if (!system_too && catalogue.hides_system_schemas)
    add(" not in (" + std::string(system_schemas) + ")");
  if (const std::string excluded = read_schemas(parameters, "excluded_schemas"); !excluded.empty())
    add(" not in (" + excluded + ")");
  if (const auto named = parameters.find("name"); named != parameters.end())
    conditions += (conditions.empty() ? " where name = " : " and name = ") + sql::literal(named->second);

  std::string statement = (sized ? select_with_size(text) : select_from(text)) + conditions;
  // "offset=20&limit=10" gives " limit 10 offset 20", whatever the order in the query.
  for (const char* bound : {"limit", "offset"})
    if (const auto number = number_in(parameters, bound))
      statement += std::string(" ") + bound + " " + std::to_string(*number);
  return statement;
}

std::string tables_sql(const std::vector<std::string>& schemas, bool whole) {
  std::string text(texts::tables);
  replace(text, "$columns", columns_or_not(whole));
  replace(text, "$bytes", "");
  // Also leaves out the schema where TimescaleDB keeps its chunks, which catalogue_sql doesn't
  // hide.
  return select_from(text,
                     whole ? "*" : "schema, name, rls_enabled, live_rows_estimate, comment, partition_of") +
         " where schema " +
         (schemas.empty() ? "not in (" + std::string(system_schemas) + ",'_timescaledb_internal')"
                          : "in (" + literals(schemas) + ")");
}

}  // namespace kivo::studio
