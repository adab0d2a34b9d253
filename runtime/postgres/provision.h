// What a project's database has from the beginning, and who may sign in to it.
#pragma once

#include <string>

namespace kivo::postgres {

// Statements for a run without clients (`postgres --single -j`). They make the platform's roles, schemas and
// tables where they are missing, and set the password of all roles that sign in. They may be repeated at any
// time. The password itself isn't in them, only what checks it. Throws Error.
std::string provision_roles_sql(const std::string& password);

// The same without passwords, for a client of any server.
std::string provision_sql();

}  // namespace kivo::postgres
