// The native PostgreSQL that serves the databases: the folder `postgres` beside this program, or the one
// that KIVO_POSTGRES_DIR names, with its `bin`, `lib` and `share`.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "common/process.h"

namespace kivo::postgres {

// Whether this machine has them.
bool bundled();

// What the programs call the directory where they run. They may have no way to it: PostgreSQL refuses to run
// as root, so root's databases belong to another account, while the directories above may be root's alone.
inline const std::string here = "/proc/self/cwd";

struct Run {
  std::string program;  // "initdb"
  std::vector<std::string> arguments;
  std::filesystem::path directory;  // its owner runs the program
  int lock;                         // of that directory: held by all that the program starts
  int input = -1;                   // for its standard input
  int listener = -1;                // for a server: what it accepts clients on
};

// The program dies with this process, or with the thread that calls this. Throws Error.
Child start(const Run& run);

// Gives the directory and all in it to the account that runs the programs, if this is root's.
void give_away(const std::filesystem::path& directory);

}  // namespace kivo::postgres
