#include <algorithm>

#include "guests/rest/answers.h"

namespace kivo::guests {
namespace {

// Those that take these arguments: all that they need are there, and, unless others may stand beside them, no
// further ones. Of several, the ones that know most of them and need the fewest others.
std::vector<const Function*> find_functions(const Schema& schema, const std::string& chosen,
                                            const std::string& name, const Names& given, bool others) {
  std::vector<const Function*> best;
  size_t most = 0;
  for (const Function& function : schema.functions) {
    if (function.schema != chosen || function.name != name) continue;
    size_t known = 0;
    bool fits = true;
    for (const Argument& argument : function.arguments) {
      const bool is_given = std::find(given.begin(), given.end(), argument.name) != given.end();
      known += is_given;
      fits &= is_given || argument.optional;
    }
    if (!fits || (!others && known < given.size()) || (!best.empty() && known < most)) continue;
    // They come by their number of arguments.
    if (!best.empty() && known == most && function.arguments.size() > best[0]->arguments.size()) continue;
    if (known > most) best.clear();
    best.push_back(&function);
    most = known;
  }
  return best;
}

std::string list_of(const Names& names) {
  std::string text;
  for (const std::string& one : names) text += (text.empty() ? "" : ", ") + one;
  return text;
}

// Tells why there isn't one function that fits, and what there is.
Task<> refuse_function(Call& call, const std::string& name, const Names& given, bool several) {
  const std::string wanted = "function \"" + name + "\" that takes (" + list_of(given) + ")";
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

// The body's members come as one value, from which the database takes each with its type.
Called call_with_body(const Function& function, const Body& given, Statement& statement) {
  std::string types, arguments;
  for (const Argument& argument : function.arguments) {
    if (std::find(given.names.begin(), given.names.end(), argument.name) == given.names.end()) continue;
    const std::string name = quoted_name(argument.name), comma = types.empty() ? "" : ", ";
    types += comma + name + ' ' + argument.type;
    arguments +=
        comma + (argument.variadic ? "variadic " : "") + name + " => (select " + name + " from arguments)";
  }
  Called called{quoted_name(function.schema) + '.' + quoted_name(function.name) + '(' + arguments + ')'};
  if (!types.empty())
    called.before = "arguments as materialized (select * from json_to_record(" + statement.value(given.text) +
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
  Body given;  // or the parameters
  if (post) {
    if (call.request.size().value_or(1) && !co_await read_body(call, given)) co_return;
    if (!trim_blanks(given.text).starts_with('{'))
      co_return refuse(call.response, 400, "PGRST102",
                       "The body must be an object with the function's arguments");
  } else {
    for (const Parameter& parameter : call.parameters) given.names.push_back(parameter.name);
  }
  const auto found = find_functions(*call.schema, call.chosen, name, given.names, !post);
  if (found.size() != 1) co_return co_await refuse_function(call, name, given.names, !found.empty());
  const Function& function = *found[0];
  if (!read_rest(call, function, post)) co_return;

  Statement statement(*call.schema, call.chosen);
  const Called called =
      post ? call_with_body(function, given, statement) : call_with_parameters(function, call, statement);
  if (function.result != Function::row) co_return co_await answer_value(call, function, called, statement);
  const bool asked = std::exchange(call.wishes.one, call.wishes.one || !function.many);
  co_await read_rows(call, statement, {called.sql, function.table}, called.before);
  if (!asked) call.response.headers.set("Content-Type", std::string(json_type));
}

}  // namespace kivo::guests
