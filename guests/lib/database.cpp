#include "guests/lib/database.h"

#include <algorithm>
#include <cstdio>

#include "guests/lib/connection.h"

namespace kivo::guests {

// Batches -----------------------------------------------------------------------------------

Batch& Batch::as(const Caller& caller) {
  address_ = caller.address;
  if (caller.role.empty()) return *this;  // the service itself
  own_ = false;
  set("role", caller.role);
  set("request.jwt.claims", caller.claims);
  return set("kivo.role_stays", "on");  // whatever somebody's functions do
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
  size_t size = 2;
  for (const Value* value = values; value < values + count; ++value)
    size += 4 + (value->text() ? value->text()->size() : 0);
  out.text.reserve(size);
  out.add_number(std::uint32_t(count), 2);
  for (const Value* value = values; value < values + count; ++value) {
    out.add_number(value->text() ? std::uint32_t(value->text()->size()) : UINT32_MAX, 4);
    if (value->text()) out.add(*value->text());
  }
  statements_.push_back({std::move(sql), std::move(out.text)});
  return *this;
}

void Batch::begin_for(const Caller& caller) {
  Batch first(caller);
  first.add("begin");
  statements_.insert(statements_.begin(), std::move(first.statements_[0]));
  for (size_t i = 0; i < first.settings_.size(); i += 2) {
    bool known = false;
    for (size_t own = 0; own < settings_.size(); own += 2)
      known |= *settings_[own].text() == *first.settings_[i].text();
    if (!known) set(*first.settings_[i].text(), *first.settings_[i + 1].text());
  }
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

constexpr Time short_wait = 20, patience = second, long_wait = 30 * second;

// Somebody who waits for a session.
struct Database::Turn {
  Turn(Database& database, std::string address, Known known, const Presence* client)
      : database(database),
        address(std::move(address)),
        speed(known.speed),
        client(client),
        took(known.took) {
    database.waiting_.push_back(this);
  }
  Turn(const Turn&) = delete;
  ~Turn() {
    if (!called) database.waiting_.remove(this);
  }

  Database& database;
  const std::string address;  // empty: the service itself
  const Speed speed;
  const Presence* const client;
  const Time took, since = now();
  const Time due = since + std::min(10 * took, 5 * second);
  bool called = false;
  std::shared_ptr<Connection> connection;  // none: there is room to open one
  Signal news;
};

// Of those who may have a session, it's for whoever has the fewest, and then for who has waited longest, by
// the time that his question takes. Some are left to others by each address, some to what is known to be
// quick, and most by what is slow: together it would take all processors. But who has none and has waited for
// a while may be slow in name only.
Database::Turn* Database::next() {
  Turn* best = nullptr;
  const size_t most = options_.most - options_.most / 4, half = (options_.most + 1) / 2;
  const size_t few = std::max<size_t>(options_.most / 4, 2);
  const size_t slow = speeds_[size_t(Speed::slow)], doubtful = slow + speeds_[size_t(Speed::unknown)];
  size_t fewest = most - 1;
  for (Turn* turn : waiting_) {
    if (turn->speed != Speed::quick && doubtful >= most) continue;
    const auto served = served_.find(turn->address);
    const size_t sessions = served == served_.end() ? 0 : served->second;
    if (turn->speed == Speed::unknown && sessions >= half) continue;  // for what others ask first
    const bool waits = !sessions && turn->since + patience <= now();
    if (turn->speed == Speed::slow && slow >= (waits ? half : few)) continue;
    if (sessions > fewest || (best && sessions == fewest && turn->due >= best->due)) continue;
    best = turn;
    fewest = sessions;
  }
  return best;
}

void Database::call_next() {
  while (Turn* turn = next()) {
    while (!idle_.empty() && !idle_.back()->alive()) {
      idle_.pop_back();
      --open_;
    }
    if (!idle_.empty()) {
      turn->connection = std::move(idle_.back());
      idle_.pop_back();
    } else if (open_ < options_.usual || (open_ < options_.most && now() >= turn->since + short_wait)) {
      ++open_;
    } else {
      return;
    }
    waiting_.remove(turn);
    turn->called = true;
    if (!turn->address.empty()) ++served_[turn->address];
    ++speeds_[size_t(turn->speed)];
    turn->news.raise();
  }
}

Task<std::shared_ptr<Connection>> Database::take(Rows& failure, std::string address, Known known,
                                                 const Presence* client) {
  Turn turn(*this, std::move(address), known, client);
  call_next();
  const bool waits = !turn.called;
  while (!turn.called && now() < turn.since + long_wait) {
    const Time waited = now() - turn.since;
    co_await turn.news.wait(turn.since + (waited < short_wait ? short_wait
                                          : waited < patience ? patience
                                                              : long_wait));
    if (!turn.called) call_next();
  }
  if (!turn.called) {
    failure = Rows::refused("53300", "Too many requests wait for the database");
    co_return nullptr;
  }

  auto connection = std::move(turn.connection);
  if (!connection) {
    connection = std::make_shared<Connection>(options_);
    if (!co_await connection->open()) {
      const std::string why = connection->failure().empty() ? "it gives no answer" : connection->failure();
      report(why);
      failure = Rows::refused("08001", "The database can't be reached: " + why);
    }
  }
  connection->address = turn.address;
  connection->speed = known.speed;
  if (waits && client && client->gone()) failure = Rows::refused("57014", "Nobody waits for the answer");
  if (!failure.failed()) co_return connection;
  co_await give_back(std::move(connection));
  co_return nullptr;
}

Task<> Database::give_back(std::shared_ptr<Connection> connection) {
  const bool fine = co_await connection->be_new();
  --speeds_[size_t(connection->speed)];
  if (const auto served = served_.find(connection->address); served != served_.end() && !--served->second)
    served_.erase(served);
  if (fine) {
    connection->since = now();
    idle_.push_back(std::move(connection));
    if (!tidying_) start(tidy());
  } else {
    --open_;
  }
  call_next();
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

Database::Known Database::known(const Batch& batch) {
  if (batch.own_) return {Speed::quick, 0};
  if (known_.size() > 1000) older_ = std::exchange(known_, {});
  auto found = known_.find(batch.statements_[0].sql);
  if (found == known_.end() && !older_.empty())
    if (auto older = older_.extract(batch.statements_[0].sql))
      found = known_.insert(std::move(older)).position;
  return found == known_.end() ? Known{Speed::unknown, second} : found->second;
}

Task<std::vector<Rows>> Database::run(Batch batch) {
  constexpr Time long_time = 100;
  const std::string& question = batch.statements_[0].sql;
  const Presence* client = batch.presence_.get();
  const Known before = known(batch);
  Rows failure;
  auto connection = co_await take(failure, batch.address_, before, client);
  if (!connection) co_return std::vector<Rows>(batch.statements_.size(), failure);
  const Time begin = now();
  auto results = co_await connection->run(batch);
  const Time took = now() - begin;
  // All takes longer the first time, and where others keep the processors busy. What counts as slow because
  // of that would have to wait for them next time.
  const Time limit = before.speed == Speed::slow ? long_time : 5 * long_time;
  const Speed seen = took > limit ? Speed::slow : Speed::quick;
  // Cancelled before it had taken its time.
  const bool ended = seen == Speed::quick && results.back().failed() && client && client->gone();
  if (!batch.own_ && !ended && question.size() <= longest_known) known_[question] = {seen, took};
  start(give_back(std::move(connection)));
  co_return std::move(results);
}

Task<std::vector<Rows>> Database::run_each(std::vector<Batch> batches, Caller whose) {
  Rows failure;
  const Presence* client = whose.presence.get();
  auto connection = co_await take(failure, whose.address,
                                  client ? Known{Speed::unknown, second} : Known{Speed::quick, 0}, client);
  if (!connection) co_return std::vector<Rows>(batches.size(), failure);
  auto results = co_await connection->run_each(batches, client);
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
    connection_ =
        co_await database_.take(failure_, caller_.address, {Speed::unknown, second}, batch.presence_.get());
    if (!connection_) co_return failure_;
    batch.begin_for(caller_);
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
  if (!open_) start(database_.give_back(std::move(connection_)));  // others need it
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
  for (const char* limit : {"statement_timeout", "lock_timeout", "default_transaction_read_only"})
    login.settings.push_back({limit, "0"});
  Session session(login);
  if (!co_await session.open()) {
    std::fprintf(stderr, "the database can't be reached: %s\n", session.failure().c_str());
    co_return 1;
  }
  // The text runs as one transaction. Two runs at a time would make the same things, and nobody's functions
  // stand in for the system's. It takes as long as it needs, whatever the owner has set for his sessions. No
  // event trigger tells REST.
  const Rows rows = co_await session.run(
      "set local search_path = pg_catalog;"
      "select set_config(name, '0', true) from pg_settings where name = 'transaction_timeout';"
      "select pg_advisory_xact_lock(7238105);" +
      std::string(script) + "; notify pgrst, 'reload schema'");
  if (!rows.failed()) co_return 0;
  std::fprintf(stderr, "the migration failed: %s %s %s\n", rows.message.c_str(), rows.detail.c_str(),
               rows.hint.c_str());
  co_return 1;
}

Task<> Database::make_missing(std::string_view script) {
  const Rows missing = co_await look_up(
      "select string_agg(distinct found[1], ', ')"
      " from regexp_matches($1, 'create (?:table|function) (?:if not exists )?([a-z_.]+)', 'g') found"
      " where to_regclass(found[1]) is null and to_regproc(found[1]) is null",
      {script});
  if (missing.failed() || missing.text(0).empty()) co_return;
  std::fprintf(stderr, "the migration runs again, as this is missing: %s\n", missing.text(0).c_str());
  co_await migrate(options_.login, script);
}

}  // namespace kivo::guests
