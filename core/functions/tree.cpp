#include "core/functions/tree.h"

#include <set>

#include "common/error.h"
#include "common/files.h"
#include "common/ids.h"
#include "common/print.h"
#include "common/utf8.h"
#include "core/functions/prepared.h"
#include "core/functions/source.h"

namespace kivo::functions {
namespace fs = std::filesystem;
namespace {

constexpr size_t largest_manifest = 1 << 20, largest_settings = 4096, largest_source = 8 << 20;

struct Names {
  const char *file, *pending;
};
Names names(Tree::Part part) {
  if (part == Tree::Part::settings) return {"settings.json", "settings.pending"};
  return {"manifest.json", "deployment.pending"};
}

// Only a name that surely leads nowhere else.
std::optional<std::string> generation_of(const Json& entry) {
  const Json generation = entry.is_object() ? entry.value("generation", Json()) : Json();
  if (!generation.is_string() || !is_uuid(generation.get_ref<const std::string&>())) return std::nullopt;
  return generation.get<std::string>();
}

// What concerns the tree alone.
void hide_own_members(Json& entry) {
  for (const char* member : {"generation", "probe", "digest"}) entry.erase(member);
}

bool is_file(const fs::path& path) {
  std::error_code error;
  return fs::is_regular_file(fs::symlink_status(path, error));
}

Settings read_settings(const fs::path& path, const char* invalid) {
  try {
    if (!is_file(path)) throw Error("It is no file");
    return record::from_text<Settings>(files::read(path, largest_settings));
  } catch (const std::exception&) {
    throw Error::because(invalid);
  }
}

// Functions are off then, and can be switched on again.
void set_aside_damaged(const fs::path& settings) {
  if (!fs::exists(fs::symlink_status(settings))) return;
  try {
    read_settings(settings, "Invalid function settings");
  } catch (const Error&) {
    print_line(settings.string() + " is damaged; it is kept as settings.damaged");
    fs::rename(settings, settings.parent_path() / "settings.damaged");
  }
}

}  // namespace

Tree::Tree(fs::path project_directory) : folder_(project_directory / "studio" / "functions") {}

std::optional<Json> Tree::read_manifest(const char* file, const char* invalid) const {
  const fs::path path = folder_ / file;
  if (!fs::exists(path)) return std::nullopt;
  if (!is_file(path) || fs::file_size(path) > largest_manifest) throw Error(invalid);
  const auto text = files::read_if_present(path, largest_manifest);  // a commit may take it away just now
  if (!text) return std::nullopt;
  Json manifest = within(invalid, [&] { return json::parse(*text); });
  if (!manifest.is_object()) throw Error(invalid);
  return manifest;
}

Json Tree::manifest() const {
  return read_manifest("manifest.json", "Invalid function manifest").value_or(Json::object());
}

Json Tree::settled_manifest() const {
  const auto before = read_manifest("deployment.pending", "Invalid pending function deployment");
  return before ? *before : manifest();
}

Json Tree::list() const {
  Json list = Json::array();
  Json manifest = settled_manifest();
  for (auto& [name, entry] : manifest.items()) {
    if (!entry.is_object()) throw Error("Invalid function manifest");
    const auto generation = generation_of(entry);
    if (!generation || !is_file(version(*generation) / prepared_record))
      entry["status"] = "REDEPLOY_REQUIRED";
    hide_own_members(entry);
    list.push_back(entry);
  }
  return list;
}

Json Tree::get(const std::string& name) const {
  const Json manifest = settled_manifest();
  if (!manifest.contains(name)) throw Error("Function not found");
  Json function = manifest[name];
  const auto generation = generation_of(function);
  if (!generation) throw Error("Invalid function generation");
  const fs::path source = version(*generation) / "source.json";
  if (!is_file(source) || fs::file_size(source) > largest_source)
    throw Error("Invalid function source archive");
  function["files"] = json::parse(files::read(source, largest_source));
  hide_own_members(function);
  return function;
}

Settings Tree::settings() const {
  const fs::path path = folder_ / "settings.json";
  if (!fs::exists(fs::symlink_status(path))) return {};
  return read_settings(path, "Invalid function settings");
}

Served Tree::served() const {
  Served served;
  const Json manifest = this->manifest();
  for (const auto& [name, entry] : manifest.items()) {
    served.wants_token[name] = !entry.is_object() || entry.value("verify_jwt", Json()) != false;
    try {
      validate_name(name);
      const auto generation = generation_of(entry);
      if (!generation) throw Error("Invalid function generation");
      const Json digest = entry.value("digest", Json());
      if (!digest.is_null() && digest != digest_of(version(*generation)))
        throw Error("Damaged prepared dependency; redeploy the function");
      if (verify_prepared(version(*generation)))
        served.functions.push_back({name, version(*generation)});
      else
        served.troubles[name] = "This function was never prepared; redeploy it";
    } catch (const std::exception&) {
      served.troubles[name] = Error::current().message();
    }
  }
  if (!fs::exists(fs::symlink_status(folder_ / "deployment.pending"))) return served;
  served.probes.emplace();
  for (const auto& [name, entry] : manifest.items())
    if (entry.is_object() && entry.value("probe", Json()).is_string())
      (*served.probes)[name] = entry["probe"];
  return served;
}

void Tree::begin(Part part, const Json& next) {
  const auto [file, pending] = names(part);
  const Json before = part == Part::settings ? record::to_json(settings()) : manifest();
  files::private_dir(folder_);
  files::atomic_write(folder_ / pending, json::to_text(before));
  files::atomic_write(folder_ / file, json::to_text(next));
}

void Tree::commit(Part part) {
  fs::remove(folder_ / names(part).pending);
  files::flush_directory(folder_);
}

void Tree::recover() const {
  if (!fs::is_directory(folder_)) return;
  const auto put_back = [&](Part part) {
    const auto [file, pending] = names(part);
    fs::rename(folder_ / pending, folder_ / file);
    files::flush_directory(folder_);
  };
  if (fs::exists(fs::symlink_status(folder_ / "settings.pending"))) {
    read_settings(folder_ / "settings.pending", "Invalid pending function settings");
    put_back(Part::settings);
  }
  set_aside_damaged(folder_ / "settings.json");
  if (fs::exists(fs::symlink_status(folder_ / "deployment.pending"))) {
    read_manifest("deployment.pending", "Invalid pending function deployment");
    put_back(Part::functions);
  }

  std::set<std::string> current;
  const Json manifest = this->manifest();
  for (const auto& [name, entry] : manifest.items())
    if (const auto generation = generation_of(entry)) current.insert(*generation);
  for (const auto& entry : fs::directory_iterator(folder_)) {
    const std::string name = entry.path().filename();
    const bool is_version = is_uuid(lower_case(name)) && fs::is_directory(entry.symlink_status());
    const bool is_draft = name.ends_with(".tmp") && entry.is_regular_file();  // of a write that was cut short
    if ((is_version && !current.contains(name)) || is_draft) fs::remove_all(entry);
  }
}

}  // namespace kivo::functions
