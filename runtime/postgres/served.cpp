/*
 * Runs a database in a child made from the running program itself, and speaks to it through libpq.
 * The constructor of Served starts /proc/self/exe with the argument postgres-guest, on which
 * serve_if_asked() in the child turns to run_postgres_guest() and not to the tests. The
 * configuration goes down one pipe, and the child's status comes back through another. The parent
 * keeps its end of the first open until stop().
 */
#include "runtime/postgres/served.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <csignal>
#include <cstring>

#include "common/error.h"
#include "common/files.h"
#include "common/print.h"
#include "runtime/postgres/guest.h"
#include "runtime/postgres/urls.h"

namespace kivo::postgres {

std::filesystem::path test_cache() { return TEST_CACHE; }

Fd listen_anywhere() {
  Fd listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  // The port is still 0 here, so the kernel picks a free one, which port_of() reads back.
  if (bind(listener.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) < 0 ||
      listen(listener.get(), 128) < 0)
    throw Error::system("listener");
  return listener;
}

unsigned short port_of(const Fd& socket) {
  sockaddr_in address = {};
  socklen_t size = sizeof address;
  getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin_port);
}

Served::Served(const Fd& listener, const DataDir& directory, const std::string& password, bool first_of_run) {
  Pipe control = make_pipe(), status = make_pipe();
  Command command{.program = "/proc/self/exe",
                  .arguments = {"postgres-guest"},
                  .descriptors = {{0, control.read.get()},
                                  {2, 2},
                                  {3, listener.get()},
                                  {4, directory.lock.get()},
                                  {5, status.write.get()}}};
  child_ = start(command);
  std::string configuration;
  // Names and values take turns, each ended by a zero byte. The empty string adds one more zero,
  // which marks the end: PROVISION, 1, nothing.
  for (const std::string& text :
       {std::string("DATA_DIR"), directory.path.string(), std::string("JWT_SECRET"), std::string(32, 'j'),
        std::string("DB_PASSWORD"), password, std::string("PROVISION"), std::string(first_of_run ? "1" : "0"),
        std::string()})
    configuration.append(text).push_back('\0');
  files::write(control.write, configuration);
  control_ = std::move(control.write);
  status_ = std::move(status.read);
}

std::string Served::status() const { return files::read(status_, 10'000); }

ExitStatus Served::stop() {
  // Has to come before the wait: the end of this pipe is all that the child is told here.
  control_.reset();
  return child_.wait();
}

Client connect(unsigned short port, const std::string& password, const std::string& role) {
  return Client(PQconnectdb((role_database_url(role, password, port) + "&connect_timeout=30").c_str()),
                PQfinish);
}

std::string ask(const Client& client, const std::string& statement) {
  std::unique_ptr<PGresult, decltype(&PQclear)> result(PQexec(client.get(), statement.c_str()), PQclear);
  const ExecStatusType status = PQresultStatus(result.get());
  if (status != PGRES_COMMAND_OK && status != PGRES_TUPLES_OK) throw Error(PQerrorMessage(client.get()));
  // A command without rows gives an empty string, and so does a null.
  return PQntuples(result.get()) ? PQgetvalue(result.get(), 0, 0) : "";
}

std::optional<int> serve_if_asked(int count, char** arguments) {
  signal(SIGPIPE, SIG_IGN);
  if (count < 2 || strcmp(arguments[1], "postgres-guest") != 0) return std::nullopt;
  try {
    return run_postgres_guest(test_cache());
  } catch (const std::exception& error) {
    print_line(std::string("postgres: ") + error.what());
    return 1;
  }
}

}  // namespace kivo::postgres
