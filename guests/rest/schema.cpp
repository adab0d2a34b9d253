#include "guests/rest/schema.h"

#include <map>

#include "guests/lib/text.h"

namespace kivo::guests {
namespace {

constexpr char exposed_sql[] = R"(
  select substr(setting, strpos(setting, '=') + 1)
  from pg_db_role_setting join pg_database d on d.oid = setdatabase, unnest(setconfig) setting
  where datname = current_database() and setrole = 0 and setting like 'pgrst.db\_schemas=%')";

constexpr char foreign_keys_sql[] = R"(
  select c.conname, fs.nspname, f.relname, ts.nspname, t.relname,
    (select json_agg(attname order by place) from unnest(c.conkey) with ordinality k(number, place)
      join pg_attribute on attrelid = f.oid and attnum = number),
    (select json_agg(attname order by place) from unnest(c.confkey) with ordinality k(number, place)
      join pg_attribute on attrelid = t.oid and attnum = number),
    exists (select from pg_index i where indrelid = f.oid and indisunique and indpred is null and indexprs is null
      and (indkey::int2[])[0:indnkeyatts - 1] <@ c.conkey)
  from pg_constraint c
    join pg_class f on f.oid = c.conrelid join pg_namespace fs on fs.oid = f.relnamespace
    join pg_class t on t.oid = c.confrelid join pg_namespace ts on ts.oid = t.relnamespace
  where c.contype = 'f' and c.conparentid = 0
  order by c.conname)";

// Which columns of views show those of foreign keys.
const std::string views_sql = R"(
  with shown as materialized (
      select v.oid as view, shown.* from pg_rewrite r join pg_class v on v.oid = r.ev_class and v.relkind in ('v', 'm')
        join pg_namespace n on n.oid = v.relnamespace and n.nspname = any($1), )" +
                              std::string(shown_columns) + R"(
      where r.ev_type = '1'),
    keyed as materialized (
      select conrelid as relation, unnest(conkey) as number from pg_constraint where contype = 'f'
      union select confrelid, unnest(confkey) from pg_constraint where contype = 'f')
  select vs.nspname, v.relname, ts.nspname, t.relname, json_object_agg(a.attname, shown.name)
  from keyed join shown using (relation, number)
    join pg_class v on v.oid = view join pg_namespace vs on vs.oid = v.relnamespace
    join pg_class t on t.oid = relation join pg_namespace ts on ts.oid = t.relnamespace
    join pg_attribute a on a.attrelid = relation and a.attnum = number
    join pg_attribute own on own.attrelid = view and own.attnum = place and own.attname = shown.name
  group by vs.nspname, v.relname, ts.nspname, t.relname)";

constexpr char primary_keys_sql[] = R"(
  select n.nspname, t.relname, (select json_agg(attname order by place)
    from unnest(conkey) with ordinality k(number, place) join pg_attribute on attrelid = t.oid and attnum = number)
  from pg_constraint c join pg_class t on t.oid = conrelid join pg_namespace n on n.oid = relnamespace
  where contype = 'p' and nspname = any($1))";

// Those whose arguments all have names.
constexpr char functions_sql[] = R"(
  select n.nspname, p.proname, p.proretset,
    case when t.typname = 'void' then 0 when t.typtype = 'c' or t.typname = 'record' then 2 else 1 end,
    coalesce(rn.nspname, ''), coalesce(r.relname, ''), coalesce(a.list, '[]'), p.oid
  from pg_proc p join pg_namespace n on n.oid = p.pronamespace join pg_type t on t.oid = p.prorettype
    left join pg_class r on r.oid = t.typrelid and r.relkind <> 'c'
    left join pg_namespace rn on rn.oid = r.relnamespace
    left join lateral (
      select count(*), json_agg(json_build_array(name, format_type(proargtypes[place - 1], null),
          place > pronargs - pronargdefaults, place = pronargs and provariadic <> 0,
          (select case when pg_basetype(oid) in ('json'::regtype, 'jsonb'::regtype) then 1
              when typcategory = 'A' and typtype = 'b' and pg_basetype(typelem) not in ('json'::regtype, 'jsonb'::regtype)
              then 2 when typcategory = 'N' then 3 when typcategory = 'B' then 4 when typcategory = 'S' then 5 else 0 end
            from pg_type where oid = proargtypes[place - 1])) order by place) as list
      from (select name, row_number() over (order by number) as place
          from unnest(proargnames, proargmodes) with ordinality _(name, mode, number)
          where coalesce(mode, 'i') in ('i', 'b', 'v')) arguments
      where name <> '' and place <= pronargs) a on true
  where n.nspname = any($1) and p.prokind = 'f' and t.typname not in ('trigger', 'event_trigger', 'internal')
    and a.count = p.pronargs
  order by p.proname, p.pronargs)";

constexpr char columns_sql[] = R"(
  select nspname, relname, name, computed, type = 'tsvector'::regtype
  from (select attrelid, attname, false, atttypid from pg_attribute where atttypid = 'tsvector'::regtype and attnum > 0
      union all select typrelid, proname, true, prorettype from pg_proc join pg_type t on t.oid = proargtypes[0]
      where pronargs = 1 and typrelid <> 0) _(relation, name, computed, type)
    join pg_class c on c.oid = relation join pg_namespace n on n.oid = relnamespace
  where nspname = any($1))";

// A view that shows the columns of a foreign key, at either end, has that key too.
void add_views(const Rows& rows, std::vector<ForeignKey>& keys) {
  struct View {
    Table table, base;
    std::vector<std::pair<std::string, std::string>> columns;  // of the base and the view
  };
  auto shown = [](const View& view, const Names& columns) {
    Names names;
    for (const std::string& column : columns)
      for (const auto& [base, name] : view.columns)
        if (base == column) names.push_back(name);
    return names;
  };
  std::map<Table, std::vector<size_t>> places;  // of the keys that a table has, at either end
  auto note = [&](size_t place) {
    const ForeignKey& key = keys[place];
    places[key.from].push_back(place);
    if (key.to != key.from) places[key.to].push_back(place);
  };
  for (size_t k = 0; k < keys.size(); ++k) note(k);
  auto add = [&](ForeignKey key) {
    keys.push_back(std::move(key));
    note(keys.size() - 1);
  };
  for (size_t i = 0; i < rows.count() && keys.size() < 10'000; ++i) {
    View view{{rows.text(i, 0), rows.text(i, 1)}, {rows.text(i, 2), rows.text(i, 3)}, {}};
    const std::string text = rows.text(i, 4);
    if (const auto columns = Json::read(text))
      for (const auto& [name, value] : columns->members())
        view.columns.emplace_back(name, value.text().value_or(""));
    for (const size_t k : std::vector(places[view.base])) {
      ForeignKey from = keys[k], to = keys[k];
      if (from.from == view.base && (from.columns = shown(view, from.columns)).size() == from.others.size()) {
        from.from = view.table;
        add(std::move(from));
      }
      if (to.to == view.base && (to.others = shown(view, to.others)).size() == to.columns.size()) {
        to.to = view.table;
        add(std::move(to));
      }
    }
  }
}

}  // namespace

const Column* Schema::find_column(const Table& table, const std::string& name) const {
  for (const Column& one : columns)
    if (one.table == table && one.name == name) return &one;
  return nullptr;
}

Names names_in(Json list) {
  Names names;
  for (Json item : list) names.push_back(item.text().value_or(""));
  return names;
}

std::string array_value(const Names& items) {
  std::string value = "{";
  for (const std::string& item : items) {
    value += value.size() > 1 ? ",\"" : "\"";
    for (char byte : item) {
      if (byte == '"' || byte == '\\') value += '\\';
      value += byte;
    }
    value += '"';
  }
  return value += '}';
}

Task<Rows> Knowledge::read() {
  auto schema = std::make_shared<Schema>();
  const Rows setting = co_await database_.look_up(exposed_sql);
  if (setting.failed()) co_return setting;
  const std::string all = setting.count() ? setting.text(0) : otherwise_;
  for (std::string_view list = all; !list.empty();) {
    std::string_view name = trim_blanks(cut(list, ','));
    if (name.size() > 1 && name.starts_with('"')) name = name.substr(1, name.size() - 2);
    if (!name.empty()) schema->exposed.emplace_back(name);
  }
  if (schema->exposed.empty()) schema->exposed.push_back("public");

  const Value exposed = array_value(schema->exposed);
  const auto results = co_await database_.run(std::move(Batch()
                                                            .set("search_path", "pg_catalog")
                                                            .add(foreign_keys_sql)
                                                            .add(primary_keys_sql, {exposed})
                                                            .add(functions_sql, {exposed})
                                                            .add(views_sql, {exposed})
                                                            .add(columns_sql, {exposed})));
  if (results[0].failed()) co_return results[0];
  auto names = [](const Rows& rows, size_t row, size_t column) {
    const std::string text = rows.text(row, column);
    const auto list = Json::read(text);
    return list ? names_in(*list) : Names();
  };
  for (size_t i = 0; i < results[0].count(); ++i) {
    const Rows& rows = results[0];
    schema->foreign_keys.push_back({.name = rows.text(i, 0),
                                    .from = {rows.text(i, 1), rows.text(i, 2)},
                                    .to = {rows.text(i, 3), rows.text(i, 4)},
                                    .columns = names(rows, i, 5),
                                    .others = names(rows, i, 6),
                                    .unique = rows.text(i, 7) == "t"});
  }
  add_views(results[3], schema->foreign_keys);
  for (size_t i = 0; i < results[1].count(); ++i)
    schema->primary_keys.push_back({{results[1].text(i, 0), results[1].text(i, 1)}, names(results[1], i, 2)});
  for (size_t i = 0; i < results[4].count(); ++i)
    schema->columns.push_back({.table = {results[4].text(i, 0), results[4].text(i, 1)},
                               .name = results[4].text(i, 2),
                               .computed = results[4].text(i, 3) == "t",
                               .vector = results[4].text(i, 4) == "t"});
  for (size_t i = 0; i < results[2].count(); ++i) {
    const Rows& rows = results[2];
    Function function{.id = rows.text(i, 7),
                      .schema = rows.text(i, 0),
                      .name = rows.text(i, 1),
                      .arguments = {},
                      .result = Function::Result(rows.text(i, 3)[0] - '0'),
                      .many = rows.text(i, 2) == "t",
                      .table = {rows.text(i, 4), rows.text(i, 5)}};
    const std::string text = rows.text(i, 6);
    if (const auto list = Json::read(text))
      for (Json argument : *list) {
        auto part = argument.begin();
        const std::string name = (*part).text().value_or(""), type = (*++part).text().value_or("");
        const bool optional = (*++part).is_true(), variadic = (*++part).is_true();
        const auto kind = Argument::Kind((*++part).number().value_or(0));
        function.arguments.push_back({name, type, optional, variadic, kind});
      }
    schema->functions.push_back(std::move(function));
  }
  known_ = std::move(schema);
  co_return Rows();
}

Task<> Knowledge::renew() {
  reading_ = true;
  outdated_ = false;
  failure_ = co_await read();
  reading_ = false;
  since_ = now();
  outdated_ |= failure_.failed();
  done_.raise();
}

Task<std::shared_ptr<const Schema>> Knowledge::get(Rows& failure, const Schema* missed) {
  // Nobody can make it read all the time by asking for what isn't there: such requests wait for each other.
  if (missed && missed == known_.get()) co_await sleep_until(since_ + 200);
  const bool again = missed && missed == known_.get();
  // A change may not have been told; but nobody waits for that.
  if (known_ && !outdated_ && !reading_ && since_ + minute < now()) start(renew());
  while (!known_ || outdated_ || again) {
    if (reading_) {
      co_await done_.wait();
      if (known_ && known_.get() != missed) break;
      continue;
    }
    co_await renew();
    if (!failure_.failed()) break;
    failure = failure_;
    co_return nullptr;
  }
  co_return known_;
}

}  // namespace kivo::guests
