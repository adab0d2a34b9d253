#include "guests/rest/statement.h"

#include <algorithm>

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
  if (alias == outermost_) columns_.insert(column);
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

std::string Statement::comparison(const Condition& condition, const std::string& alias) {
  const std::string left = field(condition.field, alias);
  if (condition.operation == "is") return left + " is " + condition.value;  // one of four words
  const std::string sql(find_operator(condition.operation)->sql);
  if (condition.operation == "in") return left + ' ' + sql + '(' + value(array_value(condition.values)) + ')';
  if (condition.operation.ends_with("fts")) {
    const std::string language = condition.language.empty() ? "" : value(condition.language) + "::regconfig,";
    const std::string text = language.empty() ? left : "to_tsvector(" + language + left + "::text)";
    return text + " @@ " + sql + '(' + language + value(condition.value) + ')';
  }
  std::string pattern = condition.value;
  if (condition.operation.ends_with("like")) std::replace(pattern.begin(), pattern.end(), '*', '%');
  return left + ' ' + sql + ' ' + value(std::move(pattern));
}

std::string Statement::condition(const Condition& condition, const std::string& alias) {
  std::string text;
  if (condition.kind == Condition::compare) {
    text = comparison(condition, alias);
  } else {
    for (const Condition& part : condition.parts)
      text += (text.empty()                       ? ""
               : condition.kind == Condition::any ? " or "
                                                  : " and ") +
              this->condition(part, alias);
    text = '(' + text + ')';
  }
  return condition.negated ? "not (" + text + ')' : text;
}

std::string Statement::conditions(const Query& query, const Source& source, const std::string& alias,
                                  std::string first) {
  std::string text = std::move(first);
  auto add = [&](const std::string& one) { text += (text.empty() ? "" : " and ") + one; };
  for (const Condition& one : query.filters) add(condition(one, alias));
  for (const Selected& one : query.selected) {
    if (!one.embedded || !one.embedded->inner) continue;
    const auto found = relation(*one.embedded, source);
    if (!found) return text;
    const std::string child = this->alias();
    for (const std::string& column : found->columns) use(alias, column);
    joined_.push_back(found->source.table);
    if (found->between) joined_.push_back(*found->between);
    add("exists (select from " + found->source.sql + ' ' + child + " where " +
        conditions(one.embedded->query, found->source, child, found->condition(alias, child)) + ')');
  }
  return text;
}

std::string Statement::where(const Query& query, const Source& source, const std::string& alias) {
  const std::string text = conditions(query, source, alias, "");
  return text.empty() ? "" : " where " + text;
}

// Rows --------------------------------------------------------------------------------------

// The database plans best for a number that it knows, and keeps the plan. For all numbers it would be too
// many.
std::string Statement::limit(std::int64_t rows) {
  for (const char* usual : {"1", "10", "20", "25", "50", "100", "1000"})
    if (std::to_string(rows) == usual) return std::string(" limit ") + usual;
  return " limit " + value(rows) + "::bigint";
}

std::string Statement::rows(const Query& query, const Source& source, bool filtered) {
  outermost_ = "t" + std::to_string(aliases_ + 1);
  std::string text = rows(query, source, filtered, {});
  outermost_.clear();
  if (all_columns_) columns_.clear();
  return text;
}

std::string Statement::rows(const Query& query, const Source& source, bool filtered, const Link& link) {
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
    if (!one.name.empty())
      list += " as " + quoted_name(one.name);
    else if (alias == outermost_)
      all_columns_ = true;
  }
  std::string text = "select" + list + " from " + source.sql + ' ' + alias;
  const std::string linked = link ? link(alias) : "";
  const std::string found = filtered ? conditions(query, source, alias, linked) : linked;
  if (!found.empty()) text += " where " + found;

  const char* joint = " order by ";
  for (const Order& one : query.order) {
    text += joint + field(one.field, alias) + (one.descending ? " desc" : "");
    if (!one.nulls.empty()) text += " nulls " + one.nulls;
    joint = ", ";
  }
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
  const std::string text = rows(embedded.query, found->source, true,
                                [&](const std::string& child) { return found->condition(alias, child); });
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
      return Relation{false,
                      {sql_name(key.to), key.to},
                      [&key](const std::string& parent, const std::string& child) {
                        return join_on(key.others, child, key.columns, parent);
                      },
                      key.columns,
                      ""};
  std::vector<Relation> direct, joining;
  const bool itself = parent.table == target.table;
  for (const ForeignKey& key : schema_.foreign_keys) {
    const bool by_name = embedded.hint.empty() || embedded.hint == key.name,
               by_column =
                   embedded.hint.empty() || (key.columns.size() == 1 && embedded.hint == key.columns[0]);
    const std::string text = sql_name(key.from) + '.' + key.name;
    // Of a table that refers to itself, the column leads to the one and the key's name to the many.
    if (key.from == parent.table && key.to == target.table && (by_column || (by_name && !itself)))
      direct.push_back({false, target,
                        [&key](const std::string& parent, const std::string& child) {
                          return join_on(key.others, child, key.columns, parent);
                        },
                        key.columns, itself ? sql_name(key.from) + '.' + key.columns[0] : text});
    if (key.to == parent.table && key.from == target.table && (by_name || (by_column && !itself)))
      direct.push_back({!key.unique, target,
                        [&key](const std::string& parent, const std::string& child) {
                          return join_on(key.columns, child, key.others, parent);
                        },
                        key.others, text});
    if (key.to != parent.table) continue;
    for (const ForeignKey& second : schema_.foreign_keys) {
      if (&second == &key || second.from != key.from || second.to != target.table) continue;
      if (!by_name && !by_column && embedded.hint != key.from.name) continue;
      joining.push_back({true, target,
                         [&key, &second](const std::string& parent, const std::string& child) {
                           return "exists (select from " + sql_name(key.from) + " j where " +
                                  join_on(key.columns, "j", key.others, parent) + " and " +
                                  join_on(second.columns, "j", second.others, child) + ')';
                         },
                         key.others, sql_name(key.from), key.from});
    }
  }
  const std::vector<Relation>& found = direct.empty() ? joining : direct;
  if (found.size() == 1) return found[0];
  const std::string ends = "from \"" + parent.table.name + "\" to \"" + embedded.table + '"';
  missing = {.code = "PGRST128", .message = "There is no way " + ends};
  if (!found.empty()) missing->several = "There are several ways " + ends + ": name one behind a !";
  for (const Relation& one : found)
    missing->others.push_back({one.text, sql_name(one.between.value_or(target.table))});
  return {};
}

}  // namespace kivo::guests
