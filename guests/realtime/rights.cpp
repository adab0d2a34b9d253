#include "guests/realtime/rights.h"

#include <algorithm>
#include <set>

#include "guests/lib/crypto.h"

namespace kivo::guests::realtime {
namespace {

constexpr char long_enough[] = "10s";

Batch question_about(const std::string& topic) {
  return std::move(Batch().set("realtime.topic", topic).set("statement_timeout", long_enough));
}

// Which of both kinds of rows he sees. They are there for this question only.
Batch may_read(const Caller& caller, const std::string& topic) {
  const std::string broadcast = random_uuid(), presence = random_uuid();
  return std::move(
      question_about(topic)
          .set("role", "service_role")
          .add("insert into realtime.messages (id, topic, extension, private)"
               " values ($2, $1, 'broadcast', true), ($3, $1, 'presence', true)",
               {topic, broadcast, presence})
          .add("select set_config('role', $1, true), set_config('request.jwt.claims', $2, true),"
               " set_config('kivo.role_stays', 'on', true)",
               {caller.role, caller.claims})
          .add("select extension from realtime.messages where id in ($1, $2)", {broadcast, presence}));
}

Batch may_write(const Caller& caller, const std::string& topic, const char* kind) {
  return std::move(question_about(topic).as(caller).add(
      "insert into realtime.messages (topic, extension, private) values ($1, $2, true)", {topic, kind}));
}

// Policies may fail as they like: then they allow nothing. Without a database nobody knows.
std::optional<bool> allowed(const Rows& rows) {
  for (const char* without : {"08", "53", "57"})
    if (rows.code.starts_with(without)) return {};
  return !rows.failed();
}

// What these answers allow: to the question about reading, and those about writing each kind.
std::optional<Permission> read_permission(const Rows& seen, const Rows& said, const Rows& shown) {
  const auto sees = allowed(seen), speaks = allowed(said), shows = allowed(shown);
  if (!sees || !speaks || !shows) return {};
  Permission may{.speaks = *speaks, .shows = *shows};
  for (size_t row = 0; *sees && row < seen.count(); ++row)
    (seen.text(row) == "broadcast" ? may.hears : may.sees) = true;
  return may;
}

}  // namespace

std::string plain_topic(const std::string& topic) {
  return topic.starts_with("realtime:") ? topic.substr(9) : topic;
}

Task<std::vector<std::optional<Permission>>> permissions_for(Database& database, Caller caller,
                                                             std::vector<std::string> topics) {
  std::vector<Batch> questions;
  for (const std::string& topic : topics) {
    questions.push_back(may_read(caller, topic));
    for (const char* kind : {"broadcast", "presence"}) questions.push_back(may_write(caller, topic, kind));
  }
  const std::vector<Rows> answers = co_await database.run_each(std::move(questions), caller);
  std::vector<std::optional<Permission>> all;
  for (size_t at = 0; at < answers.size(); at += 3)
    all.push_back(read_permission(answers[at], answers[at + 1], answers[at + 2]));
  co_return std::move(all);
}

Task<std::optional<bool>> may_speak(Database& database, Caller caller, std::vector<std::string> topics) {
  constexpr size_t at_once = 30;  // before others have their turn
  const std::set<std::string> each(topics.begin(), topics.end());
  for (auto topic = each.begin(); topic != each.end();) {
    std::vector<Batch> questions;
    for (; topic != each.end() && questions.size() < at_once; ++topic)
      questions.push_back(may_write(caller, *topic, "broadcast"));
    for (const Rows& answer : co_await database.run_each(std::move(questions), caller))
      if (const auto may = allowed(answer); !may.value_or(false)) co_return may;
  }
  co_return true;
}

}  // namespace kivo::guests::realtime
