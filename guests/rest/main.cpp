// The REST service: tables and functions over HTTP, with the rights of the request's key.
#include <algorithm>
#include <cstdio>
#include <unordered_map>

#include "guests/lib/settings.h"
#include "guests/lib/system.h"
#include "guests/rest/describe.h"
#include "guests/rest/statement.h"

namespace kivo::guests {
namespace {

struct Service {
  std::string secret = needed("PGRST_JWT_SECRET"), anonymous = needed("PGRST_DB_ANON_ROLE");
  Database database;
  Knowledge knowledge{database, setting("PGRST_DB_SCHEMAS", "public")};

  // Up to three of this program run at a time, and the database has a hundred sessions for everybody.
  explicit Service(const Login& login)
      : database({.login = login, .usual = 8, .most = 16, .channel = "pgrst", .notified = [this] {
                    knowledge.forget();
                  }}) {}
};
Service* service;
Database& database() { return service->database; }

constexpr size_t largest_body = 20 << 20;
constexpr std::string_view json_type = "application/json; charset=utf-8",
                           object_type = "application/vnd.pgrst.object+json";

// What the headers ask for.
struct Wishes {
  bool one = false;  // an object, not an array
  bool representation = false, defaults = false;
  std::string count, resolution;
};

// A request on its way to an answer.
struct Call {
  Request& request;
  Response& response;
  std::shared_ptr<const Schema> schema;
  std::string chosen;  // of the schemas
  Caller caller;
  std::vector<Parameter> parameters;
  std::optional<std::string> body;

  Wishes wishes = {};
  Query query = {};
  Rows failure = {};    // of the database, instead of an answer
  bool missed = false;  // the schema lacked something
};

bool reads(const Request& request) { return request.method == "GET" || request.method == "HEAD"; }

// What is asked for as one object, and isn't one, changes nothing.
bool is_undoable(const Call& call) { return call.wishes.one && !reads(call.request); }

// Refusals ----------------------------------------------------------------------------------

void refuse(Response& response, int status, const Rows& why) {
  response.status = status;
  response.headers.set("Content-Type", std::string(json_type));
  auto text = [](const std::string& value) {
    return value.empty() ? json::Value(nullptr) : json::Value(value);
  };
  response.body = json::object({{"code", why.code},
                                {"details", text(why.detail)},
                                {"hint", text(why.hint)},
                                {"message", why.message}});
}

void refuse(Response& response, int status, std::string code, std::string message) {
  refuse(response, status, Rows::refused(std::move(code), std::move(message)));
}

void refuse_parameter(Call& call, const std::string& name) {
  static constexpr std::pair<std::string_view, std::string_view> forms[] = {
      {"select", "id,title,other_table(name)"},
      {"order", "year.desc,title"},
      {"limit", "10"},
      {"offset", "20"},
      {"or", "(id.eq.1,year.gt.1930)"},
      {"and", "(id.eq.1,year.gt.1930)"},
      {"columns", "id,title"},
      {"on_conflict", "id,title"}};
  const size_t dot = name.rfind('.');
  std::string_view form = "eq.5";
  for (const auto& [word, usual] : forms)
    if (name.substr(dot + 1) == word) form = usual;
  Rows why = Rows::refused("PGRST100", "The parameter \"" + name + "\" is not understood");
  why.hint = "It looks like " + name + "=" + std::string(form);
  if (dot != name.npos) why.hint += ", and \"select\" has to embed \"" + name.substr(0, dot) + "\"";
  refuse(call.response, 400, why);
}

void refuse(Call& call, const Missing& missing) {
  Rows why = Rows::refused(missing.code, missing.message);
  why.detail = missing.details;
  refuse(call.response, missing.code == "PGRST129" ? 404 : 400, why);
  call.missed = true;
}

void refuse_rows(Response& response, const Rows& rows, const Caller& caller) {
  static constexpr struct {
    std::string_view code;  // the beginning of it
    int status;
  } statuses[] = {{"08", 503},    {"53", 503},    {"57", 503},    {"23503", 409},
                  {"23505", 409}, {"40", 409},    {"25006", 405}, {"55P03", 503},
                  {"42P01", 404}, {"3F000", 404}, {"54", 413},    {"XX", 500}};
  int status = 400;
  for (const auto& known : statuses)
    if (rows.code.starts_with(known.code)) status = known.status;
  if (rows.code == "42501") status = caller.role == "anon" ? 401 : 403;
  if (rows.code.starts_with("PT"))
    if (const auto chosen = whole_number(rows.code.substr(2), 599); chosen && *chosen >= 200)
      status = int(*chosen);
  refuse(response, status, rows);
}

// Headers -----------------------------------------------------------------------------------

// Each gives false if it has refused.
bool read_accept(Call& call) {
  const std::string* accept = call.request.headers.find("accept");
  if (!accept) return true;
  for (std::string_view list = *accept; !list.empty();) {
    std::string_view one = cut(list, ',');
    const std::string type = lower_case(trim(cut(one, ';')));
    if (type == object_type) return call.wishes.one = true;
    if (type == "application/json" || type == "*/*" || type == "application/*" ||
        type == "application/openapi+json")
      return true;
  }
  refuse(call.response, 406, "PGRST127", "There is no answer as " + *accept);
  return false;
}

bool read_preferences(Call& call) {
  const std::string preferences = call.request.headers.get("prefer");
  for (std::string_view list = preferences; !list.empty();) {
    const std::string_view one = trim(cut(list, ','));
    std::string_view value = one;
    const std::string_view name = trim(cut(value, '='));
    value = trim(value);
    auto is = [&](std::string_view wanted, std::initializer_list<std::string_view> values) {
      return name == wanted && std::find(values.begin(), values.end(), value) != values.end();
    };
    Wishes& wishes = call.wishes;
    if (is("return", {"minimal", "representation"}))
      wishes.representation = value == "representation";
    else if (is("count", {"exact", "planned", "estimated", "none"}))
      wishes.count = value == "none" ? "" : value;
    else if (is("resolution", {"merge-duplicates", "ignore-duplicates"}))
      wishes.resolution = value;
    else if (is("missing", {"default", "null"}))
      wishes.defaults = value == "default";
    else if (!one.empty()) {
      refuse(call.response, 400, "PGRST100", "The preference \"" + std::string(one) + "\" is not understood");
      return false;
    }
  }
  return true;
}

// "0-24", or "10-" for all from there on.
bool read_range(Call& call) {
  const std::string* header = call.request.headers.find("range");
  if (!header) return true;
  std::string_view last = *header;
  const auto first = whole_number(cut(last, '-')), end = whole_number(last, INT64_MAX - 1);
  const bool fine = first && header->find('-') != std::string::npos &&
                    (last.empty() || (end && *end >= *first)) && !call.query.limit && !call.query.offset;
  if (fine) {
    if (*first) call.query.offset = first;
    if (end) call.query.limit = *end - *first + 1;
  } else {
    refuse(call.response, 400, "PGRST100",
           "The range \"" + *header + "\" is not understood, or stands beside another");
  }
  return fine;
}

// Answers -----------------------------------------------------------------------------------

std::string content_range(std::int64_t first, std::int64_t count, const std::string& total) {
  const std::string rows = count ? std::to_string(first) + '-' + std::to_string(first + count - 1) : "*";
  return rows + '/' + (total.empty() ? "*" : total);
}

// The number of rows that a plan expects.
std::string planned_rows(const std::string& plan) {
  const auto read = Json::read(plan);
  if (!read) return "";
  const auto rows = (*(*read).begin())["Plan"]["Plan Rows"].number();
  return rows ? std::to_string(*rows) : "";
}

void refuse_number(Call& call, std::int64_t count) {
  refuse(call.response, 406, "PGRST116", "There are " + std::to_string(count) + " rows, and not one");
}

Task<bool> commit_one(Call& call, Transaction& change, std::int64_t count) {
  if (count == 1) {
    call.failure = co_await change.commit();
    co_return !call.failure.failed();
  }
  refuse_number(call, count);
  co_return false;
}

// Runs a statement whose first row has the JSON, the number of rows in it and perhaps the number of all, and
// answers with that.
Task<> answer_rows(Call& call, Batch batch, bool changes) {
  const bool undoable = is_undoable(call);
  Transaction change(database(), call.caller);
  std::vector<Rows> results;
  if (undoable)
    results.push_back(co_await change.run(std::move(batch)));
  else
    results = co_await database().run(std::move(batch));
  Rows& rows = results[0];
  if (rows.failed()) {
    call.failure = std::move(rows);
    co_return;
  }
  const std::int64_t count = whole_number(rows.text(0, 1)).value_or(0), first = call.query.offset.value_or(0);
  std::string total = rows.text(0, 2);
  if (results.size() > 1 && total.empty()) total = planned_rows(results[1].text(0));
  if (undoable && !co_await commit_one(call, change, count)) co_return;
  if (call.wishes.one && count != 1) co_return refuse_number(call, count);
  if (!changes && !count && first && whole_number(total).value_or(INT64_MAX) <= first) {
    call.response.headers.set("Content-Range", "*/" + total);
    co_return refuse(call.response, 416, "PGRST103", "The page begins behind the last row");
  }
  call.response.headers.set("Content-Range", content_range(first, count, total));
  call.response.headers.set("Content-Type", call.wishes.one ? std::string(object_type) + "; charset=utf-8"
                                                            : std::string(json_type));
  if (!changes && whole_number(total).value_or(0) > count) call.response.status = 206;
  call.response.body = rows.take();
}

// The database looks for the best way through many tables until nothing else has a chance.
Batch batch_for(const Call& call, const Statement& statement) {
  constexpr int few = 5;
  Batch batch(call.caller);
  if (statement.joined().size() > few) batch.set("join_collapse_limit", "1");
  return batch;
}

// The database makes JSON of a whole array quicker than row by row.
std::string list_of(const Wishes& wishes, const std::string& rows, const std::string& total) {
  return std::string("select ") +
         (wishes.one ? "pg_catalog.json_agg(r.*)->0"
                     : "coalesce(pg_catalog.array_to_json(pg_catalog.array_agg(r.*)), '[]')") +
         ", count(*), (" + total + ") from (" + rows + ") r";
}

// Reads from a table, or from what a function gives.
Task<> read_rows(Call& call, Statement& statement, Statement::Source source, std::string before) {
  const std::string& count = call.wishes.count;
  if (!before.empty() && !count.empty()) {  // it runs only once
    before += ", source as (select * from " + source.sql + " f)";
    source.sql = "source";
  }
  const std::string rows = statement.rows(call.query, source);
  std::string total = "null";
  if (count == "exact") total = statement.count(call.query, source);
  if (count == "planned") total = statement.estimate(call.query, source, 0);
  if (count == "estimated") total = statement.estimate(call.query, source, 1001);
  if (statement.missing) co_return refuse(call, *statement.missing);

  Batch batch = batch_for(call, statement);
  if (call.request.method != "POST") batch.read_only();
  batch.while_there(call.caller);
  batch.add((before.empty() ? "" : "with " + before + " ") + list_of(call.wishes, rows, total),
            statement.values);
  if (reads(call.request) && (count == "planned" || count == "estimated")) {
    Statement plan(*call.schema, call.chosen);
    const std::string planned = plan.find(call.query, source);
    batch.add("explain (format json) " + planned, plan.values);
  }
  co_await answer_rows(call, std::move(batch), false);
}

// Changes -----------------------------------------------------------------------------------

// The members that the body's objects have, each once. None if it has something else. With more than any
// table has columns, the first ones are enough to be refused.
std::optional<Names> members_of(Json body) {
  constexpr size_t most = 1600;
  Names names;
  std::unordered_map<std::string, size_t> places;
  auto add = [&](Json row) {
    if (!row.is_object()) return false;
    size_t place = 0;  // most rows have the same members in the same order
    for (const auto& [name, value] : row.members()) {
      if (names.size() > most) break;
      if (place >= names.size() || names[place] != name) {
        const auto [known, fresh] = places.try_emplace(name, names.size());
        if (fresh) names.push_back(name);
        place = known->second;
      }
      ++place;
    }
    return true;
  };
  if (body.is_object()) return add(body) ? std::optional(names) : std::nullopt;
  if (!body.is_array()) return {};
  for (Json row : body)
    if (!add(row)) return {};
  return names;
}

// Reads the body and the names in it that count. False if it has refused.
Task<bool> read_body(Call& call, std::string& text, Names& names) {
  const std::string type = lower_case(call.request.headers.get("content-type"));
  if (!type.empty() && !type.starts_with("application/json")) {
    refuse(call.response, 415, "PGRST127", "The body must be JSON, not " + type);
    co_return false;
  }
  if (!call.body) call.body = co_await call.request.text(largest_body);
  if (!call.body) {
    refuse(call.response, call.request.trouble(), "PGRST102", status_name(call.request.trouble()));
    co_return false;
  }
  text = *call.body;
  const auto json = Json::read(text);
  const auto members = json ? members_of(*json) : std::nullopt;
  if (!members) {
    refuse(call.response, 400, "PGRST102", "The body must be JSON: an object, or an array of them");
    co_return false;
  }
  names = *members;
  if (const std::string* columns = find(call.parameters, "columns")) {
    const auto chosen = read_names(*columns);
    if (!chosen) {
      refuse_parameter(call, "columns");
      co_return false;
    }
    for (const std::string& name : *chosen)
      if (call.request.method == "PATCH" && std::find(names.begin(), names.end(), name) == names.end()) {
        refuse(call.response, 400, "PGRST102", "The body lacks \"" + name + "\", which \"columns\" names");
        co_return false;
      }
    names = *chosen;
  }
  co_return true;
}

// What columns have that nobody gives a value: "now()", by their names.
Task<std::optional<std::vector<std::string>>> defaults_of(Call& call, const Statement::Source& table,
                                                          const Names& names) {
  Rows rows = co_await database().look_up(
      call.caller,
      "select coalesce((select case when attidentity <> '' then format('nextval(%L)', "
      "pg_get_serial_sequence($1, attname))"
      "  else pg_get_expr(adbin, adrelid) end from pg_attribute left join pg_attrdef on adrelid = attrelid "
      "and adnum = attnum"
      "  where attrelid = $1::regclass and attname = name and attgenerated = ''), 'null')"
      " from unnest($2::text[]) with ordinality n(name, place) order by place",
      {table.sql, array_value(names)});
  if (rows.failed()) {
    call.failure = std::move(rows);
    co_return std::nullopt;
  }
  std::vector<std::string> defaults;
  for (size_t i = 0; i < rows.count(); ++i) defaults.push_back(rows.text(i));
  co_return std::move(defaults);
}

// " on conflict (...) do ...", or a refusal.
std::optional<std::string> on_conflict(Call& call, const Table& table, const Names& names) {
  if (call.wishes.resolution.empty()) return "";
  Names unique;
  if (const std::string* chosen = find(call.parameters, "on_conflict")) {
    unique = read_names(*chosen).value_or(Names());
    if (unique.empty()) {
      refuse_parameter(call, "on_conflict");
      return {};
    }
  } else {
    for (const PrimaryKey& key : call.schema->primary_keys)
      if (key.table == table) unique = key.columns;
    if (unique.empty()) {
      refuse(call,
             Missing{"PGRST100",
                     "An upsert needs \"on_conflict\", as \"" + table.name + "\" has no primary key", ""});
      return {};
    }
  }
  std::string text = " on conflict (" + quoted_names(unique) + ") do ";
  if (call.wishes.resolution == "ignore-duplicates") return text + "nothing";
  text += "update set ";
  const char* comma = "";
  for (const std::string& name : names.empty() ? unique : names) {
    text += comma + quoted_name(name) + " = excluded." + quoted_name(name);
    comma = ", ";
  }
  return text;
}

Task<std::optional<std::string>> insertion(Call& call, Statement& statement, const Statement::Source& table) {
  std::string body;
  Names names;
  if (!co_await read_body(call, body, names)) co_return std::nullopt;
  if (trim(body).starts_with('{')) body = '[' + body + ']';
  const auto conflict = on_conflict(call, table.table, names);
  if (!conflict) co_return std::nullopt;
  std::string text = "insert into " + table.sql + " as t";
  if (names.empty()) {
    const auto rows = Json::read(body);
    size_t count = 0;
    for ([[maybe_unused]] Json row : *rows) ++count;
    // Each of defaults alone. Without any there is nothing to do, with rights all the same.
    co_return text + " select from generate_series(1, " + std::to_string(count) + ")" + *conflict;
  }
  text += " (" + quoted_names(names) + ") select ";
  const std::string rows = statement.value(std::move(body)) + "::json";
  if (!call.wishes.defaults)
    co_return text + quoted_names(names, "v.") +
        " from pg_catalog.json_populate_recordset(null::" + table.sql + ", " + rows + ") v" + *conflict;

  const auto defaults = co_await defaults_of(call, table, names);
  if (!defaults) co_return std::nullopt;
  for (size_t i = 0; i < names.size(); ++i)
    text += (i ? ", " : "") + ("case when e->" + statement.value(names[i])) + "::text is null then " +
            (*defaults)[i] + " else v." + quoted_name(names[i]) + " end";
  co_return text + " from pg_catalog.json_array_elements(" + rows +
      ") e, pg_catalog.json_populate_record(null::" + table.sql + ", e) v" + *conflict;
}

Task<std::optional<std::string>> change(Call& call, Statement& statement, const Statement::Source& table) {
  std::string body;
  Names names;
  if (!co_await read_body(call, body, names)) co_return std::nullopt;
  if (!trim(body).starts_with('{') || names.empty()) {
    refuse(call.response, 400, "PGRST102", "The body must be an object with what is to change");
    co_return std::nullopt;
  }
  const std::string row = statement.value(std::move(body)) + "::json";
  co_return "update " + table.sql + " t set (" + quoted_names(names) + ") = (select " +
      quoted_names(names, "v.") + " from pg_catalog.json_populate_record(null::" + table.sql + ", " + row +
      ") v)" + statement.where(call.query, table, "t");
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
  if (statement.missing) co_return refuse(call, *statement.missing);

  call.response.status = insert ? 201 : 200;
  if (call.wishes.representation) {
    // Whoever writes rows may be allowed to read only a part of them.
    const std::string rows = statement.rows(call.query, {"changed", table.table}, false);
    if (statement.missing) co_return refuse(call, *statement.missing);
    std::string returned = statement.columns().empty() ? "t.*" : "";
    for (const std::string& column : statement.columns())
      returned += (returned.empty() ? "t." : ", t.") + quoted_name(column);
    const std::string total = call.wishes.count.empty() ? "null" : "select count(*) from changed";
    co_return co_await answer_rows(call,
                                   std::move(batch_for(call, statement)
                                                 .add("with changed as (" + *text + " returning " + returned +
                                                          ") " + list_of(call.wishes, rows, total),
                                                      statement.values)),
                                   true);
  }
  Batch batch = std::move(batch_for(call, statement).add(*text, statement.values));
  Transaction one(database(), call.caller);
  call.failure = call.wishes.one ? co_await one.run(std::move(batch))
                                 : std::move((co_await database().run(std::move(batch)))[0]);
  if (call.failure.failed()) co_return;
  const std::int64_t affected = call.failure.affected;
  if (call.wishes.one && !co_await commit_one(call, one, affected)) co_return;
  if (!insert) call.response.status = 204;
  if (!call.wishes.count.empty()) call.response.headers.set("Content-Range", "*/" + std::to_string(affected));
}

// Functions ---------------------------------------------------------------------------------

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

Task<> call_function(Call& call, const std::string& name) {
  const bool post = call.request.method == "POST";
  std::string body = "{}";
  Names given;
  if (post) {
    if (call.request.size().value_or(1) && !co_await read_body(call, body, given)) co_return;
    if (!trim(body).starts_with('{'))
      co_return refuse(call.response, 400, "PGRST102",
                       "The body must be an object with the function's arguments");
  } else {
    for (const Parameter& parameter : call.parameters) given.push_back(parameter.name);
  }

  const auto found = find_functions(*call.schema, call.chosen, name, given, !post);
  if (found.size() != 1) {
    auto list = [](const Names& names) {
      std::string text;
      for (const std::string& one : names) text += (text.empty() ? "" : ", ") + one;
      return text;
    };
    Names others;
    for (const Function& one : call.schema->functions) {
      Names arguments;
      for (const Argument& argument : one.arguments) arguments.push_back(argument.name + ' ' + argument.type);
      if (one.schema == call.chosen && one.name == name) others.push_back(name + "(" + list(arguments) + ")");
    }
    co_return refuse(
        call, Missing{"PGRST129",
                      (found.empty() ? "There is no function \"" : "There is more than one function \"") +
                          name + "\" that takes (" + list(given) + ")",
                      others.empty() ? "" : "There is " + list(others)});
  }
  const Function* function = found[0];
  Statement statement(*call.schema, call.chosen);
  std::string before, types, arguments;
  Names taken;
  for (const Argument& argument : function->arguments) {
    const auto parameter = std::find_if(call.parameters.begin(), call.parameters.end(),
                                        [&](const Parameter& one) { return one.name == argument.name; });
    if (std::find(given.begin(), given.end(), argument.name) == given.end()) continue;
    if (!post && std::count(given.begin(), given.end(), argument.name) > 1)
      co_return refuse(call.response, 400, "PGRST100", "\"" + argument.name + "\" stands there twice");
    taken.push_back(argument.name);
    const std::string quoted = quoted_name(argument.name);
    types += (types.empty() ? "" : ", ") + quoted + ' ' + argument.type;
    arguments += (arguments.empty() ? "" : ", ") + std::string(argument.variadic ? "variadic " : "") +
                 quoted + " => " +
                 (post ? "(select " + quoted + " from arguments)"
                       : statement.value(parameter->value) + "::" + argument.type);
  }
  if (post && !types.empty())
    before = "arguments as materialized (select * from json_to_record(" + statement.value(body) +
             "::json) _(" + types + "))";
  const std::string called =
      quoted_name(function->schema) + '.' + quoted_name(function->name) + '(' + arguments + ')';

  // What isn't an argument is about the rows.
  if (post) taken = {};
  taken.push_back("apikey");
  const std::string unclear = read_query(call.parameters, taken, call.query);
  if (!unclear.empty()) co_return refuse_parameter(call, unclear);
  if (!read_range(call)) co_return;
  if (function->result == Function::row) {
    const bool asked = std::exchange(call.wishes.one, call.wishes.one || !function->many);
    co_await read_rows(call, statement, {called, function->table}, before);
    if (!asked) call.response.headers.set("Content-Type", std::string(json_type));
    co_return;
  }

  const Query& query = call.query;
  if (!query.filters.empty() || !query.order.empty() || query.limit || query.offset ||
      !query.selected[0].name.empty())
    co_return refuse(call.response, 400, "PGRST100", "\"" + name + "\" gives no rows to choose from");
  Batch batch(call.caller);
  batch.while_there(call.caller);
  if (!post) batch.read_only();
  const std::string with = before.empty() ? "" : "with " + before + ' ';
  const std::string result = function->result == Function::nothing ? "null"
                             : function->many                      ? "coalesce(pg_catalog.json_agg(v), '[]')"
                                                                   : "pg_catalog.to_json(v)";
  batch.add(with + "select " + result + " from " + called + " _(v)", statement.values);
  auto results = co_await database().run(std::move(batch));
  call.failure = std::move(results[0]);
  if (call.failure.failed()) co_return;
  if (function->result == Function::nothing) {
    call.response.status = 204;
  } else {
    call.response.headers.set("Content-Type", std::string(json_type));
    call.response.body = call.failure.at(0) ? call.failure.take() : "null";
  }
}

// Requests ----------------------------------------------------------------------------------

Task<> describe(Call& call) {
  call.failure = co_await database().look_up(call.caller, description_sql, {call.chosen});
  if (call.failure.failed()) co_return;
  call.response.headers.set("Content-Type", "application/openapi+json; charset=utf-8");
  call.response.body = call.failure.take();
}

Task<> answer(Call& call, const std::string& path) {
  const std::string& method = call.request.method;
  const bool reading = reads(call.request), function = path.starts_with("rpc/");
  const bool known =
      reading ||
      (!path.empty() && (method == "POST" || (!function && (method == "PATCH" || method == "DELETE"))));
  if (!known) co_return refuse(call.response, 405, "PGRST117", "There is no " + method + " here");

  const std::string* profile = call.request.headers.find(reading ? "accept-profile" : "content-profile");
  const Names& exposed = call.schema->exposed;
  const std::string* other = call.request.headers.find(reading ? "content-profile" : "accept-profile");
  call.chosen = profile ? *profile : exposed[0];
  if (other && *other != call.chosen)
    co_return refuse(call.response, 400, "PGRST100",
                     reading ? "To read from another schema, name it as Accept-Profile"
                             : "To write to another schema, name it as Content-Profile");
  if (std::find(exposed.begin(), exposed.end(), call.chosen) == exposed.end()) {
    refuse(call.response, 406, "PGRST126", "The schema \"" + call.chosen + "\" isn't exposed");
    call.missed = true;
    co_return;
  }
  if (!read_accept(call) || !read_preferences(call)) co_return;
  if (path.empty()) co_return co_await describe(call);
  if (function) co_return co_await call_function(call, path.substr(4));

  const std::string unclear = read_query(call.parameters, {"apikey", "columns", "on_conflict"}, call.query);
  if (!unclear.empty()) co_return refuse_parameter(call, unclear);
  if (!reading) co_return co_await change_rows(call, path);
  for (const char* name : {"columns", "on_conflict"})
    if (find(call.parameters, name)) co_return refuse_parameter(call, name);
  if (!read_range(call)) co_return;
  Statement statement(*call.schema, call.chosen);
  co_await read_rows(call, statement, statement.table(path), "");
}

// Whether an error may come from what was known of the database before it changed.
bool may_be_outdated(const Call& call, const std::string& path) {
  const bool embedded = std::any_of(call.query.selected.begin(), call.query.selected.end(),
                                    [](const Selected& one) { return one.embedded != nullptr; });
  return call.missed || ((embedded || is_undoable(call) || path.starts_with("rpc/")) &&
                         call.failure.code.starts_with("42") && call.failure.code != "42501");
}

Task<> handle(Request& request, Response& response) {
  if (request.listener == 1) {  // whoever started us asks whether we are of use yet
    const bool known = request.path == "/ready",
               useful = known && !(co_await database().ask("select 1")).failed();
    response.status = useful ? 200 : known ? 503 : 404;
    co_return;
  }
  Identity identity = identify(request, service->secret, service->anonymous);
  if (!identity.refusal.empty()) co_return refuse(response, 401, "PGRST301", identity.refusal);
  const auto path = percent_decoded(request.path.substr(1));
  if (!path || path->find('/', path->starts_with("rpc/") ? 4 : 0) != path->npos)
    co_return refuse(response, 404, "PGRST125", "There is no such address");
  auto parameters = read_parameters(request.query);
  if (!parameters) co_return refuse(response, 400, "PGRST100", "The parameters are not well formed");

  Rows failure;
  auto schema = co_await service->knowledge.get(failure);
  if (!schema) co_return refuse_rows(response, failure, identity.caller);
  std::optional<std::string> body;
  for (bool again = false;; again = true) {
    Call call{request, response, schema, "", identity.caller, *parameters, std::move(body)};
    co_await answer(call, *path);
    if (!again && may_be_outdated(call, *path)) {
      auto newer = co_await service->knowledge.get(failure, schema.get());
      if (newer && newer != schema) {
        schema = std::move(newer);
        body = std::move(call.body);
        response.status = 200;
        response.headers = {};
        continue;
      }
    }
    if (call.failure.failed()) refuse_rows(response, call.failure, identity.caller);
    co_return;
  }
}

}  // namespace
}  // namespace kivo::guests

int main() {
  using namespace kivo::guests;
  const auto login = read_login(needed("PGRST_DB_URI"), "postgrest");
  if (!login) {
    std::fprintf(stderr, "PGRST_DB_URI must be postgres://USER:PASSWORD@HOST:PORT/NAME\n");
    return 1;
  }
  Login with_limit = *login;
  with_limit.settings.emplace_back("statement_timeout", "60s");
  with_limit.settings.emplace_back("lock_timeout", "20s");
  service = new Service(with_limit);
  return run(serve({sys::given_listener(0), sys::given_listener(1)}, handle, true));
}
