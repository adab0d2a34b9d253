#include <algorithm>
#include <array>
#include <map>

#include "guests/rest/answers.h"

namespace kivo::guests {
namespace {

// The arguments of a call, by their names. Parameters have no JSON.
using Arguments = std::map<std::string, Json>;

// Whether a value is of this kind as it stands.
bool is_of_kind(Json value, Argument::Kind kind) {
  if (value.is_number()) return kind == Argument::number;
  if (value.is_bool()) return kind == Argument::boolean;
  if (value.is_array()) return kind == Argument::list;
  if (value.is_object()) return kind == Argument::json;
  return kind == Argument::text && !value.is_null();
}

// Those that take these arguments: all that they need are there, and, unless others may stand beside them, no
// further ones. Of several, the ones that know most of them, need the fewest others, and have their types.
std::vector<const Function*> find_functions(const Schema& schema, const std::string& chosen,
                                            const std::string& name, const Arguments& given, bool others) {
  std::vector<const Function*> best;
  std::array<long, 3> most = {};
  for (const Function& function : schema.functions) {
    if (function.schema != chosen || function.name != name) continue;
    long known = 0, alike = 0;
    bool fits = true;
    for (const Argument& argument : function.arguments) {
      const auto value = given.find(argument.name);
      known += value != given.end();
      alike += value != given.end() && is_of_kind(value->second, argument.kind);
      fits &= value != given.end() || argument.optional;
    }
    if (!fits || (!others && size_t(known) < given.size())) continue;
    const std::array<long, 3> merits = {known, -long(function.arguments.size()), alike};
    if (!best.empty() && merits < most) continue;
    if (merits > most) best.clear();
    best.push_back(&function);
    most = merits;
  }
  return best;
}

std::string list_of(const Names& names) {
  std::string text;
  for (const std::string& one : names) text += (text.empty() ? "" : ", ") + one;
  return text;
}

// Tells why there isn't one function that fits, and what there is.
Task<> refuse_function(Call& call, const std::string& name, const Arguments& given, bool several) {
  Names names;
  for (const auto& [one, value] : given) names.push_back(one);
  const std::string wanted = "function \"" + name + "\" that takes (" + list_of(names) + ")";
  Missing missing{"PGRST129", "There is no " + wanted};
  if (several) missing.several = "There is more than one " + wanted;
  for (const Function& one : call.schema->functions) {
    Names arguments;
    for (const Argument& argument : one.arguments) arguments.push_back(argument.name + ' ' + argument.type);
    if (one.schema == call.chosen && one.name == name)
      missing.others.push_back({name + "(" + list_of(arguments) + ")", one.id});
  }
  co_await refuse(call, std::move(missing));
}

// A function's call as SQL, and what stands in front of the statement.
struct Called {
  std::string sql, before = {};
};

// A member of the body as a value by itself; none for what only the database can take apart.
std::optional<Value> value_of(Json member, const Argument& argument) {
  if (!member || member.is_null()) return Value(std::nullopt);
  if (argument.kind == Argument::json || member.is_number() || member.is_bool())
    return Value(member.source());
  if (member.is_text()) {
    auto text = member.text();
    return text ? std::optional<Value>(std::move(*text)) : std::nullopt;
  }
  if (!member.is_array() || argument.kind != Argument::list) return {};
  Names items;
  for (Json item : member) {
    const auto text = item.is_text() ? item.text() : std::string(item.source());
    if (!text || item.is_null() || item.is_array() || item.is_object()) return {};
    items.push_back(std::move(*text));
  }
  return Value(array_value(items));
}

// With values by themselves, the database looks into the function, and reads only what is wanted of its rows.
Called call_with_body(const Function& function, const Arguments& given, const std::string& body,
                      Statement& statement) {
  std::string types, arguments;
  for (const Argument& argument : function.arguments) {
    const auto member = given.find(argument.name);
    if (member == given.end()) continue;
    const std::string name = quoted_name(argument.name);
    arguments +=
        std::string(arguments.empty() ? "" : ", ") + (argument.variadic ? "variadic " : "") + name + " => ";
    if (auto value = value_of(member->second, argument)) {
      arguments += statement.value(std::move(*value)) + "::" + argument.type;
    } else {
      types += (types.empty() ? "" : ", ") + name + ' ' + argument.type;
      arguments += "(select " + name + " from arguments)";
    }
  }
  Called called{quoted_name(function.schema) + '.' + quoted_name(function.name) + '(' + arguments + ')'};
  if (!types.empty())
    called.before = "arguments as materialized (select * from json_to_record(" + statement.value(body) +
                    "::json) _(" + types + "))";
  return called;
}

Called call_with_parameters(const Function& function, const Call& call, Statement& statement) {
  std::string arguments;
  for (const Argument& argument : function.arguments)
    if (const std::string* value = find(call.parameters, argument.name))
      arguments += std::string(arguments.empty() ? "" : ", ") + (argument.variadic ? "variadic " : "") +
                   quoted_name(argument.name) + " => " + statement.value(*value) + "::" + argument.type;
  return {quoted_name(function.schema) + '.' + quoted_name(function.name) + '(' + arguments + ')'};
}

// Reads what isn't an argument: that is about the rows. False if it has refused.
bool read_rest(Call& call, const Function& function, bool post) {
  Names taken;
  if (!post)
    for (const Argument& argument : function.arguments) {
      const auto same = [&](const Parameter& one) { return one.name == argument.name; };
      if (std::count_if(call.parameters.begin(), call.parameters.end(), same) > 1) {
        refuse(call.response, 400, "PGRST100", "\"" + argument.name + "\" stands there twice");
        return false;
      }
      taken.push_back(argument.name);
    }
  const auto unclear = read_query(call.parameters, taken, call.query);
  if (unclear) refuse(call, *unclear);
  return !unclear && read_range(call);
}

// Of a function that gives no rows.
Task<> answer_value(Call& call, const Function& function, const Called& called, const Statement& statement) {
  const Query& query = call.query;
  if (!query.filters.empty() || !query.order.empty() || query.limit || query.offset ||
      !query.selected[0].name.empty())
    co_return refuse(call.response, 400, "PGRST100",
                     "\"" + function.name + "\" gives no rows to choose from");
  Batch batch(call.caller);
  batch.while_there(call.caller);
  if (reads(call.request)) batch.read_only();
  const std::string with = called.before.empty() ? "" : "with " + called.before + ' ';
  const std::string result = function.result == Function::nothing ? "null"
                             : function.many                      ? "coalesce(pg_catalog.json_agg(v), '[]')"
                                                                  : "pg_catalog.to_json(v)";
  batch.add(with + "select " + result + " from " + called.sql + " _(v)", statement.values);
  auto results = co_await call.database.run(std::move(batch));
  call.failure = std::move(results[0]);
  if (call.failure.failed()) co_return;
  if (function.result == Function::nothing) {
    call.response.status = 204;
  } else {
    call.response.headers.set("Content-Type", std::string(json_type));
    call.response.body = call.failure.at(0) ? call.failure.take() : "null";
  }
}

}  // namespace

Task<> call_function(Call& call, const std::string& name) {
  const bool post = call.request.method == "POST";
  Body body;
  Arguments given;
  if (post) {
    if (call.request.size().value_or(1) && !co_await read_body(call, body)) co_return;
    if (body.value && !body.value.is_object())
      co_return refuse(call.response, 400, "PGRST102",
                       "The body must be an object with the function's arguments");
    for (const std::string& one : body.names) given[one] = {};
    for (const auto& [one, value] : body.value.members())
      if (const auto known = given.find(one); known != given.end()) known->second = value;
  } else {
    for (const Parameter& parameter : call.parameters) given[parameter.name] = {};
  }
  const auto found = find_functions(*call.schema, call.chosen, name, given, !post);
  if (found.size() != 1) co_return co_await refuse_function(call, name, given, !found.empty());
  const Function& function = *found[0];
  if (!read_rest(call, function, post)) co_return;

  Statement statement(*call.schema, call.chosen);
  const Called called = post ? call_with_body(function, given, body.text, statement)
                             : call_with_parameters(function, call, statement);
  if (function.result != Function::row) co_return co_await answer_value(call, function, called, statement);
  const bool asked = std::exchange(call.wishes.one, call.wishes.one || !function.many);
  co_await read_rows(call, statement, {called.sql, function.table}, called.before);
  if (!asked) call.response.headers.set("Content-Type", std::string(json_type));
}

}  // namespace kivo::guests
