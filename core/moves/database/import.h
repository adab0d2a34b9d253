// A project's database on its way into another one, by PostgreSQL's own programs.
#pragma once

#include <filesystem>

#include "core/moves/inspection/plan.h"
#include "core/moves/inspection/reader.h"

namespace kivo::moves {

struct Import {
  std::filesystem::path tools, stage;  // as run_tool() wants them
  Database source;

  // The application's schemas with the selected rows, for psql.
  struct Script {
    std::filesystem::path file;
    std::vector<std::string> settings;  // arguments without which it can't run
  };
  Task<Script> write_script(Selection selection) const;

  // Everything arrives at once, and with the rights that `rights` set, or nothing does: no request ever meets
  // a table that is open because its rights are still to come.
  Task<> run(Database target, Script script, std::vector<std::string> rights) const;

  Task<> copy_accounts(Database target) const;
};

}  // namespace kivo::moves
