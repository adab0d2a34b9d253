// Sessions of our own in a project's database.
//
//   auto session = co_await DatabaseSession::open({.port = port, .password = password});
//   co_await session->execute("create role reader");
//
// Answers are read as they arrive: neither a row nor the whole has to fit into memory.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "common/async/task.h"
#include "common/error.h"

namespace kivo::projects {

struct DatabaseAccount {
  std::uint16_t port = 0;  // on this machine
  std::string user = "postgres";
  std::string password;
  std::string settings = {};  // of the session: "-c statement_timeout=30000"
};

// What the database refused, in its own words.
class DatabaseError : public Error {
 public:
  // By the letters of its protocol: 'S' severity, 'C' code, 'M' message, 'D' detail, 'H' hint, 'P' position,
  // 'p' position in an internal statement, 'q' that statement, 'W' context, and the names of what is
  // concerned: 's' schema, 't' table, 'c' column, 'n' constraint.
  using Fields = std::map<char, std::string>;

  explicit DatabaseError(Fields fields);

  const Fields& fields() const { return fields_; }
  // code() is the database's own, such as "42P01".

  // Whether the server ends the session with it.
  bool ends_session() const;

 private:
  Fields fields_;
};

class DatabaseSession {
 public:
  // Whatever the environment says of databases doesn't count.
  static Task<std::unique_ptr<DatabaseSession>> open(DatabaseAccount account);
  ~DatabaseSession();  // what the session hasn't committed is undone

  // The number of the server's process, for end_process().
  int process_id() const;
  // Ends another session, whose text the server would run on though nobody waits for it.
  static Task<> end_process(DatabaseAccount owner, int process_id);

  const Executor& executor() const { return executor_; }

  // What the server keeps of a role's password. Given in its place, the password itself reaches no log.
  std::string password_verifier(const std::string& role, const std::string& password) const;

  // Runs the text, whatever it holds, and passes over its rows. Throws DatabaseError.
  Task<> execute(std::string text);

  // The same in steps, for whoever wants the rows: first one of these two...
  Task<> begin(std::string_view text);
  Task<> begin_single(std::string_view statement);  // the server refuses a text of several statements

  // ... then messages, by their type in the database's protocol, until 'Z' (ready for the next text):
  //
  //   while (true) {
  //     auto message = session->arrived();
  //     if (!message) co_await session->read(limit);
  //     else ...
  struct Message {
    char type;
    std::string_view content;  // until the next call
  };
  std::optional<Message> arrived();  // nothing until the next message is there as a whole

  // Waits for more of it. A message of more than `limit` bytes is an error with the code "too_large", told
  // before it has arrived.
  Task<> read(std::size_t limit);

  // What a message of the type 'E' says. 'Z' follows, unless it ends the session.
  static DatabaseError error(const Message& message);

 private:
  struct State;
  explicit DatabaseSession(std::unique_ptr<State> state);
  Task<> write(std::string bytes);

  std::unique_ptr<State> state_;
  Executor executor_;
};

}  // namespace kivo::projects
