#include "guests/rest/query.h"

#include <algorithm>

#include "guests/lib/operators.h"

namespace kivo::guests {
namespace {

constexpr int deepest = 20, most_embedded = 50;  // beyond these the database plans for minutes
constexpr char too_deep[] = "is nested deeper than 20 levels";

// Reads from left to right. After a failure nothing more is read, and nothing counts.
class Parser {
 public:
  explicit Parser(std::string_view text) : text_(text) {}

  bool failed = false;
  std::string reason;  // for that, where the form is fine
  int embedded = 0;
  bool at_end() const { return text_.empty(); }
  std::string_view rest() const { return text_; }

  bool take(std::string_view word) {
    if (!text_.starts_with(word)) return false;
    text_.remove_prefix(word.size());
    return true;
  }
  void need(std::string_view word) { failed |= !take(word); }
  void need(bool fine, const std::string& otherwise) {
    if (!fine && !failed) reason = otherwise;
    failed |= !fine;
  }
  bool sees(std::string_view word) const { return text_.starts_with(word); }

  // "in \"quotes\"", or up to what ends it.
  std::string name(std::string_view ends = ",():!.") {
    if (sees("\"")) return quoted();
    size_t size = 0;
    while (size < text_.size() && ends.find(text_[size]) == ends.npos &&
           !text_.substr(size).starts_with("->"))
      ++size;
    const std::string found(text_.substr(0, size));
    text_.remove_prefix(size);
    failed |= found.empty() || found.find('"') != found.npos;
    return found;
  }

  std::string quoted() {
    need("\"");
    std::string found;
    while (!text_.empty() && text_[0] != '"') {
      if (text_[0] == '\\') text_.remove_prefix(1);
      if (text_.empty()) break;
      found += text_[0];
      text_.remove_prefix(1);
    }
    need("\"");
    return found;
  }

  Field path(std::string column) {
    Field field{.column = std::move(column), .path = {}};
    while (!field.as_text && sees("->")) {
      take("->");
      field.as_text = take(">");
      field.path.push_back(name());
    }
    return field;
  }
  Field field() { return path(name()); }

  // A value in a list or group, up to its comma or bracket.
  std::string value() {
    if (sees("\"")) return quoted();
    size_t end = text_.starts_with('{') ? text_.find('}') : 0;
    end = std::min(text_.find_first_of(",)", end), text_.size());
    const std::string found(text_.substr(0, end));
    text_.remove_prefix(end);
    return found;
  }

 private:
  std::string_view text_;
};

// What a field in the answer is called when nobody says.
std::string name_of(const Field& field) {
  for (auto key = field.path.rbegin(); key != field.path.rend(); ++key)
    if (!whole_number(key->starts_with('-') ? key->substr(1) : *key)) return *key;
  return field.column;
}

// Select ------------------------------------------------------------------------------------

// Whether values of this type are shown as names of things in the database, hidden ones too: 16384 as a
// table's.
bool names_things(std::string_view type) {
  static constexpr std::string_view kinds[] = {"class",     "collation", "config",   "dictionary",
                                               "namespace", "oper",      "operator", "proc",
                                               "procedure", "role",      "type"};
  if (type.ends_with("[]")) type.remove_suffix(2);
  type.remove_prefix(type.rfind('.') + 1);
  if (type.starts_with('_')) type.remove_prefix(1);  // another name of an array's type
  return type.starts_with("reg") &&
         std::find(std::begin(kinds), std::end(kinds), type.substr(3)) != std::end(kinds);
}

std::vector<Selected> read_select(Parser& parser, int depth) {
  std::vector<Selected> selected;
  do {
    Selected one;
    if (parser.take("*")) {
      selected.push_back(one);
      continue;
    }
    std::string name = parser.name();
    if (parser.sees(":") && !parser.sees("::")) {
      parser.take(":");
      one.name = std::move(name);
      name = parser.name();
    }
    if (parser.sees("(") || parser.sees("!")) {
      auto embedded = std::make_shared<Embedded>();
      if (one.name.empty()) one.name = name;
      embedded->table = std::move(name);
      while (parser.take("!")) {
        const std::string word = parser.name();
        if (word == "inner")
          embedded->inner = true;
        else if (word != "left" && embedded->hint.empty())
          embedded->hint = word;
        else
          parser.failed |= word != "left";
      }
      parser.need("(");
      parser.need(depth < deepest, too_deep);
      parser.need(++parser.embedded <= most_embedded, "embeds more than 50 tables");
      if (!parser.failed && !parser.sees(")")) embedded->query.selected = read_select(parser, depth + 1);
      parser.need(")");
      one.embedded = std::move(embedded);
    } else {
      one.field = parser.path(std::move(name));
      if (parser.take("::")) one.type = parser.name(",()");
      parser.need(!names_things(one.type), "has the type \"" + one.type + "\", which nothing can be cast to");
      if (one.name.empty()) one.name = name_of(one.field);
    }
    const bool twice = std::any_of(selected.begin(), selected.end(),
                                   [&](const Selected& other) { return other.name == one.name; });
    parser.need(!twice, "has two things of the name \"" + one.name +
                            "\": give one another, as in other:" + (one.name.empty() ? "id" : one.name));
    selected.push_back(std::move(one));
  } while (!parser.failed && parser.take(","));
  return selected;
}

// Filters -----------------------------------------------------------------------------------

// "not.eq.5", where the field is known. In a group, the value ends where the group goes on.
Condition read_comparison(Parser& parser, Field field, bool in_group) {
  Condition condition;
  condition.field = std::move(field);
  condition.negated = parser.take("not.");
  size_t size = 0;
  const std::string_view rest = parser.rest();
  while (size < rest.size() && rest[size] >= 'a' && rest[size] <= 'z') ++size;
  condition.operation = rest.substr(0, size);
  parser.take(condition.operation);
  parser.failed |= !find_operator(condition.operation);
  if (condition.operation.ends_with("fts") && parser.take("(")) {
    condition.language = parser.name();
    parser.need(")");
  }
  parser.need(".");
  if (parser.failed) return condition;

  if (condition.operation == "in") {
    parser.need("(");
    if (parser.take(")")) return condition;
    do condition.values.push_back(parser.value());
    while (parser.take(","));
    parser.need(")");
  } else if (in_group) {
    condition.value = parser.value();
  } else {
    condition.value = parser.rest();
    parser.take(condition.value);
  }
  if (condition.operation.ends_with("like")) {
    const size_t signs = condition.value.size() - (condition.value.find_last_not_of('\\') + 1);
    parser.need(signs % 2 == 0, "ends with a single \\: a pattern has two for one");
  }
  static constexpr std::string_view words[] = {"null", "true", "false", "unknown"};
  if (condition.operation == "is")
    parser.failed |= std::find(std::begin(words), std::end(words), condition.value) == std::end(words);
  return condition;
}

// "(a.eq.1,or(b.gt.2,c.is.null))"
Condition read_group(Parser& parser, bool any, bool negated, int depth) {
  Condition group{.kind = any ? Condition::any : Condition::all, .negated = negated, .parts = {}};
  parser.need("(");
  parser.need(depth < deepest, too_deep);
  do {
    if (parser.failed) break;
    Parser ahead = parser;
    const bool inverted = ahead.take("not.");
    const bool or_there = ahead.take("or("), and_there = !or_there && ahead.take("and(");
    if (or_there || and_there) {
      if (inverted) parser.take("not.");
      parser.take(or_there ? "or" : "and");
      group.parts.push_back(read_group(parser, or_there, inverted, depth + 1));
    } else {
      Field field = parser.field();
      parser.need(".");
      group.parts.push_back(read_comparison(parser, std::move(field), true));
    }
  } while (!parser.failed && parser.take(","));
  parser.need(")");
  return group;
}

std::vector<Order> read_order(Parser& parser) {
  std::vector<Order> order;
  do {
    Order one{.field = parser.field(), .nulls = ""};
    while (parser.take(".")) {
      const std::string word = parser.name();
      if (word == "desc")
        one.descending = true;
      else if (word == "nullsfirst")
        one.nulls = "first";
      else if (word == "nullslast")
        one.nulls = "last";
      else
        parser.failed |= word != "asc";
    }
    order.push_back(std::move(one));
  } while (!parser.failed && parser.take(","));
  return order;
}

// Parameters --------------------------------------------------------------------------------

Query* find_embedded(Query& query, std::string_view name) {
  for (Selected& one : query.selected)
    if (one.embedded && one.name == name) return &one.embedded->query;
  return nullptr;
}

// One parameter, whose name leads through embedded rows to what it is about: "people.or", "people.name".
bool read_parameter(const Parameter& parameter, Query& query, std::string& reason) {
  Query* about = &query;
  Parser name(parameter.name), value(parameter.value);
  while (true) {
    const bool plain = !name.sees("\"");
    const bool negated = plain && (name.rest() == "not.or" || name.rest() == "not.and");
    if (negated) name.take("not.");
    const std::string word = name.name();
    if (name.failed) return false;
    if (name.at_end() && plain) {
      if (word == "or" || word == "and") {
        about->filters.push_back(read_group(value, word == "or", negated, 0));
        reason = value.reason;
        return !value.failed && value.at_end();
      }
      if (word == "order") {
        about->order = read_order(value);
        return !value.failed && value.at_end();
      }
      if (word == "limit" || word == "offset") {
        auto& number = word == "limit" ? about->limit : about->offset;
        number = whole_number(parameter.value);
        return number.has_value();
      }
    }
    if (!name.take(".")) {
      Field field = name.path(word);
      about->filters.push_back(read_comparison(value, std::move(field), false));
      reason = value.reason;
      return name.at_end() && !name.failed && !value.failed && value.at_end();
    }
    if (!(about = find_embedded(*about, word))) return false;
  }
}

}  // namespace

std::optional<Unclear> read_query(const std::vector<Parameter>& parameters,
                                  const std::vector<std::string>& others, Query& query) {
  if (const std::string* select = find(parameters, "select"); select && !select->empty()) {
    Parser parser(*select);
    query.selected = read_select(parser, 0);
    if (parser.failed || !parser.at_end()) return Unclear{"select", parser.reason};
  } else {
    query.selected.emplace_back();
  }
  std::vector<std::string_view> seen;
  for (const Parameter& parameter : parameters) {
    // Filters may come several times, but only one of these can count.
    for (std::string_view word : {"select", "order", "limit", "offset", "columns", "on_conflict"})
      if (parameter.name == word || parameter.name.ends_with("." + std::string(word))) {
        if (std::find(seen.begin(), seen.end(), parameter.name) != seen.end())
          return Unclear{parameter.name, "stands there twice"};
        seen.push_back(parameter.name);
      }
    if (parameter.name == "select" || std::find(others.begin(), others.end(), parameter.name) != others.end())
      continue;
    std::string reason;
    if (!read_parameter(parameter, query, reason)) return Unclear{parameter.name, reason};
  }
  return {};
}

std::optional<std::vector<std::string>> read_names(std::string_view list) {
  std::vector<std::string> names;
  Parser parser(list);
  do names.push_back(parser.name(","));
  while (!parser.failed && parser.take(","));
  if (parser.failed || !parser.at_end()) return {};
  return names;
}

}  // namespace kivo::guests
