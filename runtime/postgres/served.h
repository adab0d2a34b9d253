// For tests: a database served by a child of the test program, and clients of it. The program's main() is
//
//   int main(int count, char** arguments) {
//     if (auto code = kivo::postgres::serve_if_asked(count, arguments)) return *code;
//     testing::InitGoogleTest(&count, arguments);
//     return RUN_ALL_TESTS();
//   }
#pragma once

#include <libpq-fe.h>

#include <memory>
#include <optional>
#include <string>

#include "common/process.h"
#include "runtime/postgres/data_dir.h"

namespace kivo::postgres {

std::optional<int> serve_if_asked(int count, char** arguments);

// Where all tests keep compiled code.
std::filesystem::path test_cache();

// A socket on the loopback interface that listens, as the program has one for its database.
Fd listen_anywhere();
unsigned short port_of(const Fd& socket);

// The child, as its parent sees it.
class Served {
 public:
  Served(const Fd& listener, const DataDir& directory, const std::string& password = "it's a secret",
         bool first_of_run = true);

  std::string status() const;  // what it says in its line; waits for that
  ExitStatus stop();
  const Child& child() const { return child_; }

 private:
  Child child_;
  Fd control_, status_;
};

using Client = std::unique_ptr<PGconn, decltype(&PQfinish)>;
Client connect(unsigned short port, const std::string& password = "it's a secret",
               const std::string& role = "postgres");

// The first value of the answer, if there is one. Throws Error with the server's message.
std::string ask(const Client& client, const std::string& statement);

}  // namespace kivo::postgres
