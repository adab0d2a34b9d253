#include "guests/lib/database.h"

#include <algorithm>
#include <cstdio>

namespace kivo::guests {

// Batches -----------------------------------------------------------------------------------

Batch::Batch(const Caller& caller) {
  set("role", caller.role);
  set("request.jwt.claims", caller.claims);
}

Batch& Batch::set(std::string_view name, std::string_view value) {
  settings_.emplace_back(name);
  settings_.emplace_back(value);
  return *this;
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

// Sessions ----------------------------------------------------------------------------------

// A session with what it remembers. It listens all the time, so that it hears of notifications, and of its
// end.
class Connection : public std::enable_shared_from_this<Connection> {
 public:
  explicit Connection(const Login& login) : session_(login) {}

  // False if it couldn't be opened; failure() tells why.
  Task<bool> open(std::function<void()> notified) {
    if (!co_await session_.open()) co_return false;
    notified_ = std::move(notified);
    start(listen(shared_from_this()));
    co_return true;
  }
  const std::string& failure() const { return session_.failure(); }
  bool alive() const { return !lost_; }
  void hang_up() { session_.hang_up(); }

  // `again`: may be repeated, as it is a transaction of its own.
  Task<std::vector<Rows>> run(const Batch& batch, Time limit, bool again = true,
                              const Database::Receiver* receiver = nullptr) {
    std::vector<Rows> results(batch.statements_.size() + !batch.settings_.empty());
    bool known = false;
    Exchange exchange{Reader(results), results, receiver};
    const std::string messages = write(batch, exchange, known);
    exchange_ = &exchange;
    const bool fine = !lost_ && co_await session_.send(messages);
    // A receiver takes the time that it needs, and has limits of its own.
    while (fine && !exchange.ended && !lost_ && co_await changed_.wait(receiver ? never : now() + limit)) {
    }
    exchange_ = nullptr;
    if (!exchange.ended) {
      hang_up();
      lost_ = true;
      std::fprintf(stderr, "the database is lost: %s\n", failure().empty() ? "no answer" : failure().c_str());
      const bool large = failure() == Session::too_large;
      for (Rows& rows : results)
        rows = large ? Rows::refused("54000", "The answer is too large")
                     : Rows::refused("08006", "The database can't be reached");
    } else if (exchange.reader.failed()) {
      // What was prepared may speak of tables that have changed since.
      const std::string& code = results[0].code;
      const bool outdated = code.starts_with("42") || code == "0A000" || code == "26000" || code == "XX000";
      if (known && outdated && code != "42501") {
        forget();
        if (again) co_return co_await run(batch, limit, false, receiver);
      }
    }
    if (!batch.settings_.empty()) results.erase(results.begin());
    co_return std::move(results);
  }

  Time since = 0;  // unused

 private:
  struct Exchange {
    Reader reader;
    std::vector<Rows>& results;
    const Database::Receiver* receiver;
    bool ended = false, refused = false;     // the receiver wants no more
    std::vector<std::string> prepared = {};  // what the server is asked to prepare, in this order
    size_t done = 0;                         // of these
  };

  std::string write(const Batch& batch, Exchange& exchange, bool& known) {
    Writer out;
    for (const std::string& name : outdated_) {
      out.begin('C');
      out.add_text("S" + name);
      out.end();
    }
    outdated_.clear();
    if (prepared_.size() > 100) forget();

    std::vector<const Batch::Statement*> statements;
    Batch settings;
    if (!batch.settings_.empty()) {
      std::string sql = "select ";
      for (size_t i = 0; i < batch.settings_.size(); i += 2)
        sql += std::string(i ? "," : "") + "set_config($" + std::to_string(i + 1) + ",$" +
               std::to_string(i + 2) + ",true)";
      settings.add(sql, batch.settings_);
      statements.push_back(&settings.statements_[0]);
    }
    for (const Batch::Statement& statement : batch.statements_) statements.push_back(&statement);

    for (const Batch::Statement* statement : statements) {
      auto [found, fresh] = prepared_.try_emplace(statement->sql, "");
      if (fresh) {
        found->second = "s" + std::to_string(++names_);
        exchange.prepared.push_back(statement->sql);
        out.begin('P');
        out.add_text(found->second);
        out.add_text(statement->sql);
        out.add_number(0, 2);
        out.end();
      }
      known |= !fresh && (batch.settings_.empty() || statement != statements.front());
      out.begin('B');
      out.add_text("");
      out.add_text(found->second);
      out.add_number(0, 2);
      out.add(statement->values);
      out.add_number(0, 2);
      out.end();
      out.begin('E');
      out.add_text("");
      out.add_number(0, 4);
      out.end();
    }
    out.begin('S');
    out.end();
    return std::move(out.text);
  }

  void forget() {
    for (const auto& [sql, name] : prepared_) outdated_.push_back(name);
    prepared_.clear();
  }

  static Task<> listen(std::shared_ptr<Connection> self) {
    Message message;
    while (self->session_.next(message) || co_await self->session_.receive(message))
      if (!self->take(message)) co_await self->answer(message);
    self->lost_ = true;
    self->changed_.raise();
  }

  // False for what has to be answered, or waits until its receiver has taken it.
  bool take(const Message& message) {
    if (message.kind == 'A' && notified_) notified_();
    if (!exchange_) return true;
    Exchange& exchange = *exchange_;
    if (message.kind == '1') {
      ++exchange.done;
    } else if (message.kind == 'Z') {
      // Of what failed, the server has prepared only the beginning.
      for (size_t i = exchange.done; i < exchange.prepared.size(); ++i) prepared_.erase(exchange.prepared[i]);
      exchange.ended = true;
      changed_.raise();
    } else if (message.kind == 'G') {
      return false;
    } else if (!exchange.refused && !exchange.reader.take(message)) {
      hang_up();
    } else if (message.kind == 'D' && exchange.receiver) {
      return exchange.reader.at + 1 != exchange.results.size();
    }
    return true;
  }

  Task<> answer(const Message& message) {
    if (message.kind == 'G') {  // nothing here is copied into tables
      Writer out;
      out.begin('f');
      out.add_text("not here");
      out.end();
      co_await session_.send(out.text);
    } else {
      Exchange& exchange = *exchange_;
      Rows& row = exchange.results.back();
      if (!exchange.refused) exchange.refused = !co_await (*exchange.receiver)(row);
      Reader::clear(row);
    }
  }

  Session session_;
  std::function<void()> notified_;
  std::unordered_map<std::string, std::string> prepared_;  // names by SQL
  std::vector<std::string> outdated_;                      // names of what is to be forgotten
  int names_ = 0;
  Exchange* exchange_ = nullptr;
  Signal changed_;
  bool lost_ = false;
};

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

Task<std::shared_ptr<Connection>> Database::take(Rows& failure) {
  constexpr Time short_wait = 20, long_wait = 30 * second;
  const Time begin = now();
  while (true) {
    while (!idle_.empty()) {
      auto connection = std::move(idle_.back());
      idle_.pop_back();
      if (connection->alive()) co_return connection;
      --open_;
    }
    if (open_ < options_.usual || (open_ < options_.most && now() >= begin + short_wait)) {
      ++open_;
      auto connection = std::make_shared<Connection>(options_.login);
      bool fine = co_await connection->open(options_.notified);
      if (fine && !options_.channel.empty()) {
        const Batch listen = std::move(Batch().add("listen " + quoted_name(options_.channel)));
        fine = !(co_await connection->run(listen, options_.limit))[0].failed();
      }
      if (fine) co_return connection;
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
    co_await freed_.wait(begin + (open_ < options_.most ? short_wait : long_wait));
  }
}

void Database::give_back(std::shared_ptr<Connection> connection) {
  if (connection->alive()) {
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
  Rows failure;
  auto connection = co_await take(failure);
  if (!connection) co_return std::vector<Rows>(batch.statements_.size(), failure);
  auto results = co_await connection->run(batch, options_.limit);
  give_back(std::move(connection));
  co_return std::move(results);
}

Task<Rows> Database::only(Batch batch) {
  auto results = co_await run(std::move(batch));
  co_return std::move(results.back());
}

Task<Rows> Database::stream(Batch batch, Receiver receiver) {
  Rows failure;
  auto connection = co_await take(failure);
  if (!connection) co_return failure;
  auto results = co_await connection->run(batch, options_.limit, true, &receiver);
  give_back(std::move(connection));
  co_return std::move(results.back());
}

// Transactions ------------------------------------------------------------------------------

Task<Rows> Transaction::run(Batch batch) {
  if (failure_.failed()) co_return failure_;
  if (!connection_) {
    connection_ = co_await database_.take(failure_);
    if (!connection_) co_return failure_;
    Batch first = caller_.role.empty() ? Batch() : Batch(caller_);
    first.add("begin");
    for (Batch::Statement& statement : batch.statements_) first.statements_.push_back(std::move(statement));
    batch = std::move(first);
    open_ = true;
  }
  auto results = co_await connection_->run(batch, database_.options_.limit, false);
  if (results.back().failed()) failure_ = results.back();
  co_return std::move(results.back());
}

Task<Rows> Transaction::commit() {
  Rows rows = co_await ask("commit");
  open_ = rows.failed();
  co_return std::move(rows);
}

Transaction::~Transaction() {
  if (!connection_) return;
  auto end = [](Database& database, std::shared_ptr<Connection> connection, bool open) -> Task<> {
    const Batch undo = std::move(Batch().add("rollback"));
    if (open && connection->alive()) co_await connection->run(undo, database.options_.limit, false);
    database.give_back(std::move(connection));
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
