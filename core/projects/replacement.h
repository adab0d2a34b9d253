// Gives a project the database of another one, which was made for that. Whatever ends it in between, the
// project has one of the two whole.
#pragma once

#include "core/projects/manager.h"

namespace kivo::projects {

// Runs and stops the target as it was before; the source is left without a database.
Task<> replace_database(std::shared_ptr<Manager> manager, std::string target, std::string source);

// Before a project starts: brings back what an unfinished replacement has moved away, and removes what a
// finished one has left.
void recover_database(const std::filesystem::path& project_directory);

}  // namespace kivo::projects
