/*
 * Finds out what a caller may do in private topics, by making SQL conditions of the policies and
 * trying them on made-up messages. A first look-up builds two conditions for his role, one to read
 * and one to add. Then each topic is asked about with both of them, in the caller's name.
 * Throughout, none means that the database couldn't tell, which is not the same as a refusal.
 */
#include "guests/realtime/rights.h"

namespace kivo::guests::realtime {
namespace {

constexpr char long_enough[] = "10s";

// Policies may fail as they like: then they allow nothing. Without a database nobody knows.
bool known(const Rows& rows) {
  // These are the SQLSTATE classes for lost connections, lack of resources and intervention by the
  // server. A statement that hits its timeout has 57014, so a policy that takes too long leaves
  // the answer open and doesn't refuse.
  for (const char* without : {"08", "53", "57"})
    if (rows.code.starts_with(without)) return false;
  return true;
}

// Two messages that are nowhere written, one of each kind. Which of them fit a condition?
Batch question(const Caller& caller, const std::string& topic, const std::string& condition) {
  // The rows go in as one JSON array, which json_populate_recordset gives the columns of the
  // table. So the condition finds the names it expects, and nothing is inserted.
  std::string both;
  for (const char* kind : {"broadcast", "presence"})
    both += (both.empty() ? "[" : ",") + json::object({{"id", "00000000-0000-0000-0000-000000000000"},
                                                       {"topic", topic},
                                                       {"extension", kind},
                                                       {"private", true},
                                                       {"inserted_at", "now"},
                                                       {"updated_at", "now"}});
  return std::move(
      Batch()
          .set("realtime.topic", topic)
          .set("statement_timeout", long_enough)
          .as(caller)
          .add(
              "select extension from json_populate_recordset(null::realtime.messages, $1) as messages where " +
                  condition,
              {both + "]"}));
}

}  // namespace

std::string plain_topic(const std::string& topic) {
  return topic.starts_with("realtime:") ? topic.substr(9) : topic;
}

// Permissive policies are joined by "or", restrictive ones are added with "and": permissive a and
// b with restrictive c give ((a) or (b)) and (c). Without a permissive one the aggregate is null,
// which makes the whole 'false', however many restrictive ones there are. A policy without an
// expression counts as 'true', and the role 0 in polroles means everybody.
std::string policies_for(char command, std::string_view expression) {
  return "coalesce((select '(' || string_agg('(' || condition || ')', ' or ') filter (where polpermissive) || ')'"
         "   || coalesce(string_agg(' and (' || condition || ')', '') filter (where not polpermissive), '')"
         " from (select polpermissive, coalesce(pg_get_expr(" +
         std::string(expression) +
         ", polrelid), 'true') as condition from pg_policy"
         "   where polrelid = c.oid and polcmd in ('*', '" +
         command +
         "') and (polroles = '{0}'"
         "     or exists (select from unnest(polroles) one where pg_has_role(r.oid, one, 'usage')))) policies), 'false')";
}

Task<std::vector<std::optional<Permission>>> permissions_for(Database& database, Caller caller,
                                                             std::vector<std::string> topics) {
  // Built once, as the role comes in as a parameter. The 7 is the length of "select ", so the
  // comma stands only before the second column. A policy for adding that has no check of its own
  // falls back on its condition for reading.
  static const std::string conditions = [] {
    std::string sql = "select ";
    for (const auto& [right, policies] :
         {std::pair{"select", policies_for('r', "polqual")},
          std::pair{"insert", policies_for('a', "coalesce(polwithcheck, polqual)")}})
      sql += std::string(sql.size() > 7 ? ", " : "") +
             "case when not has_any_column_privilege(r.oid, c.oid, '" + right +
             "') then 'false' when not c.relrowsecurity or " + unbound + " then 'true' else " + policies +
             " end";
    return sql +
           " from pg_roles r, pg_class c join pg_namespace n on n.oid = relnamespace"
           " where rolname = $1 and nspname = 'realtime' and relname = 'messages'";
  }();
  std::vector<std::optional<Permission>> all(topics.size());
  const Rows found = co_await database.look_up({.address = caller.address}, conditions, {caller.role});
  if (found.failed()) co_return std::move(all);
  std::vector<Batch> questions;
  // Each topic puts two questions in a row, first reading and then adding, so the answers for
  // topic 3 are at 6 and 7. A role that isn't found gets "false" for both.
  for (const std::string& topic : topics)
    for (const size_t column : {0, 1})
      questions.push_back(question(caller, topic, found.count() ? found.text(0, column) : "false"));
  const std::vector<Rows> answers = co_await database.run_each(std::move(questions), caller);
  for (size_t at = 0; at < all.size(); ++at) {
    const Rows &heard = answers[2 * at], &said = answers[2 * at + 1];
    // One open answer leaves the whole permission at none, even if the other one is known.
    if (!known(heard) || !known(said)) continue;
    Permission& may = all[at].emplace();
    for (size_t row = 0; row < heard.count(); ++row)
      (heard.text(row) == "broadcast" ? may.hears : may.sees) = true;
    for (size_t row = 0; row < said.count(); ++row)
      (said.text(row) == "broadcast" ? may.speaks : may.shows) = true;
  }
  co_return std::move(all);
}

Task<std::optional<bool>> may_speak(Database& database, Caller caller, std::set<std::string> topics) {
  // 25 topics are asked in portions of 10, 10 and 5. The first topic without a yes ends it, so
  // later portions aren't asked, and whether the result is false or none depends on that topic
  // alone. No topics at all give true.
  for (auto next = topics.begin(); next != topics.end();) {
    std::vector<std::string> some;
    for (; next != topics.end() && some.size() < topics_at_once; ++next) some.push_back(*next);
    for (const auto& may : co_await permissions_for(database, caller, std::move(some)))
      if (!may || !may->speaks) co_return may ? std::optional(false) : std::nullopt;
  }
  co_return true;
}

}  // namespace kivo::guests::realtime
