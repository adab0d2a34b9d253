#include "core/functions/tree.h"

#include <algorithm>
#include <set>

#include "common/failures.h"
#include "common/files.h"
#include "common/ids.h"
#include "common/print.h"
#include "common/utf8.h"
#include "core/functions/prepared.h"
#include "core/functions/source.h"
#include "core/functions/texts.h"

namespace kivo::functions {
namespace fs = std::filesystem;
namespace {

constexpr size_t largest_manifest = 128 << 10, largest_note = 16384, largest_settings = 4096;

constexpr const char* redeploy = "REDEPLOY_REQUIRED";

struct Names {
  const char *file, *pending;
};
Names names(Tree::Part part) {
  if (part == Tree::Part::settings) return {"settings.json", "settings.pending"};
  return {"manifest.json", "deployment.pending"};
}

bool is_file(const fs::path& path) {
  std::error_code error;
  return fs::is_regular_file(fs::symlink_status(path, error));
}

// Only a name that surely leads nowhere else.
std::optional<std::string> generation_of(const Json& entry) {
  const Json generation = json::member(entry, "generation");
  if (!generation.is_string() || !is_uuid(generation.get_ref<const std::string&>())) return std::nullopt;
  return generation.get<std::string>();
}

// For the day when the manifest is lost. Without room on the disk another start does it.
void note_entry(const fs::path& version, const Json& entry) {
  if (is_file(version / note_of_entry) || !fs::is_directory(version)) return;
  try {
    files::atomic_write(version / note_of_entry, json::to_text(entry));
  } catch (const Error&) {
  }
}

// What concerns the tree alone.
void hide_own_members(Json& entry) {
  for (const char* member : {"generation", "probe", "digest"}) entry.erase(member);
}

// An Error with this code says that a file isn't what it should be; others may go by themselves.
constexpr const char* damaged = "damaged";

std::optional<std::string> read_file(const fs::path& path, size_t largest, const char* invalid) {
  if (!fs::exists(fs::symlink_status(path))) return std::nullopt;
  if (!is_file(path) || fs::file_size(path) > largest) throw Error(invalid, damaged);
  return files::read_if_present(path, largest);  // a commit may take it away just now
}

std::optional<Settings> read_settings(const fs::path& path, const char* invalid) {
  const auto text = read_file(path, largest_settings, invalid);
  if (!text) return std::nullopt;
  try {
    return record::from_text<Settings>(*text);
  } catch (const std::exception&) {
    throw Error::because(invalid, damaged);
  }
}

std::optional<Json> read_manifest(const fs::path& path, const char* invalid) {
  const auto text = read_file(path, largest_manifest, invalid);
  if (!text) return std::nullopt;
  try {
    const Json manifest = json::parse(*text);
    const auto is_entry = [](const Json& entry) { return entry.is_object(); };
    if (manifest.is_object() && std::all_of(manifest.begin(), manifest.end(), is_entry)) return manifest;
  } catch (const std::exception&) {
  }
  throw Error(invalid, damaged);
}

template <class Read>
bool is_damaged(const fs::path& path, Read read, const char* invalid) {
  try {
    read(path, invalid);
    return false;
  } catch (const Error& error) {
    if (error.code() != damaged) throw;
    return true;
  }
}

// False if there is nothing that can't be read.
template <class Read>
bool set_aside_damaged(const fs::path& path, Read read, const char* invalid) {
  if (!is_damaged(path, read, invalid)) return false;
  print_line(path.string() + " is damaged; it is kept as " + files::set_aside(path));
  return true;
}

}  // namespace

Tree::Tree(fs::path project_directory) : folder_(project_directory / "studio" / "functions") {}

Json Tree::manifest() const {
  try {
    if (const auto manifest = read_manifest(folder_ / "manifest.json", "Invalid function manifest"))
      return *manifest;
  } catch (const Error& error) {
    if (error.code() != damaged) throw;
  }
  return noted_manifest();
}

Json Tree::noted_manifest() const {
  Json manifest = Json::object();
  std::error_code none;
  int left = 8 * most_functions;  // a backup may have brought any number of folders
  for (const auto& folder : fs::directory_iterator(folder_, none)) try {
      if (left-- == 0) break;
      const Json entry = json::parse(files::read(folder.path() / note_of_entry, largest_note));
      const std::string name = entry.at("slug");
      if (generation_of(entry) != folder.path().filename()) continue;
      const bool newer =
          !manifest.contains(name) || manifest[name].value("version", 0) < entry.value("version", 0);
      if (newer && (manifest.contains(name) || manifest.size() < most_functions)) manifest[name] = entry;
    } catch (const std::exception&) {  // no version's folder, or damaged as well
    }
  return manifest;
}

Json Tree::settled_manifest() const {
  try {
    const auto before = read_manifest(folder_ / "deployment.pending", "Invalid pending function deployment");
    if (before) return *before;
  } catch (const Error& error) {
    if (error.code() != damaged) throw;
  }
  return manifest();
}

Json Tree::list() const {
  Json list = Json::array();
  Json manifest = settled_manifest();
  for (auto& [name, entry] : manifest.items()) {
    const auto generation = generation_of(entry);
    if (!generation || !is_file(version(*generation) / prepared_record)) entry["status"] = redeploy;
    hide_own_members(entry);
    list.push_back(entry);
  }
  return list;
}

std::optional<Tree::Stored> Tree::find(const std::string& name) const {
  const Json manifest = settled_manifest();
  if (!manifest.contains(name)) return std::nullopt;
  Stored function = {manifest[name], {}};
  const auto generation = generation_of(function.record);
  if (!generation) throw Error("Invalid function generation");
  function.sources = version(*generation) / "source.json";
  hide_own_members(function.record);
  return function;
}

Settings Tree::settings() const {
  return read_settings(folder_ / "settings.json", "Invalid function settings").value_or(Settings());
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
      const Json digest = entry.value("digest", Json()), number = entry.value("version", Json());
      if (number.is_number_unsigned()) served.versions[name] = number;
      if (!digest.is_null() && digest != digest_of(version(*generation)))
        throw named_error("function_damaged");
      if (verify_prepared(version(*generation)))
        served.functions.push_back(
            {name, version(*generation),
             serving_program(entry.value("entrypoint_path", ""), entry.value("probe", ""))});
      else
        served.troubles[name] = sentence_of("never_prepared") + "; redeploy it";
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

void Tree::return_to_held() const {
  Json manifest = this->manifest();
  const Json held = noted_manifest();
  for (auto& [name, entry] : manifest.items()) {
    const Json before = held.value(name, Json());
    if (before.is_object() && generation_of(before) == generation_of(entry)) continue;
    if (before.is_object()) entry = before;
    entry["status"] = redeploy;
  }
  files::atomic_write(folder_ / "manifest.json", json::to_text(manifest));
}

void Tree::recover() const {
  if (!fs::is_directory(folder_)) return;
  set_aside_damaged(folder_ / "settings.pending", read_settings, "Invalid pending function settings");
  set_aside_damaged(folder_ / "settings.json", read_settings, "Invalid function settings");
  const bool lost = set_aside_damaged(folder_ / "manifest.json", read_manifest, "Invalid function manifest");
  const fs::path pending = folder_ / "deployment.pending";
  // Only then is the mark taken away, as a kill may come between.
  if (is_damaged(pending, read_manifest, "Invalid pending function deployment")) return_to_held();
  set_aside_damaged(pending, read_manifest, "Invalid pending function deployment");
  for (Part part : {Part::settings, Part::functions}) {
    const auto [file, pending] = names(part);
    if (!fs::exists(folder_ / pending)) continue;
    fs::rename(folder_ / pending, folder_ / file);
    files::flush_directory(folder_);
  }

  std::set<std::string> current;
  const Json manifest = this->manifest();
  for (const auto& [name, entry] : manifest.items())
    if (const auto generation = generation_of(entry)) {
      current.insert(*generation);
      note_entry(version(*generation), entry);
    }
  for (const auto& entry : fs::directory_iterator(folder_)) {
    const std::string name = entry.path().filename();
    const bool is_version = is_uuid(lower_case(name)) && fs::is_directory(entry.symlink_status());
    const bool is_draft = name.ends_with(".tmp") && entry.is_regular_file();  // of a write that was cut short
    if (is_version && !current.contains(name) && lost)
      fs::rename(entry, folder_ / ("lost-" + name));  // nobody knows any more whose source it holds
    else if ((is_version && !current.contains(name)) || is_draft)
      fs::remove_all(entry);
  }
}

}  // namespace kivo::functions
