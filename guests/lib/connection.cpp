#include "guests/lib/connection.h"

#include <algorithm>
#include <cstdio>

namespace kivo::guests {
namespace {

// Ends what outlives a transaction, also one that is undone: locks, and the numbers that random() gives after
// somebody's setseed(), which would tell him the codes that others get. Our own server does it by itself.
constexpr char ending[] =
    "select pg_catalog.pg_advisory_unlock_all(), pg_catalog.setseed(pg_catalog.float8div("
    "pg_catalog.float8(pg_catalog.uuid_hash_extended(pg_catalog.gen_random_uuid(), 0)), 9.3e18))";

// What makes a session as new. What we have prepared stays. The time limit goes first, as somebody may have
// left one under which nothing succeeds.
std::string renewal(const std::string& channel) {
  return "reset all; reset session authorization; reset role; close all; discard temp; discard sequences;"
         "unlisten *" +
         (channel.empty() ? "" : "; listen " + quoted_name(channel));
}

// Of the texts of what is prepared. The database keeps some twenty times as much for them.
constexpr size_t longest_prepared = 32 << 10, most_prepared = 256 << 10;

std::string name_of(int statement) { return "kivo " + std::to_string(statement); }

// What callers' functions prepare ends with them, and what we have prepared stays ours.
Login for_many(Login login) {
  login.settings.push_back({"kivo.serves_many", "on"});
  return login;
}

}  // namespace

Connection::Exchange::Exchange(const Batch& batch, size_t undoing, bool first, bool last)
    : batch(batch),
      undoing(undoing),
      first(first),
      last(last),
      begin((first ? 0 : undoing) + !!undoing + !batch.settings_.empty()),
      results(begin + batch.statements_.size() + (last ? undoing : 0)) {}

Connection::Connection(const Database::Options& options)
    : session_(for_many(options.login)),
      limit_(options.limit),
      renewal_(renewal(options.channel)),
      notified_(options.notified) {}

Task<bool> Connection::open() {
  lost_ = !co_await session_.open();
  if (lost_) co_return false;
  if (!session_.serves_many()) {
    renewal_ += std::string(";") + ending;
    undoing_ = 2;
  }
  start(listen(shared_from_this()));
  std::string messages;
  say(renewal_, messages);
  co_return co_await session_.send(messages) && co_await be_new();
}

void Connection::say(const std::string& sql, std::string& messages) {
  Writer out;
  out.begin('Q');
  out.add_text(sql);
  out.end();
  messages += out.text;
  asked_.push_back(nullptr);
}

Task<bool> Connection::be_new() {
  for (const Time until = now() + limit_; !asked_.empty() && !lost_ && co_await changed_.wait(until);) {
  }
  if (!asked_.empty()) lose();
  co_return alive();
}

void Connection::lose() {
  hang_up();
  lost_ = true;
  asked_.clear();
  changed_.raise();
}

// Asking ------------------------------------------------------------------------------------

Task<std::vector<Rows>> Connection::run(const Batch& batch, Part part, bool again) {
  Exchange exchange(batch, batch.read_only_ && part == Part::whole ? undoing_ : 0);
  std::string messages;
  write(exchange, messages);
  if (part != Part::beginning && !exchange.undoing) say(renewal_, messages);
  bool wanted = true;
  const bool sent = !lost_ && co_await session_.send(messages);
  messages = std::string();  // it may be large, and the answer late
  if (sent) wanted = co_await wait_for(exchange, batch.presence_.get());
  const bool open = exchange.undoing && exchange.reader.failed();
  if ((open || !wanted) && part != Part::beginning) co_await renew(open);
  if (is_outdated(exchange)) {
    forget();
    if (again && part == Part::whole && co_await be_new()) co_return co_await run(batch, part, false);
  }
  co_return results_of(exchange);
}

Task<std::vector<Rows>> Connection::run_each(std::span<const Batch> batches, const Presence* client,
                                             bool again) {
  std::deque<Exchange> exchanges;
  std::string messages;
  for (const Batch& batch : batches)
    write(exchanges.emplace_back(batch, undoing_, exchanges.empty(), &batch == &batches.back()), messages);
  std::vector<Rows> rows;
  if (batches.empty()) co_return rows;
  bool wanted = true;
  const bool sent = !lost_ && co_await session_.send(messages);
  messages = std::string();
  if (sent) wanted = co_await wait_for(exchanges.back(), client);
  std::vector<Batch> outdated;
  std::vector<size_t> places;
  for (Exchange& exchange : exchanges) {
    if (again && is_outdated(exchange)) {
      places.push_back(rows.size());
      outdated.push_back(exchange.batch);
    }
    rows.push_back(results_of(exchange).back());
  }
  const bool open = exchanges.back().reader.failed();
  if (open || !wanted) co_await renew(open);
  if (outdated.empty()) co_return std::move(rows);
  forget();
  // One by one: what one fails to prepare, the next would miss again.
  for (size_t i = 0; i < places.size(); ++i)
    rows[places[i]] = std::move((co_await run_each({&outdated[i], 1}, client, false))[0]);
  co_return std::move(rows);
}

// Clears up behind an order to end what runs, which may come late and must not meet who has the session next,
// or behind a transaction that has failed and is still open.
Task<> Connection::renew(bool open) {
  if (!co_await be_new()) co_return;
  std::string messages;
  if (open) say("rollback", messages);
  say(renewal_, messages);
  co_await session_.send(messages);
}

// Waits for the answer, as long as somebody wants it. False if nobody does.
Task<bool> Connection::wait_for(const Exchange& exchange, const Presence* client) {
  const Time until = now() + limit_;
  bool wanted = true;
  while (!exchange.ended && !lost_ && now() < until) {
    const Time glance = wanted ? 20 : 200;  // what is ended may have others behind it
    if (co_await changed_.wait(client ? std::min(until, now() + glance) : until) || !client) continue;
    wanted = !client->gone();
    if (!wanted) co_await session_.cancel();
  }
  if (!exchange.ended && !lost_)
    start([](std::shared_ptr<Connection> self) -> Task<> {
      co_await self->session_.cancel();
    }(shared_from_this()));
  co_return wanted;
}

// What was prepared may speak of tables that have changed since.
bool Connection::is_outdated(const Exchange& exchange) const {
  if (!exchange.ended || !exchange.reader.failed()) return false;
  const std::string& code = exchange.results[0].code;
  if (code == "26000") return true;  // somebody has dropped it
  return exchange.knew && ((code.starts_with("42") && code != "42501") || code == "0A000" || code == "XX000");
}

std::vector<Rows> Connection::results_of(Exchange& exchange) {
  if (!exchange.ended) {
    lose();
    if (!std::exchange(reported_, true))
      std::fprintf(stderr, "the database is lost: %s\n", failure().empty() ? "no answer" : failure().c_str());
    const bool large = failure() == Session::too_large;
    for (Rows& rows : exchange.results)
      rows = large ? Rows::refused("54000", "The answer is too large")
                   : Rows::refused("08006", "The database can't be reached");
  }
  const auto first = exchange.results.begin() + long(exchange.begin);
  const long size = long(exchange.batch.statements_.size());
  return {std::move_iterator(first), std::move_iterator(first + size)};
}

void Connection::write(Exchange& exchange, std::string& messages) {
  asked_.push_back(&exchange);
  Writer out;
  out.text = std::move(messages);
  for (const int statement : outdated_) {
    out.begin('C');
    out.add_text("S" + name_of(statement));
    out.end();
  }
  outdated_.clear();
  if (prepared_.size() > 100 || prepared_size_ > most_prepared) forget();

  const int newest = last_;
  const Batch& batch = exchange.batch;
  static const Batch around = std::move(Batch().add("begin").add("rollback").add(ending));
  const auto undo = [&] {
    for (size_t i = 1; i <= undoing_; ++i) write(around.statements_[i], exchange, out);
  };
  if (!exchange.first) undo();
  if (exchange.undoing) write(around.statements_[0], exchange, out);
  if (!batch.settings_.empty()) {
    std::string sql = "select ";
    for (size_t i = 0; i < batch.settings_.size(); i += 2)
      sql += std::string(i ? "," : "") + "set_config($" + std::to_string(i + 1) + ",$" +
             std::to_string(i + 2) + ",true)";
    const Batch settings = std::move(Batch().add(sql, batch.settings_));
    write(settings.statements_[0], exchange, out);
  }
  for (const Batch::Statement& statement : batch.statements_)
    exchange.knew |= write(statement, exchange, out, batch.plan_anew_) <= newest;
  if (exchange.undoing && exchange.last) undo();
  out.begin('S');
  out.end();
  messages = std::move(out.text);
}

// Gives the number under which it is prepared.
int Connection::write(const Batch::Statement& statement, Exchange& exchange, Writer& out, bool plan_anew) {
  constexpr int most_planned = 5;  // times that the server plans for the values, before it may keep one plan
  const bool kept = statement.sql.size() <= longest_prepared;
  int number = last_ + 1;
  if (kept) {
    const auto [known, fresh] = prepared_.try_emplace(statement.sql, Prepared{number});
    Prepared& prepared = known->second;
    if (plan_anew && prepared.runs == most_planned) {
      outdated_.push_back(prepared.number);
      prepared_size_ -= statement.sql.size();
      prepared = {number};
    }
    ++prepared.runs;
    number = prepared.number;
  }
  const std::string name = kept ? name_of(number) : "";
  if (number > last_) {
    if (kept) last_ = number;
    if (kept) prepared_size_ += statement.sql.size();
    exchange.prepared.push_back(kept ? statement.sql : "");
    out.begin('P');
    out.add_text(name);
    out.add_text(statement.sql);
    out.add_number(0, 2);
    out.end();
  }
  out.begin('B');
  out.add_text("");
  out.add_text(name);
  out.add_number(0, 2);
  if (statement.values.size() > out.text.capacity())
    out.text.reserve(out.text.size() + statement.values.size() + 4096);
  out.add(statement.values);
  out.add_number(0, 2);
  out.end();
  out.begin('E');
  out.add_text("");
  out.add_number(0, 4);
  out.end();
  return number;
}

void Connection::forget() {
  for (const auto& [sql, statement] : prepared_) outdated_.push_back(statement.number);
  prepared_.clear();
  prepared_size_ = 0;
}

// Answers -----------------------------------------------------------------------------------

// Goes on all the time, so that it hears of notifications, and of the session's end.
Task<> Connection::listen(std::shared_ptr<Connection> self) {
  Message message;
  while (self->session_.next(message) || co_await self->session_.receive(message)) self->take(message);
  self->lose();
}

void Connection::take(const Message& message) {
  if (message.kind == 'A' && notified_) notified_();
  if (asked_.empty()) return;
  Exchange* exchange = asked_.front();
  if (message.kind == 'Z') {
    asked_.pop_front();
    changed_.raise();
    if (!exchange) return;
    // Of what failed, the server has prepared only the beginning.
    for (size_t i = exchange->done; i < exchange->prepared.size(); ++i)
      prepared_.erase(exchange->prepared[i]);
    exchange->ended = true;
  } else if (!exchange) {
    if (message.kind == 'E') lose();
  } else if (message.kind == '1') {
    ++exchange->done;
  } else if (!exchange->reader.take(message)) {
    lose();
  }
}

}  // namespace kivo::guests
