/*
 * Builds JSON Schemas from small functions and checks values against the keywords they use.
 * violation starts check at the root with an empty path; check calls itself for items and members,
 * through check_object and check_any, and the path grows on the way so that a message can name the
 * place. The first violation ends the walk, and an empty optional means that the value fits. A
 * builder that writes a new keyword needs a branch in check, which throws for those it doesn't
 * know.
 */
#include "api/mcp/tools/schema.h"

#include <algorithm>

#include "common/error.h"
#include "common/numbers.h"
#include "common/text.h"

namespace kivo::mcp::schema {
namespace {

using Violation = std::optional<std::string>;

std::string at(const std::string& path) { return path.empty() ? "The value" : "`" + path + "`"; }

bool has_type(const Json& value, const std::string& type) {
  if (type == "object") return value.is_object();
  if (type == "array") return value.is_array();
  if (type == "string") return value.is_string();
  if (type == "boolean") return value.is_boolean();
  // Goes by how the number is stored: 3 is an integer, 3.0 is not, and "number" takes both.
  if (type == "integer") return value.is_number_integer();
  if (type == "number") return value.is_number();
  if (type == "null") return value.is_null();
  // An unknown type is a mistake in the schema and not in the value, so it is thrown instead of
  // returned as a violation.
  throw Error("Unknown type in a schema: " + type);
}

// Patterns are of small hexadecimal digits, "^[a-f0-9]{8}-[a-f0-9]{4}$", and of signs that stand for
// themselves.
bool matches(std::string_view text, std::string_view pattern) {
  constexpr std::string_view digits = "[a-f0-9]{";
  // Drops the "^" and "$" at the ends, which must both be there. Each round then takes one piece
  // off the pattern and its characters off the text: for "^[a-f0-9]{8}-[a-f0-9]{4}$" eight digits,
  // one "-", four digits.
  for (pattern = pattern.substr(1, pattern.size() - 2); !pattern.empty();) {
    const bool is_sign = !pattern.starts_with(digits);
    const std::string_view kinds = is_sign ? pattern.substr(0, 1) : "abcdef0123456789";
    std::size_t count = 1;
    pattern.remove_prefix(is_sign ? 1 : digits.size());
    // The braces must hold a plain number, as the result is used without a test.
    if (!is_sign) count = *read_number<std::size_t>(cut(pattern, '}'));
    // The length is compared first because substr would quietly give fewer characters, and "ab"
    // would then pass for eight digits.
    if (text.size() < count || text.substr(0, count).find_first_not_of(kinds) != text.npos) return false;
    text.remove_prefix(count);
  }
  // Text left over after the last piece is a mismatch, which does the work of the "$".
  return text.empty();
}

Violation check(const Json& schema, const Json& value, const std::string& path);

Violation check_object(const Json& schema, const Json& value, const std::string& path) {
  const std::string prefix = path.empty() ? "" : path + ".";
  std::string missing;
  size_t count = 0;
  // Missing members are gathered and told together, as in "`a`, `b` are missing", so that a caller
  // can mend them in one go. This comes before any look at the members that are there.
  for (const std::string name : schema.value("required", Json::array()))
    if (!value.contains(name)) missing += (count++ ? ", " : "") + at(prefix + name);
  if (count) return missing + (count == 1 ? " is missing" : " are missing");
  const auto known = schema.find("properties");
  for (const auto& [name, member] : value.items()) {
    if (known == schema.end()) break;
    const auto described = known->find(name);
    // This is where unknown members are refused; check itself passes over additionalProperties.
    // The message lists the names that exist, so a misspelt one can be corrected.
    if (described == known->end()) {
      std::string names;
      for (const auto& [each, unused] : known->items()) names += (names.empty() ? "" : ", ") + each;
      return at(prefix + name) + " is unknown; there is " + (names.empty() ? "nothing to give" : names);
    }
    if (auto wrong = check(*described, member, prefix + name)) return wrong;
  }
  return std::nullopt;
}

// By which objects of one kind are told from others: the members that have one value only.
Json kind_of(const Json& schema) {
  // A range's `type` with the one choice "relative" gives {"type": "relative"}; its `unit` has six
  // choices and is left out. A schema without such members gives an empty object.
  Json kind = Json::object();
  const Json members = schema.value("properties", Json::object());
  for (const auto& [name, member] : members.items())
    if (const Json choices = member.value("enum", Json::array()); choices.size() == 1)
      kind[name] = choices[0];
  return kind;
}

bool is_of_kind(const Json& kind, const Json& value) {
  // An empty kind fits every value, as there is nothing to compare. Otherwise is_object must come
  // first, because value() throws for anything but an object.
  return std::ranges::all_of(kind.items(), [&](const auto& member) {
    return value.is_object() && value.value(member.key(), Json()) == member.value();
  });
}

Violation check_any(const Json& schemas, const Json& value, const std::string& path) {
  // Holds the complaint of the alternative that the value seems meant for; if several fit, the
  // last one counts.
  Violation meant;
  std::string kinds;
  for (const Json& schema : schemas) {
    const Violation wrong = check(schema, value, path);
    if (!wrong) return std::nullopt;
    const Json kind = kind_of(schema);
    // The null alternative is never taken as meant. So 5 for a nullable text gives "must be of the
    // type string" and not a demand for null.
    if (schema.value("type", "") != "null" && is_of_kind(kind, value)) meant = wrong;
    if (!kind.empty()) kinds += (kinds.empty() ? "; there is " : ", ") + json::to_text(kind);
  }
  // With no kind recognised, the message lists those there are: "is of no known type; there is
  // {"type":"relative"}, {"type":"absolute"}".
  return meant ? meant : at(path) + " is of no known type" + kinds;
}

Violation check(const Json& schema, const Json& value, const std::string& path) {
  // The type is settled before the other keywords, whatever their order in the schema. A schema
  // without one, as any_of makes, goes straight on to them.
  if (const auto type = schema.find("type"); type != schema.end() && !has_type(value, *type))
    return at(path) + " must be of the type " + type->get<std::string>();
  for (const auto& [keyword, argument] : schema.items()) {
    Violation wrong;
    if (keyword == "enum") {
      if (std::ranges::find(argument, value) == argument.end())
        wrong = at(path) + " must be one of " + json::to_text(argument);
    } else if (keyword == "pattern") {
      // The pointer is null for anything but a string, and the pattern then says nothing about the
      // value.
      const auto* text = value.get_ptr<const std::string*>();
      if (text && !matches(*text, argument.get_ref<const std::string&>()))
        wrong = at(path) + " must match " + argument.get<std::string>();
    } else if (keyword == "minLength") {
      if (value.is_string() && value.get_ref<const std::string&>().size() < argument.get<size_t>())
        wrong = at(path) + " is empty";
    } else if (keyword == "minimum") {
      if (value.is_number() && value < argument) wrong = at(path) + " must be at least " + argument.dump();
    } else if (keyword == "items") {
      for (size_t i = 0; value.is_array() && i < value.size() && !wrong; ++i)
        wrong = check(argument, value[i], path + "[" + std::to_string(i) + "]");
    } else if (keyword == "anyOf") {
      wrong = check_any(argument, value, path);
    } else if (keyword == "properties") {
      // check_object also deals with `required`, so that keyword counts only in a schema that has
      // `properties`; object() writes both.
      if (value.is_object()) wrong = check_object(schema, value, path);
    } else if (keyword != "type" && keyword != "required" && keyword != "additionalProperties" &&
               keyword != "description") {
      // Thrown so that a rule in a schema can't go unchecked without anyone noticing.
      throw Error("Unknown keyword in a schema: " + keyword);
    }
    if (wrong) return wrong;
  }
  return std::nullopt;
}

}  // namespace

void add(Json& object, const std::string& name, Json schema) {
  const bool optional = name.ends_with('?');
  // The bool counts as 1 or 0: "id?" becomes "id", while "id" stays as it is.
  const std::string member = name.substr(0, name.size() - optional);
  object["properties"][member] = std::move(schema);
  if (!optional) object["required"].push_back(member);
}

Json object(Members members) {
  Json schema = {{"type", "object"},
                 {"properties", Json::object()},
                 {"required", Json::array()},
                 {"additionalProperties", false}};
  for (const auto& [name, member] : members) add(schema, name, member);
  return schema;
}

Json list(Json of) { return {{"type", "array"}, {"items", std::move(of)}}; }

Json text(std::string description) {
  // text() without a description takes the first branch, so this calls itself only once.
  return description.empty() ? Json{{"type", "string"}} : described(text(), std::move(description));
}

Json choice(std::initializer_list<const char*> texts) {
  return {{"type", "string"}, {"enum", std::vector<std::string>(texts.begin(), texts.end())}};
}

Json boolean() { return {{"type", "boolean"}}; }
Json integer(std::int64_t lowest) { return {{"type", "integer"}, {"minimum", lowest}}; }
Json number() { return {{"type", "number"}}; }
// An empty schema has no keyword to break, so every value fits.
Json anything() { return Json::object(); }

// Not by a list of types, which some models' programs refuse.
Json nullable(Json schema) { return any_of({std::move(schema), {{"type", "null"}}}); }

Json any_of(std::initializer_list<Json> schemas) { return {{"anyOf", std::vector<Json>(schemas)}}; }

Json id() { return {{"type", "string"}, {"pattern", "^[a-f0-9]{32}$"}}; }

Json uuid() {
  return {{"type", "string"}, {"pattern", "^[a-f0-9]{8}-[a-f0-9]{4}-[a-f0-9]{4}-[a-f0-9]{4}-[a-f0-9]{12}$"}};
}

Json described(Json schema, std::string description) {
  schema["description"] = std::move(description);
  return schema;
}

std::optional<std::string> violation(const Json& schema, const Json& value) {
  return check(schema, value, "");
}

}  // namespace kivo::mcp::schema
