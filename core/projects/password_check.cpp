#include "core/projects/password_check.h"

#include <libpq-fe.h>
#include <unistd.h>

#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "common/async/signal.h"
#include "common/error.h"

namespace kivo::projects {
namespace asio = boost::asio;
using namespace std::chrono_literals;
namespace {

// The library would apply what users have set for their own databases: PGSERVICE, PGOPTIONS and others. They
// go before main(), while no thread reads the environment.
const bool settings_dropped = [] {
  std::vector<std::string> names;
  for (char** entry = environ; *entry; entry++)
    if (const std::string_view text = *entry; text.starts_with("PG"))
      names.emplace_back(text.substr(0, text.find('=')));
  for (const std::string& name : names) ::unsetenv(name.c_str());
  return true;
}();

using Connection = std::unique_ptr<PGconn, decltype(&PQfinish)>;
using Result = std::unique_ptr<PGresult, decltype(&PQclear)>;

Error failure(PGconn* connection) {
  std::string message = PQerrorMessage(connection);
  while (message.ends_with('\n')) message.pop_back();
  return Error(message);
}

Task<> wait(PGconn* connection, asio::posix::descriptor_base::wait_type event) {
  asio::posix::stream_descriptor socket(co_await asio::this_coro::executor, PQsocket(connection));
  struct Release {
    asio::posix::stream_descriptor& socket;
    ~Release() { socket.release(); }
  } release{socket};
  co_await socket.async_wait(event, asio::use_awaitable);
}

Task<> connect(PGconn* connection) {
  if (PQstatus(connection) == CONNECTION_BAD) throw failure(connection);
  auto next = PGRES_POLLING_WRITING;
  while (next != PGRES_POLLING_OK) {
    co_await wait(connection, next == PGRES_POLLING_READING ? asio::posix::descriptor_base::wait_read
                                                            : asio::posix::descriptor_base::wait_write);
    next = PQconnectPoll(connection);
    if (next == PGRES_POLLING_FAILED) throw failure(connection);
  }
}

Task<> run(PGconn* connection, std::string statement) {
  if (!PQsendQuery(connection, statement.c_str())) throw failure(connection);
  while (true) {
    while (PQisBusy(connection)) {
      co_await wait(connection, asio::posix::descriptor_base::wait_read);
      if (!PQconsumeInput(connection)) throw failure(connection);
    }
    Result result(PQgetResult(connection), PQclear);
    if (!result) co_return;
    auto status = PQresultStatus(result.get());
    if (status != PGRES_COMMAND_OK && status != PGRES_TUPLES_OK && status != PGRES_EMPTY_QUERY)
      throw failure(connection);
  }
}

}  // namespace

Task<> verify_database_password(std::uint16_t port, std::string password, std::string statement) {
  const std::string port_text = std::to_string(port);
  const char* names[] = {"hostaddr", "port", "user", "password", "dbname", "sslmode", "gssencmode", nullptr};
  const char* values[] = {"127.0.0.1", port_text.c_str(), "postgres", password.c_str(),
                          "postgres",  "disable",         "disable",  nullptr};
  Connection connection(PQconnectStartParams(names, values, 0), PQfinish);
  if (!connection) throw std::bad_alloc();
  try {
    co_await at_most(20s, connect(connection.get()));
  } catch (const Error&) {
    throw Error::because("Database password verification failed");
  }
  co_await at_most(15s, run(connection.get(), std::move(statement)));
}

}  // namespace kivo::projects
