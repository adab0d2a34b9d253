// Projects leave in one encrypted file, and come back as new ones.
#pragma once

#include <functional>
#include <memory>

#include "core/backups/age.h"
#include "core/projects/manager.h"

namespace kivo::backups {

// Told what happens now: "waiting_for_project", "encrypting", "validating_archive", "verifying_services",
// "finishing_restore", and where a project runs "stopping" and "starting".
using Progress = std::function<void(const std::string& phase)>;

// Both end early when the manager closes.

// What to do about a project that runs.
enum class Running { refused, restarted };

// Writes a stopped project to an empty file. Until then nobody else can change it. One that runs may
// be stopped for it, and starts again whatever becomes of the backup.
Task<> export_project(std::shared_ptr<projects::Manager> manager, std::string project, std::string passphrase,
                      Fd file, Progress progress, Running running = Running::refused);

// For whoever has a turn already, so that nobody starts the project in between.
Task<> export_project(const projects::Manager::Turn& turn, std::shared_ptr<projects::Manager> manager,
                      std::string passphrase, Fd file, Progress progress);

struct RestoreRequest {
  std::optional<std::int64_t> organization_id;
  std::string name, passphrase, database_password;
  bool snapshot =
      false;  // for a look at the project as it was: nobody is signed out, and its functions stay off
};

// Makes a new project of a backup: with its own name, password and keys, and with sign-in providers switched
// off. It is proven by a start, and stopped again. After a failure there is none.
Task<projects::ProjectView> restore_project(std::shared_ptr<projects::Manager> manager,
                                            RestoreRequest request, Fd archive, Progress progress);

// What makes them do so.
Check while_open(const projects::Manager& manager);

// Has a clerk do it, from a thread of the blocking pool: a backup from elsewhere may want 256 MB. Its answer
// is waited for on the executor.
Stretch by_clerk(const projects::Manager& manager, Executor executor);

}  // namespace kivo::backups
