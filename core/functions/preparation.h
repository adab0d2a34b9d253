// Brings what a function imports.
#pragma once

#include "core/functions/workbench.h"

namespace kivo::functions {

// The registries that the application's own environment names, for functions too: what was prepared from one
// is found again only by its address.
struct Registries {
  std::map<std::string, std::string> environment;
  std::vector<std::string> outbound;  // how they are reached
};
Registries chosen_registries();

// Fills `version`, a folder below the bench's that holds a function's uploaded files in `user` and perhaps
// its import map in `deno.json`, with all that these import. The network is needed for that alone, and
// nothing of the function runs. Takes five minutes at most. `name` is the function's.
Task<> prepare(Workbench bench, std::filesystem::path version, std::string name, std::string entrypoint,
               Checkpoint check);

}  // namespace kivo::functions
