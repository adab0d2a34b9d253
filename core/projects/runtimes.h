// The runtimes that run, each watched by a task of its own until it ends.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "common/async/loops.h"
#include "core/gateway/routes.h"
#include "core/installation/installation.h"
#include "core/projects/power.h"
#include "core/supervision/runtime.h"

namespace kivo::projects {

// What is known of a project's runtime while it runs.
struct RunningRuntime {
  int process_id = 0;
  std::uint16_t sql_port = 0;
  std::string database_password;
};

class Runtimes {
 public:
  // What is told when a runtime ends.
  struct Listeners {
    std::shared_ptr<installation::Installation> installation;
    std::shared_ptr<gateway::Routes> routes;
    std::shared_ptr<PowerRecovery> power;
  };
  explicit Runtimes(Listeners listeners);

  // Takes over a runtime that is ready. When it ends unasked, the gateway no longer leads to it and the
  // project gets the state `error`, with what is known of the reason.
  void watch(Executor where, const records::Project& project, const std::string& password,
             supervision::Runtime runtime);

  // Does nothing for a project without a runtime. Throws when the runtime didn't end in order; it has ended.
  Task<> stop(std::string project);

  // What still runs has had its time, and so has what is watched later.
  void kill_all();

  // Kills what still runs. Afterwards nobody is told anything any more.
  Task<> close();

  std::optional<RunningRuntime> find(const std::string& project) const;
  std::map<std::string, int> process_ids() const;

 private:
  struct Watched;
  struct Table;
  static Task<> supervise(std::shared_ptr<Table> table, std::shared_ptr<Watched> watched);

  std::shared_ptr<Table> table_;
  Tasks tasks_;
};

}  // namespace kivo::projects
