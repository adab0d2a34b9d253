#include "guests/realtime/changes.h"

#include <algorithm>
#include <ctime>
#include <set>
#include <span>

#include "guests/lib/crypto.h"
#include "guests/realtime/values.h"

namespace kivo::guests::realtime {
namespace {

constexpr std::pair<std::string_view, std::string_view> operations[] = {
    {"eq", "="}, {"neq", "<>"}, {"lt", "<"}, {"lte", "<="}, {"gt", ">"}, {"gte", ">="}, {"in", "= any"}};

// Whether the value of a column fits a filter, as the database compares them: $1 and $2.
std::string comparison(const Wish& wish) {
  for (const auto& [name, sql] : operations)
    if (name == wish.operation)
      return "select ($1::" + wish.type + " " + std::string(sql) +
             (name == "in" ? " ($2::" + wish.type + "[])" : " $2::" + wish.type) + ") is true";
  return "select false";
}

std::string filter_name(const Wish& wish) { return wish.column + " " + wish.operation + " " + wish.value; }

constexpr char messages[] = "messages";  // and its partitions, in schema realtime

// What the database is asked before a change is told: by the service itself, or with a caller's rights.
struct Question {
  Caller caller;
  std::string sql;
  std::vector<Value> values;
  Rows rows = {};  // the answer
};

// Asks all in one round trip. A question that fails, as somebody's policies may, gets no rows, and takes
// nothing from the others.
Task<> ask_all(Database& database, std::span<Question> questions) {
  Batch batch;
  std::vector<size_t> places;
  size_t statements = 0;
  for (const Question& one : questions) {
    if (!one.caller.role.empty()) {
      batch.add("select set_config('request.jwt.claims', $2, true), set_config('role', $1, true)",
                {one.caller.role, one.caller.claims});
      ++statements;
    }
    batch.add(one.sql, one.values);
    places.push_back(statements++);
  }
  for (Question& one : questions) one.rows = {};
  std::vector<Rows> answers = co_await database.run(std::move(batch));
  const Rows& last = answers.back();
  if (!last.failed()) {
    for (size_t at = 0; at < places.size(); ++at) questions[at].rows = std::move(answers[places[at]]);
  } else if (questions.size() == 1 || last.code.starts_with("08")) {
    std::fprintf(stderr, "a change isn't told to everyone: %s\n", last.message.c_str());
  } else {
    const size_t half = questions.size() / 2;
    co_await ask_all(database, questions.first(half));
    co_await ask_all(database, questions.subspan(half));
  }
}

}  // namespace

Task<std::string> check_wish(Database& database, Caller caller, Wish& wish) {
  if (wish.table.empty()) {
    if (!wish.column.empty()) co_return "A filter needs a table";
    const Rows row = co_await database.ask(
        "select from pg_namespace where nspname = $1 and has_schema_privilege($2, oid, 'usage')",
        {wish.schema, caller.role});
    if (row.failed()) co_return "The database can't be asked: " + row.message;
    co_return row.count() ? "" : "There is no schema " + wish.schema + ", or you may not use it";
  }
  const Rows row = co_await database.ask(
      "select has_schema_privilege($3, n.oid, 'usage') and has_any_column_privilege($3, c.oid, 'select'),"
      "   exists(select from pg_publication_tables where pubname = 'voveraze_realtime' and schemaname = $1"
      "     and tablename = $2), format_type(a.atttypid, a.atttypmod),"
      "   not c.relrowsecurity or exists(select from pg_index i where i.indrelid = c.oid and i.indisprimary)"
      " from pg_class c join pg_namespace n on n.oid = relnamespace"
      " left join pg_attribute a on a.attrelid = c.oid and a.attname = $4 and a.attnum > 0 and not attisdropped"
      "   and has_column_privilege($3, c.oid, a.attnum, 'select')"
      " where nspname = $1 and relname = $2",
      {wish.schema, wish.table, caller.role, wish.column});
  const std::string name = wish.schema + "." + wish.table;
  if (row.failed()) co_return "The database can't be asked: " + row.message;
  if (!row.count() || row.text(0) != "t") co_return "There is no table " + name + ", or you may not read it";
  if (row.text(0, 1) != "t")
    co_return "Changes of " + name + " aren't told: alter publication voveraze_realtime add table " + name;
  if (row.text(0, 3) != "t")
    co_return "Changes of " + name + " can't be told: its policies need a primary key";
  if (wish.column.empty()) co_return "";
  if (!row.at(0, 2))
    co_return "There is no column " + wish.column + " in " + name + ", or you may not read it";
  wish.type = row.text(0, 2);
  const Rows trial = co_await database.ask(comparison(wish), {std::nullopt, wish.value});
  co_return trial.failed() ? "The filter makes no sense: " + trial.message : "";
}

// What is to be known of a table before its changes can be told.
struct Follower::Rights {
  bool sees_all = false;         // no policies hold for the role
  std::vector<bool> may_read{};  // by column
};
struct Follower::Known {
  std::shared_ptr<const Table> table;  // another one is told when something has changed about it
  std::vector<std::string> types;
  std::vector<size_t> key;
  bool has_policies = false;
  std::map<std::string, Rights> roles;
};

Task<bool> Follower::learn(const Change& change, const std::vector<MemberPtr>& members) {
  const Table& table = *change.table;
  std::shared_ptr<Known>& known = known_[table.id];
  if (!known || known->table != change.table) {
    auto next = std::make_shared<Known>();
    next->table = change.table;
    const Rows rows = co_await database_.ask(
        "select a.attname, t.typname, coalesce(a.attnum = any (i.indkey), false), c.relrowsecurity"
        " from pg_class c join pg_attribute a on a.attrelid = c.oid join pg_type t on t.oid = a.atttypid"
        " left join pg_index i on i.indrelid = c.oid and i.indisprimary"
        " where c.oid = $1 and a.attnum > 0 and not a.attisdropped",
        {table.id});
    if (rows.failed() || !rows.count()) co_return false;
    next->types.resize(table.columns.size());
    next->has_policies = rows.text(0, 3) == "t";
    for (size_t at = 0; at < table.columns.size(); ++at)
      for (size_t row = 0; row < rows.count(); ++row)
        if (rows.text(row) == table.columns[at].name) {
          next->types[at] = rows.text(row, 1);
          if (rows.text(row, 2) == "t") next->key.push_back(at);
        }
    known = next;
  }
  const std::shared_ptr<Known> about = known;
  for (const MemberPtr& member : members) {
    const std::string role = member->caller.role;
    if (about->roles.contains(role)) continue;
    const Rows rows = co_await database_.ask(
        "select r.rolsuper or r.rolbypassrls, a.attname from pg_roles r left join pg_attribute a on a.attrelid = $2"
        "   and a.attnum > 0 and not a.attisdropped and has_column_privilege(r.oid, a.attrelid, a.attnum, 'select')"
        "   and has_schema_privilege(r.oid, (select relnamespace from pg_class where oid = $2), 'usage')"
        " where r.rolname = $1",
        {role, table.id});
    if (rows.failed()) co_return false;
    Rights rights;
    rights.may_read.resize(table.columns.size());
    for (size_t row = 0; row < rows.count(); ++row) {
      rights.sees_all = rows.text(row) == "t";
      for (size_t at = 0; at < table.columns.size(); ++at)
        if (rows.text(row, 1) == table.columns[at].name) rights.may_read[at] = true;
    }
    about->roles[role] = std::move(rights);
  }
  co_return true;
}

// A row that was written to be sent.
void Follower::pass_on(const Change& change) const {
  if (change.kind != 'I') return;
  std::map<std::string, const Cell*> cells;
  for (size_t at = 0; at < change.row.size(); ++at) cells[change.table->columns[at].name] = &change.row[at];
  auto text = [&](const char* name) {
    const auto cell = cells.find(name);
    return cell == cells.end() || cell->second->kind != Cell::text ? std::string() : cell->second->value;
  };
  if (text("extension") != "broadcast") return;
  const std::string payload = text("payload");
  hub_.broadcast("realtime:" + text("topic"), text("private") == "t",
                 json::object({{"type", "broadcast"},
                               {"event", text("event")},
                               {"payload", json::Source(payload.empty() ? "{}" : payload)}}));
}

Task<> Follower::deliver(Change change) {
  const Table& table = *change.table;
  if (table.schema == "realtime" && table.name.starts_with(messages)) {
    pass_on(change);
    co_return;
  }
  const std::string_view event = change.kind == 'I' ? "INSERT" : change.kind == 'U' ? "UPDATE" : "DELETE";
  auto wants = [&](const Wish& wish) {
    return (wish.event == "*" || wish.event == event) && wish.schema == table.schema &&
           (wish.table.empty() || wish.table == table.name);
  };
  std::vector<MemberPtr> members;
  hub_.each([&](const MemberPtr& member) {
    if (std::ranges::any_of(member->wishes, wants)) members.push_back(member);
  });
  if (members.empty() || !co_await learn(change, members)) co_return;
  const std::shared_ptr<Known> known = known_[table.id];

  // One round trip finds which filters fit and who sees the row.
  const Row& row = change.kind == 'D' ? change.old : change.row;
  // We may hear of a commit a moment before others see what it did: then all is asked again.
  std::vector<Question> questions = {
      {{}, "select exists(select from pg_locks where transactionid = $1)", {change.transaction}}};
  std::map<std::string, size_t> filters, callers;  // and the place of their answers
  for (const MemberPtr& member : members)
    for (const Wish& wish : member->wishes) {
      // A filter without a type hasn't been checked yet.
      if (wish.type.empty() || !wants(wish) || filters.contains(filter_name(wish))) continue;
      for (size_t at = 0; at < row.size(); ++at)
        if (table.columns[at].name == wish.column && row[at].kind == Cell::text) {
          filters[filter_name(wish)] = questions.size();
          questions.push_back({{}, comparison(wish), {row[at].value, wish.value}});
        }
    }
  std::string here =
      "select from " + quoted_name(table.schema) + "." + quoted_name(table.name) + " where true";
  std::vector<Value> key;
  for (const size_t at : known->key) {
    here += " and " + quoted_name(table.columns[at].name) + " = $" + std::to_string(key.size() + 1);
    key.push_back(Value(row.empty() ? std::string() : row[at].value));
  }
  const bool judged = known->has_policies && change.kind != 'D';
  for (const MemberPtr& member : members) {
    const std::string who = member->caller.role + " " + member->caller.claims;
    const Rights& rights = known->roles[member->caller.role];
    if (!judged || rights.sees_all || callers.contains(who)) continue;
    // Only by its key can the policies judge this very row.
    if (key.empty() || !std::ranges::all_of(known->key, [&](size_t at) { return rights.may_read[at]; }))
      continue;
    callers[who] = questions.size();
    questions.push_back({member->caller, here, key});
  }
  for (const Time until = now() + 10 * second; questions.size() > 1;) {
    co_await ask_all(database_, questions);
    if (!questions[0].rows.count() || questions[0].rows.text(0) != "t" || now() > until) break;
    co_await sleep_until(now() + 1);
  }

  std::map<std::string, std::string> told;  // by role
  for (const MemberPtr& member : members) {
    if (!member->socket) continue;
    const Rights& rights = known->roles[member->caller.role];
    const auto seen = callers.find(member->caller.role + " " + member->caller.claims);
    if (judged && !rights.sees_all && (seen == callers.end() || !questions[seen->second].rows.count()))
      continue;
    if (std::ranges::none_of(rights.may_read, [](bool may) { return may; })) continue;
    // Of a row as it was, only the key is sure to have been visible. A filter mustn't tell more either.
    const bool bound = known->has_policies && !rights.sees_all, only_key = bound || change.kind == 'D';
    auto is_key = [&](size_t at) { return std::ranges::find(known->key, at) != known->key.end(); };
    auto may_judge = [&](const std::string& column) {
      for (size_t at = 0; at < table.columns.size(); ++at)
        if (table.columns[at].name == column)
          return rights.may_read[at] && (!bound || change.kind != 'D' || is_key(at));
      return false;
    };
    std::string ids;
    for (const Wish& wish : member->wishes) {
      if (!wants(wish)) continue;
      const auto filter = filters.find(filter_name(wish));
      if (!wish.column.empty() &&
          (!may_judge(wish.column) || filter == filters.end() || !questions[filter->second].rows.count() ||
           questions[filter->second].rows.text(0) != "t"))
        continue;
      ids += (ids.empty() ? "" : ",") + std::to_string(wish.id);
    }
    if (ids.empty()) continue;
    std::string& data = told[member->caller.role];
    if (data.empty()) {
      std::string columns;
      for (size_t at = 0; at < table.columns.size(); ++at)
        if (rights.may_read[at])
          columns += (columns.empty() ? "" : ",") +
                     json::object({{"name", table.columns[at].name}, {"type", known->types[at]}});
      auto shown = [&](const Row& cells, bool key_alone) {
        std::string members_text;
        for (size_t at = 0; at < cells.size(); ++at) {
          if (!rights.may_read[at] || cells[at].kind == Cell::unchanged || (key_alone && !is_key(at)))
            continue;
          members_text += (members_text.empty() ? "" : ",") + json::quoted(table.columns[at].name) + ":" +
                          to_json(cells[at], table.columns[at].type, known->types[at]);
        }
        return "{" + members_text + "}";
      };
      data = json::object({{"schema", table.schema},
                           {"table", table.name},
                           {"type", event},
                           {"commit_timestamp", time_text(change.time)},
                           {"columns", json::Source("[" + columns + "]")},
                           {"record", json::Source(shown(change.row, false))},
                           {"old_record", json::Source(shown(change.old, only_key))},
                           {"errors", nullptr}});
    }
    member->tell("postgres_changes", "{\"ids\":[" + ids + "],\"data\":" + data + "}");
  }
}

// Following ---------------------------------------------------------------------------------

void Follower::tell_all(std::string_view status, std::string_view message) const {
  hub_.each([&](const MemberPtr& member) {
    if (!member->wishes.empty())
      member->tell("system", json::object({{"extension", "postgres_changes"},
                                           {"status", status},
                                           {"message", message},
                                           {"channel", plain_topic(member->topic)}}));
  });
}

// Says how far we are, which the server wants to hear, and ends the session when nobody is left.
Task<> Follower::stay_in_touch(std::shared_ptr<Session> session, std::shared_ptr<bool> over) {
  while (true) {
    co_await sleep_until(now() + 5 * second);
    if (*over) co_return;
    if (hub_.empty()) co_return session->hang_up();
    Writer out;
    out.add("r");
    for (int copy = 0; copy < 3; ++copy) {
      out.add_number(std::uint32_t(position_ >> 32), 4);
      out.add_number(std::uint32_t(position_), 4);
    }
    out.add(std::string(9, '\0'));
    if (!co_await session->copy(out.text) || *over) co_return;
  }
}

Task<> Follower::follow(std::shared_ptr<Session> session) {
  const std::string slot = "kivo_realtime_" + random_name().substr(0, 12);
  const Rows made = co_await session->run("CREATE_REPLICATION_SLOT " + slot +
                                          " TEMPORARY LOGICAL pgoutput NOEXPORT_SNAPSHOT");
  if (made.failed())
    co_return std::fprintf(stderr, "changes can't be followed: %s\n", made.message.c_str()), void();
  if (!co_await session->start_copy("START_REPLICATION SLOT " + slot +
                                    " LOGICAL 0/0 (proto_version '1', publication_names"
                                    " 'voveraze_realtime,voveraze_realtime_messages_publication')"))
    co_return std::fprintf(stderr, "changes can't be followed: %s\n", session->failure().c_str()), void();
  position_ = 0;
  ready_ = true;
  became_ready.raise();
  const auto over = std::make_shared<bool>(false);
  start(stay_in_touch(session, over));
  ChangeReader reader;
  while (const auto data = co_await session->copied()) {
    std::string_view rest = *data;
    if (rest.size() < 17) continue;
    std::uint64_t end = 0;
    const size_t at = rest[0] == 'w' ? 9 : 1;  // an order to report at once is met soon enough
    for (const unsigned char byte : rest.substr(at, 8)) end = end << 8 | byte;
    if (rest[0] == 'w' && rest.size() >= 25) {
      if (auto change = reader.take(rest.substr(25))) co_await deliver(std::move(*change));
      if (reader.broken) break;
    }
    position_ = std::max(position_, end);
  }
  *over = true;
}

Task<> Follower::run() {
  bool lost = false;
  while (true) {
    while (hub_.empty()) {
      lost = false;
      co_await hub_.changed.wait();
    }
    Login login = login_;
    login.settings.push_back({"replication", "database"});
    login.settings.push_back({"datestyle", "ISO"});
    const auto session = std::make_shared<Session>(login);
    if (co_await session->open()) {
      if (lost) tell_all("ok", "Changes are told again");
      lost = false;
      co_await follow(session);
    }
    if (ready_ && !hub_.empty()) tell_all("error", "The database was away: some changes may be missing");
    lost |= ready_;
    ready_ = false;
    known_.clear();
    if (!hub_.empty()) co_await sleep_until(now() + second);
  }
}

}  // namespace kivo::guests::realtime
