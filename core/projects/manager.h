// All projects of one data directory, and all that happens to them.
//
// Changes of projects happen one after another, whoever asks for them; looking is possible
// at any time. Once the manager closes, whatever would change something is refused.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/async/lock.h"
#include "common/async/runtime.h"
#include "common/async/task.h"
#include "core/gateway/routes.h"
#include "core/projects/power.h"
#include "core/projects/registry.h"
#include "core/records/project.h"
#include "core/records/storage_settings.h"
#include "core/secrets/store.h"

namespace kivo::gateway {
class Telemetry;
}

namespace kivo::projects {

using records::ConnectionDetails;
using records::CreateProject;
using records::ProjectView;
using records::UpdateProject;

struct ManagerOptions {
  std::filesystem::path data_directory;
  std::filesystem::path runtime;  // the program kivo-wasm
  std::shared_ptr<secrets::SecretStore> secrets;
  std::optional<std::uint16_t> api_port;  // of the gateway; 0: any. Without one, that of the last time.
};

// What is known of a project's runtime while it runs.
struct RunningRuntime {
  int process_id = 0;
  std::uint16_t database_port = 0;
  std::string database_password;
};

class Manager : public std::enable_shared_from_this<Manager> {
 public:
  // Makes consistent whatever an earlier run left behind: afterwards every project is stopped,
  // and says so if that was not in order.
  static Task<std::shared_ptr<Manager>> open(ManagerOptions options);

  // Refuses new work, waits for what is under way, and stops all projects and the gateway. Throws at the
  // end when a project didn't stop in order.
  Task<> shutdown();
  bool closing() const { return closing_; }

  ~Manager();

  // Looking.
  std::vector<ProjectView> list() const;      // those being restored are left out
  std::vector<ProjectView> list_all() const;  // for the administration, which shows them
  ProjectView get(const std::string& project) const;
  Task<ConnectionDetails> connections(std::string project) const;
  Task<ConnectionDetails> internal_connections(
      std::string project) const;  // through the gateway's own address
  records::StorageSettings storage_settings(const std::string& project) const;
  std::vector<std::string> project_states() const;

  std::optional<RunningRuntime> runtime(const std::string& project) const;
  std::map<std::string, int> process_ids() const;  // of all running runtimes

  // Changing. Each waits for its turn.
  Task<ProjectView> create(CreateProject request);
  Task<ProjectView> update(std::string project, UpdateProject request);
  Task<ProjectView> start(std::string project);
  Task<ProjectView> stop(std::string project);
  Task<> remove(std::string project);

  Task<Organization> create_organization(std::string name);
  Task<Organization> rename_organization(std::string slug, std::string name);
  Task<> delete_organization(std::string slug);
  Task<ProjectView> transfer_project(std::string project, std::string slug);

  // Whoever has several steps to do takes the turn once, and uses the operations that ask for it. The turn
  // must outlast them.
  class Turn {
    friend class Manager;
    ReadWriteLock::Guard guard_;
  };
  Task<Turn> turn();
  Task<ProjectView> create(const Turn&, CreateProject request);
  Task<ProjectView> update(const Turn&, std::string project, UpdateProject request);
  Task<> start(const Turn&, std::string project);
  Task<> stop(const Turn&, std::string project);
  Task<> remove(const Turn&, std::string project);

  // A project that surely doesn't change while this is held.
  struct Reading {
    ReadWriteLock::Guard guard;
    ProjectView project;
  };
  Task<Reading> read(std::string project);
  Task<Reading> read_running(std::string project);  // "Start the project before opening Studio"

  // Locks are always taken in this order, and each once: organizations, lifecycle (a turn or a reading),
  // hosted. Hosted accounts and connections are never held while waiting for a turn.
  ReadWriteLock& organizations_lock() { return organizations_; }
  ReadWriteLock& hosted_lock() { return hosted_; }

  Registry& registry() { return *registry_; }
  secrets::SecretStore& secrets() { return *options_.secrets; }
  gateway::Telemetry& telemetry() { return *telemetry_; }
  gateway::Routes& routes() { return *routes_; }
  PowerRecovery& power() { return power_; }
  std::uint16_t api_port() const { return api_port_; }
  const std::filesystem::path& runtime_program() const { return options_.runtime; }

 private:
  explicit Manager(ManagerOptions options);

  ManagerOptions options_;
  std::unique_ptr<Registry> registry_;
  std::shared_ptr<gateway::Telemetry> telemetry_;
  std::shared_ptr<gateway::Routes> routes_;
  std::uint16_t api_port_ = 0;
  PowerRecovery power_;
  std::atomic<bool> closing_ = false;
  ReadWriteLock organizations_, lifecycle_, hosted_;
};

}  // namespace kivo::projects
