// Whether a project's database is up and takes the password that we have for it.
#pragma once

#include <cstdint>
#include <string>

#include "common/async/task.h"

namespace kivo::projects {

// Signs in to the database on this machine and runs the statement there.
Task<> verify_database_password(std::uint16_t port, std::string password, std::string statement = "SELECT 1");

}  // namespace kivo::projects
