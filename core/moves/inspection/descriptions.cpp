/*
 * Describes a database as JSON and SQL statements that can be compared with those of another. The
 * functions send queries through a Reader, most of them built from SQL files and narrowed to
 * certain schemas by in_schemas, then check the shape of the answer. Table contents are digested
 * inside the database, so their rows don't travel. Limits on schemas, definitions and files end an
 * inventory that grows too large.
 */
#include "core/moves/inspection/descriptions.h"

#include "common/async/blocking.h"
#include "common/error.h"
#include "common/file_metadata.h"
#include "common/sql.h"
#include "common/text_file.h"
#include "core/moves/inspection/names.h"

// These texts go through in_schemas, except objects_sql, which read_objects puts behind a WITH of
// its own.
KIVO_TEXT_FILE(schema_sql, "core/moves/inspection/schema.sql");
KIVO_TEXT_FILE(contents_sql, "core/moves/inspection/contents.sql");
KIVO_TEXT_FILE(permissions_sql, "core/moves/inspection/permissions.sql");
KIVO_TEXT_FILE(default_permissions_sql, "core/moves/inspection/default_permissions.sql");
KIVO_TEXT_FILE(customizations_sql, "core/moves/inspection/customizations.sql");
KIVO_TEXT_FILE(objects_sql, "core/moves/inspection/objects.sql");
KIVO_TEXT_FILE(managed_sql, "core/moves/inspection/managed.sql");

namespace kivo::moves {
namespace {

// The refusal words only an answer of the wrong shape; a query that fails keeps its own error.
Task<std::vector<std::string>> ask_texts(const Reader& reader, std::string select, const char* refusal) {
  const Json answer = co_await reader.ask(std::move(select));
  co_return within(refusal, [&] { return record::from_json<std::vector<std::string>>(answer); });
}

}  // namespace

std::string digest_of(const std::string& relation) {
  // An md5 has 32 hex digits: start 1 takes the first 16, start 17 the rest, each as a signed
  // 64-bit number. Adding makes the order of rows irrelevant yet counts duplicates, and numeric
  // can't overflow as bigint would. The sums leave as text because JSON readers may round large
  // numbers. No rows give "0".
  const auto half = [](const char* start) {
    return "coalesce(sum(('x'||substr(md5," + std::string(start) +
           ",16))::bit(64)::bigint::numeric),0)::text";
  };
  // "t" alone would be a column of that name. The offset keeps md5 from being computed for each half; written
  // as a number, it would keep PostgreSQL from using several processes.
  return "SELECT json_build_object('count',count(*),'digest1'," + half("1") + ",'digest2'," + half("17") +
         ") FROM (SELECT md5(row_to_json(t.*)::text) AS md5 FROM " + relation + " t OFFSET '0') digests";
}

Task<std::vector<std::string>> list_schemas(const Reader& reader) {
  const auto schemas = co_await ask_texts(
      reader,
      "SELECT coalesce(json_agg(nspname ORDER BY nspname),'[]'::json) FROM pg_namespace n WHERE " +
          is_application(),
      "Invalid schema inventory");
  if (schemas.size() > 100) throw Error("Migration supports at most 100 application schemas");
  // Called for what it throws: a name it rejects ends the inventory here, before it's built into
  // SQL.
  for (const std::string& schema : schemas) identifier(schema);
  co_return schemas;
}

Task<Json> describe_schemas(const Reader& reader) {
  constexpr std::size_t most_definitions = 100'000;
  std::size_t count = 0;
  Json all = Json::array();
  for (const std::string& schema : co_await list_schemas(reader)) {
    all.push_back(co_await reader.ask(in_schemas("nspname=" + sql::literal(schema), schema_sql)));
    // Each schema counts as one besides its contents: two with 3 relations and 10 definitions each
    // make 28. Checking after each one stops before the next is read, and exactly 100,000 still
    // passes.
    count += 1 + all.back().at("relations").size() + all.back().at("definitions").size();
    if (count > most_definitions)
      throw Error("At most 100,000 columns, indexes and other definitions can move at a time");
  }
  co_return all;
}

Task<Json> digest_contents(const Reader& reader, Selection selection, bool as_moved) {
  const bool without_views =
      as_moved && selection.data_tables;  // they are filled from all rows, or not at all
  const Json relations = co_await reader.ask(in_schemas(is_application(), contents_sql));
  Json contents = Json::array();
  for (const Json& relation : relations) {
    const Table table = {relation.at(0), relation.at(1)};
    const std::string kind = relation.at(2), name = table.quoted();
    // Without application data, only ordinary tables are described; sequences and materialized
    // views are left out.
    if (kind != "r" && !selection.application_data) continue;
    Json content;
    if (kind == "m") {
      // For a materialized view, this is just whether it's filled, not a digest of its rows.
      content = relation.at(3) == true && !without_views;
    } else if (kind == "S") {
      // Both values are needed: at 5, a sequence gives 5 next if is_called is false, but 6 if it's
      // true.
      content = co_await reader.ask("SELECT json_build_array(last_value,is_called) FROM " + name);
    } else if (as_moved && !selection.includes_table(table)) {
      // Must equal what digest_of gives for an empty table, since an unselected table arrives
      // without rows.
      content = {{"count", 0}, {"digest1", "0"}, {"digest2", "0"}};
    } else {
      // A table may have no columns to list; PostgreSQL accepts SELECT without any, and the rows
      // are still counted. ONLY leaves out the rows of inheriting tables, which would otherwise
      // count twice.
      const std::string columns = relation.at(4).is_null() ? "" : relation.at(4).get<std::string>() + " ";
      content = co_await reader.ask(digest_of("(SELECT " + columns + "FROM ONLY " + name + ")"),
                                    Reader::for_tables);
    }
    contents.push_back({name, std::move(content)});
  }
  co_return contents;
}

Task<std::vector<std::string>> read_permissions(const Reader& reader) {
  auto statements =
      co_await ask_texts(reader, in_schemas(is_application(), permissions_sql), "Invalid privilege manifest");
  // Default privileges follow the others in a fixed order, so two lists can be compared as they
  // are.
  for (std::string& statement :
       co_await ask_texts(reader, in_schemas(is_application(), default_permissions_sql),
                          "Invalid default privilege manifest"))
    statements.push_back(std::move(statement));
  co_return statements;
}

Task<std::vector<std::string>> read_platform_permissions(const Reader& reader) {
  co_return co_await ask_texts(reader,
                               in_schemas("nspname IN ('auth','storage','realtime')", permissions_sql),
                               "Invalid privilege manifest");
}

Task<std::vector<std::string>> read_customizations(const Reader& reader) {
  co_return co_await ask_texts(reader, in_schemas(is_application(), customizations_sql),
                               "Invalid customization inventory");
}

Task<Json> digest_managed_schemas(const Reader& reader) {
  const Json digests = co_await reader.ask(in_schemas(is_application(), managed_sql));
  if (!digests.is_object()) throw Error("Invalid managed schema inventory", "invalid_record");
  co_return digests;
}

Task<> read_objects(const Reader& reader, std::function<void(Object)> take) {
  std::size_t count = 0;
  const auto take_next = [&](const Json& line) {
    // Throws at object 100,001, when take has already had 100,000, so the receiver must cope with
    // an inventory that breaks off.
    if (++count > 100'000) throw Error("At most 100,000 Storage objects are supported per migration");
    take(within("Invalid object inventory", [&] { return record::from_json<Object>(line); }));
  };
  // The limit for metadata is one above the largest allowed, so that a text cut there is still
  // recognized as too long.
  co_await reader.ask_lines("WITH files AS (SELECT *," + std::string(file_size) + " AS size," +
                                std::to_string(largest_file_metadata + 1) +
                                " AS longest_metadata FROM storage.objects) SELECT * FROM (" + objects_sql +
                                ") answer",
                            take_next);
}

Task<Json> read_buckets(const Reader& reader) {
  // COLLATE "C" sorts by bytes, so the order doesn't depend on the server's locale. No buckets
  // give an empty array rather than null.
  const Json buckets = co_await reader.ask(R"(
      SELECT coalesce(json_agg(json_build_object('id', id, 'name', name, 'public', public,
        'file_size_limit', file_size_limit, 'allowed_mime_types', allowed_mime_types) ORDER BY id COLLATE "C"), '[]')
      FROM storage.buckets)");
  if (!buckets.is_array()) throw Error("Invalid bucket inventory");
  co_return buckets;
}

}  // namespace kivo::moves
