// All projects of one data directory, and all that happens to them.
//
// Changes of one project happen one after another, whoever asks for them, and nobody who changes another one
// waits for that; looking is possible at any time. Once the manager closes, whatever would change something
// is refused. Tasks that use a manager hold it until they have ended.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "common/async/lock.h"
#include "common/async/loops.h"
#include "common/async/permits.h"
#include "common/async/signal.h"
#include "common/http/server.h"
#include "common/json.h"
#include "core/functions/addon.h"
#include "core/functions/tree.h"
#include "core/installation/installation.h"
#include "core/projects/claims.h"
#include "core/projects/runtimes.h"
#include "core/projects/stop_requests.h"
#include "core/records/requests.h"
#include "core/records/storage_settings.h"

namespace kivo::projects {

using installation::Installation;
using records::ConnectionDetails;
using records::CreateProject;
using records::Organization;
using records::Project;
using records::ProjectView;
using records::State;
using records::UpdateProject;

struct ManagerOptions {
  std::filesystem::path data_directory;
  std::filesystem::path runtime;  // the program kivo-wasm
  std::shared_ptr<secrets::SecretStore> secrets;
  std::optional<std::uint16_t> api_port;        // of the gateway; 0: any. Without one, that of the last time.
  std::filesystem::path function_runtime = {};  // describes the add-on that edge functions run on
};

class Manager {
 public:
  // Makes consistent whatever an earlier run left behind: afterwards every project is stopped, and says so if
  // that was not in order. One that nobody wants any more goes beside all else, and has its turn for as long.
  // The gateway is served by `loops`, which must outlast the manager.
  static Task<std::shared_ptr<Manager>> open(Loops& loops, ManagerOptions options);

  // Refuses new work, waits for what is under way, and stops all projects and the gateway. Throws at the end
  // when a project didn't stop in order. After `limit` it kills the runtimes that are still there, as does a
  // manager that is dropped without this.
  Task<> shutdown(Duration limit = supervision::longest_shutdown);
  bool closing() const { return closing_.raised(); }

  // ------------------------------------------------------------------------------ Looking

  std::vector<ProjectView> list() const;      // without those that are being restored
  std::vector<ProjectView> list_all() const;  // with them, as the administration shows them
  ProjectView get(const std::string& project) const;
  std::vector<std::string> project_states() const;  // "restoring" or the state's name
  StorageSettings storage_settings(const std::string& project) const;

  // Edge functions: what lies in the project, and whether it would run. How they change: functions.h
  functions::Tree functions(const std::string& project) const;
  bool runs_functions(const std::string& project) const;
  bool can_run_functions() const;  // this system lets them, whether or not the add-on is there

  Task<ConnectionDetails> connections(std::string project) const;
  Task<ConnectionDetails> internal_connections(std::string project) const;  // by way of this machine only

  // ----------------------------------------------------------------------------- Changing

  // Each waits for the project's turn. A start that is under way ends when somebody wants to stop the
  // project.
  Task<ProjectView> create(CreateProject request);
  Task<ProjectView> update(std::string project, UpdateProject request);
  Task<ProjectView> start(std::string project);
  Task<ProjectView> stop(std::string project);
  Task<> remove(std::string project);

  Task<Organization> create_organization(std::string name);
  Task<Organization> rename_organization(std::string slug, std::string name);
  Task<> delete_organization(std::string slug);
  Task<ProjectView> transfer_project(std::string project, std::string slug);

  // Whoever has several steps to do with a project takes its turn, and then uses the operations that ask for
  // it. Who has one never asks for another: turns() gives two at once.
  //
  //   const auto turn = co_await manager->turn(id);
  //   co_await manager->stop(turn);
  //   ...
  //   co_await manager->start(turn);
  class Turn {
   public:
    const std::string& project() const { return project_; }

   private:
    friend class Manager;
    Turn() = default;
    std::string project_;
    ReadWriteLock::Guard everything_, own_;
    std::shared_ptr<void> claims_;
  };
  Task<Turn> turn(std::string project);
  Task<std::pair<Turn, Turn>> turns(std::string one, std::string other);  // for work with both
  Task<ProjectView> update(const Turn& turn, UpdateProject request);

  // A running project for work that needs one. It is removed at the next start of the
  // application, unless it is kept or removed before.
  Task<std::string> create_temporary(CreateProject request);
  Task<> keep_temporary(std::string project);

  // A database on trial is one that the project's own may still take the place of. A project that only has to
  // show that it works runs without its functions, as others may have all their places. A branch gives those
  // of its functions up to its parent's.
  enum class Purpose { service, without_functions, database_trial, trial };
  Task<> start(const Turn& turn, Purpose purpose = Purpose::service);
  Task<> stop(const Turn& turn);
  Task<> remove(const Turn& turn);

  // Undoes a change of functions that the application's end cut short: before they start, and before another.
  Task<> recover_functions(const Turn& turn);

  // A project that nobody changes while this is held.
  struct Reading {
    ReadWriteLock::Guard everything, own;
    ProjectView project;
  };
  Task<Reading> read(std::string project);

  // Locks are taken in this order, each once: turns or a reading, then organizations, then the installation's
  // for hosted accounts and connections. Nobody waits for a project while holding one of the last two.
  ReadWriteLock& organizations_lock() { return organizations_lock_; }

  // ---------------------------------------------------------------------- What it works with

  const std::shared_ptr<Installation>& installation() const { return installation_; }
  gateway::Routes& routes() { return *routes_; }
  PowerRecovery& power() { return *power_; }
  functions::Addon& addon() { return *addon_; }
  Claims& claims() { return *claims_; }
  StopRequests& stop_requests() { return stop_requests_; }
  Permits& preparations() { return preparations_; }  // of functions, each with a runtime of its own
  const Runtimes& runtimes() const { return runtimes_; }
  std::uint16_t api_port() const { return api_port_; }

 private:
  explicit Manager(std::shared_ptr<Installation> installation);
  Task<> open_gateway(Loops& loops, std::optional<std::uint16_t> port);
  Task<Turn> add(const CreateProject& request, bool temporary);
  Task<> recover(Project project);
  static Task<> finish_removal(std::shared_ptr<Manager> manager, Turn turn);
  static Task<> remove_leftovers(std::shared_ptr<Manager> manager,
                                 std::vector<std::filesystem::path> leftovers);
  Task<> settle(Project project);
  Task<bool> take_pending_settings(std::string project);
  Turn turn(std::string project, ReadWriteLock::Guard everything, ReadWriteLock::Guard own);
  Task<Turn> turn_to_stop(std::string project);  // a start that is under way gives up
  Task<> close(Duration limit);
  Task<> stop_all();
  Task<ReadWriteLock::Guard> change_organizations();
  Task<> collect_retired(std::optional<std::string> project = {});

  Project settled(const std::string& project) const;  // refuses one that is being restored
  std::string local_url(const Project& project) const;
  ProjectView view(Project project, std::int64_t organization) const;
  Task<ConnectionDetails> connection(Project project, std::string api_url) const;
  void put_route(const Project& project);

  // The functions that a start brings along.
  struct FunctionPlan {
    functions::Served served;
    supervision::FunctionLaunch launch;
    bool ready = false;
    std::optional<std::string> missing;  // what people are told where others have their places
  };
  FunctionPlan plan_functions(const Project& project, Purpose purpose);
  void log_function(const std::string& project, const std::string& function, const std::string& message);

  Task<> launch(Project project, Purpose purpose);
  Task<> admit(const supervision::Runtime& runtime, Project& project, const secrets::Secrets& secrets,
               const std::string& token, const FunctionPlan& functions);
  Task<> apply_through_runtime(const Turn& turn, Project previous, Project next,
                               std::optional<StorageSettings> storage);
  Task<> write_storage_settings(const std::string& project, const StorageSettings& settings);
  Task<> restart_with(const Turn& turn, Project next, bool stays);
  Task<> replace_lost_secrets(const Turn& turn, std::string password);
  Task<> restore_settings(const Turn& turn, Project previous, Project failed, bool was_running);

  const std::shared_ptr<Installation> installation_;
  installation::Registry& registry_;
  std::shared_ptr<gateway::Routes> routes_ = std::make_shared<gateway::Routes>();
  const std::shared_ptr<Claims> claims_ = std::make_shared<Claims>(registry_, *routes_);
  std::shared_ptr<PowerRecovery> power_ = std::make_shared<PowerRecovery>();
  std::unique_ptr<functions::Addon> addon_;
  Permits preparations_{2, 1, 1};
  Runtimes runtimes_;
  std::uint16_t api_port_ = 0;
  std::optional<http::Server> gateway_;
  Signal closing_;
  ReadWriteLock organizations_lock_;
  ReadWriteLock everything_;  // held with each turn, and by the end as a whole
  NamedLocks projects_;
  StopRequests stop_requests_;
  Tasks background_;
};

}  // namespace kivo::projects
