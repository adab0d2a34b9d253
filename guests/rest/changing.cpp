#include <algorithm>

#include "guests/rest/answers.h"

namespace kivo::guests {
namespace {

// What a view doesn't say of its columns, the tables do that it shows.
const std::string defaults_sql = R"(
  with recursive columns as (
      select place as number, 0 as depth, attrelid, attnum, attname, attnotnull
      from unnest($2::text[]) with ordinality n(name, place) join pg_attribute on attrelid = $1::regclass and attname = name
      union all select c.number, depth + 1, a.attrelid, a.attnum, a.attname, a.attnotnull
      from columns c join pg_rewrite r on r.ev_class = c.attrelid and r.ev_type = '1', )" +
                                 std::string(shown_columns) + R"(, pg_attribute a
      where shown.place = c.attnum and shown.name = c.attname and a.attrelid = relation and a.attnum = shown.number),
    defaults as (
      select number, attnotnull, coalesce(
          (select pg_get_expr(adbin, adrelid) from pg_attrdef join pg_attribute a on attrelid = adrelid and a.attnum = adnum
            where adrelid = c.attrelid and adnum = c.attnum and attgenerated = ''),
          (select format('nextval(%L)', objid::regclass) from pg_depend
            where classid = 'pg_class'::regclass and refobjid = attrelid and refobjsubid = attnum and deptype = 'i')) as value
      from columns c order by number, depth)
  select coalesce(case when $3 or bool_or(attnotnull) then (array_agg(value) filter (where value is not null))[1] end, 'null')
  from generate_series(1, cardinality($2::text[])) place left join defaults on number = place group by place order by place)";

// What columns take that an object doesn't name: "now()", by their names. Unless all are wanted, null where
// that may be.
Task<std::optional<std::vector<std::string>>> defaults_of(Call& call, const Statement::Source& table,
                                                          const Names& names, bool all) {
  Rows rows = co_await call.database.look_up(call.caller, defaults_sql, {table.sql, array_value(names), all});
  if (rows.failed()) {
    call.failure = std::move(rows);
    co_return std::nullopt;
  }
  std::vector<std::string> defaults;
  for (size_t i = 0; i < rows.count(); ++i) defaults.push_back(rows.text(i));
  co_return std::move(defaults);
}

// What a row becomes that is there already: as the object says, and otherwise as it is. This part of a
// statement doesn't see the object, so a setting tells its members, anew for each.
constexpr char told_members[] =
    " where pg_catalog.set_config('request.members', array(select pg_catalog.json_object_keys(e.value))::text, true)"
    " is not null";
std::string merged(Statement& statement, const Names& names, bool even) {
  const std::string columns = '(' + quoted_names(names) + ") = ";
  if (even) return columns + "row(" + quoted_names(names, "excluded.") + ')';
  std::string values;
  for (const std::string& name : names)
    values += (values.empty() ? "" : ", ") + ("case when " + statement.value(name)) +
              " = any(members) then excluded." + quoted_name(name) + " else t." + quoted_name(name) + " end";
  return columns + "(select " + values +
         " from (select pg_catalog.current_setting('request.members')::text[] as members offset 0) m)";
}

// " on conflict (...) do ...", or a refusal.
std::optional<std::string> on_conflict(Call& call, Statement& statement, const Table& table,
                                       const Body& body) {
  if (call.wishes.resolution.empty()) return "";
  Names unique;
  if (const std::string* chosen = find(call.parameters, "on_conflict")) {
    unique = read_names(*chosen).value_or(Names());
    if (unique.empty()) {
      refuse(call, Unclear{"on_conflict"});
      return {};
    }
  } else {
    for (const PrimaryKey& key : call.schema->primary_keys)
      if (key.table == table) unique = key.columns;
    if (unique.empty()) {
      refuse(call.response, 400, "PGRST100",
             "An upsert needs \"on_conflict\", as \"" + table.name + "\" has no primary key");
      call.missed = true;
      return {};
    }
  }
  const std::string text = " on conflict (" + quoted_names(unique) + ") do ";
  if (call.wishes.resolution == "ignore-duplicates") return text + "nothing";
  return text + "update set " + merged(statement, body.names.empty() ? unique : body.names, body.even);
}

Task<std::optional<std::string>> insertion(Call& call, Statement& statement, const Statement::Source& table) {
  Body body;
  if (!co_await read_body(call, body)) co_return std::nullopt;
  if (body.value.is_object()) body.text = '[' + body.text + ']';
  // Row by row: json_populate_recordset() keeps what it needs for each until the end.
  const std::string rows =
      " from pg_catalog.json_array_elements(" + statement.value(std::move(body.text)) + "::json) e";
  const auto conflict = on_conflict(call, statement, table.table, body);
  if (!conflict) co_return std::nullopt;
  std::string text = "insert into " + table.sql + " as t";
  // Each of defaults alone. Without any there is nothing to do, with rights all the same.
  if (body.names.empty()) co_return text + " select" + rows + *conflict;
  const bool unlike = !body.even && !conflict->empty(),
             merges = unlike && call.wishes.resolution == "merge-duplicates";
  const std::string values = rows + ", pg_catalog.json_populate_record(null::" + table.sql + ", e.value) v" +
                             (merges ? told_members : "") + *conflict;
  text += " (" + quoted_names(body.names) + ") select ";
  if (!call.wishes.defaults && !unlike) co_return text + quoted_names(body.names, "v.") + values;
  const auto defaults = co_await defaults_of(call, table, body.names, call.wishes.defaults);
  if (!defaults) co_return std::nullopt;
  for (size_t i = 0; i < body.names.size(); ++i)
    text += (i ? ", " : "") + ("case when e.value->" + statement.value(body.names[i])) +
            "::text is null then " + (*defaults)[i] + " else v." + quoted_name(body.names[i]) + " end";
  co_return text + values;
}

Task<std::optional<std::string>> change(Call& call, Statement& statement, const Statement::Source& table) {
  Body body;
  if (!co_await read_body(call, body)) co_return std::nullopt;
  if (!body.value.is_object() || body.names.empty()) {
    refuse(call.response, 400, "PGRST102", "The body must be an object with what is to change");
    co_return std::nullopt;
  }
  const std::string row = statement.value(std::move(body.text)) + "::json";
  co_return "update " + table.sql + " t set (" + quoted_names(body.names) + ") = (select " +
      quoted_names(body.names, "v.") + " from pg_catalog.json_populate_record(null::" + table.sql + ", " +
      row + ") v)" + statement.where(call.query, table, "t");
}

// What a change is asked for and wouldn't do, as its message has it. "" if there is nothing.
std::string without_effect(const Call& call, bool insert, bool remove) {
  auto given = [&](const char* name) { return find(call.parameters, name) != nullptr; };
  const Wishes& wishes = call.wishes;
  if (call.query.limit || call.query.offset || !call.query.order.empty() ||
      call.request.headers.find("range"))
    return "\"order\", \"limit\", \"offset\" and ranges are for reading";
  if (insert && !call.query.filters.empty()) return "New rows can't be filtered";
  if (!wishes.representation && given("select"))
    return "\"select\" takes the preference return=representation";
  if (!insert && (!wishes.resolution.empty() || wishes.defaults))
    return "\"resolution\" and \"missing\" are for new rows";
  if (wishes.resolution.empty() && given("on_conflict"))
    return "\"on_conflict\" takes the preference resolution=...";
  return remove && given("columns") ? "\"columns\" is for rows that are written" : "";
}

}  // namespace

Task<> change_rows(Call& call, const std::string& name) {
  const bool insert = call.request.method == "POST", remove = call.request.method == "DELETE";
  Statement statement(*call.schema, call.chosen);
  const Statement::Source table = statement.table(name);
  if (const std::string why = without_effect(call, insert, remove); !why.empty())
    co_return refuse(call.response, 400, "PGRST100", why);
  if (!insert && call.query.filters.empty())
    co_return refuse(call.response, 400, "PGRST100", "Changing all rows takes a filter that finds them");

  std::optional<std::string> text;
  if (remove)
    text = "delete from " + table.sql + " t" + statement.where(call.query, table, "t");
  else if (insert)
    text = co_await insertion(call, statement, table);
  else
    text = co_await change(call, statement, table);
  if (!text) co_return;
  if (statement.missing) co_return co_await refuse(call, *statement.missing);

  call.response.status = insert ? 201 : 200;
  if (call.wishes.representation) {
    // Whoever writes rows may be allowed to read only a part of them.
    const std::string rows = statement.found_rows(call.query, "changed", table.table);
    if (statement.missing) co_return co_await refuse(call, *statement.missing);
    const std::string total = call.wishes.count.empty() ? "null" : "select count(*) from changed";
    co_return co_await answer_rows(
        call,
        std::move(batch_for(call, statement, table)
                      .add("with changed as (" + *text + " returning " + statement.columns("t") + ") " +
                               list_of(call.wishes, rows, total),
                           std::exchange(statement.values, {}))),
        true);
  }
  Batch batch = std::move(batch_for(call, statement, table).add(*text, std::exchange(statement.values, {})));
  Transaction one(call.database, call.caller);
  call.failure = call.wishes.one ? co_await one.run(std::move(batch))
                                 : std::move((co_await call.database.run(std::move(batch)))[0]);
  if (call.failure.failed()) co_return;
  const std::int64_t affected = call.failure.affected;
  if (call.wishes.one && !co_await commit_one(call, one, affected)) co_return;
  if (!insert) call.response.status = 204;
  if (!call.wishes.count.empty()) call.response.headers.set("Content-Range", "*/" + std::to_string(affected));
}

}  // namespace kivo::guests
