// One session with a PostgreSQL server, message by message. Services ask through database.h; this is for what
// takes a session of its own, such as following changes:
//
//   Session session(login);                          with {"replication", "database"} among the settings
//   if (!co_await session.open()) co_return session.failure();
//   co_await session.run("CREATE_REPLICATION_SLOT ...");        such commands are understood in capitals only
//   if (co_await session.start_copy("START_REPLICATION ..."))
//     while (auto data = co_await session.copied()) ...
#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "guests/lib/stream.h"

namespace kivo::guests {

struct Login {
  std::string host;
  int port = 5432;
  std::string user, password, database;
  std::vector<std::pair<std::string, std::string>> settings;  // of the session: {"application_name", "auth"}
};

// postgres://USER:PASSWORD@HOST:PORT/DATABASE
std::optional<Login> read_login(std::string_view url, std::string program);

// What a statement gave, or why it failed.
class Rows {
 public:
  // The server's words when it refused. A connection that failed has a code of class 08.
  std::string code, message, detail, hint;
  std::string schema, table, constraint;  // whose rule was broken, if one was
  bool failed() const { return !code.empty(); }
  static Rows refused(std::string code, std::string message);

  size_t count() const { return columns_ ? cells_.size() / columns_ : bare_; }
  std::optional<std::string_view> at(size_t row, size_t column = 0) const;  // none for NULL
  std::string text(size_t row, size_t column = 0) const { return std::string(at(row, column).value_or("")); }
  std::string take();  // the first value, without a copy

  std::int64_t affected = 0;  // rows that were found or changed, as the server tells

 private:
  friend class Reader;
  struct Cell {
    size_t begin;
    std::int64_t size;  // -1: NULL
  };
  bool add(const struct Message& row);
  void clear();

  std::string bytes_;
  std::vector<Cell> cells_;
  size_t columns_ = 0, bare_ = 0;  // rows without columns
};

// A value that a statement speaks of as $1, $2...
class Value {
 public:
  Value(std::nullopt_t) {}
  Value(std::string text) : text_(std::move(text)) {}
  Value(std::string_view text) : text_(text) {}
  Value(const char* text) : text_(text) {}
  Value(bool value) : text_(value ? "true" : "false") {}
  template <std::integral T>
  Value(T value) : text_(std::to_string(value)) {}
  template <class T>
  Value(const std::optional<T>& value) {
    if (value) text_ = Value(*value).text_;
  }
  const std::optional<std::string>& text() const { return text_; }

 private:
  std::optional<std::string> text_;
};

// A name of a table or column, as SQL wants it: "quoted".
std::string quoted_name(std::string_view name);

struct Message {
  char kind;
  std::string_view body;         // until the next is received
  std::string* large = nullptr;  // what a large one lies in, at the end, and nobody else needs
};

class Session {
 public:
  explicit Session(Login login) : login_(std::move(login)) {}

  Task<bool> open();
  const std::string& failure() const { return failure_; }  // why it didn't open, or ended
  bool serves_many() const { return serves_many_; }        // as the server has understood
  static constexpr char too_large[] = "the database's answer is too large";

  // Runs SQL as it stands, several statements too: for what comes from our own source only. Gives the rows of
  // the last one, or the first error.
  Task<Rows> run(std::string_view sql);

  // Copying, both ways. copied() gives none at the end, and when nothing comes for `limit`.
  Task<bool> start_copy(std::string_view sql);
  Task<std::optional<std::string_view>> copied(Time limit = never);
  Task<bool> copy(std::string_view data);

  // The messages themselves. False when the session has ended.
  Task<bool> receive(Message& message, Time limit = never);
  bool next(Message& message);  // without waiting: only what has come already
  Task<bool> send(std::string_view messages);
  void hang_up() { stream_.hang_up(); }

  // Asks the server to end what runs in this session, and returns when it has heard that. It may happen a
  // little later.
  Task<> cancel() const;

 private:
  Task<bool> sign_in();
  Task<std::string> prove();
  bool fail(std::string why);

  const Login login_;
  Stream stream_;
  std::string failure_;
  std::string key_;  // by which the server knows the session
  bool serves_many_ = false;
  size_t last_ = 0;
  std::string large_;  // message
};

// Writes messages one after the other.
class Writer {
 public:
  void begin(char kind);  // 0: a first message, which has none
  void add(std::string_view bytes) { text += bytes; }
  void add_text(std::string_view value) { text.append(value) += '\0'; }
  void add_number(std::uint32_t number, int size);
  void end();
  std::string text;

 private:
  size_t begin_ = 0;
};

// Puts what the server answers to a series of statements into their rows.
class Reader {
 public:
  explicit Reader(std::vector<Rows>& results) : results_(results) {}
  bool take(const Message& message);  // false if that makes no sense
  bool failed() const { return failed_; }
  static void read_error(std::string_view fields, Rows& rows);
  static void clear(Rows& rows) { rows.clear(); }

  size_t at = 0;  // the statement that is answered now

 private:
  std::vector<Rows>& results_;
  bool failed_ = false;
};

}  // namespace kivo::guests
