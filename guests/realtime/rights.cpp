#include "guests/realtime/rights.h"

namespace kivo::guests::realtime {
namespace {

void become(Batch& batch, const Caller& caller, const std::string& topic) {
  batch.add(
      "select set_config('realtime.topic', $3, true), set_config('request.jwt.claims', $2, true),"
      " set_config('role', $1, true), set_config('kivo.role_stays', 'on', true)",
      {caller.role, caller.claims, topic});
}

// Whether the caller sees a row of this kind for the topic.
Task<bool> may_read(Database& database, Caller caller, std::string topic, std::string kind) {
  Transaction trial(database);
  Batch row;
  row.add("select set_config('role', 'service_role', true)");
  row.add("insert into realtime.messages (topic, extension, private) values ($1, $2, true) returning id",
          {topic, kind});
  const Rows made = co_await trial.run(std::move(row));
  if (made.failed()) co_return false;
  Batch batch;
  batch.while_there(caller);
  become(batch, caller, topic);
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
  Batch batch;
  become(batch, caller, topic);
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
