// What the application keeps and needs, whichever room asks for it: the data directory with its registry, the
// secrets, what is counted and logged, the program that serves projects, and the clerks that read what they
// say.
//
//   const auto project = installation.registry.get(id);
//   installation.telemetry->logs().record(id, "functions", "…", {});
#pragma once

#include "common/async/lock.h"
#include "core/installation/registry.h"
#include "core/installation/runtime_program.h"
#include "core/installation/telemetry.h"
#include "core/secrets/store.h"

namespace kivo::clerks {
class Clerks;
}

namespace kivo::installation {

struct Installation {
  // Takes the data directory for itself. Throws when the runtime isn't one for this application.
  static Task<std::shared_ptr<Installation>> open(std::filesystem::path data_directory,
                                                  std::filesystem::path runtime,
                                                  std::shared_ptr<secrets::SecretStore> secrets);

  std::filesystem::path administration() const { return registry.data_directory() / "administration"; }
  std::filesystem::path cache() const { return registry.data_directory() / "cache"; }  // of all projects

  // For people to see. What happens to the project goes on if it can't be written.
  Task<> note_state(const std::string& project, State state, std::optional<std::string> error = {});

  Registry registry;
  const std::shared_ptr<secrets::SecretStore> secrets;
  const RuntimeProgram runtime;
  const std::shared_ptr<Telemetry> telemetry = std::make_shared<Telemetry>();
  const std::shared_ptr<clerks::Clerks> clerks;  // core/clerks/clerks.h

  // Over what is known of the hosted platform's accounts and connections. Nobody waits for a turn of the
  // projects' manager while holding it.
  ReadWriteLock hosted = {};
};

}  // namespace kivo::installation
