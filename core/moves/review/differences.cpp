/*
 * Compares the catalogues of two databases by running the same query on both and keeping what the
 * destination's answer lacks. check_differences() turns the result into obstacles, and
 * list_omitted_settings() into a plain list. The other two functions ask the source alone, for
 * owners and for what lies outside of its database. The queries on objects are put together from
 * `Kind` values by own().
 */
#include "core/moves/review/differences.h"

#include "common/record.h"
#include "common/text_file.h"
#include "core/moves/inspection/names.h"
#include "core/moves/inspection/value_set.h"

KIVO_TEXT_FILE(settings_sql, "core/moves/review/settings.sql");

namespace kivo::moves {
namespace {

// Objects of one catalogue, whose columns begin with `prefix`.
struct Kind {
  // With the prefix "typ", own() reads typname and typnamespace, and list_other_owners() reads
  // typowner. The condition is SQL that may use o for the object and n for its schema.
  std::string catalog, prefix, word = {}, condition = "true";
};

// Lists them by "oid" and "name", without what came with an extension or goes with another object.
std::string own(const Kind& kind, const std::string& schemas) {
  // The dependency 'e' marks members of an extension, and 'i' what PostgreSQL keeps as part of
  // another object, such as the row type of a table. `schemas` is a condition on n, and goes in as
  // it stands, like the kind's own.
  return "SELECT o.oid,format('%I.%I',n.nspname,o." + kind.prefix + "name) AS name FROM " + kind.catalog +
         " o JOIN pg_namespace n ON n.oid=o." + kind.prefix + "namespace WHERE " + schemas + " AND " +
         kind.condition + " AND NOT EXISTS(SELECT 1 FROM pg_depend d WHERE d.classid='" + kind.catalog +
         "'::regclass AND d.objid=o.oid AND d.deptype IN ('e','i'))";
}

// Types and functions of an extension are named by its schema.
Task<> check_extensions(const Reader& source, const Reader& destination, Inventory& inventory) {
  const std::string query =
      "SELECT coalesce(json_agg(json_build_array(extname,extversion,n.nspname) ORDER BY extname),'[]'::json) "
      "FROM pg_extension JOIN pg_namespace n ON n.oid=extnamespace";
  const Json ours = co_await source.ask(query), theirs = co_await destination.ask(query);
  // Name, version and schema are compared together. With version 1.6 here and 1.5 there, the
  // extension counts as missing, as it does in another schema.
  const ValueSet there(theirs);
  for (const Json& extension : ours) {
    if (there.contains(extension)) continue;
    const std::string schema = extension.at(2);
    // The schema is mentioned unless it is "extensions".
    inventory.obstacles.push_back("Extension " + extension.at(0).get<std::string>() + ": enable version " +
                                  extension.at(1).get<std::string>() + " in the hosted project" +
                                  (schema == "extensions" ? "" : ", in the schema " + schema));
  }
}

// The platform has some schemas for itself, which no move touches. (Others are compared with a baseline.)
Task<> check_platform_schemas(const Reader& source, const Reader& destination, Inventory& inventory) {
  // Starts from the platform's list and takes out PostgreSQL's own schemas and those that are left
  // to other checks, so what remains is where a project's objects may have strayed.
  const std::string schemas =
      "n.nspname IN (" + std::string(platform_schemas) +
      ") AND n.nspname NOT IN ('pg_catalog','information_schema','auth','storage','realtime','_realtime',"
      "'voveraze_functions','voveraze_migrations')";
  // Owners whose names begin with voveraze_ are taken for the platform's and left out. The kinds
  // of relation are tables, views, materialized views, foreign tables and sequences; indexes would
  // only repeat their tables.
  const Kind kinds[] = {
      {"pg_class", "rel", "",
       "o.relkind IN ('r','p','v','m','f','S') AND pg_get_userbyid(relowner) !~ '^voveraze_'"},
      {"pg_type", "typ", "", "pg_get_userbyid(typowner) !~ '^voveraze_'"},
      {"pg_proc", "pro", "", "pg_get_userbyid(proowner) !~ '^voveraze_'"}};
  std::string all;
  for (const Kind& kind : kinds) all += (all.empty() ? "" : " UNION ") + own(kind, schemas);
  // A table and a function may share a name, and DISTINCT makes one entry of them. The comparison
  // below goes by that name, so it can't tell which kind is missing.
  const std::string query = "SELECT coalesce(json_agg(DISTINCT name),'[]'::json) FROM (" + all + ") t";
  const Json ours = co_await source.ask(query), theirs = co_await destination.ask(query);
  const ValueSet there(theirs);
  for (const Json& name : ours)
    if (!there.contains(name))
      inventory.obstacles.push_back(
          name.get<std::string>() +
          " lies in a schema of the platform’s and would stay behind. Move it into one of your own");
}

}  // namespace

Task<> check_differences(const Reader& source, const Reader& destination, Inventory& inventory) {
  co_await check_extensions(source, destination, inventory);
  co_await check_platform_schemas(source, destination, inventory);
}

Task<std::vector<std::string>> list_omitted_settings(const Reader& source, const Reader& destination) {
  // The same text runs on both sides, so that equal settings give equal entries.
  const std::string query = in_schemas(is_application(), settings_sql);
  const Json ours = co_await source.ask(query), theirs = co_await destination.ask(query);
  const ValueSet there(theirs);
  std::vector<std::string> settings;
  // The whole entry is compared, but only its first part is passed on. A setting that differs in
  // another part is listed, too.
  for (const Json& setting : ours)
    if (!there.contains(setting)) settings.push_back(setting.at(0));
  co_return settings;
}

Task<std::vector<std::string>> list_other_owners(const Reader& source) {
  // Used twice, for the schemas themselves and for the objects in them.
  const std::string application = is_application();
  // Tables, views and functions of other roles can't move at all. Sequences of columns go with their table.
  const Kind kinds[] = {
      {"pg_class", "rel", "",
       "relkind IN ('r','p','v','m','S') AND relowner='pg_database_owner'::regrole AND NOT EXISTS(SELECT 1 "
       "FROM pg_depend a WHERE a.classid='pg_class'::regclass AND a.objid=o.oid AND a.deptype='a' AND "
       "relkind='S')"},
      {"pg_type", "typ"},
      {"pg_operator", "opr"},
      {"pg_opclass", "opc"},
      {"pg_opfamily", "opf"},
      {"pg_collation", "coll"},
      {"pg_conversion", "con"},
      {"pg_ts_config", "cfg"},
      {"pg_ts_dict", "dict"},
      {"pg_statistic_ext", "stx"}};
  // Schemas don't lie in a schema, so own() can't list them and they are asked for directly. The
  // three columns are those of `things` below.
  std::string all =
      "SELECT 'pg_namespace'::regclass,oid,nspowner FROM pg_namespace n WHERE nspname<>'public' AND " +
      application;
  // The catalogue goes along as a regclass, since an oid is unique only within its catalogue, and
  // pg_identify_object() needs both.
  for (const Kind& kind : kinds)
    all += " UNION ALL SELECT '" + kind.catalog + "'::regclass,oid," + kind.prefix + "owner FROM " +
           kind.catalog + " WHERE oid IN (SELECT oid FROM (" + own(kind, application) + ") own)";
  // pg_identify_object() gives type and quoted identity, so a type of the role reporting becomes
  // "ALTER TYPE app.mood OWNER TO reporting". Statistics are the exception, as it calls them
  // "statistics object" and ALTER wants STATISTICS. What belongs to postgres already is left out,
  // and sorting by bytes keeps the order the same whatever the database's locale.
  const Json found = co_await source.ask("WITH things(class,id,owner) AS (" + all + ")" + R"(
      SELECT coalesce(json_agg(label ORDER BY label COLLATE "C"), '[]')
      FROM (
        SELECT format('ALTER %s %s OWNER TO %I', upper(replace(i.type, 'statistics object', 'statistics')),
          i.identity, pg_get_userbyid(owner))
        FROM things, pg_identify_object(class, id, 0) i
        WHERE owner <> 'postgres'::regrole
      ) found(label))");
  co_return record::from_json<std::vector<std::string>>(found);
}

Task<std::vector<std::string>> list_left_behind(const Reader& source) {
  // Template databases don't count. Settings written by ALTER SYSTEM are told by the file they
  // stand in, and shown by name without their value; UNION drops repeated ones.
  const Json found = co_await source.ask(R"(
      SELECT coalesce(json_agg(label ORDER BY label), '[]')
      FROM (
        SELECT format('Database %I', datname) FROM pg_database
        WHERE NOT datistemplate AND datname <> current_database()
        UNION SELECT format('ALTER SYSTEM SET %s', name) FROM pg_file_settings
        WHERE sourcefile LIKE '%/postgresql.auto.conf'
      ) found(label))");
  co_return record::from_json<std::vector<std::string>>(found);
}

}  // namespace kivo::moves
