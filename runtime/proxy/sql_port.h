// The port where people and their programs reach the embedded database.
#pragma once

#include <filesystem>
#include <memory>
#include <vector>

#include "common/async/signal.h"
#include "common/async/task.h"
#include "common/fd.h"
#include "runtime/services/state.h"

namespace kivo::proxy {

// A certificate and its key, ready to encrypt connections with.
class DatabaseTls;

// Reads what --db-tls-cert and --db-tls-key name. Throws Error.
std::shared_ptr<DatabaseTls> load_db_tls(const std::filesystem::path& certificate,
                                         const std::filesystem::path& key);

struct SqlPort {
  Fd listener;
  std::shared_ptr<services::ServiceState> database;  // woken by the first client
  unsigned short inner_port;                         // the database's own, on the loopback interface
  std::shared_ptr<DatabaseTls> tls = {};             // none: only clients on this machine are let in
  std::vector<uid_t> users = {};                     // whose processes are let in; none: everybody's
};

// Connects clients with the database until `stop` is raised. Then nobody is let in any more, and those who
// are there stay until the database ends their sessions: so it can tell them why. A session keeps the
// database awake. Who a client is, the database itself checks.
Task<> serve_sql_port(SqlPort port, Signal stop);

}  // namespace kivo::proxy
