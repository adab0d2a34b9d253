// Whether a project's database is up and takes the password that we have for it.
#pragma once

#include <cstdint>
#include <string>

#include "common/async/task.h"
#include "core/installation/installation.h"

namespace kivo::projects {

// Has a clerk sign in to the database on this machine, and run the statement there if there is one.
Task<> verify_database_password(const installation::Installation& installation, std::string project,
                                std::uint16_t port, std::string password, std::string statement = "");

}  // namespace kivo::projects
