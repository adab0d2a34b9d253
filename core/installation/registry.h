// The book of a data directory: `registry.sqlite` holds all projects, organizations and
// settings, and a copy of each project's document lies beside its data as `project.json`.
//
// Reading waits for nothing, and any thread may do it. What changes something takes its place in the order of
// all changes at once, also when nobody awaits the task; once that is done it's on the disk, and everybody
// reads it. One that throws changed nothing.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "common/async/task.h"
#include "core/records/project.h"

namespace kivo::installation {

using records::Organization;
using records::Project;
using records::State;

// A change of settings that waits for a successful start.
struct PendingUpdate {
  Project previous;
  Project next;
};

// Secrets that no project uses: not yet, or no more.
struct Retired {
  std::string reference;
  std::string project;
};

// A project whose entry can't be read. It stays as it is, and its data too.
struct DamagedEntry {
  std::string project;
  std::int64_t organization;
  std::string reason;
};

class Registry {
 public:
  // Takes the data directory for itself until the registry is dropped.
  explicit Registry(const std::filesystem::path& data_directory);
  ~Registry();

  const std::filesystem::path& data_directory() const;
  std::filesystem::path project_directory(const std::string& project) const;

  // Projects, in the order in which they were added, without those whose entry is damaged.
  std::vector<Project> list() const;
  std::vector<std::pair<Project, std::int64_t>> list_with_organizations() const;
  std::vector<DamagedEntry> damaged() const;
  Project get(const std::string& project) const;
  bool has(const std::string& project) const;
  std::int64_t organization_of(const std::string& project) const;

  Task<> add(Project project, std::int64_t organization);
  Task<> save(Project project);
  Task<> save_settings(Project project);  // all but state, port and secrets
  Task<> set_state(const std::string& project, State state, std::optional<std::string> error = {});
  Task<> remove(const std::string& project);  // retires its secrets

  // At most one update of a project is pending.
  std::optional<PendingUpdate> pending(const std::string& project) const;
  Task<> journal(PendingUpdate update);
  Task<> complete_update(const std::string& project);  // retires the secrets that no longer count

  // Whoever stores new secrets retires their reference first: add() and journal() take it
  // into use, and until then a crash leaves nothing behind that isn't found again.
  Task<> retire(Retired secrets);
  std::vector<Retired> retired(const std::optional<std::string>& project = {}) const;
  Task<> forget_retired(const std::string& reference);

  // Organizations, by name. Those that hold projects stay, as does the first.
  std::vector<Organization> organizations() const;
  Organization organization(std::int64_t id) const;
  Organization organization(const std::string& slug) const;
  Task<Organization> create_organization(const std::string& name);
  Task<Organization> rename_organization(const std::string& slug, const std::string& name);
  Task<> delete_organization(const std::string& slug);
  Task<> transfer_project(const std::string& project, const std::string& slug);

  // Settings of the application.
  std::optional<std::string> setting(const std::string& key) const;
  Task<> set_setting(const std::string& key, const std::string& value);

 private:
  struct Store;
  std::unique_ptr<Store> store_;
};

}  // namespace kivo::installation
