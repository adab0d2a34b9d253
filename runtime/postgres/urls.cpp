#include "runtime/postgres/urls.h"

#include <cctype>
#include <cstring>

namespace kivo::postgres {

std::string role_database_url(const std::string& role, const std::string& password, unsigned short port,
                              const std::string& host) {
  std::string escaped;
  for (unsigned char next : password) {
    constexpr char digits[] = "0123456789ABCDEF";
    if (std::isalnum(next) || strchr("-._~", next))
      escaped += char(next);
    else
      escaped.append({'%', digits[next >> 4], digits[next & 15]});
  }
  return "postgres://" + role + ":" + escaped + "@" + host + ":" + std::to_string(port) +
         "/postgres?sslmode=disable";
}

}  // namespace kivo::postgres
