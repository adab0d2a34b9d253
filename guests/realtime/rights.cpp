#include "guests/realtime/rights.h"

namespace kivo::guests::realtime {
namespace {

Batch batch_for(const Caller& caller, const std::string& topic) {
  return std::move(Batch(caller).set("realtime.topic", topic));
}

// Policies may fail as they like: then they allow nothing. Without a database nobody knows.
std::optional<bool> allowed(const Rows& rows) {
  for (const char* without : {"08", "53", "57"})
    if (rows.code.starts_with(without)) return {};
  return !rows.failed();
}

// Which of both kinds of rows the caller sees for the topic.
Task<std::optional<Permission>> may_read(Database& database, Caller caller, std::string topic) {
  Transaction trial(database);
  Batch both;
  both.set("role", "service_role");
  both.add(
      "with made as (insert into realtime.messages (topic, extension, private)"
      " values ($1, 'broadcast', true), ($1, 'presence', true) returning id) select array_agg(id) from made",
      {topic});
  const Rows made = co_await trial.run(std::move(both));
  if (made.failed()) co_return std::nullopt;
  Batch batch = batch_for(caller, topic);
  batch.while_there(caller);
  batch.add("select extension from realtime.messages where id = any($1)", {made.text(0)});
  const Rows seen = co_await trial.run(std::move(batch));
  if (!allowed(seen)) co_return std::nullopt;
  Permission may;
  for (size_t row = 0; row < seen.count(); ++row)
    (seen.text(row) == "broadcast" ? may.hears : may.sees) = true;
  co_return may;
}

}  // namespace

std::string plain_topic(const std::string& topic) {
  return topic.starts_with("realtime:") ? topic.substr(9) : topic;
}

Task<std::optional<bool>> may_write(Database& database, Caller caller, std::string topic, std::string kind) {
  Transaction trial(database);
  Batch batch = batch_for(caller, topic);
  batch.add("insert into realtime.messages (topic, extension, private) values ($1, $2, true)", {topic, kind});
  co_return allowed(co_await trial.run(std::move(batch)));
}

Task<std::optional<Permission>> permission_for(Database& database, Caller caller, std::string topic) {
  auto may = co_await may_read(database, caller, topic);
  if (!may) co_return std::nullopt;
  const auto speaks = co_await may_write(database, caller, topic, "broadcast");
  const auto shows = co_await may_write(database, caller, topic, "presence");
  if (!speaks || !shows) co_return std::nullopt;
  may->speaks = *speaks;
  may->shows = *shows;
  co_return may;
}

}  // namespace kivo::guests::realtime
