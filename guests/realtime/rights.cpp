#include "guests/realtime/rights.h"

namespace kivo::guests::realtime {
namespace {

Batch batch_for(const Caller& caller, const std::string& topic) {
  return std::move(Batch(caller).set("realtime.topic", topic));
}

// Whether the caller sees a row of this kind for the topic.
Task<bool> may_read(Database& database, Caller caller, std::string topic, std::string kind) {
  Transaction trial(database);
  Batch row;
  row.set("role", "service_role");
  row.add("insert into realtime.messages (topic, extension, private) values ($1, $2, true) returning id",
          {topic, kind});
  const Rows made = co_await trial.run(std::move(row));
  if (made.failed()) co_return false;
  Batch batch = batch_for(caller, topic);
  batch.while_there(caller);
  batch.add("select from realtime.messages where id = $1", {made.text(0)});
  const Rows seen = co_await trial.run(std::move(batch));
  co_return !seen.failed() && seen.count();
}

}  // namespace

std::string plain_topic(const std::string& topic) {
  return topic.starts_with("realtime:") ? topic.substr(9) : topic;
}

Task<bool> may_write(Database& database, Caller caller, std::string topic, std::string kind) {
  Transaction trial(database);
  Batch batch = batch_for(caller, topic);
  batch.add("insert into realtime.messages (topic, extension, private) values ($1, $2, true)", {topic, kind});
  const Rows made = co_await trial.run(std::move(batch));
  co_return !made.failed();
}

Task<bool> set_rights(Database& database, MemberPtr member) {
  if (!member->closed_topic) co_return true;
  const std::string topic = plain_topic(member->topic);
  const bool hears = co_await may_read(database, member->caller, topic, "broadcast");
  member->sees = co_await may_read(database, member->caller, topic, "presence");
  member->speaks = co_await may_write(database, member->caller, topic, "broadcast");
  member->shows = co_await may_write(database, member->caller, topic, "presence");
  co_return hears;
}

}  // namespace kivo::guests::realtime
