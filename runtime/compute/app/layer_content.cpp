/*
 * Fills a layer's directory with the base's blobs, which are linked in, with new blobs for the
 * app's code and variables, and with a changed copy of the base's fs.json. Tree holds the parsed
 * fs.json; add_code and configure change its entries and count in grown_ how much the file sizes
 * changed, and text() adds that to the total. write_layer links the base's blobs first, so that
 * later steps find what is already there, and writes fs.json last, once nothing changes the tree
 * any more.
 */
#include "runtime/compute/app/layer_content.h"

#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/json.h"
#include "common/text.h"
#include "runtime/compute/app/blob.h"

namespace kivo::compute {
namespace {

namespace fs = std::filesystem;

constexpr unsigned type_bits = 0170000, directory = 0040000, file = 0100000, link = 0120000;
constexpr std::int64_t mtime = 1'700'000'000;
constexpr size_t largest_configuration = 16 << 20;

// An entry of the tree is a list of these.
enum Field { name, size, time, mode, user, group, contents, fields };

// Anything but an integer that fits counts as 0: a missing size, a string, 1.5 or 2^63.
std::int64_t integer(const Json& value) {
  if (value.is_number_unsigned())
    return value.get<std::uint64_t>() <= INT64_MAX ? value.get<std::int64_t>() : 0;
  return value.is_number_integer() ? value.get<std::int64_t>() : 0;
}

bool is_entry(const Json& value) { return value.is_array() && value.size() == fields; }

// Indexes without a look at the shape, so the entry must have passed is_entry, as those from
// find() have.
bool is_directory(const Json& entry) {
  return entry[mode].is_number_unsigned() && (entry[mode].get<std::uint64_t>() & type_bits) == directory &&
         entry[contents].is_array();
}

// The pointer leads into the array and is void once something is pushed to that array. Entries of
// another shape are passed over.
Json* find(Json& entries, const std::string& wanted) {
  for (Json& entry : entries)
    if (is_entry(entry) && entry[name] == wanted) return &entry;
  return nullptr;
}

class Tree {
 public:
  explicit Tree(const std::string& text) {
    try {
      description_ = json::parse(text);
    } catch (const Error& error) {
      throw Error(std::string("the base fs.json is not JSON: ") + error.what());
    }
    if (!description_.is_object() || !json::identical(description_.value("version", Json()), 3))
      throw Error("the base fs.json is not of version 3");
    if (!description_.value("fsroot", Json()).is_array()) throw Error("the base fs.json has no fsroot");
  }

  Json& root() { return description_["fsroot"]; }
  void grow(std::int64_t by) { grown_ += by; }

  void add_code(const CodeTree& code) {
    Json& app = directory_in(root(), "app", 0755, "/app");
    for (const auto& [path, entry] : code) {
      // For the path {"src", "a.ts"} this goes from /app to src, which is made if need be, and
      // puts a.ts there. `app` stays valid, since the loop adds only to arrays below the root's. A
      // path must not be empty.
      Json* entries = &app;
      for (size_t i = 0; i + 1 < path.size(); ++i)
        entries = &directory_in(*entries, path[i], 0755, "/" + path[i]);
      // The permissions count only for a directory that is made here; one that exists already
      // keeps its mode.
      if (auto* made = std::get_if<CodeDirectory>(&entry))
        directory_in(*entries, path.back(), made->permissions, "/" + path.back());
      else if (auto* text = std::get_if<CodeLink>(&entry))
        put(*entries, path, std::int64_t(text->target.size()), link | 0777, text->target);
      else if (auto* code_file = std::get_if<CodeFile>(&entry))
        put(*entries, path, std::int64_t(code_file->size), file | code_file->permissions,
            blob_name(code_file->digest));
    }
  }

  std::string text() {
    // Call this once, after the last change: it stores the new total, so a second call would add
    // grown_ again.
    description_["size"] = integer(description_.value("size", Json())) + grown_;
    return json::to_text(description_);
  }

 private:
  // The entries of a directory, which is made if it is missing.
  static Json& directory_in(Json& entries, const std::string& wanted, unsigned permissions,
                            const std::string& shown) {
    Json* found = find(entries, wanted);
    if (!found) {
      entries.push_back({wanted, 0, mtime, directory | permissions, 0, 0, Json::array()});
      // Taken only after the push, which may move the array's elements.
      found = &entries.back();
    }
    if (!is_directory(*found)) throw Error(shown + " of the base is not a directory");
    return (*found)[contents];
  }

  void put(Json& entries, const std::vector<std::string>& path, std::int64_t new_size, unsigned new_mode,
           const std::string& content) {
    Json entry = {path.back(), new_size, mtime, new_mode, 0, 0, content};
    Json* old = find(entries, path.back());
    // A file of 300 bytes in place of one of 100 adds 200; without an old entry all 300 count.
    grow(new_size - (old ? integer((*old)[size]) : 0));
    if (!old)
      entries.push_back(std::move(entry));
    else if (is_directory(*old))
      throw Error("/app/" + joined(path) + " is a directory in the base");
    else
      *old = std::move(entry);
  }

  Json description_;
  std::int64_t grown_ = 0;
};

void link_blobs(const fs::path& from, const fs::path& to) {
  std::error_code error;
  fs::directory_iterator blobs(from, error);
  if (error) throw Error::system(from.string(), error.value());
  bool can_link = true;
  for (const auto& blob : blobs) {
    if (!blob.is_regular_file() || blob.is_symlink()) continue;
    const fs::path target = to / blob.path().filename();
    // The first link that fails, as between two file systems, turns linking off: this blob and
    // those after it are copied.
    if (can_link) fs::create_hard_link(blob, target, error);
    if (can_link && !error) continue;
    can_link = false;
    fs::copy_file(blob, target, error);
    if (error) throw Error::system("cannot copy " + blob.path().string(), error.value());
  }
}

// A blob is named after its content, so one that exists has the same bytes and counts as nothing
// written. It may also be a hard link to the base's own file, which must not be overwritten.
std::uint64_t add_blob(const fs::path& blobs, const std::string& blob, std::string_view content) {
  const fs::path path = blobs / blob;
  return fs::exists(path) ? 0 : write_blob(path, content);
}

// A prepared function starts without the network, and only with what was prepared.
void keep_to_the_cache(std::string& configuration) {
  constexpr std::string_view plain = " --config /app/deno.json ", strict = " --cached-only --frozen";
  if (!is_utf8(configuration)) throw Error("invalid Deno launcher configuration");
  size_t at = configuration.find(plain);
  if (at == configuration.npos) throw Error("unrecognized Deno launcher");
  // The search goes on at the last character of the match, as its space may also begin the next
  // one: with 23 characters inserted before a match of 25, that is at + 47.
  for (; at != configuration.npos; at = configuration.find(plain, at + strict.size() + plain.size() - 1))
    configuration.insert(at, strict);
}

// Adds the variables to the configuration that the app's first program reads.
std::uint64_t configure(Tree& tree, const services::Environment& environment, const fs::path& base,
                        const fs::path& blobs) {
  Json* folder = find(tree.root(), ".kivo");
  if (folder && !is_directory(*folder)) throw Error("/.kivo of the base is not a directory");
  Json* entry = folder ? find((*folder)[contents], "config") : nullptr;
  if (!entry) throw Error("the base filesystem has no /.kivo/config");
  if (!(*entry)[contents].is_string()) throw Error("the base's /.kivo/config is not a whole file");
  const std::string old = (*entry)[contents];
  if (!is_blob_name(old)) throw Error("the base's /.kivo/config has a bad blob name");

  std::string text;
  read_blob(base / "blobs" / old, [&](std::string_view piece) {
    text += piece;
    if (text.size() > largest_configuration) throw Error("the base's /.kivo/config is too large");
  });
  for (const auto& [variable, value] : environment)
    if (variable == only_cached && value == "1") keep_to_the_cache(text);
  // Otherwise the first export would be joined to the file's last line.
  if (!text.empty() && !text.ends_with('\n')) text += '\n';
  text += exports(environment);

  const std::string blob = blob_name(crypto::sha256(text));
  // Needs the old size, which the next line replaces.
  tree.grow(std::int64_t(text.size()) - integer((*entry)[size]));
  (*entry)[size] = text.size();
  (*entry)[contents] = blob;
  return add_blob(blobs, blob, text);
}

}  // namespace

std::uint64_t write_layer(const fs::path& layer, const LayerPlan& plan, const std::string& description,
                          const CodeTree& code) {
  const fs::path blobs = layer / "blobs";
  files::private_dir(blobs);
  link_blobs(plan.base / "blobs", blobs);
  Tree tree(description);
  if (plan.code) tree.add_code(code);
  std::uint64_t written = 0;
  if (!plan.environment.empty()) written += configure(tree, plan.environment, plan.base, blobs);
  for (const auto& [path, entry] : code)
    if (auto* code_file = std::get_if<CodeFile>(&entry)) {
      const std::string blob = blob_name(code_file->digest);
      // Also skips the second of two files with the same content, whose entries then share one
      // blob.
      if (!fs::exists(blobs / blob)) written += write_blob(blobs / blob, code_file->content());
    }
  const std::string text = tree.text();
  const Fd made = files::private_file(layer / "fs.json");
  files::write(made, text);
  return written + text.size();
}

}  // namespace kivo::compute
