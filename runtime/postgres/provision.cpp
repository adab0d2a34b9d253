#include "runtime/postgres/provision.h"

#include <libpq-fe.h>

#include <memory>
#include <string_view>

#include "common/error.h"
#include "common/text_file.h"
#include "runtime/postgres/data_dir.h"

KIVO_TEXT_FILE(provision_text, "runtime/postgres/provision.sql");

namespace kivo::postgres {
namespace {

std::string verifier(const std::string& password) {
  // The function wants a connection, but asks it nothing.
  std::unique_ptr<PGconn, decltype(&PQfinish)> nowhere(PQconnectStart("?"), PQfinish);
  std::unique_ptr<char, decltype(&PQfreemem)> made(
      PQencryptPasswordConn(nowhere.get(), password.c_str(), "postgres", "scram-sha-256"), PQfreemem);
  if (!made) throw Error("the password can't be used");
  return made.get();
}

}  // namespace

std::string provision_roles_sql(const std::string& password) {
  check_password_text(password);
  // A semicolon and an empty line end what is run as one transaction, so that there may be none inside.
  std::string sql = "set standard_conforming_strings = on;\n\n";
  for (char next : provision_sql())
    if (next != '\n' || sql.back() != '\n') sql += next;
  // What the services have made in another database before it, they have to make again in a new one.
  sql +=
      "do $$ begin if current_setting('kivo.fresh')::boolean then"
      " copy (select where false) to '/data/kivo-wasm-migrated'; end if; end $$;\n";
  const std::string check = verifier(password);
  for (const char* role :
       {"postgres", "authenticator", "voveraze_admin", "voveraze_auth_admin", "voveraze_storage_admin"})
    sql += std::string("alter role ") + role + " login valid until 'infinity' password '" + check + "';\n";
  return sql + "\n";
}

std::string provision_sql() { return provision_text; }

}  // namespace kivo::postgres
