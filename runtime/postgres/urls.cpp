/*
 * Puts a Postgres URL together, encoding the password alone, so role and host must already fit
 * into a URL.
 */
#include "runtime/postgres/urls.h"

#include "common/text.h"

namespace kivo::postgres {

std::string role_database_url(const std::string& role, const std::string& password, unsigned short port,
                              const std::string& host) {
  return "postgres://" + role + ":" + percent_encode(password) + "@" + host + ":" + std::to_string(port) +
         "/postgres?sslmode=disable";
}

}  // namespace kivo::postgres
