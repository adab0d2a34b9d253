#include "guests/realtime/wishes.h"

#include <algorithm>

#include "guests/lib/operators.h"

namespace kivo::guests::realtime {
namespace {

constexpr size_t longest_compared = 100;  // with every change

// Equal values of a type have this number in common, however they are written.
std::string hash_of(const std::string& value, const std::string& type) {
  return "pg_catalog.hash_record_extended(row(" + value + "::" + type + "), 0)";
}

// What is asked of the value of a column, $1, for filters that differ only in what they name, $2: whether it
// fits, for each, or its hash for all who know what they want it to be equal to.
std::string question_for(const Wish& wish) {
  const std::string compared =
      "($1::" + wish.type + " " + std::string(find_operator(wish.operation)->sql) +
      (wish.operation == "in" ? " (filter::" + wish.type + "[])" : " filter::" + wish.type) + ")::int";
  return "select " + (wish.wanted ? hash_of("$1", wish.type) : compared) +
         " from json_array_elements_text($2) as filters(filter)";
}

std::int64_t number(const Rows& rows, size_t row) {
  return std::strtoll(rows.text(row).c_str(), nullptr, 10);
}

// Reads what a filter wants values to be equal to once and for all: then its length costs nothing later.
// False if it wants something else, or the type has no hashes.
Task<bool> read_once(Database& members, Caller caller, Wish& wish) {
  const bool list = wish.operation == "in";
  if (!list && wish.operation != "eq" && wish.operation != "neq") co_return false;
  const Rows rows = co_await members.ask(
      caller,
      "select " + (list ? hash_of("one", wish.type) + " from unnest($1::" + wish.type + "[]) one"
                        : hash_of("$1", wish.type)),
      {wish.value});
  if (rows.failed()) co_return false;
  std::vector<std::int64_t>& wanted = wish.wanted.emplace();
  for (size_t row = 0; row < rows.count(); ++row) wanted.push_back(number(rows, row));
  std::ranges::sort(wanted);
  wanted.erase(std::ranges::unique(wanted).begin(), wanted.end());
  wish.value.clear();
  co_return true;
}

}  // namespace

Task<std::string> check_wish(Database& database, Database& members, Caller caller, Wish& wish) {
  const Caller ourselves{.address = caller.address};  // who has to share with others
  if (wish.table.empty()) {
    if (!wish.column.empty()) co_return "A filter needs a table";
    const Rows row = co_await database.look_up(
        ourselves, "select from pg_namespace where nspname = $1 and has_schema_privilege($2, oid, 'usage')",
        {wish.schema, caller.role});
    if (row.failed()) co_return "The database can't be asked: " + row.message;
    co_return row.count() ? "" : "There is no schema " + wish.schema + ", or you may not use it";
  }
  const Rows row = co_await database.look_up(
      ourselves,
      "select has_schema_privilege($3, n.oid, 'usage') and has_any_column_privilege($3, c.oid, 'select'),"
      "   exists(select from pg_publication_tables where pubname = 'voveraze_realtime' and schemaname = $1"
      "     and tablename = $2), format_type(base.type, base.modifier),"
      "   not c.relrowsecurity or exists(select from pg_index i where i.indrelid = c.oid and i.indisprimary),"
      "   base.type >= 16384 and base.kind <> 'e'"
      " from pg_class c join pg_namespace n on n.oid = relnamespace"
      " left join pg_attribute a on a.attrelid = c.oid and a.attname = $4 and a.attnum > 0 and not attisdropped"
      "   and has_column_privilege($3, c.oid, a.attnum, 'select')"
      " left join lateral (with recursive types(type, modifier) as (select a.atttypid, a.atttypmod"
      "     union all select typbasetype, typtypmod from types join pg_type on oid = type where typtype = 'd')"
      "   select type, modifier, typtype as kind from types join pg_type on oid = type where typtype <> 'd') base on true"
      " where nspname = $1 and relname = $2",
      {wish.schema, wish.table, caller.role, wish.column});
  const std::string name = wish.schema + "." + wish.table;
  if (row.failed()) co_return "The database can't be asked: " + row.message;
  if (!row.count() || row.text(0) != "t") co_return "There is no table " + name + ", or you may not read it";
  if (row.text(0, 1) != "t")
    co_return "Changes of " + name +
        " aren't told. Run this, then join again: alter publication voveraze_realtime add table " + name;
  if (row.text(0, 3) != "t")
    co_return "Changes of " + name + " can't be told: its policies need a primary key";
  if (wish.column.empty()) co_return "";
  if (!row.at(0, 2))
    co_return "There is no column " + wish.column + " in " + name + ", or you may not read it";
  wish.type = row.text(0, 2);
  wish.made_type = row.text(0, 4) == "t";
  if (co_await read_once(members, caller, wish)) co_return "";
  Batch trial(caller);
  trial.add("select $1::" + wish.type + (wish.operation == "in" ? "[]" : ""), {wish.value})
      .add(question_for(wish), {std::nullopt, "[]"});
  const Rows tried = (co_await members.run(std::move(trial))).back();
  const bool too_long = wish.value.size() > longest_compared;
  if (!tried.failed() && !too_long) co_return "";
  wish.type.clear();  // it would fail for others, too, whose filters are judged with it
  co_return tried.failed() ? "The filter makes no sense: " + tried.message
                           : "This filter compares with a value of at most 100 bytes";
}

std::string_view event_of(const Change& change) {
  return std::ranges::find(events, change.kind, &Event::kind)->name;
}

bool wants(const Wish& wish, const Change& change) {
  return (wish.event == "*" || wish.event == event_of(change)) && wish.schema == change.table->schema &&
         (wish.table.empty() || wish.table == change.table->name);
}

// A long value stands there by its place, as many share it.
std::string Verdicts::name_of(const Wish& wish, const std::string& value) {
  const std::string name = (wish.wanted ? "" : wish.operation) + " " + wish.type + '\0' + wish.value + '\0';
  return name +
         (value.size() < 1000 ? value : std::to_string(reinterpret_cast<std::uintptr_t>(&value)) + '\0');
}

void Verdicts::add(const Caller& caller, const Wish& wish, const std::string& value) {
  if (wish.type.empty()) return;  // it hasn't been checked yet
  const auto [found, fresh] = verdicts_.try_emplace(name_of(wish, value));
  if (!fresh) return;
  const std::string sql = question_for(wish);
  const std::string who = caller.role + (wish.made_type ? caller.claims : "");
  Question& question = questions_[who + '\0' + sql + '\0' + name_of({}, value)];
  if (question.verdicts.empty())
    question = {.caller = caller, .made_type = wish.made_type, .sql = sql, .value = &value};
  question.filters += (question.verdicts.empty() ? "" : ",") + json::quoted(wish.value);
  question.verdicts.push_back(&found->second);
}

std::vector<Batch> Verdicts::open() const {
  std::vector<Batch> batches;
  size_t size = 0;
  for (const auto& [name, question] : questions_) {
    if (size > most_at_once) break;
    size += question.value->size() + question.filters.size();
    Batch batch(question.caller);
    if (!question.made_type) batch.set("search_path", "pg_catalog");  // nobody's operators, but the system's
    batch.add(question.sql, {*question.value, "[" + question.filters + "]"});
    batches.push_back(std::move(batch));
  }
  return batches;
}

void Verdicts::take(const std::vector<Rows>& answers) {
  for (const Rows& answer : answers) {
    const auto question = questions_.begin();
    for (size_t at = 0; at < answer.count(); ++at) *question->second.verdicts[at] = number(answer, at);
    questions_.erase(question);
  }
}

bool Verdicts::fits(const Wish& wish, const std::string& value) const {
  const auto found = verdicts_.find(name_of(wish, value));
  if (found == verdicts_.end() || !found->second) return false;
  if (!wish.wanted) return *found->second;
  return std::ranges::binary_search(*wish.wanted, *found->second) != (wish.operation == "neq");
}

}  // namespace kivo::guests::realtime
