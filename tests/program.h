// The program kivo-wasm as a test starts it.
#pragma once

#include <libpq-fe.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/beside.h"
#include "common/error.h"
#include "common/process.h"

namespace kivo {

inline const std::string secret(40, 's'), password = "it's 100% \\ se\u0301cret\u00b2";

struct Place {
  std::filesystem::path program = beside("kivo-wasm"), directory = {};
  std::optional<Account> account = {};
  std::map<std::string, std::string> environment = {};  // beside what each run gets
};

// A run, with everything that it prints.
class Program {
 public:
  explicit Program(std::vector<std::string> arguments, std::map<int, int> descriptors = {},
                   const std::string& faults = "", const Place& place = {}) {
    Pipe output = make_pipe();
    descriptors[2] = output.write.get();
    std::map<std::string, std::string> environment = {{"KIVO_JWT_SECRET", secret},
                                                      {"KIVO_TEST_TIER", faults}};
    environment.insert(place.environment.begin(), place.environment.end());
    process_ = start({.program = place.program,
                      .arguments = std::move(arguments),
                      .environment = environment,
                      .directory = place.directory,
                      .descriptors = descriptors,
                      .session = true,
                      .account = place.account});
    output_ = std::move(output.read);
  }

  // The rest of the next line that holds `text`; throws when the program ends before it says that.
  std::string wait_for(const std::string& text) {
    while (true) {
      for (size_t end; (end = unread_.find('\n')) != unread_.npos;) {
        const std::string line = unread_.substr(0, end);
        unread_.erase(0, end + 1);
        if (size_t at = line.find(text); at != line.npos) return line.substr(at + text.size());
      }
      char bytes[4096];
      const ssize_t count = ::read(output_.get(), bytes, sizeof bytes);
      if (count <= 0) throw Error("the program ended without saying: " + text + "\nIt said: " + said_);
      unread_.append(bytes, count);
      said_.append(bytes, count);
    }
  }

  const Child& process() const { return process_; }

  int end(int signal = SIGTERM) {
    process_.signal(signal);
    return wait();
  }
  int wait() {
    try {
      while (true) wait_for("\n");
    } catch (const Error&) {
      return process_.wait().code;
    }
  }
  void kill() {
    process_.kill();
    process_.wait();
  }

 private:
  Child process_;
  Fd output_;
  std::string unread_, said_;
};

inline std::uint16_t port_in(const std::string& address) {
  return std::uint16_t(std::stoi(address.substr(address.rfind(':') + 1)));
}

// The first value of the answer, or the error.
inline std::string sql(std::uint16_t port, const std::string& statement) {
  const char* const names[] = {"host", "port", "user", "password", "dbname", nullptr};
  const std::string number = std::to_string(port);
  const char* const values[] = {"127.0.0.1",      number.c_str(), "postgres",
                                password.c_str(), "postgres",     nullptr};
  std::unique_ptr<PGconn, decltype(&PQfinish)> client(PQconnectdbParams(names, values, 0), PQfinish);
  if (PQstatus(client.get()) != CONNECTION_OK) return PQerrorMessage(client.get());
  std::unique_ptr<PGresult, decltype(&PQclear)> result(PQexec(client.get(), statement.c_str()), PQclear);
  if (PQresultStatus(result.get()) == PGRES_FATAL_ERROR) return PQerrorMessage(client.get());
  return PQntuples(result.get()) ? PQgetvalue(result.get(), 0, 0) : "";
}

}  // namespace kivo
