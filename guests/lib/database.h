// Asks the database, on a few sessions that all requests share.
//
//   Database database({.login = *read_login(url, "storage")});
//   Rows rows = co_await database.ask(caller, "select name from files where owner = $1", {id});
//   if (rows.failed()) co_return refuse(response, rows);
//
// What comes from outside is always a value, never a part of the SQL. Each call is one round trip and one
// transaction. A statement that waits, for a lock say, keeps only its own session busy. Whatever one request
// leaves behind in its session (settings, a role, locks, temporary tables), the next one finds it as new.
#pragma once

#include <functional>
#include <list>
#include <memory>
#include <unordered_map>

#include "guests/lib/postgres.h"
#include "guests/lib/token.h"

namespace kivo::guests {

// Statements that go out together: all succeed or none, and each sees what those before it did.
class Batch {
 public:
  using Values = std::initializer_list<Value>;

  Batch() = default;  // with the rights of the service itself
  explicit Batch(const Caller& caller) { as(caller); }

  // With the caller's rights from here on: what only the service itself may set comes before.
  Batch& as(const Caller& caller);

  // Settings that hold for these statements, to be made before them: {"transaction_read_only", "on"}.
  Batch& set(std::string_view name, std::string_view value);

  // Ends the statements when the caller leaves, for whom alone they run. Not for changes: people press "Save"
  // and leave.
  Batch& while_there(const Caller& caller);

  // Lets the statements write nothing, which is quicker: there is less to tidy up.
  Batch& read_only();

  // Has the statements planned for their values each time. One plan for all is quicker made, but slow where
  // some values find many rows and others few.
  Batch& plan_anew() {
    plan_anew_ = true;
    return *this;
  }

  Batch& add(std::string sql, Values values = {}) {
    return add(std::move(sql), values.begin(), values.size());
  }
  Batch& add(std::string sql, const std::vector<Value>& values) {
    return add(std::move(sql), values.data(), values.size());
  }

 private:
  friend class Database;
  friend class Connection;
  friend class Transaction;
  Batch& add(std::string sql, const Value* values, size_t count);
  void begin_for(const Caller& caller);  // a transaction, with what is set for him unless it's set here
  struct Statement {
    std::string sql, values;  // as they are sent
  };
  std::vector<Statement> statements_;
  std::vector<Value> settings_;  // names and values in turn
  std::shared_ptr<const Presence> presence_;
  std::string address_;                                      // of the caller
  bool read_only_ = false, plan_anew_ = false, own_ = true;  // of the service itself
};

class Connection;

// How long a question took the last time. Of one that is new, nobody knows.
enum class Speed : std::uint8_t { quick, unknown, slow };

class Database {
 public:
  struct Options {
    Login login;
    size_t usual = 4, most = 12;  // sessions: beyond the usual number only where a request had to wait
    Time idle = 30 * second;      // after which an unused session ends
    Time limit = 2 * minute;      // for an answer
    std::string channel;          // of notifications that are listened to; the last session is kept for them
    std::function<void()> notified;
  };
  static constexpr size_t longest_known = 4096;  // of the questions that are kept in mind

  explicit Database(Options options) : options_(std::move(options)) {}
  Database(const Database&) = delete;

  // One statement.
  Task<Rows> ask(std::string sql, Batch::Values values = {}) {
    return only(Batch().add(std::move(sql), values));
  }
  Task<Rows> ask(const Caller& caller, std::string sql, Batch::Values values = {}) {
    return only(Batch(caller).add(std::move(sql), values));
  }

  // The same for what only reads: it ends when the caller leaves.
  Task<Rows> read(const Caller& caller, std::string sql, Batch::Values values = {}) {
    return only(Batch(caller).while_there(caller).add(std::move(sql), values));
  }

  // The same about the database itself: nobody's operators and functions stand in for the system's.
  Task<Rows> look_up(std::string sql, Batch::Values values = {}) {
    return look_up({}, std::move(sql), values);
  }
  Task<Rows> look_up(const Caller& caller, std::string sql, Batch::Values values = {}) {
    return only(Batch(caller).set("search_path", "pg_catalog").add(std::move(sql), values));
  }

  // Several, with the rows of each. When one fails, nothing was done, and all have its error.
  Task<std::vector<Rows>> run(Batch batch);

  // Questions that have nothing to do with each other, in one round trip; what they write doesn't stay. Gives
  // the last rows of each, or its error. They wait for their turn as a caller's, and end when he leaves.
  Task<std::vector<Rows>> run_each(std::vector<Batch> batches, Caller whose = {});

  // For each start of a service: runs its migration once more if a table or function of the script is
  // missing. People delete what they don't know.
  Task<> make_missing(std::string_view script);

 private:
  friend class Transaction;
  struct Turn;
  Task<Rows> only(Batch batch);
  struct Known {  // of a question
    Speed speed;
    Time took;
  };
  Known known(const Batch& batch);
  Task<std::shared_ptr<Connection>> take(Rows& failure, std::string address, Known known,
                                         const Presence* client);
  Task<> give_back(std::shared_ptr<Connection> connection);
  void call_next();
  Turn* next();
  Task<> tidy();

  const Options options_;
  std::vector<std::shared_ptr<Connection>> idle_;  // the latest used last
  size_t open_ = 0;
  bool tidying_ = false;

  std::list<Turn*> waiting_;                              // since when, in this order
  std::unordered_map<std::string, size_t> served_;        // sessions by the address that they work for
  size_t speeds_[3] = {};                                 // sessions by the speed of what they do
  std::unordered_map<std::string, Known> known_, older_;  // questions: those of late, and those before
};

// Several round trips in one transaction, for what is decided on the way. Without a commit() all is undone.
//
//   Transaction change(database, caller);
//   Rows old = co_await change.ask("select ... for update", {id});
//   ...
//   Rows done = co_await change.commit();
class Transaction {
 public:
  explicit Transaction(Database& database, Caller caller = {})
      : database_(database), caller_(std::move(caller)) {}
  Transaction(const Transaction&) = delete;
  ~Transaction();

  Task<Rows> ask(std::string sql, Batch::Values values = {}) {
    return run(Batch().add(std::move(sql), values));
  }
  Task<Rows> run(Batch batch);  // gives the rows of the last one
  Task<Rows> commit();          // fails if any of them has
  bool failed() const { return failure_.failed(); }

 private:
  Database& database_;
  const Caller caller_;
  std::shared_ptr<Connection> connection_;
  Rows failure_;
  bool open_ = false;
};

// What a service does before it serves for the first time, and whenever it has changed: a script that makes
// what is missing and leaves alone what is there. One at a time, all or nothing. Gives the exit code, for
// run(migrate(...), 1).
Task<int> migrate(Login login, std::string_view script);

}  // namespace kivo::guests
