#include "core/functions/source.h"

#include <algorithm>
#include <set>
#include <vector>

#include "common/crypto.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/text.h"
#include "common/utf8.h"

namespace kivo::functions {
namespace {

constexpr size_t largest_source = 8 << 20, most_files = 256;

const std::string& text(const Json& object, const char* member, const char* missing) {
  if (!object.is_object() || !object.contains(member) || !object[member].is_string()) throw Error(missing);
  return object[member].get_ref<const std::string&>();
}

// "a/./b//c" and "a/b/c" are one file.
std::vector<std::string> parts(std::string_view path) {
  std::vector<std::string> parts;
  for (std::string_view part : split(path, '/'))
    if (!part.empty() && part != ".") parts.emplace_back(part);
  return parts;
}

void check_files(const Json& files) {
  if (files.empty() || files.size() > most_files || json::to_text(files).size() > largest_source)
    throw Error("Function must contain 1–256 files and at most 8 MiB");
  std::set<std::vector<std::string>> names;
  for (const Json& file : files) {
    const std::string& name = text(file, "name", "Missing filename");
    validate_path(name);
    if (!names.insert(parts(name)).second) throw Error("Duplicate function filename");
    text(file, "content", "Missing file content");
  }
  for (const auto& name : names)  // a file can't be a folder as well
    for (size_t depth = 1; depth < name.size(); ++depth)
      if (names.contains({name.begin(), name.begin() + std::ptrdiff_t(depth)}))
        throw Error("Duplicate function filename");
}

bool has_file(const Json& files, const std::string& path) {
  return std::ranges::any_of(files, [&](const Json& file) { return file["name"] == path; });
}

// ------------------------------------------------------------------------------------ Addresses

// As a browser writes the path of a file: what has a meaning in an address, or none at all, as "%20".
std::string encoded(std::string_view segment) { return percent_encode(segment, "!$%&'()*+,-./:;=@[\\]_|~"); }

int dots(std::string_view segment) {
  int count = 0;
  const std::string small = lower_case(segment);
  for (std::string_view rest = small; !rest.empty(); ++count) {
    if (rest.starts_with('.'))
      rest.remove_prefix(1);
    else if (rest.starts_with("%2e"))
      rest.remove_prefix(3);
    else
      return 0;
  }
  return count;
}

// Where `target` leads from a file in `folder`, both below the uploaded files. Other targets, such as the
// names of packages, stay as they are.
std::string resolved(const std::vector<std::string>& folder, const std::string& target) {
  if (!target.starts_with("./") && !target.starts_with("../")) return target;
  std::string clean;
  for (char c : target.substr(0, target.find_first_of("?#")))
    if (c != '\t' && c != '\n' && c != '\r') clean += c == '\\' ? '/' : c;
  while (!clean.empty() && static_cast<unsigned char>(clean.back()) <= ' ') clean.pop_back();

  std::vector<std::string> path = {"user"};
  for (const std::string& part : folder) path.push_back(encoded(part));
  for (std::string_view rest = clean;;) {
    const size_t slash = rest.find('/');
    const std::string_view segment = rest.substr(0, slash);
    const bool last = slash == rest.npos;
    const int count = dots(segment);
    if (count == 2 && !path.empty()) path.pop_back();
    if (count != 1 && count != 2)
      path.push_back(encoded(segment));
    else if (last)
      path.emplace_back();
    if (last) break;
    rest.remove_prefix(slash + 1);
  }
  std::string found = ".";
  for (const std::string& part : path) found += "/" + part;
  if (!found.starts_with("./user/")) throw Error("Import map escapes uploaded source");
  return found;
}

Json rewritten(const Json& specifiers, const std::vector<std::string>& folder) {
  Json result = Json::object();
  for (const auto& [key, value] : specifiers.items()) {
    if (!value.is_string()) throw Error("Import map targets must be strings");
    result[resolved(folder, key)] = resolved(folder, value);
  }
  return result;
}

}  // namespace

void validate_name(std::string_view name) {
  const auto fits = [](unsigned char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-';
  };
  if (name.empty() || name.size() > 63 || name[0] < 'a' || name[0] > 'z' || name.ends_with('-') ||
      !std::ranges::all_of(name, fits))
    throw named_error("function_name",
                      ": it has lowercase letters, digits and hyphens, 63 at most, begins with a letter and "
                      "doesn't end with a hyphen");
}

void validate_path(std::string_view path) {
  const std::vector<std::string> names = parts(path);
  if (path.empty() || path.size() > 1023 || path[0] == '/' || path == "." || path.starts_with("./") ||
      path.find_first_of("\\:") != path.npos ||  // backups refuse such names
      std::ranges::any_of(path, [](unsigned char byte) { return byte < 0x20 || byte == 0x7f; }) ||
      names.empty() ||
      std::ranges::any_of(names, [](const auto& part) { return part == ".." || part.size() > 255; }))
    throw named_error("function_paths");
}

Source read_source(Json upload) {
  // A function's record, changed and sent back, has more members than an upload needs.
  static const std::set<std::string> known = {"name",
                                              "entrypoint_path",
                                              "files",
                                              "import_map_path",
                                              "verify_jwt",
                                              "id",
                                              "slug",
                                              "status",
                                              "version",
                                              "created_at",
                                              "updated_at",
                                              "import_map",
                                              "sourceHash",
                                              "source_hash",
                                              "expectedSourceHash"};
  Source source;
  source.name = text(upload, "name", "Missing function name");
  validate_name(source.name);
  if (source.name == "settings" || source.name == "secrets" || source.name == "logs")
    throw Error("A function can't be called " + source.name);
  source.entrypoint = text(upload, "entrypoint_path", "Missing entrypoint_path");
  validate_path(source.entrypoint);
  source.files = upload.contains("files") ? std::move(upload["files"]) : Json();
  if (!source.files.is_array()) throw Error("Missing function files");
  check_files(source.files);
  if (!has_file(source.files, source.entrypoint)) throw named_error("entrypoint_missing");
  if (const Json path = upload.value("import_map_path", Json()); !path.is_null()) {
    source.import_map = text(upload, "import_map_path", "import_map_path must be a file's name");
    validate_path(*source.import_map);
    if (!has_file(source.files, *source.import_map)) throw Error("Import map file is missing");
  }
  const Json verify = upload.value("verify_jwt", Json());
  if (!verify.is_null() && !verify.is_boolean()) throw Error("verify_jwt must be true or false");
  source.verify_jwt = verify != false;
  for (const auto& [member, value] : upload.items())
    if (!known.contains(member)) throw Error("Unknown member of a function: " + member);
  return source;
}

Json rewritten_import_map(Json map, const std::string& path) {
  if (map.is_null()) map = Json::object();
  if (!map.is_object()) throw Error("Invalid import map");
  std::vector<std::string> folder = parts(path);
  folder.pop_back();
  if (Json& imports = map["imports"]; imports.is_object()) imports = rewritten(imports, folder);
  if (Json& scopes = map["scopes"]; scopes.is_object()) {
    Json result = Json::object();
    for (const auto& [key, value] : scopes.items()) {
      if (!value.is_object()) throw Error("Invalid import map scope");
      result[resolved(folder, key)] = rewritten(value, folder);
    }
    scopes = std::move(result);
  }
  for (const char* member : {"imports", "scopes"})
    if (map[member].is_null()) map.erase(member);
  return map;
}

void lay_out(const Source& source, const std::filesystem::path& version) {
  const auto write = [&](const std::filesystem::path& path, const std::string& content) {
    files::private_dir(path.parent_path());
    files::write(files::private_file(path), content);
  };
  for (const Json& file : source.files) {
    write(version / "user" / file["name"].get<std::string>(), file["content"]);
    if (file["name"] != source.import_map.value_or("")) continue;
    const Json map =
        within("Invalid import map", [&] { return json::parse(file["content"].get<std::string>()); });
    write(version / "deno.json", json::to_text(rewritten_import_map(map, *source.import_map)));
  }
  write(version / "source.json", json::to_text(source.files));
}

}  // namespace kivo::functions
