#include "core/installation/registry.h"

#include <SQLiteCpp/VariadicBind.h>

#include <algorithm>
#include <map>

#include "common/async/writer.h"
#include "common/clock.h"
#include "common/error.h"
#include "common/files.h"
#include "common/mutex.h"
#include "common/print.h"
#include "common/record.h"
#include "common/sqlite.h"
#include "core/installation/data_directory.h"
#include "core/records/rules.h"

namespace kivo::installation {
namespace fs = std::filesystem;
namespace {

constexpr int version = 1;  // of the schema, by which a registry knows its own
constexpr const char* schema = R"(
CREATE TABLE organizations(id INTEGER PRIMARY KEY, slug TEXT NOT NULL UNIQUE, name TEXT NOT NULL,
                           created_at INTEGER NOT NULL);
CREATE TABLE projects(id TEXT PRIMARY KEY, document TEXT NOT NULL,
                      organization INTEGER NOT NULL REFERENCES organizations(id));
CREATE TABLE pending_updates(project TEXT PRIMARY KEY REFERENCES projects(id), previous TEXT NOT NULL,
                             next TEXT NOT NULL);
CREATE TABLE retired_secrets(reference TEXT PRIMARY KEY, project TEXT NOT NULL);
CREATE TABLE settings(key TEXT PRIMARY KEY, value TEXT NOT NULL);
INSERT INTO organizations VALUES(1, 'default', 'Default', unixepoch());
)";

void make_tables(SQLite::Database& database) {
  const int found = database.execAndGet("PRAGMA user_version").getInt();
  if (found > version) throw Error("This data directory was written by a newer version of Kivo Desktop");
  if (found == version) return;
  SQLite::Transaction all(database);
  database.exec(schema);
  database.exec("PRAGMA user_version=" + std::to_string(version));
  all.commit();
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
    make_tables(database);
    try {
      sqlite::keep_room(database);
    } catch (const Error&) {  // it may still have some
    }
    return database;
  });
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

// All that the registry holds, as it stands on the disk.
struct Contents {
  struct Entry {
    std::string id;
    std::int64_t organization;
    std::optional<Project> project;  // none where the entry is damaged
    std::string damage;
  };
  std::vector<Entry> projects;
  std::map<std::string, std::pair<std::string, std::string>> updates;  // previous and next, as written
  std::vector<Retired> retired;
  std::vector<Organization> organizations;
  std::map<std::string, std::string> settings;

  const Entry& entry(const std::string& id) const {
    records::validate_id(id);
    const auto found = std::ranges::find(projects, id, &Entry::id);
    if (found == projects.end()) throw Error("Project not found");
    return *found;
  }

  const Project& project(const std::string& id) const {
    const Entry& found = entry(id);
    if (!found.project) throw Error(found.damage);
    return *found.project;
  }

  std::optional<PendingUpdate> update(const std::string& project) const {
    const auto found = updates.find(project);
    if (found == updates.end()) return {};
    return PendingUpdate{record::from_text<Project>(found->second.first),
                         record::from_text<Project>(found->second.second)};
  }

  template <class Key>
  const Organization& organization(Key Organization::*member, const std::type_identity_t<Key>& key) const {
    const auto found = std::ranges::find(organizations, key, member);
    if (found == organizations.end()) throw Error("Organization not found");
    return *found;
  }
};

Contents::Entry read_entry(const std::string& id, const std::string& document, std::int64_t organization) {
  Contents::Entry entry{id, organization, {}, {}};
  try {
    Project project = record::from_text<Project>(document);
    if (project.id != id) throw Error("it names another project");
    entry.project = std::move(project);
  } catch (const Error& error) {
    entry.damage = Error("The registry's entry of project " + id + " is damaged: " + error.what()).message();
  }
  return entry;
}

Contents read_all(SQLite::Database& database) {
  Contents all;
  SQLite::Statement row(database, "SELECT id, document, organization FROM projects ORDER BY rowid");
  while (row.executeStep())
    all.projects.push_back(read_entry(row.getColumn(0), row.getColumn(1), row.getColumn(2).getInt64()));
  row = {database, "SELECT project, previous, next FROM pending_updates"};
  while (row.executeStep())
    all.updates[row.getColumn(0)] = {row.getColumn(1).getString(), row.getColumn(2).getString()};
  row = {database, "SELECT reference, project FROM retired_secrets"};
  while (row.executeStep()) all.retired.push_back({row.getColumn(0), row.getColumn(1)});
  row = {database, "SELECT id, slug, name, created_at FROM organizations ORDER BY name COLLATE NOCASE, id"};
  while (row.executeStep())
    all.organizations.push_back({.id = row.getColumn(0).getInt64(),
                                 .slug = row.getColumn(1),
                                 .name = row.getColumn(2),
                                 .created_at = static_cast<std::uint64_t>(row.getColumn(3).getInt64())});
  row = {database, "SELECT key, value FROM settings"};
  while (row.executeStep()) all.settings[row.getColumn(0)] = row.getColumn(1).getString();
  return all;
}

// Errors of the database get a sentence of ours; our own pass.
template <class Action>
auto told_as_ours(Action action) {
  try {
    return action();
  } catch (const SQLite::Exception& error) {
    throw Error("The project registry cannot be read or written: " + std::string(error.what()));
  }
}

}  // namespace

struct Registry::Store {
  fs::path data_directory;
  Fd lock;
  SQLite::Database database;  // the writer's alone
  Mutex mutex;                // over what follows
  std::shared_ptr<const Contents> contents GUARDED_BY(mutex);
  Writer writer{"registry"};

  Store(fs::path directory, Fd lock, SQLite::Database opened)
      : data_directory(std::move(directory)),
        lock(std::move(lock)),
        database(std::move(opened)),
        contents(std::make_shared<Contents>(told_as_ours([&] { return read_all(database); }))) {}

  std::shared_ptr<const Contents> now() {
    Lock guard(mutex);
    return contents;
  }

  // All or nothing, in the order of these calls. What everybody reads changes once it's on the disk.
  // `action` is run later, when the caller may be gone: it holds what it needs.
  template <class Action>
  auto change(Action action) {
    return writer.run([this, action = std::move(action)]() mutable {
      return told_as_ours([&] { return commit(action); });
    });
  }

  template <class Action>
  auto commit(Action& action) {
    SQLite::Transaction transaction(database);
    const auto publish = [&] {
      auto changed = std::make_shared<const Contents>(read_all(database));
      transaction.commit();
      Lock guard(mutex);
      contents = std::move(changed);
    };
    if constexpr (std::is_void_v<decltype(action())>) {
      action();
      publish();
    } else {
      auto result = action();
      publish();
      return result;
    }
  }

  // Rows that changed.
  template <class... Values>
  int run(const char* sql, const Values&... values) {
    return sqlite::run(database, sql, values...);
  }

  // For people who look into the folder. The registry's own word is what counts, so a copy
  // that can't be written stops nothing.
  void copy(const std::string& id) {
    const fs::path directory = data_directory / "projects" / id;
    try {
      if (fs::exists(directory))
        files::atomic_write(directory / "project.json", record::to_pretty_text(now()->project(id)));
    } catch (const std::exception& error) {
      print_line("Could not copy the settings of project " + id + " into its folder: " + error.what());
    }
  }

  // Lets `action` change the project as it then is.
  template <class Action>
  Task<> edit(const std::string& id, Action action) {
    return writer.run([this, id, action = std::move(action)]() mutable {
      told_as_ours([&] {
        auto write = [&] {
          Project project = now()->project(id);
          action(project);
          if (!run("UPDATE projects SET document=? WHERE id=?", record::to_text(project), id))
            throw Error("Project not found");
        };
        commit(write);
      });
      copy(id);
    });
  }

  void retire(const std::string& reference, const std::string& project) {
    if (!reference.empty()) run("INSERT OR REPLACE INTO retired_secrets VALUES(?,?)", reference, project);
  }

  void take_into_use(const std::string& reference) {
    run("DELETE FROM retired_secrets WHERE reference=?", reference);
  }
};

Registry::Registry(const fs::path& given) {
  const fs::path data_directory = fs::absolute(given);  // runtimes work elsewhere
  Fd lock = lock_data_directory(data_directory);
  store_.reset(new Store(data_directory, std::move(lock), open_database(data_directory)));
}

Registry::~Registry() = default;

const fs::path& Registry::data_directory() const { return store_->data_directory; }

fs::path Registry::project_directory(const std::string& project) const {
  if (!records::is_id(project)) throw Error("Invalid managed project directory");
  return store_->data_directory / "projects" / project;
}

// ------------------------------------------------------------------------------------------ Reading

std::vector<Project> Registry::list() const {
  std::vector<Project> projects;
  const auto contents = store_->now();
  for (const auto& entry : contents->projects)
    if (entry.project) projects.push_back(*entry.project);
  return projects;
}

std::vector<std::pair<Project, std::int64_t>> Registry::list_with_organizations() const {
  std::vector<std::pair<Project, std::int64_t>> projects;
  const auto contents = store_->now();
  for (const auto& entry : contents->projects)
    if (entry.project) projects.emplace_back(*entry.project, entry.organization);
  return projects;
}

std::vector<DamagedEntry> Registry::damaged() const {
  std::vector<DamagedEntry> entries;
  const auto contents = store_->now();
  for (const auto& entry : contents->projects)
    if (!entry.project && records::is_id(entry.id))
      entries.push_back({entry.id, entry.organization, entry.damage});
  return entries;
}

Project Registry::get(const std::string& project) const { return store_->now()->project(project); }

bool Registry::has(const std::string& project) const {
  const auto contents = store_->now();
  return std::ranges::count(contents->projects, project, &Contents::Entry::id) > 0;
}

std::int64_t Registry::organization_of(const std::string& project) const {
  return store_->now()->entry(project).organization;
}

std::optional<PendingUpdate> Registry::pending(const std::string& project) const {
  return store_->now()->update(project);
}

std::vector<Retired> Registry::retired(const std::optional<std::string>& project) const {
  std::vector<Retired> all = store_->now()->retired;
  if (project) std::erase_if(all, [&](const Retired& secrets) { return secrets.project != *project; });
  return all;
}

std::vector<Organization> Registry::organizations() const { return store_->now()->organizations; }

Organization Registry::organization(std::int64_t id) const {
  return store_->now()->organization(&Organization::id, id);
}

Organization Registry::organization(const std::string& slug) const {
  return store_->now()->organization(&Organization::slug, slug);
}

std::optional<std::string> Registry::setting(const std::string& key) const {
  const auto contents = store_->now();
  const auto found = contents->settings.find(key);
  return found == contents->settings.end() ? std::nullopt : std::optional(found->second);
}

// ------------------------------------------------------------------------------------------ Writing

Task<> Registry::add(Project project, std::int64_t organization) {
  return store_->writer.run([store = store_.get(), project = std::move(project), organization] {
    records::validate_id(project.id);
    told_as_ours([&] {
      sqlite::keep_room(store->database);
      auto insert = [&] {
        store->run("INSERT INTO projects(id, document, organization) VALUES(?,?,?)", project.id,
                   record::to_text(project), organization);
        store->take_into_use(project.credential_ref);
      };
      store->commit(insert);
    });
    store->copy(project.id);
  });
}

Task<> Registry::save(Project project) {
  const std::string id = project.id;
  return store_->edit(id, [project = std::move(project)](Project& stored) { stored = project; });
}

Task<> Registry::save_settings(Project project) {
  const std::string id = project.id;
  return store_->edit(id, [project = std::move(project)](Project& stored) {
    stored.name = project.name;
    stored.configuration_revision = project.configuration_revision;
    stored.site_url = project.site_url;
    stored.allowed_origins = project.allowed_origins;
    stored.auto_start = project.auto_start;
    stored.auth = project.auth;
    stored.public_api_url = project.public_api_url;
  });
}

Task<> Registry::set_state(const std::string& project, State state, std::optional<std::string> error) {
  return store_->edit(project, [state, error = std::move(error)](Project& stored) {
    stored.state = state;
    if (error) stored.last_error = error;
  });
}

Task<> Registry::remove(const std::string& project) {
  return store_->change([store = store_.get(), project] {
    const auto contents = store->now();
    store->retire(contents->project(project).credential_ref, project);
    if (const auto update = contents->update(project)) {
      store->retire(update->previous.credential_ref, project);
      store->retire(update->next.credential_ref, project);
    }
    store->run("DELETE FROM pending_updates WHERE project=?", project);
    store->run("DELETE FROM projects WHERE id=?", project);
  });
}

Task<> Registry::journal(PendingUpdate update) {
  return store_->change([store = store_.get(), update = std::move(update)] {
    store->run("INSERT OR REPLACE INTO pending_updates VALUES(?,?,?)", update.next.id,
               record::to_text(update.previous), record::to_text(update.next));
    store->take_into_use(update.next.credential_ref);
  });
}

Task<> Registry::complete_update(const std::string& project) {
  return store_->change([store = store_.get(), project] {
    const auto contents = store->now();
    const auto update = contents->update(project);
    if (!update) return;
    const std::string& used = contents->project(project).credential_ref;
    for (const Project& version : {update->previous, update->next})
      if (version.credential_ref != used) store->retire(version.credential_ref, project);
    store->run("DELETE FROM pending_updates WHERE project=?", project);
  });
}

Task<> Registry::retire(Retired secrets) {
  return store_->change([store = store_.get(), secrets = std::move(secrets)] {
    store->retire(secrets.reference, secrets.project);
  });
}

Task<> Registry::forget_retired(const std::string& reference) {
  return store_->change([store = store_.get(), reference] { store->take_into_use(reference); });
}

Task<Organization> Registry::create_organization(const std::string& name) {
  return store_->change([store = store_.get(), name] {
    const std::string valid = records::validate_organization_name(name), base = slug_of(valid);
    const auto contents = store->now();
    std::string slug = base;
    for (int number = 2; std::ranges::count(contents->organizations, slug, &Organization::slug); number++)
      slug = base + "-" + std::to_string(number);
    const std::uint64_t now = unix_seconds();
    store->run(R"(INSERT INTO organizations
          SELECT max(max(id), coalesce((SELECT CAST(value AS INTEGER) FROM settings
                                        WHERE key='last_deleted_organization'), 0)) + 1, ?, ?, ?
          FROM organizations)",
               slug, valid, static_cast<std::int64_t>(now));
    return Organization{store->database.getLastInsertRowid(), slug, valid, now};
  });
}

Task<Organization> Registry::rename_organization(const std::string& slug, const std::string& name) {
  return store_->change([store = store_.get(), slug, name] {
    Organization organization = store->now()->organization(&Organization::slug, slug);
    organization.name = records::validate_organization_name(name);
    store->run("UPDATE organizations SET name=? WHERE slug=?", organization.name, slug);
    return organization;
  });
}

Task<> Registry::delete_organization(const std::string& slug) {
  return store_->change([store = store_.get(), slug] {
    const auto contents = store->now();
    const Organization& organization = contents->organization(&Organization::slug, slug);
    if (organization.is_default()) throw Error("The default organization cannot be deleted");
    if (std::ranges::count(contents->projects, organization.id, &Contents::Entry::organization))
      throw Error("Move or delete the organization's projects first");
    store->run("DELETE FROM organizations WHERE id=?", organization.id);
    // Whoever was let into this one must not find himself in a later one with its number.
    store->run(R"(INSERT INTO settings VALUES('last_deleted_organization', ?1)
          ON CONFLICT(key) DO UPDATE SET value=max(CAST(value AS INTEGER), ?1))",
               organization.id);
  });
}

Task<> Registry::transfer_project(const std::string& project, const std::string& slug) {
  return store_->change([store = store_.get(), project, slug] {
    const std::int64_t organization = store->now()->organization(&Organization::slug, slug).id;
    if (!store->run("UPDATE projects SET organization=? WHERE id=?", organization, project))
      throw Error("Project not found");
  });
}

Task<> Registry::set_setting(const std::string& key, const std::string& value) {
  return store_->change([store = store_.get(), key, value] {
    store->run("INSERT INTO settings VALUES(?1,?2) ON CONFLICT(key) DO UPDATE SET value=excluded.value", key,
               value);
  });
}

}  // namespace kivo::installation
