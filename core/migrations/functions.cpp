/*
 * Checks the sources of an edge function, sends them as one multipart form and keeps what
 * identifies the deployed version. check_function() must come first: deploy_function() puts the
 * name into a URL unescaped and reads the files with at(), relying on their names and contents
 * being there. is_same_version() later compares the kept members with what the platform lists.
 */
#include "core/migrations/functions.h"

#include <algorithm>

#include "common/error.h"
#include "common/ids.h"
#include "core/functions/source.h"

namespace kivo::migrations {
namespace {

constexpr std::size_t most_files = 128, largest_source = 8 << 20;
constexpr const char* same_members[] = {"id", "version", "verify_jwt"};

using hosted::text_of;

Json member(const Json& object, const char* name) {
  return object.is_object() ? object.value(name, Json()) : Json();
}

// A form as browsers send it. Its values may hold anything but the boundary.
class Form {
 public:
  // `head` may bring further header lines, as add_file() does with the content type. Each part
  // ends with a line break, so the next boundary, also the closing one, starts on a line of its
  // own.
  void add(const std::string& head, const std::string& value) {
    body_ += "--" + boundary_ + "\r\nContent-Disposition: form-data; " + head + "\r\n\r\n" + value + "\r\n";
  }
  void add_file(const std::string& path, const std::string& content) {
    std::string quoted;
    // A quotation mark would end the file name early, so a"b goes out as a%22b. check_function()
    // refuses paths that already contain %22, since the two couldn't be told apart.
    for (const char sign : path) quoted += sign == '"' ? "%22" : std::string(1, sign);
    add("name=\"file\"; filename=\"" + quoted + "\"\r\nContent-Type: text/plain", content);
  }
  std::string type() const { return "multipart/form-data; boundary=" + boundary_; }
  // Moves the text out of the form, so it can be taken only once.
  std::string body() && { return std::move(body_) + "--" + boundary_ + "--\r\n"; }

 private:
  std::string boundary_ = "kivo-" + new_uuid(), body_;
};

}  // namespace

void check_function(const std::string& name, const Json& function) {
  const auto fits = [](char sign) {
    return (sign >= 'a' && sign <= 'z') || (sign >= '0' && sign <= '9') || sign == '-';
  };
  if (name.empty() || name.size() > 63 || !std::ranges::all_of(name, fits))
    throw Error("Invalid hosted function name");
  const Json files = member(function, "files");
  if (!files.is_array()) throw Error("Function sources unavailable");
  if (files.empty() || files.size() > most_files) throw Error("Unsupported function source count");
  std::size_t size = 0;
  for (const Json& file : files) {
    const auto path = text_of(file, "name"), content = text_of(file, "content");
    if (!path) throw Error("Function file name missing");
    within("Invalid function source path", [&] {
      functions::validate_path(*path);
      if (path->find("%22") != path->npos) throw Error("It would arrive as a quotation mark");
    });
    if (!content) throw Error("Function source text unavailable");
    // Only contents count, in bytes: exactly 8388608 still pass, one more is refused.
    size += content->size();
    if (size > largest_source) throw Error("Function source exceeds 8 MiB");
  }
}

Task<Json> deploy_function(hosted::ManagementClient client, std::string project_ref, std::string name,
                           Json function) {
  Json metadata = {{"name", name},
                   {"entrypoint_path", member(function, "entrypoint_path")},
                   {"verify_jwt", member(function, "verify_jwt")}};
  if (const std::string map = text_of(function, "import_map_path").value_or(""); !map.empty())
    metadata["import_map_path"] = map;
  Form form;
  form.add("name=\"metadata\"", json::to_text(metadata));
  for (const Json& file : function.at("files")) form.add_file(file.at("name"), file.at("content"));

  Json answer;
  try {
    const std::string type = form.type();
    answer = co_await client.upload("/projects/" + project_ref + "/functions/deploy?slug=" + name, type,
                                    std::move(form).body());
  } catch (const Error& error) {
    // The request may have reached the platform, and sending it again could deploy another
    // version. Other errors pass through unchanged.
    if (error.code() != "unanswered") throw;
    throw Error("Function deployment interrupted; inspect its hosted outcome before retrying");
  }
  // The platform has already answered the upload, so the function may be there even when this
  // throws.
  if (text_of(answer, "slug") != name || text_of(answer, "status") != "ACTIVE" ||
      member(answer, "verify_jwt") != member(function, "verify_jwt"))
    throw Error("Hosted deployment metadata does not match the reviewed function");
  Json deployed = {{"slug", name}};
  for (const char* same : same_members) deployed[same] = member(answer, same);
  co_return deployed;
}

// The slug isn't compared, so the caller must pair the two. A member missing on both sides is null
// on both and counts as equal.
bool is_same_version(const Json& listed, const Json& deployed) {
  return std::ranges::all_of(
      same_members, [&](const char* same) { return member(listed, same) == member(deployed, same); });
}

}  // namespace kivo::migrations
