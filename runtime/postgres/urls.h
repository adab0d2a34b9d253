#pragma once

#include <string>

namespace kivo::postgres {

// How a service reaches its database, on the loopback interface or at `host`, and signs in.
std::string role_database_url(const std::string& role, const std::string& password, unsigned short port,
                              const std::string& host = "127.0.0.1");

}  // namespace kivo::postgres
