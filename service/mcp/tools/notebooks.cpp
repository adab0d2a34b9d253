#include "service/mcp/tools/notebooks.h"

#include "common/clock.h"
#include "common/error.h"
#include "common/files.h"
#include "common/ids.h"
#include "common/utf8.h"

namespace kivo::mcp {
namespace fs = std::filesystem;
namespace {

constexpr size_t largest_store = 16 << 20, largest_notebook = 1 << 20, most_notebooks = 256, most_cells = 200;

fs::path store_file(const fs::path& project) {
  files::private_dir(project / "studio");
  return project / "studio" / "mcp-notebooks.json";
}

Json load(const fs::path& project) {
  const fs::path path = store_file(project);
  if (!fs::exists(path)) return Json::object();
  if (!fs::is_regular_file(fs::symlink_status(path)) || fs::file_size(path) > largest_store)
    throw Error("Invalid notebook store");
  Json store = json::parse(files::read(path, largest_store));
  if (!store.is_object()) throw Error("Invalid notebook store");
  return store;
}

void save(const fs::path& project, const Json& store) {
  const std::string text = json::to_text(store);
  if (text.size() > largest_store) throw Error("Notebook store exceeds 16 MiB");
  files::atomic_write(store_file(project), text);
}

const Json& find(const Json& store, const std::string& id) {
  const auto found = store.find(id);
  if (found == store.end()) throw Error("Notebook not found");
  return *found;
}

}  // namespace

Json Notebooks::list(const fs::path& project) {
  Lock lock(mutex_);
  const Json store = load(project);
  Json notebooks = Json::array();
  for (Json notebook : store) {
    notebook.erase("content");
    notebooks.push_back(std::move(notebook));
  }
  return notebooks;
}

Json Notebooks::get(const fs::path& project, const std::string& id) {
  Lock lock(mutex_);
  return find(load(project), id);
}

Json Notebooks::create(const fs::path& project, const std::string& name, const Json& description,
                       Json cells) {
  Lock lock(mutex_);
  Json store = load(project);
  if (store.size() >= most_notebooks) throw Error("Notebook limit reached");
  if (cells.size() > most_cells) throw Error("Notebook exceeds 200 cells");
  for (Json& cell : cells) cell["id"] = new_uuid();
  const std::string id = new_uuid(), time = time_text(unix_microseconds() / 1000 * 1000);
  const Json owner = {{"id", 1}, {"username", "admin"}};
  const Json notebook = {{"id", id},
                         {"name", std::string(trim(name))},
                         {"description", description},
                         {"favorite", false},
                         {"inserted_at", time},
                         {"updated_at", time},
                         {"owner", owner},
                         {"updated_by", owner},
                         {"content", {{"schema_version", 1}, {"cells", std::move(cells)}}}};
  if (json::to_text(notebook).size() > largest_notebook) throw Error("Notebook exceeds 1 MiB");
  store[id] = notebook;
  save(project, store);
  return notebook;
}

Json Notebooks::remove(const fs::path& project, const std::string& id) {
  Lock lock(mutex_);
  Json store = load(project);
  const Json removed = find(store, id);
  store.erase(id);
  save(project, store);
  return removed;
}

}  // namespace kivo::mcp
