#include "guests/rest/statement.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <utility>

#include "guests/lib/operators.h"

namespace kivo::guests {
namespace {

std::string join_on(const Names& columns, const std::string& alias, const Names& others,
                    const std::string& other) {
  std::string text;
  for (size_t i = 0; i < columns.size(); ++i)
    text += (i ? " and " : "") + alias + '.' + quoted_name(columns[i]) + " = " + other + '.' +
            quoted_name(others[i]);
  return text;
}

std::string sql_name(const Table& table) { return quoted_name(table.schema) + '.' + quoted_name(table.name); }

}  // namespace

bool Statement::Source::is_table() const { return sql == sql_name(table); }

std::string quoted_names(const Names& names, const std::string& prefix) {
  std::string text;
  for (const std::string& name : names) text += (text.empty() ? "" : ",") + prefix + quoted_name(name);
  return text;
}

// The names that SQL itself gives to types are no names once they are quoted.
std::string type_name(std::string_view type) {
  static constexpr std::pair<std::string_view, std::string_view> words[] = {
      {"int", "int4"},
      {"integer", "int4"},
      {"bigint", "int8"},
      {"smallint", "int2"},
      {"boolean", "bool"},
      {"real", "float4"},
      {"float", "float8"},
      {"double precision", "float8"},
      {"decimal", "numeric"},
      {"char", "bpchar"},
      {"character varying", "varchar"},
      {"timestamp with time zone", "timestamptz"},
      {"timestamp without time zone", "timestamp"},
      {"time with time zone", "timetz"}};
  const bool array = type.ends_with("[]");
  if (array) type.remove_suffix(2);
  const auto known = std::find_if(std::begin(words), std::end(words),
                                  [word = lower_ascii(type)](const auto& one) { return one.first == word; });
  std::string text;
  if (known != std::end(words)) {
    text = quoted_name(known->second);
  } else {
    while (!type.empty()) text += (text.empty() ? "" : ".") + quoted_name(cut(type, '.'));
  }
  return text + (array ? "[]" : "");
}

std::string Statement::value(Value value) {
  values.push_back(std::move(value));
  return "$" + std::to_string(values.size());
}

Statement::Source Statement::table(const std::string& name) const {
  const Table table{chosen_, name};
  return {sql_name(table), table};
}

void Statement::use(const std::string& alias, const std::string& column) {
  if (alias == found_) columns_.insert(column);
}

// Fields and filters ------------------------------------------------------------------------

std::string Statement::field(const Field& field, const std::string& alias) {
  use(alias, field.column);
  std::string text = alias + '.' + quoted_name(field.column);
  for (size_t i = 0; i < field.path.size(); ++i) {
    const std::string& key = field.path[i];
    const bool number = whole_number(key.starts_with('-') ? key.substr(1) : key, 1'000'000'000).has_value();
    text += (field.as_text && i + 1 == field.path.size() ? "->>" : "->") + value(key) +
            (number ? "::int" : "::text");
  }
  return field.path.empty() ? text : '(' + text + ')';
}

std::string Statement::comparison(const Condition& condition, const Source& source,
                                  const std::string& alias) {
  const std::string left = field(condition.field, alias);
  if (condition.operation == "is") return left + " is " + condition.value;  // one of four words
  const std::string sql(find_operator(condition.operation)->sql);
  if (condition.operation == "in") return left + ' ' + sql + '(' + value(array_value(condition.values)) + ')';
  if (condition.operation.ends_with("fts")) {
    const std::string language = condition.language.empty() ? "" : value(condition.language) + "::regconfig,";
    const Column* known = schema_.find_column(source.table, condition.field.column);
    const bool words = known && known->vector && condition.field.path.empty();
    const std::string text = language.empty() || words ? left : "to_tsvector(" + language + left + "::text)",
                      wanted = sql + '(' + language + value(condition.value) + ')';
    tried_ += wanted + " is not null and ";
    return text + " @@ " + wanted;
  }
  std::string pattern = condition.value;
  if (condition.operation.ends_with("like")) std::replace(pattern.begin(), pattern.end(), '*', '%');
  const std::string right = sql + ' ' + value(std::move(pattern));
  if (condition.operation.ends_with("match")) tried_ += "(''::text " + right + ") is not null and ";
  return left + ' ' + right;
}

std::string Statement::condition(const Condition& condition, const Source& source, const std::string& alias) {
  std::string text;
  if (condition.kind == Condition::compare) {
    text = comparison(condition, source, alias);
  } else {
    for (const Condition& part : condition.parts)
      text += (text.empty()                       ? ""
               : condition.kind == Condition::any ? " or "
                                                  : " and ") +
              this->condition(part, source, alias);
    text = '(' + text + ')';
  }
  return condition.negated ? "not (" + text + ')' : text;
}

// A pattern or search that makes no sense fails before there are rows. Else it would tell of those that a
// view hides: of some conditions on them the database may ask first.
std::string Statement::tried_conditions(const Query& query, const Source& source, const std::string& alias,
                                        const std::string& first) {
  const std::string others = std::exchange(tried_, ""), text = conditions(query, source, alias, first);
  return std::exchange(tried_, others) + text;
}

std::string Statement::conditions(const Query& query, const Source& source, const std::string& alias,
                                  std::string first) {
  std::string text = std::move(first);
  auto add = [&](const std::string& one) { text += (text.empty() ? "" : " and ") + one; };
  for (const Condition& one : query.filters) add(condition(one, source, alias));
  for (const Selected& one : query.selected) {
    if (!one.embedded || !one.embedded->inner) continue;
    const auto found = relation(*one.embedded, source);
    if (!found) return text;
    const std::string child = this->alias();
    for (const std::string& column : found->columns) use(alias, column);
    joined_.push_back(found->source.table);
    // One "exists" for both tables: of one within the other, the database reads all.
    std::string tables = found->source.sql + ' ' + child, joint = child;
    if (const auto& between = found->between) {
      joined_.push_back(between->table);
      joint = "j";
      tables = sql_name(between->table) + " j join " + tables + " on " +
               join_on(between->others, child, between->columns, joint);
    }
    add("exists (select from " + tables + " where " +
        conditions(one.embedded->query, found->source, child,
                   join_on(found->others, joint, found->columns, alias)) +
        ')');
  }
  return text;
}

std::string Statement::where(const Query& query, const Source& source, const std::string& alias) {
  const std::string text = tried_conditions(query, source, alias, "");
  return text.empty() ? "" : " where " + text;
}

bool Statement::goes_by_key(const Query& query, const Source& source) const {
  const auto key = std::find_if(schema_.primary_keys.begin(), schema_.primary_keys.end(),
                                [&](const PrimaryKey& one) { return one.table == source.table; });
  if (key == schema_.primary_keys.end()) return false;
  const Names& columns = key->columns;
  const auto named = [&](const std::string& column) {
    return std::any_of(query.filters.begin(), query.filters.end(), [&](const Condition& one) {
      return one.operation == "eq" && !one.negated && one.field.column == column && one.field.path.empty();
    });
  };
  if (std::all_of(columns.begin(), columns.end(), named)) return true;
  const auto first = [&](const auto& one) {
    return one.field.column == columns[0] && one.field.path.empty();
  };
  return std::all_of(query.filters.begin(), query.filters.end(), first) && query.order.size() == 1 &&
         first(query.order[0]) &&
         std::none_of(query.selected.begin(), query.selected.end(),
                      [](const Selected& one) { return one.embedded != nullptr; });
}

// Rows --------------------------------------------------------------------------------------

// The database plans best for a number that it knows, and keeps the plan. For all numbers it would be too
// many.
std::string Statement::limit(std::int64_t rows) {
  for (const char* usual : {"1", "10", "20", "25", "50", "100", "1000"})
    if (std::to_string(rows) == usual) return std::string(" limit ") + usual;
  return " limit " + value(rows) + "::bigint";
}

std::string Statement::rows(const Query& query, const Source& source) {
  const bool embeds = std::any_of(query.selected.begin(), query.selected.end(), [](const Selected& one) {
    return one.embedded && !one.embedded->query.selected.empty();
  });
  if (!query.offset || !embeds) return rows(query, source, true, nullptr, "");
  // Other tables are searched for the rows of the page alone, and not for all that come before it.
  const std::string shown = found_rows(query, "page", source.table), alias = this->alias();
  return "with page as (select " + columns(alias) + " from " + source.sql + ' ' + alias +
         where(query, source, alias) + page(query, alias) + ") " + shown;
}

std::string Statement::found_rows(const Query& query, const std::string& part, const Table& table) {
  bool computed = false;
  for (const Selected& one : query.selected) {
    const Column* known = schema_.find_column(table, one.field.column);
    computed |= known && known->computed;
    all_columns_ |= one.name.empty();
  }
  // Beside all columns, those that a function works out need the rows as they are in the table.
  whole_rows_ = all_columns_ && computed;
  found_ = "t" + std::to_string(aliases_ + 1);
  return rows({.selected = query.selected}, {whole_rows_ ? part + " p, unnest(p.whole)" : part, table}, false,
              nullptr, "");
}

std::string Statement::columns(const std::string& alias) const {
  if (whole_rows_) return "array[" + alias + ".*] as whole";
  if (all_columns_) return alias + ".*";
  std::string text;
  for (const std::string& name : columns_)
    text += (text.empty() ? "" : ",") + alias + '.' + quoted_name(name);
  return text.empty() ? "1" : text;
}

std::string Statement::rows(const Query& query, const Source& source, bool filtered, const Relation* link,
                            const std::string& parent) {
  const std::string alias = this->alias();
  std::string list;
  for (const Selected& one : query.selected) {
    if (one.embedded && one.embedded->query.selected.empty()) {  // it only filters
      relation(*one.embedded, source);                           // or is refused
      continue;
    }
    list += list.empty() ? " " : ", ";
    if (one.embedded)
      list += embedded(*one.embedded, source, alias);
    else if (one.name.empty())
      list += alias + ".*";
    else
      list += field(one.field, alias);
    if (!one.type.empty()) list += "::" + type_name(one.type);
    if (!one.name.empty()) list += " as " + quoted_name(one.name);
  }
  std::string text = "select" + list + " from " + source.sql + ' ' + alias;
  std::string linked;
  if (link && link->between) {
    const Relation::Joining& between = *link->between;
    linked = "exists (select from " + sql_name(between.table) + " j where " +
             join_on(link->others, "j", link->columns, parent) + " and " +
             join_on(between.columns, "j", between.others, alias) + ')';
  } else if (link) {
    linked = join_on(link->others, alias, link->columns, parent);
  }
  const std::string found = filtered ? tried_conditions(query, source, alias, linked) : linked;
  if (!found.empty()) text += " where " + found;
  return text + page(query, alias);
}

std::string Statement::page(const Query& query, const std::string& alias) {
  std::string text;
  for (const Order& one : query.order)
    text += (text.empty() ? " order by " : ", ") + field(one.field, alias) + (one.descending ? " desc" : "") +
            (one.nulls.empty() ? "" : " nulls " + one.nulls);
  if (query.limit) text += limit(*query.limit);
  if (query.offset) text += " offset " + value(*query.offset) + "::bigint";
  return text;
}

std::string Statement::count(const Query& query, const Source& source) {
  const std::string alias = this->alias();
  return "select count(*) from " + source.sql + ' ' + alias + where(query, source, alias);
}

std::string Statement::find(const Query& query, const Source& source) {
  const std::string alias = this->alias();
  return "select 1 from " + source.sql + ' ' + alias + where(query, source, alias);
}

std::string Statement::estimate(const Query& query, const Source& source, int least) {
  const size_t before = joined_.size();
  const std::string found = find(query, source), limit = std::to_string(least);
  std::string chosen = "true";
  if (source.is_table()) {
    std::string tables = value(sql_name(source.table));
    for (size_t i = before; i < joined_.size(); ++i) tables += ", " + value(sql_name(joined_[i]));
    chosen = "exists (select from pg_catalog.pg_class where oid = any(array[" + tables +
             "]::regclass[]::oid[]) and (relkind = 'v' or pg_catalog.row_security_active(oid)))";
  }
  return "select case when chosen or number < " + limit + " then number end from (select " + chosen +
         " as chosen) s, lateral (select count(*) as number from (" + found +
         " limit case when chosen then 100000 else " + limit + " end) f) c";
}

// Other tables ------------------------------------------------------------------------------

std::string Statement::embedded(const Embedded& embedded, const Source& parent, const std::string& alias) {
  const auto found = relation(embedded, parent);
  if (!found) return "null";
  for (const std::string& column : found->columns) use(alias, column);
  const std::string text = rows(embedded.query, found->source, true, &*found, alias);
  return std::string("(select ") +
         (found->many ? "coalesce(pg_catalog.json_agg(e.*), '[]')" : "pg_catalog.row_to_json(e.*)") +
         " from (" + text + ") e)";
}

// The one way from the parent's table to the other, or the one that the hint names. A column that refers to
// another table may stand for that.
std::optional<Statement::Relation> Statement::relation(const Embedded& embedded, const Source& parent) {
  const Source target = table(embedded.table);
  for (const ForeignKey& key : schema_.foreign_keys)
    if (embedded.hint.empty() && key.from == parent.table && key.to.schema == chosen_ &&
        key.columns == Names{embedded.table})
      return Relation{false, {sql_name(key.to), key.to}, key.columns, key.others, ""};
  std::vector<Relation> direct, joining;
  const bool itself = parent.table == target.table;
  std::multimap<Table, const ForeignKey*> further;  // to the other table, by where they come from
  for (const ForeignKey& key : schema_.foreign_keys)
    if (key.to == target.table) further.emplace(key.from, &key);
  for (const ForeignKey& key : schema_.foreign_keys) {
    const bool by_name = embedded.hint.empty() || embedded.hint == key.name,
               by_column =
                   embedded.hint.empty() || (key.columns.size() == 1 && embedded.hint == key.columns[0]);
    const auto text = [&] { return sql_name(key.from) + '.' + key.name; };
    // Of a table that refers to itself, the column leads to the one and the key's name to the many.
    if (key.from == parent.table && key.to == target.table && (by_column || (by_name && !itself)))
      direct.push_back({false, target, key.columns, key.others,
                        itself ? sql_name(key.from) + '.' + key.columns[0] : text()});
    if (key.to == parent.table && key.from == target.table && (by_name || (by_column && !itself)))
      direct.push_back({!key.unique, target, key.others, key.columns, text()});
    if (key.to != parent.table) continue;
    const auto [begin, end] = further.equal_range(key.from);
    for (const auto& [from, second] : std::ranges::subrange(begin, end)) {
      if (second == &key || (!by_name && !by_column && embedded.hint != from.name)) continue;
      joining.push_back({true, target, key.others, key.columns, sql_name(from),
                         Relation::Joining{from, second->columns, second->others}});
    }
  }
  const std::vector<Relation>& found = direct.empty() ? joining : direct;
  if (found.size() == 1) return found[0];
  const std::string ends = "from \"" + parent.table.name + "\" to \"" + embedded.table + '"';
  missing = {.code = "PGRST128", .message = "There is no way " + ends};
  if (!found.empty()) missing->several = "There are several ways " + ends + ": name one behind a !";
  for (const Relation& one : found)
    missing->others.push_back({one.text, sql_name(one.between ? one.between->table : target.table)});
  return {};
}

}  // namespace kivo::guests
