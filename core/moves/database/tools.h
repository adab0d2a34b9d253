// PostgreSQL's own client programs, for what only they can do.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "common/async/task.h"
#include "common/fd.h"
#include "core/moves/inspection/reader.h"

namespace kivo::moves {

// They lie beside the runtime. Throws where one is missing.
std::filesystem::path find_tools(const std::filesystem::path& runtime);

// Runs one of them for an hour at most. `stage` is a private folder for what it needs meanwhile: the
// password, above all, which stands in no argument and no environment. What it prints goes to `output`.
// Errors hold nothing of what the program said but the database's code.
Task<> run_tool(std::filesystem::path tools, std::filesystem::path stage, Database database,
                std::string program, std::vector<std::string> arguments, const Fd* output = nullptr);

// Runs psql to the end of its scripts, whatever fails there. Gives a line for each failure, as
// "psql:SCRIPT:5: ERROR:  42P01", or as many of them as one can read.
Task<std::string> try_scripts(std::filesystem::path tools, std::filesystem::path stage, Database database,
                              std::vector<std::string> arguments);

}  // namespace kivo::moves
