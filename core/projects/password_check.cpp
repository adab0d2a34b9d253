#include "core/projects/password_check.h"

#include "common/async/signal.h"
#include "core/projects/database.h"

namespace kivo::projects {

using namespace std::chrono_literals;

Task<> verify_database_password(std::uint16_t port, std::string password, std::string statement) {
  std::unique_ptr<DatabaseSession> session;
  try {
    session = co_await at_most(
        20s, DatabaseSession::open(
                 {.port = port,
                  .password = std::move(password),
                  .settings = "-c transaction_timeout=0 -c statement_timeout=0 -c lock_timeout=0"}));
  } catch (const Error&) {
    throw Error::because("Database password verification failed");
  }
  co_await at_most(15s, session->execute(std::move(statement)));
}

}  // namespace kivo::projects
