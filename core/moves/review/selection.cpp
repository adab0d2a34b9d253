/*
 * Turns the user's choice into one that can be carried out: names that aren't in the project are
 * refused, partitions are added, files are counted. Foreign keys that lead out of the choice are
 * then followed, round by round, until nothing new turns up. The caller's selection gets only the
 * partitions and the tidied buckets; tables which the keys call for go into the copy that is
 * returned, and the reasons into the inventory's obstacles.
 */
#include "core/moves/review/selection.h"

#include <algorithm>
#include <set>

#include "common/failures.h"
#include "core/moves/inspection/names.h"

namespace kivo::moves {
namespace {

Task<> add_partitions(const Reader& source, std::vector<Table>& tables) {
  // Gives pairs of ancestor and descendant at any depth, so that one pass over them is enough: if
  // a year is split into months and these into days, the pair of year and day is there, too.
  // pg_inherits also knows plain inheritance, so such children are added as well.
  const Json pairs = co_await source.ask(R"(
      WITH RECURSIVE descendants(parent, child) AS (
        SELECT inhparent, inhrelid FROM pg_inherits
        UNION SELECT parent, inhrelid FROM descendants JOIN pg_inherits ON inhparent = child)
      SELECT coalesce(json_agg(json_build_array(pn.nspname, p.relname, cn.nspname, c.relname)), '[]')
      FROM descendants
        JOIN pg_class p ON p.oid = parent JOIN pg_namespace pn ON pn.oid = p.relnamespace
        JOIN pg_class c ON c.oid = child JOIN pg_namespace cn ON cn.oid = c.relnamespace)");
  const std::set<Table> chosen(tables.begin(), tables.end());
  std::set<Table> all = chosen;
  for (const Json& pair : pairs)
    if (chosen.contains({pair.at(0), pair.at(1)})) all.insert({pair.at(2), pair.at(3)});
  tables.assign(all.begin(), all.end());
}

Task<> check_tables(const Reader& source, const std::vector<Table>& known, std::vector<Table>& chosen) {
  // The limit is for the tables as named; partitions added afterwards may exceed it.
  if (chosen.size() > 1000) throw named_error("too_many_tables");
  for (const Table& table : chosen)
    if (!std::ranges::count(known, table)) throw named_error("table_gone", "; refresh the contents list");
  co_await add_partitions(source, chosen);
}

void check_buckets(const Json& known, std::vector<std::string>& chosen) {
  std::set<std::string> ids;
  for (const Json& bucket : known) ids.insert(bucket.at("id"));
  // includes() needs both sides sorted. This set then replaces the list, so "b, a, a" becomes "a,
  // b".
  const std::set<std::string> sorted(chosen.begin(), chosen.end());
  if (chosen.size() > 1000 || !std::ranges::includes(ids, sorted))
    throw named_error("bucket_gone", "; refresh the contents list");
  chosen.assign(sorted.begin(), sorted.end());
}

// Both texts go into the statement as they are, so names have to be quoted by the caller. EXISTS
// needs no more than one row that fits.
Task<bool> has_rows(const Reader& source, const std::string& table, const std::string& condition = "true") {
  const Json answer =
      co_await source.ask("SELECT to_json(EXISTS(SELECT 1 FROM " + table + " WHERE " + condition + "))");
  co_return answer == true;
}

// Rows that point to a bucket which stays behind would be refused over there.
Task<bool> needs_omitted_bucket(const Reader& source, const Table& table, const Json& column,
                                const std::vector<std::string>& buckets) {
  if (!column.is_string()) throw Error("Bucket reference column unavailable");
  // A null refers to no bucket and doesn't count. With an empty list, = ANY is false, so every
  // other reference counts as omitted.
  const std::string name = identifier(column.get<std::string>());
  co_return co_await has_rows(
      source, table.quoted(),
      name + " IS NOT NULL AND NOT (" + name + "::text = ANY(" + text_array(buckets) + "))");
}

// Notes what is missing in the selection, and gives it with the tables among that.
Task<Selection> check_foreign_keys(const Reader& source, const std::vector<Table>& known, Selection selection,
                                   Inventory& inventory, std::set<std::string>& missing) {
  Selection complete = selection;
  // Each round starts these lists afresh, or a label would be listed once per round. The last
  // round sees the completed selection, so they cover its added tables, too.
  inventory.user_references = inventory.object_id_references = inventory.bucket_references = {};
  const Json keys = co_await source.ask(in_schemas(is_application(), R"(
      SELECT coalesce(json_agg(json_build_object('schema', n.nspname, 'name', c.relname, 'constraint', conname,
        'column', attname, 'targetSchema', tn.nspname, 'targetName', t.relname)
        ORDER BY n.nspname, c.relname, conname), '[]')
      FROM pg_constraint
        JOIN pg_class c ON c.oid = conrelid JOIN schemas n ON n.oid = c.relnamespace
        JOIN pg_class t ON t.oid = confrelid JOIN pg_namespace tn ON tn.oid = t.relnamespace
        LEFT JOIN pg_attribute ON attrelid = conrelid AND attnum = conkey[1]
      WHERE contype = 'f')"));
  for (const Json& key : keys) {
    const Table table = {key.at("schema"), key.at("name")},
                target = {key.at("targetSchema"), key.at("targetName")};
    if (!selection.includes_table(table)) continue;
    // An empty table has no row that could be refused, so its keys ask for nothing.
    if (!co_await has_rows(source, table.quoted())) continue;
    const std::string label = table.label() + ": " + key.at("constraint").get<std::string>();
    if (target.schema == "auth") {
      inventory.user_references.push_back(label);
    } else if (target == Table{"storage", "objects"}) {
      inventory.object_id_references.push_back(label);
    } else if (target == Table{"storage", "buckets"}) {
      inventory.bucket_references.push_back(label);
      if (selection.bucket_ids &&
          co_await needs_omitted_bucket(source, table, key.at("column"), *selection.bucket_ids))
        missing.insert(table.label() + ": its rows refer to a bucket that would stay here");
    } else if (std::ranges::count(known, target) && !selection.includes_table(target)) {
      missing.insert(table.label() + ": its rows refer to those of " + target.label() +
                     ", which have to move, too");
      // Goes into the copy, as `selection` decides this round. Two keys may add the same table;
      // add_partitions() below drops the second. Relies on includes_table() taking every table
      // when there is no list.
      complete.data_tables->push_back(target);
    }
  }
  if (complete.data_tables) co_await add_partitions(source, *complete.data_tables);
  co_return complete;
}

}  // namespace

Task<std::vector<Table>> list_tables(const Reader& source) {
  const Json tables = co_await source.ask(
      "SELECT coalesce(json_agg(json_build_object('schema',n.nspname,'name',c.relname) ORDER BY "
      "n.nspname,c.relname),'[]'::json) FROM pg_class c JOIN pg_namespace n ON n.oid=c.relnamespace WHERE " +
      is_application() +
      " AND c.relkind IN ('r','p') AND NOT EXISTS(SELECT 1 FROM pg_depend d WHERE "
      "d.classid='pg_class'::regclass AND d.objid=c.oid AND d.deptype='e')");
  co_return record::from_json<std::vector<Table>>(tables);
}

Task<Selection> check_selection(const Reader& source, Selection& selection, Inventory& inventory) {
  const std::vector<Table> tables = co_await list_tables(source);
  if (selection.data_tables) co_await check_tables(source, tables, *selection.data_tables);
  const Json buckets = co_await read_buckets(source);
  if (selection.bucket_ids) check_buckets(buckets, *selection.bucket_ids);

  inventory.buckets = std::ranges::count_if(
      buckets, [&](const Json& bucket) { return selection.includes_bucket(bucket.at("id")); });
  // The inventory came with the counts of the whole project; from here on only the chosen buckets
  // count.
  inventory.files = inventory.file_bytes = inventory.user_owned_files = 0;
  co_await read_objects(source, [&](const Object& object) {
    if (!selection.includes_bucket(object.bucket)) return;
    inventory.files++;
    inventory.file_bytes += object.size;
    if (!object.owner_id.value_or("").empty()) inventory.user_owned_files++;
  });
  Selection complete = selection;
  std::set<std::string> missing;
  // SIZE_MAX forces the first round. Suppose only orders are chosen, which refer to customers, and
  // these to regions: the rounds leave 1, 2 and 2 entries, and the third, adding none, ends the
  // loop.
  for (std::size_t before = SIZE_MAX; before != missing.size();) {  // what is missing may need more
    before = missing.size();
    complete = co_await check_foreign_keys(source, tables, std::move(complete), inventory, missing);
  }
  inventory.obstacles.insert(inventory.obstacles.end(), missing.begin(), missing.end());
  co_return complete;
}

}  // namespace kivo::moves
