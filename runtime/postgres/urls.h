#pragma once

#include <string>

namespace kivo::postgres {

// How a service reaches its database on the loopback interface, and signs in.
std::string role_database_url(const std::string& role, const std::string& password, unsigned short port);

}  // namespace kivo::postgres
