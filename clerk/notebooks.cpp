#include "clerk/notebooks.h"

#include "clerk/entries.h"
#include "clerk/project_folder.h"
#include "common/clock.h"
#include "common/error.h"
#include "common/files.h"
#include "common/ids.h"
#include "common/text.h"
#include "common/utf8.h"

namespace kivo::clerk {
namespace fs = std::filesystem;
namespace {

constexpr size_t largest_store = 16 << 20, largest_notebook = 1 << 20, most_notebooks = 256, most_cells = 200;

struct Known {
  Entries notebooks;
  std::optional<Mark> mark;  // of the file that holds just these
  Texts texts;
};

Known& known(const fs::path& file) {
  static Known known;
  const auto now = mark_of(file);
  if (now && known.mark == now) return known;
  known = {};
  if (!now) return known;
  if (!fs::is_regular_file(fs::symlink_status(file)) || fs::file_size(file) > largest_store)
    throw Error("Invalid notebook store");
  Json store = json::parse(files::read(file, largest_store));
  if (!store.is_object()) throw Error("Invalid notebook store");
  for (auto& [id, notebook] : store.get_ref<Json::object_t&>()) known.notebooks[id] = std::move(notebook);
  known.mark = now;
  return known;
}

void save(const fs::path& file, Known& known) {
  std::string text;
  add_text(text, known.notebooks, known.texts, "");
  if (text.size() > largest_store) throw Error("Notebook store exceeds 16 MiB");
  files::private_dir(file.parent_path());
  files::atomic_write(file, text);
  known.mark = mark_of(file);
}

const Json& find(const Entries& notebooks, const std::string& id) {
  const auto found = notebooks.find(id);
  if (found == notebooks.end()) throw Error("Notebook not found");
  return found->second;
}

// With the beginning of long names and descriptions, so that there is room for all.
Json list(const Entries& notebooks) {
  constexpr size_t most = 500;
  Json all = Json::array();
  for (const auto& [id, notebook] : notebooks)
    for (Json& value : all.emplace_back(summary_of(notebook))) {
      auto* text = value.get_ptr<std::string*>();
      if (!text || text->size() <= most) continue;
      size_t end = most;
      while (!starts_character(*text, end)) --end;
      text->replace(end, text->npos, "…");
    }
  return all;
}

// Of what an assistant wants to keep: {"name":…,"description":…,"cells":[…]}.
Json create(Entries& notebooks, const Json& wanted) {
  Json cells = wanted.at("cells");
  if (notebooks.size() >= most_notebooks) throw Error("Notebook limit reached");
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
  return notebooks[id] = notebook;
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
  const fs::path file = fs::path(question.project) / "studio/mcp-notebooks.json";
  Known& kept = known(file);
  Entries& notebooks = kept.notebooks;
  if (question.wish == Wish::list) return shown(list(notebooks));
  if (question.wish == Wish::get) return shown(find(notebooks, question.id));

  kept.mark.reset();  // until the change is there, too
  Json changed;
  if (question.wish == Wish::create) {
    changed = create(notebooks, json::parse(text));
  } else {
    changed = find(notebooks, question.id);
    notebooks.erase(question.id);
  }
  save(file, kept);
  return {{}, json::to_text(changed)};
}

}  // namespace kivo::clerk
