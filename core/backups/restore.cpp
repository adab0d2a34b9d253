#include <sys/stat.h>

#include <algorithm>
#include <boost/asio/this_coro.hpp>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/beneath.h"
#include "common/clock.h"
#include "common/failures.h"
#include "common/files.h"
#include "core/backups/archive.h"
#include "core/backups/backups.h"
#include "core/backups/limits.h"
#include "core/functions/tree.h"
#include "core/projects/password_check.h"
#include "core/records/rules.h"
#include "core/records/storage_settings.h"
#include "core/supervision/failures.h"

namespace kivo::backups {
namespace fs = std::filesystem;
using projects::Manager, projects::Project, projects::ProjectView;
namespace {

// A folder that goes with its owner, unless it has been moved away.
class Workplace {
 public:
  explicit Workplace(const fs::path& parent) {
    std::string name = parent / "restore-XXXXXX";
    if (!mkdtemp(name.data())) throw Error::system("cannot make a folder for the restored project");
    path_ = name;
  }
  Workplace(const Workplace&) = delete;
  ~Workplace() { clear(); }
  void clear() {  // may take long
    std::error_code ignored;
    fs::remove_all(path_, ignored);
  }
  const fs::path& path() const { return path_; }

 private:
  fs::path path_;
};

// Who gets into the database, and how. A backup has no say in that.
constexpr std::string_view entrance =
    "local all,replication all reject\n"
    "host all,replication all 127.0.0.1/32 scram-sha-256\n"
    "host all,replication all ::1/128 scram-sha-256\n";

Manifest unpack(Fd archive, RestoreRequest& request, const fs::path& folder, Check check,
                const Stretch& stretch) {
  Manifest manifest =
      decode(std::move(archive), std::move(request.passphrase), folder, std::move(check), stretch);
  const fs::path database = folder / "postgres";
  beneath::replace(database, "pg_hba.conf", entrance);
  // By these a database starts from another place, and makes links. One that was stopped needs neither.
  for (const char* name : {"backup_label", "tablespace_map"}) beneath::remove(database / name);
  const fs::path functions = functions::Tree(folder).folder();
  if (request.snapshot && fs::is_directory(functions))
    files::atomic_write(functions / "settings.json", R"({"enabled":false,"revision":0})");
  records::set_aside_damaged_storage_settings(folder);
  return manifest;
}

void check(RestoreRequest& request) {
  records::validate_name(request.name);
  request.database_password = records::validate_password(request.database_password);
  check_passphrase(request.passphrase);
}

// The project of the archive as a new one.
Project renewed(Project project, const RestoreRequest& request) {
  project.id = records::new_id();
  project.name = records::validate_name(request.name);
  project.hostname = records::hostname_of(project.id);
  for (const auto& port : records::database_ports) project.*port.number = 0;
  project.auto_start = false;
  project.public_api_url.reset();
  project.created_at = unix_seconds();
  project.configuration_revision = 0;
  project.last_error.reset();
  project.credential_ref = records::new_id();
  project.state = projects::State::stopped;
  project.temporary = true;
  for (auto& [name, provider] : project.auth.providers) provider.enabled = false;
  return project;
}

secrets::Secrets renewed(const secrets::Secrets& old, const std::string& password) {
  secrets::Secrets next = secrets::make_secrets(password);
  next.smtp_password = old.smtp_password;
  next.oauth = old.oauth;
  next.functions = old.functions;
  return next;
}

// Nobody stays signed in. What the project sets for its own work has no say in that, and none of its triggers
// run. Where one of its tables refers to sessions they stay, as do its rows, but nothing renews them.
constexpr std::string_view end_sessions = R"(
begin read write;
set local session_replication_role = replica;
do $$
begin
  truncate auth.flow_state, auth.refresh_tokens, auth.mfa_amr_claims, auth.sessions;
exception when feature_not_supported then
  truncate auth.flow_state, auth.refresh_tokens;
end $$;
commit;)";

// Puts everything in its place and proves that it works.
Task<> settle(const std::shared_ptr<Manager>& manager, const Manager::Turn& turn, Project project,
              secrets::Secrets secrets, const fs::path& content, bool snapshot, const Progress& progress) {
  installation::Registry& registry = manager->installation()->registry;
  co_await blocking([&] {
    manager->installation()->secrets->put(project.credential_ref, secrets);
    const fs::path directory = registry.project_directory(project.id);
    fs::rename(content, directory);
    files::flush_directory(directory.parent_path());
  });
  progress("verifying_services");
  co_await manager->start(turn, Manager::Purpose::trial);
  if (!snapshot)
    co_await projects::verify_database_password(*manager->installation(), project.id,
                                                registry.get(project.id).sql_port, secrets.password,
                                                std::string(end_sessions));
  progress("finishing_restore");
  co_await manager->stop(turn);
  Project proven = registry.get(project.id);
  proven.temporary = false;
  co_await registry.save(proven);
}

// Whether the database itself is at fault, and not what it runs on: then that came with the backup.
bool blames_database(const Error& failure) {
  const std::string& code = failure.code();
  const bool is_refusal =
      code.size() == 5 && code.find_first_not_of("0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ") == code.npos;
  if (is_refusal) return !code.starts_with("53") && !code.starts_with("57");  // too little room, or a stop
  return code == supervision::database_failed || code == "database_crashes" || code == "no_sign_in";
}

}  // namespace

Task<ProjectView> restore_project(std::shared_ptr<Manager> manager, RestoreRequest request, Fd archive,
                                  Progress progress) {
  progress("waiting_for_project");
  check(request);
  installation::Registry& registry = manager->installation()->registry;
  const std::int64_t organization =
      registry.organization(request.organization_id.value_or(projects::Organization::default_id)).id;

  progress("validating_archive");
  Workplace work(registry.data_directory() / "cache" / "backup-transfers");
  const Stretch stretch = by_clerk(*manager, co_await boost::asio::this_coro::executor);
  const Manifest manifest = co_await blocking([&] {
    try {
      return unpack(std::move(archive), request, work.path(), while_open(*manager), stretch);
    } catch (...) {
      work.clear();
      throw;
    }
  });

  const Project project = renewed(manifest.project, request);
  const auto turn = co_await manager->turn(project.id);
  co_await registry.retire(
      {project.credential_ref, project.id});  // found again, should we end before they are in use
  co_await registry.add(project, organization);
  const auto failure =
      co_await outcome(settle(manager, turn, project, renewed(manifest.secrets, request.database_password),
                              work.path(), request.snapshot, progress));
  if (!failure) co_return manager->get(project.id);
  if (const auto trouble = co_await outcome(manager->remove(turn)))
    within("Restore failed; cleanup is pending and will retry at startup", [&] { throw *trouble; });
  if (blames_database(*failure))
    within(sentence_of("backup_damaged") + " or incomplete: its database doesn't work",
           [&] { throw *failure; });
  throw *failure;
}

}  // namespace kivo::backups
