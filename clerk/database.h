// Sessions in a project's database, and in those of the hosted platform.
//
//   auto session = co_await Session::open({.port = port, .password = password});
//   co_await session->execute("create role reader");
//
// Answers are read as they arrive: neither a row nor the whole has to fit into memory.
#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/async/task.h"
#include "common/error.h"

namespace kivo::clerk {

struct Account {
  std::uint16_t port = 0;
  std::string user = "postgres";
  std::string password;
  std::string settings = {};     // of the session: "-c statement_timeout=30000"
  std::string program = "kivo";  // by which the database's lists of sessions call it

  // Of a server that isn't on this machine. It's asked over TLS only, and has to prove its name by a
  // certificate that this file vouches for. Then it may also ask for the password itself.
  std::string host = {}, root_certificate = {};
};

// What the database refused, in its own words.
class DatabaseError : public Error {
 public:
  // By the letters of its protocol: 'S' severity, 'C' code, 'M' message, 'D' detail, 'H' hint, 'P' position,
  // 'p' position in an internal statement, 'q' that statement, 'W' context, and the names of what is
  // concerned: 's' schema, 't' table, 'c' column, 'n' constraint. Each has 10 KB at most.
  using Fields = std::map<char, std::string>;

  explicit DatabaseError(Fields fields);

  const Fields& fields() const { return fields_; }
  std::string field(char letter) const;  // "" where it has none
  // code() is the database's own, such as "42P01".

  // Whether the server ends the session with it.
  bool ends_session() const;

 private:
  Fields fields_;
};

class Session {
 public:
  // A database on this machine has to know the password, too, and is never told it.
  static Task<std::unique_ptr<Session>> open(Account account);

  ~Session();

  // The number of the server's process, for end_process().
  int process_id() const { return process_id_; }
  // Ends another session, whose text the server would run on though nobody waits for it.
  static Task<> end_process(Account owner, int process_id);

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
  struct Tls;
  explicit Session(const Executor& executor);
  static Task<std::unique_ptr<Session>> connect(Account account);
  Task<> reach(const Account& account);
  Task<> sign_in(const Account& account);
  Task<> prove(const std::string& password);
  Task<Message> next();
  Task<> write(std::string bytes);
  std::size_t next_size() const;

  boost::asio::ip::tcp::socket socket_;
  std::unique_ptr<Tls> tls_;
  int process_id_ = 0;
  std::vector<char> buffer_ = std::vector<char>(128 << 10);
  std::size_t begin_ = 0, end_ = 0;  // of what has arrived and wasn't taken
};

}  // namespace kivo::clerk
