#include "guests/realtime/telling.h"

#include <algorithm>
#include <cstdio>
#include <set>

#include "guests/realtime/values.h"

namespace kivo::guests::realtime {

namespace {

constexpr size_t most_told = 8 << 20, long_value = 1000;  // of a row
constexpr char too_long_row[] = R"(["The row has more than 8 MB: its long values are left out"])";

// Several sessions share what is much.
Task<std::vector<Rows>> ask(Database& database, std::vector<Batch> batches, Caller whose) {
  constexpr size_t sessions = 4, few = 50;
  const size_t size = std::max(few, (batches.size() + sessions - 1) / sessions);
  std::vector<std::vector<Rows>> parts((batches.size() + size - 1) / size);
  size_t open = parts.size();
  Signal answered;
  for (size_t part = 0; part < parts.size(); ++part) {
    const auto first = std::make_move_iterator(batches.begin() + long(part * size));
    const auto last =
        std::make_move_iterator(batches.begin() + long(std::min((part + 1) * size, batches.size())));
    start([](Database& database, std::vector<Batch> some, Caller whose, std::vector<Rows>& rows, size_t& open,
             Signal& answered) -> Task<> {
      rows = co_await database.run_each(std::move(some), whose);
      if (!--open) answered.raise();
    }(database, {first, last}, whose, parts[part], open, answered));
  }
  while (open) co_await answered.wait();
  std::vector<Rows> answers;
  for (std::vector<Rows>& part : parts) std::ranges::move(part, std::back_inserter(answers));
  const auto failed = std::ranges::find_if(answers, &Rows::failed);
  if (failed != answers.end())
    std::fprintf(stderr, "a change isn't told to everyone: %s\n", failed->message.c_str());
  co_return answers;
}

// A long text that didn't change isn't told with the others.
bool is_whole(const Row& row) { return std::ranges::find(row, Cell::unchanged, &Cell::kind) == row.end(); }

}  // namespace

Telling::Telling(const Change& change, const KnownTable& known, const std::vector<MemberPtr>& members,
                 const std::string& address)
    : change_(change), known_(known), whose_{.address = address} {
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
    SharedTextPtr& data = view.sight->data;
    if (!data) data = std::make_shared<SharedText>(data_of(view));
    member->tell("postgres_changes", data, "{\"ids\":[" + ids + "],\"data\":", "}");
    ++told_;
    size_ = std::max(size_, data->text.size());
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

// Most see the same: then it's there once. Where a row is too long, its long values are left out for all from
// then on, and nobody asks for them again.
Telling::Sight* Telling::sight_of(const Rights& rights, Row row) {
  const bool too_long = size_of(row) > most_told;
  for (size_t at = 0; at < row.size(); ++at) {
    if (too_long && row[at].value.size() > long_value) left_out_.insert(at);
    if (left_out_.contains(at)) row[at] = {Cell::unchanged, ""};
  }
  Sight*& latest = latest_[&rights];
  if (!latest || latest->row != row) latest = &sights_.emplace_back(Sight{std::move(row)});
  return latest;
}

// How a member comes to see the row:
//
//              policies bind him                            they don't
//   written    he is asked about it by its key, if he may   it's as it was written; where a long text is
//              read that: only so can it be this very row   missing, he is asked about it likewise
//   deleted    his policies judge it as it was, if all is   it's as it was
//              known that they go by
//
// Where policies bind him and he can't be asked about it, he sees nothing.
Telling::View Telling::make_view(const Member& member) {
  const Rights& rights = known_.roles.at(member.caller.role);
  const bool bound = known_.has_policies && !rights.sees_all, deleted = change_.kind == 'D';
  const auto latest = latest_.find(&rights);
  Sight* sight =
      latest != latest_.end() ? latest->second : sight_of(rights, deleted ? change_.old : change_.row);

  const auto readable = [&](size_t column) { return bool(rights.may_read[column]); };
  const auto judged_by = [&](size_t column) { return counts(column, rights); };
  const bool can_ask = deleted ? change_.whole && std::ranges::none_of(left_out_, judged_by)
                               : !known_.key.empty() && std::ranges::all_of(known_.key, readable);
  const bool has_to = bound || (!deleted && !is_whole(sight->row));
  const bool reads = std::ranges::find(rights.may_read, true) != rights.may_read.end();
  return {.caller = member.caller,
          .rights = rights,
          .bound = bound,
          .seen = reads && (can_ask || !bound),
          .sight = sight,
          .look = reads && can_ask && has_to};
}

// What may be read of the row.
std::string Telling::columns(const Rights& rights) const {
  std::string list;
  for (size_t at = 0; at < known_.table->columns.size(); ++at)
    if (rights.may_read[at])
      list += (list.empty() ? "" : ", ") +
              (left_out_.contains(at) ? "null" : quoted_name(known_.table->columns[at].name));
  return list;
}

// Where the row is: in its table, under its key, or as it was before it was deleted.
std::string Telling::place(const Rights& rights, std::vector<Value>& values) const {
  const Table& table = *known_.table;
  const std::string name = quoted_name(table.name), whole_name = quoted_name(table.schema) + "." + name;
  if (change_.kind != 'D') {
    std::string condition;
    for (const size_t at : known_.key) {
      values.push_back(change_.row[at].value);
      condition += (condition.empty() ? " where " : " and ") + quoted_name(table.columns[at].name) + " = $" +
                   std::to_string(values.size());
    }
    return whole_name + condition;
  }
  std::string row;  // as the database writes it: ("1","a text",)
  for (const size_t at : known_.order) {
    row += row.empty() ? "(" : ",";
    if (at == KnownTable::untold || change_.old[at].kind != Cell::text) continue;
    if (change_.old[at].value.size() > long_value && !counts(at, rights)) continue;
    row += '"';
    for (const char one : change_.old[at].value)
      row += one == '"' || one == '\\' ? std::string(2, one) : std::string(1, one);
    row += '"';
  }
  values.push_back(row + ")");
  return "unnest(array[$" + std::to_string(values.size()) + "::" + whole_name + "]) as " + name;
}

// Asks for the row with the member's rights.
Batch Telling::question(const View& view) const {
  std::vector<Value> values;
  const std::string from = place(view.rights, values);
  if (change_.kind != 'D')
    return std::move(Batch(view.caller).add("select " + columns(view.rights) + " from " + from, values));
  // Whether the policies showed what the row was, before the change took away what they go by.
  return std::move(Batch()
                       .set("kivo.as_before", std::to_string(std::int32_t(change_.transaction)))
                       .set("max_parallel_workers_per_gather", "0")  // they'd see what is there now
                       .as(view.caller)
                       .read_only()
                       .add("select from " + from + " where " + view.rights.policies, values));
}

// Asks for the row, and to which of all these the policies show it: a digit for each.
Batch Telling::question_for_all(const Rights& rights, const std::string& claims) const {
  std::vector<Value> values = {"[" + claims + "]"};
  const std::string from = place(rights, values);
  return std::move(
      Batch({.role = "service_role", .claims = "{}"})
          .set("search_path", "pg_catalog")
          .add("select (select string_agg(case when set_config('request.jwt.claims', \"their claims\", true)"
               " is null then '0' when " +
                   rights.policies +
                   " then '1' else '0' end, '' order by \"their place\") from json_array_elements_text($1)"
                   " with ordinality as \"their claims\"(\"their claims\", \"their place\"))" +
                   (change_.kind == 'D' ? "" : ", " + columns(rights)) + " from " + from,
               values));
}

// Whether the policies may go by a column: their text has its name, other than as a type's, or the whole row.
bool Telling::counts(size_t column, const Rights& rights) const {
  const std::string &name = known_.table->columns[column].name, &text = rights.policies;
  if (text.find(".*") != text.npos || name.find('"') != name.npos) return true;
  size_t at = text.find(name);
  while (at != text.npos && at > 1 && text.compare(at - 2, 2, "::") == 0) at = text.find(name, at + 1);
  return at != text.npos;
}

void Telling::take(View& view, const Rows& answer, size_t first) {
  if (answer.count()) {
    if (change_.kind == 'D') return;
    Row row(view.sight->row.size());
    for (size_t at = 0, column = first; at < row.size(); ++at)
      if (view.rights.may_read[at])
        if (const auto value = answer.at(0, column++)) row[at] = {Cell::text, std::string(*value)};
    view.sight = sight_of(view.rights, std::move(row));
  } else if (view.bound) {
    view.seen = false;
  }
}

// Asks once for all of a role, where the policies go by nothing but the row and who sees it. That may fail
// for one of them, and so for all: then each is asked for by himself.
Task<> Telling::look_together(Database& database) {
  constexpr size_t most_claims = 512 << 10;
  for (auto next = views_.begin(); next != views_.end();) {
    const Rights& rights = next->second.rights;
    std::vector<View*> views;
    std::string claims;
    for (; next != views_.end() && &next->second.rights == &rights && claims.size() < most_claims; ++next) {
      View& view = next->second;
      if (!view.look || !view.bound || !rights.plain) continue;
      claims += (views.empty() ? "" : ",") + json::quoted(view.caller.claims);
      views.push_back(&view);
    }
    if (views.size() < 2) continue;
    std::vector<Batch> batches;
    batches.push_back(question_for_all(rights, claims));
    const Rows answer = (co_await database.run_each(std::move(batches), whose_))[0];
    if (answer.failed()) continue;
    const std::string digits = answer.text(0);
    const View* first = nullptr;  // of those who see it
    for (size_t at = 0; at < views.size(); ++at) {
      View& view = *views[at];
      view.look = false;
      view.seen = at < digits.size() && digits[at] == '1';
      if (!view.seen) continue;
      if (first)
        view.sight = first->sight;
      else
        take(view, answer, 1);
      first = &view;
    }
  }
}

Task<> Telling::look(Database& database) {
  co_await look_together(database);
  std::vector<View*> views;
  for (auto& [name, view] : views_)
    if (view.look) views.push_back(&view);
  if (views.empty()) co_return;
  // Questions and answers may be long: how long, the first one tells, unless the change does.
  const Row& row = views[0]->sight->row;
  size_t count = is_whole(row) ? most_at_once / (size_of(row) + 1000) : 1;
  for (size_t at = 0; at < views.size();) {
    std::vector<Batch> batches;
    for (size_t i = at; i < std::min(at + std::max<size_t>(count, 1), views.size()); ++i)
      batches.push_back(question(*views[i]));
    size_t longest = 0;
    for (const Rows& answer : co_await ask(database, std::move(batches), whose_)) {
      View& view = *views[at++];
      take(view, answer);
      longest = std::max(longest, size_of(view.sight->row));
    }
    count = most_at_once / (longest + 1000);
  }
}

// Filters -----------------------------------------------------------------------------------

// What a filter may judge. Of a deleted row, only its key is sure to have been visible.
const std::string* Telling::value_for(const Wish& wish, const View& view) const {
  const Row& row = view.sight->row;
  for (size_t at = 0; at < row.size(); ++at)
    if (known_.table->columns[at].name == wish.column && view.rights.may_read[at] &&
        row[at].kind == Cell::text && (!view.bound || change_.kind != 'D' || known_.is_key(at)))
      return &row[at].value;
  return nullptr;
}

// Finds out which filters the rows fit, as far as they are known.
Task<> Telling::judge(Database& database) {
  for (const auto& [member, view] : listeners_)
    for (const Wish& wish : member->wishes)
      if (view.seen && !wish.column.empty() && wants(wish, change_))
        if (const std::string* value = value_for(wish, view)) verdicts_.add(member->caller, wish, *value);
  for (std::vector<Batch> open; !(open = verdicts_.open()).empty();)
    verdicts_.take(co_await ask(database, std::move(open), whose_));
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
    view.look = false;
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
  const size_t longest = size_of(row) > most_told ? long_value : most_told;
  std::string members;
  for (size_t at = 0; at < row.size(); ++at) {
    const Column& column = known_.table->columns[at];
    if (!rights.may_read[at] || row[at].kind == Cell::unchanged || (key_alone && !known_.is_key(at)) ||
        row[at].value.size() > longest)
      continue;
    members += (members.empty() ? "" : ",") + json::quoted(column.name) + ":" +
               to_json(row[at], column.type, known_.types[at]);
  }
  return "{" + members + "}";
}

std::string Telling::data_of(const View& view) const {
  const Table& table = *known_.table;
  const Row& row = view.sight->row;
  std::string columns;
  for (size_t at = 0; at < table.columns.size(); ++at)
    if (view.rights.may_read[at])
      columns += (columns.empty() ? "" : ",") +
                 json::object({{"name", table.columns[at].name}, {"type", known_.types[at]}});
  // Where policies hold, what the row was may have been hidden: all but a key that it still has.
  bool old_is_known = true;
  for (const size_t at : known_.key)
    if (view.bound && change_.kind == 'U' && at < change_.old.size())
      old_is_known &= change_.old[at].value == row[at].value;
  const bool deleted = change_.kind == 'D', too_long = !left_out_.empty() || size_of(change_.old) > most_told;
  return json::object(
      {{"schema", table.schema},
       {"table", table.name},
       {"type", event_of(change_)},
       {"commit_timestamp", time_text(change_.time)},
       {"columns", json::Source("[" + columns + "]")},
       {"record", json::Source(deleted ? "{}" : shown(row, view.rights, false))},
       {"old_record",
        json::Source(old_is_known ? shown(change_.old, view.rights, view.bound || deleted) : "{}")},
       {"errors", json::Source(too_long ? too_long_row : "null")}});
}

}  // namespace kivo::guests::realtime
