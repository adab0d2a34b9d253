#include "guests/rest/call.h"

#include <algorithm>
#include <unordered_map>

#include "common/text_file.h"

// The rights that the schema "public" of a new project has, and one that was dropped and made anew hasn't.
KIVO_TEXT_FILE(opening_sql, "guests/rest/open.sql");

namespace kivo::guests {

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

void refuse(Call& call, const Unclear& unclear) {
  const std::string& name = unclear.parameter;
  if (!unclear.reason.empty())
    return refuse(call.response, 400, "PGRST100", "The parameter \"" + name + "\" " + unclear.reason);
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

Task<> refuse(Call& call, Missing missing) {
  Names things;
  for (const Missing::Other& other : missing.others) things.push_back(other.thing);
  const Rows usable = co_await call.database.look_up(
      call.caller,
      "select place from unnest($1::text[]) with ordinality _(thing, place) where"
      " case when thing ~ '^[0-9]+$' then has_function_privilege(thing::oid, 'execute')"
      " else has_any_column_privilege(to_regclass(thing), 'select') end"
      " and has_schema_privilege($2, 'usage')",
      {array_value(things), call.chosen});
  std::string all;
  for (size_t row = 0; row < usable.count(); ++row)
    all += (row ? ", " : "") + missing.others[*whole_number(usable.text(row)) - 1].text;
  const bool function = missing.code == "PGRST129";
  Rows why =
      Rows::refused(missing.code, all.empty() || missing.several.empty() ? missing.message : missing.several);
  if (!all.empty()) why.detail = (function ? "There is " : "") + all;
  refuse(call.response, function ? 404 : 400, why);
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
  Rows told = rows;
  // The database proposes names that are like the wrong one, also of columns that the caller may not use.
  if (rows.code == "42703" && caller.role != "service_role") told.hint.clear();
  if (rows.message == "canceling statement due to statement timeout")
    told.hint = "A request has 60 seconds at most";
  if (rows.message == "canceling statement due to lock timeout")
    told.hint = "A request waits 20 seconds at most for what another one holds";
  refuse(response, status, told);
}

Task<> refuse_failure(Call& call) {
  Rows& why = call.failure;
  if (why.code == "23503") {
    const bool referred = !why.message.starts_with("insert");  // another table's rows refer to this one's
    const Rows usable = co_await call.database.look_up(
        call.caller,
        "select from pg_constraint join pg_class t on t.oid = conrelid join pg_namespace n on n.oid = t.relnamespace"
        "  join pg_class other on other.oid = case when $4 then conrelid else confrelid end"
        " where nspname = $1 and t.relname = $2 and conname = $3 and has_schema_privilege(other.relnamespace, 'usage')"
        "  and has_any_column_privilege(other.oid, 'select, insert, update')",
        {why.schema, why.table, why.constraint, referred});
    if (!usable.count()) why.detail.clear();
    if (!usable.count() && referred) why.message = "Another table has rows that refer to this one";
  }
  if (why.code == "42501" && call.chosen == "public") {
    // Whoever drops the schema loses what it gives to new tables.
    const Rows anew = co_await call.database.look_up(
        "select from pg_namespace n where nspname = 'public'"
        " and not exists (select from pg_default_acl where defaclnamespace = n.oid)");
    if (anew.count())
      why.hint = std::string("-- This gives the API the rights of a new project:\n") + opening_sql;
  }
  refuse_rows(call.response, why, call.caller);
}

// Headers -----------------------------------------------------------------------------------

bool read_accept(Call& call) {
  const std::string* accept = call.request.headers.find("accept");
  if (!accept) return true;
  for (std::string_view list = *accept; !list.empty();) {
    std::string_view one = cut(list, ',');
    const std::string type = lower_ascii(trim_blanks(cut(one, ';')));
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
    const std::string_view one = trim_blanks(cut(list, ','));
    std::string_view value = one;
    const std::string_view name = trim_blanks(cut(value, '='));
    value = trim_blanks(value);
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

// Bodies ------------------------------------------------------------------------------------

constexpr size_t largest_body = 20 << 20;

// Finds the members that the objects have, each once. False if there is something else. With more than any
// table has columns, the first ones are enough to be refused.
static Task<bool> find_members(Json all, Body& body) {
  constexpr size_t most = 1600;
  Names& names = body.names;
  std::unordered_map<std::string, size_t> places;
  size_t fewest = SIZE_MAX;
  auto add = [&](Json row) {
    if (!row.is_object()) return false;
    size_t place = 0, count = 0;  // most rows have the same members in the same order
    for (const auto& [name, value] : row.members()) {
      if (names.size() > most) break;
      if (place >= names.size() || names[place] != name) {
        const auto [known, fresh] = places.try_emplace(name, names.size());
        if (fresh) names.push_back(name);
        place = known->second;
      }
      ++place;
      ++count;
    }
    fewest = std::min(fewest, count);
    return true;
  };
  if (all.is_object()) co_return add(all);
  if (!all.is_array()) co_return false;
  const char* others = all.source().data();  // had a turn when we were here
  for (Json row : all) {
    if (!add(row)) co_return false;
    if (row.source().data() < others + Json::step) continue;
    others = row.source().data();
    co_await SpareTime();
  }
  body.even = fewest >= names.size();
  co_return true;
}

Task<bool> read_body(Call& call, Body& body) {
  const std::string type = lower_ascii(call.request.headers.get("content-type"));
  if (!type.empty() && !type.starts_with("application/json")) {
    refuse(call.response, 415, "PGRST127", "The body must be JSON, not " + type);
    co_return false;
  }
  if (!call.body) call.body = co_await call.request.text(largest_body);
  if (!call.body) {
    const int trouble = call.request.trouble();
    refuse(call.response, trouble, "PGRST102",
           trouble == 413 ? "The body has more than 20 MiB" : status_name(trouble));
    co_return false;
  }
  body.text = *call.body;
  std::string trouble;
  const auto json = co_await Json::read_long(body.text, &trouble);
  if (!json || !co_await find_members(*json, body)) {
    refuse(call.response, 400, "PGRST102",
           trouble.empty() ? "The body must be JSON: an object, or an array of them" : "The body " + trouble);
    co_return false;
  }
  body.value = *json;
  const std::string* columns = find(call.parameters, "columns");
  if (!columns) co_return true;
  const auto chosen = read_names(*columns);
  if (!chosen) {
    refuse(call, Unclear{"columns"});
    co_return false;
  }
  for (const std::string& name : *chosen) {
    if (std::find(body.names.begin(), body.names.end(), name) != body.names.end()) continue;
    body.even = false;
    if (call.request.method != "PATCH") continue;
    refuse(call.response, 400, "PGRST102", "The body lacks \"" + name + "\", which \"columns\" names");
    co_return false;
  }
  body.names = *chosen;
  co_return true;
}

}  // namespace kivo::guests
