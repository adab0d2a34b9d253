#include "guests/realtime/telling.h"

#include <algorithm>
#include <cstdio>
#include <set>

#include "guests/realtime/values.h"

namespace kivo::guests::realtime {

namespace {

Task<std::vector<Rows>> ask(Database& database, std::vector<Batch> batches) {
  if (batches.empty()) co_return std::vector<Rows>();
  std::vector<Rows> answers = co_await database.run_each(std::move(batches));
  const auto failed = std::ranges::find_if(answers, &Rows::failed);
  if (failed != answers.end())
    std::fprintf(stderr, "a change isn't told to everyone: %s\n", failed->message.c_str());
  co_return answers;
}

}  // namespace

Telling::Telling(const Change& change, const KnownTable& known, const std::vector<MemberPtr>& members)
    : change_(change), known_(known) {
  for (const MemberPtr& member : members)
    if (known.roles.contains(member->caller.role)) listeners_.push_back({member, view_of(*member)});
}

Task<> Telling::run(Database& database) {
  co_await judge(database);  // the row as it was written, which most will see
  drop_unwanted();
  co_await look(database);
  co_await judge(database);
  for (const auto& [member, view] : listeners_) {
    const std::string ids = view.seen ? ids_of(*member, view) : "";
    if (ids.empty()) continue;
    if (view.data.empty()) view.data = data_of(view);
    member->tell("postgres_changes", "{\"ids\":[" + ids + "],\"data\":" + view.data + "}");
  }
}

// Views -------------------------------------------------------------------------------------

Telling::View& Telling::view_of(const Member& member) {
  const bool bound = known_.has_policies && !known_.roles.at(member.caller.role).sees_all;
  std::string name = member.caller.role + '\0';
  if (bound) name += member.caller.claims;
  const auto found = views_.find(name);
  return found != views_.end() ? found->second : views_.emplace(name, make_view(member)).first->second;
}

Telling::View Telling::make_view(const Member& member) const {
  const Rights& rights = known_.roles.at(member.caller.role);
  const bool deleted = change_.kind == 'D';
  View view{.rights = rights,
            .bound = known_.has_policies && !rights.sees_all,
            .seen = std::ranges::find(rights.may_read, true) != rights.may_read.end(),
            .row = deleted ? change_.old : change_.row};
  // A long text that didn't change isn't told with the others.
  const bool whole = std::ranges::find(view.row, Cell::unchanged, &Cell::kind) == view.row.end();
  if (view.seen && !deleted && (view.bound || !whole)) view.look = question(member, rights);
  if (view.seen && deleted && view.bound && change_.whole) view.look = question_about_deleted(member, rights);
  if (view.bound && !view.look) view.seen = false;
  return view;
}

// Asks for the row with the member's rights. Only by its key can that be this very row.
std::optional<Batch> Telling::question(const Member& member, const Rights& rights) const {
  const Table& table = *known_.table;
  std::string columns, condition;
  std::vector<Value> key;
  for (size_t at = 0; at < table.columns.size(); ++at) {
    const std::string name = quoted_name(table.columns[at].name);
    if (rights.may_read[at]) columns += (columns.empty() ? "" : ", ") + name;
    if (!known_.is_key(at)) continue;
    if (!rights.may_read[at]) return {};
    key.push_back(change_.row[at].value);
    condition += (condition.empty() ? "" : " and ") + name + " = $" + std::to_string(key.size());
  }
  if (key.empty()) return {};
  return std::move(Batch(member.caller)
                       .add("select " + columns + " from " + quoted_name(table.schema) + "." +
                                quoted_name(table.name) + " where " + condition,
                            key));
}

// Asks whether the policies showed what the row was, before the change took away what they go by.
Batch Telling::question_about_deleted(const Member& member, const Rights& rights) const {
  std::string row;  // as the database writes it: ("1","a text",)
  for (const size_t at : known_.order) {
    row += row.empty() ? "(" : ",";
    if (at == KnownTable::untold || change_.old[at].kind != Cell::text) continue;
    row += '"';
    for (const char one : change_.old[at].value)
      row += one == '"' || one == '\\' ? std::string(2, one) : std::string(1, one);
    row += '"';
  }
  const std::string name = quoted_name(known_.table->name);
  return std::move(Batch()
                       .set("kivo.as_before", std::to_string(std::int32_t(change_.transaction)))
                       .set("max_parallel_workers_per_gather", "0")  // they'd see what is there now
                       .as(member.caller)
                       .read_only()
                       .add("select from unnest(array[$1::" + quoted_name(known_.table->schema) + "." + name +
                                "]) as " + name + " where " + rights.policies,
                            {row + ")"}));
}

void Telling::take(View& view, const Rows& answer) const {
  if (answer.count()) {
    if (change_.kind == 'D') return;
    view.row.assign(view.row.size(), Cell());
    for (size_t at = 0, column = 0; at < view.row.size(); ++at)
      if (view.rights.may_read[at])
        if (const auto value = answer.at(0, column++)) view.row[at] = {Cell::text, std::string(*value)};
  } else if (view.bound) {
    view.seen = false;
  }
}

Task<> Telling::look(Database& database) {
  std::vector<Batch> batches;
  for (const auto& [name, view] : views_)
    if (view.look) batches.push_back(*view.look);
  const std::vector<Rows> answers = co_await ask(database, std::move(batches));
  size_t place = 0;
  for (auto& [name, view] : views_)
    if (view.look) take(view, answers[place++]);
}

// Filters -----------------------------------------------------------------------------------

// What a filter may judge. Of a deleted row, only its key is sure to have been visible.
const std::string* Telling::value_for(const Wish& wish, const View& view) const {
  for (size_t at = 0; at < view.row.size(); ++at)
    if (known_.table->columns[at].name == wish.column && view.rights.may_read[at] &&
        view.row[at].kind == Cell::text && (!view.bound || change_.kind != 'D' || known_.is_key(at)))
      return &view.row[at].value;
  return nullptr;
}

// Finds out which filters the rows fit, as far as they are known.
Task<> Telling::judge(Database& database) {
  for (const auto& [member, view] : listeners_)
    for (const Wish& wish : member->wishes)
      if (view.seen && !wish.column.empty() && wants(wish, change_))
        if (const std::string* value = value_for(wish, view)) verdicts_.add(member->caller, wish, *value);
  verdicts_.take(co_await ask(database, verdicts_.open()));
}

// Who wouldn't hear of the row as it was written needn't look at it: of most changes, that is nearly
// everybody.
void Telling::drop_unwanted() {
  std::set<const View*> wanted;
  for (const auto& [member, view] : listeners_)
    for (const Wish& wish : member->wishes) {
      if (!wants(wish, change_)) continue;
      const std::string* value = wish.column.empty() ? nullptr : value_for(wish, view);
      const bool unknown = !value && change_.kind != 'D';  // yet, as with a long text that didn't change
      if (wish.column.empty() || unknown || (value && verdicts_.fits(wish, *value))) wanted.insert(&view);
    }
  for (auto& [name, view] : views_) {
    if (wanted.contains(&view)) continue;
    view.seen = false;
    view.look.reset();
  }
}

std::string Telling::ids_of(const Member& member, const View& view) const {
  std::string ids;
  for (const Wish& wish : member.wishes) {
    if (!wants(wish, change_)) continue;
    const std::string* value = wish.column.empty() ? nullptr : value_for(wish, view);
    if (wish.column.empty() || (value && verdicts_.fits(wish, *value)))
      ids += (ids.empty() ? "" : ",") + std::to_string(wish.id);
  }
  return ids;
}

// What is told ------------------------------------------------------------------------------

std::string Telling::shown(const Row& row, const Rights& rights, bool key_alone) const {
  std::string members;
  for (size_t at = 0; at < row.size(); ++at) {
    const Column& column = known_.table->columns[at];
    if (!rights.may_read[at] || row[at].kind == Cell::unchanged || (key_alone && !known_.is_key(at)))
      continue;
    members += (members.empty() ? "" : ",") + json::quoted(column.name) + ":" +
               to_json(row[at], column.type, known_.types[at]);
  }
  return "{" + members + "}";
}

std::string Telling::data_of(const View& view) const {
  const Table& table = *known_.table;
  std::string columns;
  for (size_t at = 0; at < table.columns.size(); ++at)
    if (view.rights.may_read[at])
      columns += (columns.empty() ? "" : ",") +
                 json::object({{"name", table.columns[at].name}, {"type", known_.types[at]}});
  // Where policies hold, what the row was may have been hidden: all but a key that it still has.
  bool old_is_known = true;
  for (const size_t at : known_.key)
    if (view.bound && change_.kind == 'U' && at < change_.old.size())
      old_is_known &= change_.old[at].value == view.row[at].value;
  const bool deleted = change_.kind == 'D';
  return json::object(
      {{"schema", table.schema},
       {"table", table.name},
       {"type", event_of(change_)},
       {"commit_timestamp", time_text(change_.time)},
       {"columns", json::Source("[" + columns + "]")},
       {"record", json::Source(deleted ? "{}" : shown(view.row, view.rights, false))},
       {"old_record",
        json::Source(old_is_known ? shown(change_.old, view.rights, view.bound || deleted) : "{}")},
       {"errors", nullptr}});
}

}  // namespace kivo::guests::realtime
