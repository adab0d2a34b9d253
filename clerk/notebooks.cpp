#include "clerk/notebooks.h"

#include "clerk/project_folder.h"
#include "common/clock.h"
#include "common/error.h"
#include "common/files.h"
#include "common/ids.h"
#include "common/utf8.h"

namespace kivo::clerk {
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

Json list(const Json& store) {
  Json notebooks = Json::array();
  for (Json notebook : store) {
    notebook.erase("content");
    notebooks.push_back(std::move(notebook));
  }
  return notebooks;
}

// Of what an assistant wants to keep: {"name":…,"description":…,"cells":[…]}.
Json create(Json& store, const Json& wanted) {
  Json cells = wanted.at("cells");
  if (store.size() >= most_notebooks) throw Error("Notebook limit reached");
  if (cells.size() > most_cells) throw Error("Notebook exceeds 200 cells");
  for (Json& cell : cells) cell["id"] = new_uuid();
  const std::string id = new_uuid(), time = time_text(unix_microseconds() / 1000 * 1000);
  const Json owner = {{"id", 1}, {"username", "admin"}};
  const Json notebook = {{"id", id},
                         {"name", std::string(trim(wanted.at("name").get_ref<const std::string&>()))},
                         {"description", wanted.at("description")},
                         {"favorite", false},
                         {"inserted_at", time},
                         {"updated_at", time},
                         {"owner", owner},
                         {"updated_by", owner},
                         {"content", {{"schema_version", 1}, {"cells", std::move(cells)}}}};
  if (json::to_text(notebook).size() > largest_notebook) throw Error("Notebook exceeds 1 MiB");
  return store[id] = notebook;
}

// Those that a backup has brought may be of any length.
Reply<Notebooks> shown(const Json& value) {
  std::string text = json::to_text(value);
  if (text.size() > largest_notebook) throw Error("Notebook exceeds 1 MiB");
  return {{}, std::move(text)};
}

}  // namespace

Reply<Notebooks> serve_notebooks(const Notebooks& question, const std::string& text) {
  const Fd taken = take_folder(question.project);
  Json store = load(question.project), answer;
  switch (question.wish) {
    case Wish::list:
      return shown(list(store));
    case Wish::get:
      return shown(find(store, question.id));
    case Wish::create:
      answer = create(store, json::parse(text));
      break;
    case Wish::remove:
      answer = find(store, question.id);
      store.erase(question.id);
      break;
  }
  save(question.project, store);
  return {{}, json::to_text(answer)};
}

}  // namespace kivo::clerk
