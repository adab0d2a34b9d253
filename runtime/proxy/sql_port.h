// The ports where people and their programs reach the embedded database. Which a project has, says
// `database_ports` in core/records/project.h.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "common/async/loops.h"
#include "common/async/signal.h"
#include "common/fd.h"
#include "runtime/services/state.h"

namespace kivo::proxy {

// A certificate and its key, ready to encrypt connections with.
class DatabaseTls;

// Reads what --db-tls-cert and --db-tls-key name. Throws Error.
std::shared_ptr<DatabaseTls> load_db_tls(const std::filesystem::path& certificate,
                                         const std::filesystem::path& key);

// The database's, by name.
using SessionSettings = std::map<std::string, std::string>;

// How a port treats its clients.
struct SqlAccess {
  std::shared_ptr<DatabaseTls> tls = {};  // none: only clients on this machine are let in
  std::vector<uid_t> users = {};          // whose processes are let in; none: everybody's
  SessionSettings settings = {};          // that sessions begin with, and can change
};

struct SqlPort {
  std::string name;  // by which people and programs are told of it; empty: they aren't
  Fd listener;
  SqlAccess access = {};
  std::shared_ptr<services::ServiceState> database = {};  // woken by the first client
  unsigned short inner_port = 0;                          // the database's own, on the loopback interface
};

// Starts to connect clients with the database, until `stop` is raised. Then nobody is let in any more, and
// those who are there stay until the database ends their sessions: so it can tell them why. A session keeps
// the database awake. Who a client is, the database itself checks. What one client can take, he can take of
// all ports together.
void serve_sql_ports(std::vector<SqlPort> ports, Executor loop, Tasks& tasks, const Signal& stop);

}  // namespace kivo::proxy
