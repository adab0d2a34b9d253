#include "guests/lib/database.h"

#include <cstdio>

#include "guests/lib/connection.h"

namespace kivo::guests {

// Batches -----------------------------------------------------------------------------------

Batch::Batch(const Caller& caller) : address_(caller.address) {
  if (caller.role.empty()) return;  // the service itself
  set("role", caller.role);
  set("request.jwt.claims", caller.claims);
}

Batch& Batch::set(std::string_view name, std::string_view value) {
  settings_.emplace_back(name);
  settings_.emplace_back(value);
  return *this;
}

Batch& Batch::while_there(const Caller& caller) {
  presence_ = caller.presence;
  return *this;
}

Batch& Batch::read_only() {
  read_only_ = true;
  return set("transaction_read_only", "on");
}

Batch& Batch::add(std::string sql, const Value* values, size_t count) {
  Writer out;
  out.add_number(std::uint32_t(count), 2);
  for (const Value* value = values; value < values + count; ++value) {
    out.add_number(value->text() ? std::uint32_t(value->text()->size()) : UINT32_MAX, 4);
    if (value->text()) out.add(*value->text());
  }
  statements_.push_back({std::move(sql), std::move(out.text)});
  return *this;
}

// The pool ----------------------------------------------------------------------------------

// Says why the database can't be reached, and the same again only a minute later.
static void report(const std::string& reason) {
  static std::string last;
  static Time next = 0;
  if (reason == last && now() < next) return;
  std::fprintf(stderr, "the database can't be reached: %s\n", reason.c_str());
  last = reason;
  next = now() + minute;
}

Task<std::shared_ptr<Connection>> Database::take(Rows& failure, std::string address, const Presence* client) {
  constexpr Time short_wait = 20, long_wait = 30 * second;
  const Time begin = now();
  while (true) {
    while (!idle_.empty()) {
      auto connection = std::move(idle_.back());
      idle_.pop_back();
      if (connection->alive()) co_return serve(std::move(connection), address);
      --open_;
    }
    const bool first = !address.empty() && !served_.contains(address);
    const size_t most = options_.most + (first ? options_.spare : 0);
    if (open_ < options_.usual || (open_ < most && now() >= begin + short_wait)) {
      ++open_;
      auto connection = std::make_shared<Connection>(options_);
      if (co_await connection->open()) co_return serve(std::move(connection), address);
      --open_;
      freed_.raise_one();
      report(connection->failure());
      failure = Rows::refused("08001", "The database can't be reached");
      co_return nullptr;
    }
    if (now() >= begin + long_wait) {
      failure = Rows::refused("53300", "Too many requests wait for the database");
      co_return nullptr;
    }
    // Behind all that one caller asks, his turn would come too late.
    co_await freed_.wait(first ? now() + short_wait : begin + (open_ < most ? short_wait : long_wait));
    if (client && client->gone()) {
      freed_.raise_one();
      failure = Rows::refused("57014", "Nobody waits for the answer");
      co_return nullptr;
    }
  }
}

std::shared_ptr<Connection> Database::serve(std::shared_ptr<Connection> connection,
                                            const std::string& address) {
  connection->address = address;
  if (!address.empty()) ++served_[address];
  return connection;
}

Task<> Database::give_back(std::shared_ptr<Connection> connection) {
  const bool fine = co_await connection->be_new();
  if (const auto served = served_.find(connection->address); served != served_.end() && !--served->second)
    served_.erase(served);
  if (fine && open_ > options_.most) {  // it was a spare one
    connection->hang_up();
    --open_;
  } else if (fine) {
    connection->since = now();
    idle_.push_back(std::move(connection));
    if (!tidying_) start(tidy());
  } else {
    --open_;
  }
  freed_.raise_one();
}

// Ends sessions that nobody uses. Those at the front have been idle for longest.
Task<> Database::tidy() {
  tidying_ = true;
  const size_t kept = options_.channel.empty() ? 0 : 1;
  while (idle_.size() > kept) {
    if (idle_.front()->alive() && idle_.front()->since + options_.idle > now()) {
      co_await sleep_until(idle_.front()->since + options_.idle);
      continue;
    }
    idle_.front()->hang_up();
    idle_.erase(idle_.begin());
    --open_;
  }
  tidying_ = false;
}

Task<std::vector<Rows>> Database::run(Batch batch) {
  constexpr Time long_time = 100;
  const std::string& question = batch.statements_[0].sql;
  const Presence* client = batch.presence_.get();
  const bool slow = slow_.contains(question);
  for (const Time until = now() + 30 * second; slow && slow_ones_ >= options_.most - options_.most / 4;) {
    const bool waited = co_await slow_ended_.wait(until), gone = client && client->gone();
    if (waited && !gone) continue;
    if (waited) slow_ended_.raise_one();
    co_return std::vector<Rows>(batch.statements_.size(),
                                Rows::refused("53300", "Too many requests wait for the database"));
  }
  slow_ones_ += slow;
  Rows failure;
  std::vector<Rows> results(batch.statements_.size());
  if (auto connection = co_await take(failure, batch.address_, client)) {
    const Time begin = now();
    results = co_await connection->run(batch);
    if (slow_.size() > 1000) slow_.clear();
    if (now() > begin + long_time)
      slow_.insert(question);
    else if (slow)
      slow_.erase(question);
    start(give_back(std::move(connection)));
  } else {
    for (Rows& rows : results) rows = failure;
  }
  slow_ones_ -= slow;
  if (slow) slow_ended_.raise_one();
  co_return std::move(results);
}

Task<std::vector<Rows>> Database::run_each(std::vector<Batch> batches) {
  Rows failure;
  auto connection = co_await take(failure);
  if (!connection) co_return std::vector<Rows>(batches.size(), failure);
  auto results = co_await connection->run_each(batches);
  start(give_back(std::move(connection)));
  co_return std::move(results);
}

Task<Rows> Database::only(Batch batch) {
  auto results = co_await run(std::move(batch));
  co_return std::move(results.back());
}

// Transactions ------------------------------------------------------------------------------

Task<Rows> Transaction::run(Batch batch) {
  if (failure_.failed()) co_return failure_;
  if (!connection_) {
    connection_ = co_await database_.take(failure_, caller_.address, batch.presence_.get());
    if (!connection_) co_return failure_;
    Batch first(caller_);
    first.presence_ = batch.presence_;
    first.add("begin");
    for (Batch::Statement& statement : batch.statements_) first.statements_.push_back(std::move(statement));
    batch = std::move(first);
    open_ = true;
  }
  auto results = co_await connection_->run(batch, Connection::Part::beginning);
  if (results.back().failed()) failure_ = results.back();
  co_return std::move(results.back());
}

Task<Rows> Transaction::commit() {
  if (failure_.failed() || !connection_) co_return failure_;
  const Batch end = std::move(Batch().add("commit"));
  auto results = co_await connection_->run(end, Connection::Part::end);
  open_ = results[0].failed();
  co_return std::move(results[0]);
}

Transaction::~Transaction() {
  if (!connection_) return;
  auto end = [](Database& database, std::shared_ptr<Connection> connection, bool open) -> Task<> {
    const Batch undo = std::move(Batch().add("rollback"));
    if (open && connection->alive()) co_await connection->run(undo, Connection::Part::end);
    co_await database.give_back(std::move(connection));
  };
  start(end(database_, std::move(connection_), open_));
}

// Migrations --------------------------------------------------------------------------------

Task<int> migrate(Login login, std::string_view script) {
  Session session(login);
  if (!co_await session.open()) {
    std::fprintf(stderr, "the database can't be reached: %s\n", session.failure().c_str());
    co_return 1;
  }
  // The text runs as one transaction. Two runs at a time would make the same things.
  const Rows rows = co_await session.run("select pg_advisory_xact_lock(7238105);" + std::string(script));
  if (!rows.failed()) co_return 0;
  std::fprintf(stderr, "the migration failed: %s %s %s\n", rows.message.c_str(), rows.detail.c_str(),
               rows.hint.c_str());
  co_return 1;
}

}  // namespace kivo::guests
