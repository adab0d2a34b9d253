#include "core/projects/registry.h"

#include <SQLiteCpp/VariadicBind.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>

#include "common/clock.h"
#include "common/error.h"
#include "common/files.h"
#include "common/print.h"
#include "common/record.h"
#include "common/sqlite.h"
#include "core/records/rules.h"

namespace kivo::projects {
namespace fs = std::filesystem;
namespace {

// The schema as it grew. A registry knows how many of these steps it has taken; steps are
// only ever added.
constexpr const char* schema_steps[] = {
    R"(
CREATE TABLE organizations(id INTEGER PRIMARY KEY, slug TEXT NOT NULL UNIQUE, name TEXT NOT NULL,
                           created_at INTEGER NOT NULL);
CREATE TABLE projects(id TEXT PRIMARY KEY, document TEXT NOT NULL,
                      organization INTEGER NOT NULL REFERENCES organizations(id));
CREATE TABLE pending_updates(project TEXT PRIMARY KEY REFERENCES projects(id), previous TEXT NOT NULL,
                             next TEXT NOT NULL);
CREATE TABLE retired_secrets(reference TEXT PRIMARY KEY, project TEXT NOT NULL);
CREATE TABLE settings(key TEXT PRIMARY KEY, value TEXT NOT NULL);
INSERT INTO organizations VALUES(1, 'default', 'Default', unixepoch());
)",
};

void bring_up_to_date(SQLite::Database& database) {
  const int newest = std::size(schema_steps);
  int version = database.execAndGet("PRAGMA user_version").getInt();
  if (version > newest) throw Error("This data directory was written by a newer version of Kivo Desktop");
  for (; version < newest; version++) {
    SQLite::Transaction step(database);
    database.exec(schema_steps[version]);
    database.exec("PRAGMA user_version=" + std::to_string(version + 1));
    step.commit();
  }
}

// Whether there is a project's folder. The registry is older than any of them.
bool has_projects(const fs::path& data_directory) {
  std::error_code none;
  for (const auto& entry : fs::directory_iterator(data_directory / "projects", none))
    if (records::is_id(entry.path().filename().string())) return true;
  return false;
}

// The file and its journal keep room, so that projects can be stopped and removed when the disk is full.
SQLite::Database open_database(const fs::path& data_directory) {
  const fs::path path = data_directory / "registry.sqlite";
  return within("The project registry cannot be opened", [&] {
    if ((!fs::exists(path) || fs::is_empty(path)) && has_projects(data_directory))
      throw Error(path.string() + " is missing or empty, but there are projects; put it back");
    auto database =
        sqlite::open(path, "PRAGMA journal_mode=PERSIST; PRAGMA synchronous=FULL; PRAGMA foreign_keys=ON;");
    std::string check = database.execAndGet("PRAGMA quick_check(1)").getString();
    if (check != "ok") throw Error("The file is damaged: " + check);
    bring_up_to_date(database);
    try {
      sqlite::keep_room(database);
    } catch (const Error&) {  // it may still have some
    }
    return database;
  });
}

constexpr const char* folders[] = {"administration", "projects", "cache", "locks"};

// What an earlier start made that never got as far as the registry.
bool is_begun(const fs::path& data_directory) {
  for (const auto& entry : fs::directory_iterator(data_directory))
    if (std::ranges::count(folders, entry.path().filename()) == 0) return false;
  return fs::exists(data_directory / "administration");
}

// Another program's file may have the same name.
bool has_registry(const fs::path& data_directory) {
  const fs::path path = data_directory / "registry.sqlite";
  if (!fs::is_regular_file(path)) return has_projects(data_directory) || is_begun(data_directory);
  try {
    SQLite::Database store(path.string(), SQLite::OPEN_READONLY, 5000);
    return store.execAndGet("SELECT count(*)=0 OR sum(name='retired_secrets') FROM sqlite_master").getInt();
  } catch (const SQLite::Exception&) {  // damaged, or in use
    return true;
  }
}

Fd take(const fs::path& data_directory) {
  take_data_directory(data_directory);
  for (const char* folder : folders) files::private_dir(data_directory / folder);
  Fd lock = files::private_file(data_directory / "locks" / "application.lock");
  if (!files::try_lock(lock)) throw Error("Another Kivo Desktop instance owns this data directory");
  return lock;
}

// A short name for addresses, made of a name for people.
std::string slug_of(std::string_view name) {
  std::string slug;
  for (unsigned char c : name.substr(0, 40)) {
    if (c < 0x80 && std::isalnum(c))
      slug += std::tolower(c);
    else if (!slug.empty() && slug.back() != '-')
      slug += '-';
  }
  while (slug.ends_with('-')) slug.pop_back();
  return slug.empty() ? "organization" : slug;
}

Organization organization_in(SQLite::Statement& row) {
  return {.id = row.getColumn(0).getInt64(),
          .slug = row.getColumn(1),
          .name = row.getColumn(2),
          .created_at = static_cast<std::uint64_t>(row.getColumn(3).getInt64())};
}

}  // namespace

struct Registry::Store {
  fs::path data_directory;
  Fd lock;
  SQLite::Database database;
  std::mutex mutex;

  // One user at a time. Errors of the database get a sentence of ours; our own pass.
  template <class Action>
  auto use(Action action) {
    std::lock_guard guard(mutex);
    try {
      return action();
    } catch (const SQLite::Exception& error) {
      throw Error("The project registry cannot be read or written: " + std::string(error.what()));
    }
  }

  // All or nothing.
  template <class Action>
  auto change(Action action) {
    return use([&] {
      SQLite::Transaction transaction(database);
      if constexpr (std::is_void_v<decltype(action())>) {
        action();
        transaction.commit();
      } else {
        auto result = action();
        transaction.commit();
        return result;
      }
    });
  }

  template <class... Values>
  SQLite::Statement ask(const char* sql, const Values&... values) {
    SQLite::Statement statement(database, sql);
    SQLite::bind(statement, values...);
    return statement;
  }

  // Rows that changed.
  template <class... Values>
  int run(const char* sql, const Values&... values) {
    return ask(sql, values...).exec();
  }

  static Project project_in(const std::string& id, const std::string& document) {
    try {
      Project project = record::from_text<Project>(document);
      if (project.id != id) throw Error("it names another project");
      return project;
    } catch (const Error& error) {
      throw Error("The registry's entry of project " + id + " is damaged: " + error.what());
    }
  }

  Project read(const std::string& id) {
    records::validate_id(id);
    auto row = ask("SELECT document FROM projects WHERE id=?", id);
    if (!row.executeStep()) throw Error("Project not found");
    return project_in(id, row.getColumn(0).getString());
  }

  // Every project with its organization, or with why it can't be read.
  template <class Readable, class Damaged>
  void each(Readable readable, Damaged damaged) {
    auto row = ask("SELECT id, document, organization FROM projects ORDER BY rowid");
    while (row.executeStep()) {
      const std::string id = row.getColumn(0).getString();
      const std::int64_t organization = row.getColumn(2).getInt64();
      try {
        readable(project_in(id, row.getColumn(1).getString()), organization);
      } catch (const Error& error) {
        if (records::is_id(id)) damaged(DamagedEntry{id, organization, error.message()});
      }
    }
  }

  void write(const Project& project) {
    if (!run("UPDATE projects SET document=? WHERE id=?", record::to_text(project), project.id))
      throw Error("Project not found");
  }

  // For people who look into the folder. The registry's own word is what counts, so a copy
  // that can't be written stops nothing.
  void copy(const std::string& id) {
    const fs::path directory = data_directory / "projects" / id;
    try {
      use([&] {
        if (fs::exists(directory))
          files::atomic_write(directory / "project.json", record::to_pretty_text(read(id)));
      });
    } catch (const std::exception& error) {
      print_line("Could not copy the settings of project " + id + " into its folder: " + error.what());
    }
  }

  // Reads the project, lets `action` change it, and writes it.
  template <class Action>
  void edit(const std::string& id, Action action) {
    change([&] {
      Project project = read(id);
      action(project);
      write(project);
    });
    copy(id);
  }

  std::optional<PendingUpdate> pending(const std::string& project) {
    auto row = ask("SELECT previous, next FROM pending_updates WHERE project=?", project);
    if (!row.executeStep()) return {};
    return PendingUpdate{record::from_text<Project>(row.getColumn(0).getString()),
                         record::from_text<Project>(row.getColumn(1).getString())};
  }

  void retire(const std::string& reference, const std::string& project) {
    if (!reference.empty()) run("INSERT OR REPLACE INTO retired_secrets VALUES(?,?)", reference, project);
  }

  void take_into_use(const std::string& reference) {
    run("DELETE FROM retired_secrets WHERE reference=?", reference);
  }

  Organization organization(const std::string& slug) {
    auto row = ask("SELECT id, slug, name, created_at FROM organizations WHERE slug=?", slug);
    if (!row.executeStep()) throw Error("Organization not found");
    return organization_in(row);
  }
};

void take_data_directory(const fs::path& path) {
  struct stat status;
  const bool exists = ::lstat(path.c_str(), &status) == 0;
  if (exists && !S_ISDIR(status.st_mode)) throw Error(path.string() + " is no folder, or a link to one");
  if (exists) {
    if (status.st_uid != ::geteuid())
      throw Error(path.string() + " belongs to another user, and can't hold your projects");
    if (!fs::is_empty(path) && !has_registry(path))
      throw Error(path.string() + " holds other files. Choose a new or an empty folder for your projects");
  }
  files::private_dir(path);
  // At once: whatever happens from now on, it's known to be ours.
  if (!has_projects(path)) files::private_file(path / "registry.sqlite");
}

Registry::Registry(const fs::path& given) {
  const fs::path data_directory = fs::absolute(given);  // runtimes work elsewhere
  Fd lock = take(data_directory);
  store_.reset(new Store{data_directory, std::move(lock), open_database(data_directory), {}});
}

Registry::~Registry() = default;

const fs::path& Registry::data_directory() const { return store_->data_directory; }

fs::path Registry::project_directory(const std::string& project) const {
  if (!records::is_id(project)) throw Error("Invalid managed project directory");
  return store_->data_directory / "projects" / project;
}

std::vector<Project> Registry::list() const {
  std::vector<Project> projects;
  for (auto& [project, organization] : list_with_organizations()) projects.push_back(std::move(project));
  return projects;
}

std::vector<std::pair<Project, std::int64_t>> Registry::list_with_organizations() const {
  return store_->use([&] {
    std::vector<std::pair<Project, std::int64_t>> projects;
    store_->each([&](Project project,
                     std::int64_t organization) { projects.emplace_back(std::move(project), organization); },
                 [](const DamagedEntry&) {});
    return projects;
  });
}

std::vector<DamagedEntry> Registry::damaged() const {
  return store_->use([&] {
    std::vector<DamagedEntry> entries;
    store_->each([](const Project&, std::int64_t) {},
                 [&](DamagedEntry entry) { entries.push_back(std::move(entry)); });
    return entries;
  });
}

Project Registry::get(const std::string& project) const {
  return store_->use([&] { return store_->read(project); });
}

bool Registry::has(const std::string& project) const {
  return store_->use([&] { return store_->ask("SELECT 1 FROM projects WHERE id=?", project).executeStep(); });
}

std::int64_t Registry::organization_of(const std::string& project) const {
  return store_->use([&] {
    auto row = store_->ask("SELECT organization FROM projects WHERE id=?", project);
    if (!row.executeStep()) throw Error("Project not found");
    return row.getColumn(0).getInt64();
  });
}

void Registry::add(const Project& project, std::int64_t organization) {
  records::validate_id(project.id);
  store_->use([&] { sqlite::keep_room(store_->database); });
  store_->change([&] {
    store_->run("INSERT INTO projects(id, document, organization) VALUES(?,?,?)", project.id,
                record::to_text(project), organization);
    store_->take_into_use(project.credential_ref);
  });
  store_->copy(project.id);
}

void Registry::save(const Project& project) {
  store_->edit(project.id, [&](Project& stored) { stored = project; });
}

void Registry::save_settings(const Project& project) {
  store_->edit(project.id, [&](Project& stored) {
    stored.name = project.name;
    stored.configuration_revision = project.configuration_revision;
    stored.site_url = project.site_url;
    stored.allowed_origins = project.allowed_origins;
    stored.auto_start = project.auto_start;
    stored.auth = project.auth;
    stored.public_api_url = project.public_api_url;
  });
}

void Registry::set_state(const std::string& project, State state, std::optional<std::string> error) {
  store_->edit(project, [&](Project& stored) {
    stored.state = state;
    if (error) stored.last_error = std::move(error);
  });
}

void Registry::remove(const std::string& project) {
  store_->change([&] {
    store_->retire(store_->read(project).credential_ref, project);
    if (auto update = store_->pending(project)) {
      store_->retire(update->previous.credential_ref, project);
      store_->retire(update->next.credential_ref, project);
    }
    store_->run("DELETE FROM pending_updates WHERE project=?", project);
    store_->run("DELETE FROM projects WHERE id=?", project);
  });
}

std::optional<PendingUpdate> Registry::pending(const std::string& project) const {
  return store_->use([&] { return store_->pending(project); });
}

void Registry::journal(const PendingUpdate& update) {
  store_->change([&] {
    store_->run("INSERT OR REPLACE INTO pending_updates VALUES(?,?,?)", update.next.id,
                record::to_text(update.previous), record::to_text(update.next));
    store_->take_into_use(update.next.credential_ref);
  });
}

void Registry::complete_update(const std::string& project) {
  store_->change([&] {
    auto update = store_->pending(project);
    if (!update) return;
    const std::string used = store_->read(project).credential_ref;
    for (const Project& version : {update->previous, update->next})
      if (version.credential_ref != used) store_->retire(version.credential_ref, project);
    store_->run("DELETE FROM pending_updates WHERE project=?", project);
  });
}

void Registry::retire(const Retired& secrets) {
  store_->change([&] { store_->retire(secrets.reference, secrets.project); });
}

std::vector<Retired> Registry::retired(const std::optional<std::string>& project) const {
  return store_->use([&] {
    std::vector<Retired> all;
    auto row = store_->ask("SELECT reference, project FROM retired_secrets");
    while (row.executeStep()) {
      Retired secrets{row.getColumn(0), row.getColumn(1)};
      if (!project || secrets.project == *project) all.push_back(std::move(secrets));
    }
    return all;
  });
}

void Registry::forget_retired(const std::string& reference) {
  store_->change([&] { store_->take_into_use(reference); });
}

std::vector<Organization> Registry::organizations() const {
  return store_->use([&] {
    std::vector<Organization> all;
    auto row =
        store_->ask("SELECT id, slug, name, created_at FROM organizations ORDER BY name COLLATE NOCASE, id");
    while (row.executeStep()) all.push_back(organization_in(row));
    return all;
  });
}

Organization Registry::organization(std::int64_t id) const {
  return store_->use([&] {
    auto row = store_->ask("SELECT id, slug, name, created_at FROM organizations WHERE id=?", id);
    if (!row.executeStep()) throw Error("Organization not found");
    return organization_in(row);
  });
}

Organization Registry::organization(const std::string& slug) const {
  return store_->use([&] { return store_->organization(slug); });
}

Organization Registry::create_organization(const std::string& name) {
  std::string valid = records::validate_organization_name(name), base = slug_of(valid), slug = base;
  return store_->change([&] {
    for (int number = 2; store_->ask("SELECT 1 FROM organizations WHERE slug=?", slug).executeStep();
         number++)
      slug = base + "-" + std::to_string(number);
    store_->run(R"(INSERT INTO organizations
          SELECT max(max(id), coalesce((SELECT CAST(value AS INTEGER) FROM settings
                                        WHERE key='last_deleted_organization'), 0)) + 1, ?, ?, ?
          FROM organizations)",
                slug, valid, static_cast<std::int64_t>(unix_seconds()));
    return store_->organization(slug);
  });
}

Organization Registry::rename_organization(const std::string& slug, const std::string& name) {
  std::string valid = records::validate_organization_name(name);
  return store_->change([&] {
    store_->run("UPDATE organizations SET name=? WHERE slug=?", valid, slug);
    return store_->organization(slug);
  });
}

void Registry::delete_organization(const std::string& slug) {
  store_->change([&] {
    Organization organization = store_->organization(slug);
    if (organization.is_default()) throw Error("The default organization cannot be deleted");
    if (store_->ask("SELECT 1 FROM projects WHERE organization=?", organization.id).executeStep())
      throw Error("Move or delete the organization's projects first");
    store_->run("DELETE FROM organizations WHERE id=?", organization.id);
    // Whoever was let into this one must not find himself in a later one with its number.
    store_->run(R"(INSERT INTO settings VALUES('last_deleted_organization', ?1)
          ON CONFLICT(key) DO UPDATE SET value=max(CAST(value AS INTEGER), ?1))",
                organization.id);
  });
}

void Registry::transfer_project(const std::string& project, const std::string& slug) {
  store_->change([&] {
    if (!store_->run("UPDATE projects SET organization=? WHERE id=?", store_->organization(slug).id, project))
      throw Error("Project not found");
  });
}

std::optional<std::string> Registry::setting(const std::string& key) const {
  return store_->use([&]() -> std::optional<std::string> {
    auto row = store_->ask("SELECT value FROM settings WHERE key=?", key);
    if (!row.executeStep()) return {};
    return row.getColumn(0).getString();
  });
}

void Registry::set_setting(const std::string& key, const std::string& value) {
  store_->change([&] {
    store_->run("INSERT INTO settings VALUES(?1,?2) ON CONFLICT(key) DO UPDATE SET value=excluded.value", key,
                value);
  });
}

}  // namespace kivo::projects
