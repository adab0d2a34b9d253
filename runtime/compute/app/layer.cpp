/*
 * Finds or builds the directory for an app's file system, named by a digest of its inputs.
 * prepare_layer reads base and code, computes the key and looks for a complete layer with it. If
 * there is none, build() fills a staging directory and renames it into place. A lock on the
 * layer's `.lock` file marks it as used, and sweep() clears away layers whose lock it can take,
 * along with leftovers of earlier runs.
 */
#include "runtime/compute/app/layer.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cctype>
#include <chrono>
#include <set>

#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/json.h"
#include "runtime/compute/app/layer_content.h"

namespace kivo::compute {
namespace {

namespace fs = std::filesystem;

constexpr size_t largest_description = 1 << 30;
constexpr std::int64_t abandoned_after = 6 * 3600;  // seconds

void check(const services::Environment& environment) {
  std::set<std::string> seen;
  for (const auto& [name, value] : environment) {
    // Names go into the export lines without quotes, so they are limited to ASCII letters, digits
    // and underscores: "A_1" passes, "1A" doesn't.
    auto is_letter = [](unsigned char c) { return c < 128 && (std::isalnum(c) || c == '_'); };
    if (name.empty() || !std::all_of(name.begin(), name.end(), is_letter) ||
        std::isdigit(static_cast<unsigned char>(name[0])))
      throw Error(json::to_text(name) + " is not an environment variable name");
    if (value.find('\0') != value.npos) throw Error("the value of " + name + " has a NUL byte");
    if (!seen.insert(name).second) throw Error(name + " is set twice");
  }
}

// Digests texts and numbers so that no two lists of them look alike.
class Key {
 public:
  Key& bytes(std::string_view bytes) {
    digest_.add(bytes);
    return *this;
  }
  template <class Number>
  Key& number(Number value) {
    char little[sizeof value];
    // Lowest byte first on any machine: 2 in four bytes is 02 00 00 00.
    for (char& byte : little) {
      byte = char(value);
      value = Number(std::uint64_t(value) >> 8);
    }
    return bytes({little, sizeof little});
  }
  // With the length in front, "ab", "c" and "a", "bc" give different digests.
  Key& text(std::string_view text) { return number(std::uint64_t(text.size())).bytes(text); }
  // 32 hex digits are the first 16 bytes of the digest.
  std::string finish() { return crypto::to_hex(digest_.finish()).substr(0, 32); }

 private:
  crypto::Sha256 digest_;
};

std::string key_of(const LayerPlan& plan, const std::string& description, const CodeTree& code) {
  Key key;
  // The key sees the inputs but not how write_layer uses them. When its output for the same inputs
  // changes, another number here keeps old layers from being found.
  key.bytes("kivo-compute-layer").number(std::uint32_t(2)).bytes(crypto::sha256(description));
  // Tells an empty code directory from no code at all, as the tree is empty for both.
  key.number(std::uint8_t(plan.code ? 1 : 0));
  for (const auto& [path, entry] : code) {
    key.text(joined(path));
    if (auto* directory = std::get_if<CodeDirectory>(&entry))
      key.bytes("d").number(std::uint32_t(directory->permissions));
    else if (auto* file = std::get_if<CodeFile>(&entry))
      key.bytes("f").number(std::uint32_t(file->permissions)).bytes(file->digest);
    else
      key.bytes("l").text(std::get<CodeLink>(entry).target);
  }
  key.number(std::uint64_t(plan.environment.size()));
  for (const auto& [name, value] : plan.environment) key.text(name).text(value);
  return key.finish();
}

// Whether the path still names the file that was opened, and not a newer one.
bool is_current(const Fd& opened, const fs::path& path) {
  // Device and inode together identify a file, whatever it is called by now.
  struct stat ours, named;
  return fstat(opened.get(), &ours) == 0 && stat(path.c_str(), &named) == 0 && ours.st_dev == named.st_dev &&
         ours.st_ino == named.st_ino;
}

// The lock of a complete layer; none if there isn't one.
Fd open_layer(const fs::path& layer) {
  const fs::path path = layer / ".lock";
  while (true) {
    Fd lock(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!lock && errno == ENOENT) return {};
    if (!lock) throw Error::system("cannot open " + path.string());
    files::lock(lock, files::Lock::shared);
    // Between open and lock the layer may have been moved away, and the lock would then guard a
    // dead directory. The next round finds the new layer or none.
    if (!is_current(lock, path)) continue;
    std::error_code error;
    // A lock without a description belongs to a layer that is half removed.
    if (!fs::is_regular_file(layer / "fs.json", error)) return {};
    return lock;
  }
}

std::string mark(const char* kind) {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::string(kind) + std::to_string(getpid()) + "-" +
         std::to_string(std::chrono::duration_cast<std::chrono::nanoseconds>(now).count());
}

// Out of the way first, in one step, so that nobody finds half of it.
void remove_layer(const fs::path& layer) {
  // Keeps two removals of one process apart even if they get the same time.
  static std::atomic<unsigned> count = 0;
  const fs::path dead = layer.parent_path() / (mark(".dead-") + "-" + std::to_string(count++));
  std::error_code ignored;
  fs::rename(layer, dead, ignored);
  // If the rename failed, the layer is left alone. If the process dies during the removal, a later
  // sweep() finds the rest by its ".dead-" name.
  if (!ignored) fs::remove_all(dead, ignored);
}

void remove_unless_used(const fs::path& layer) {
  const fs::path path = layer / ".lock";
  const Fd lock(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  // The order matters: only under the lock does it mean something that the path is still current.
  // The lock is held until the layer is out of the way. A directory without a `.lock` stays.
  if (lock && files::try_lock(lock) && is_current(lock, path)) remove_layer(layer);
}

void sweep(const fs::path& root, const std::string& kept) {
  std::error_code ignored;
  for (const auto& entry : fs::directory_iterator(root, ignored)) {
    const std::string name = entry.path().filename();
    if (name == kept) continue;
    if (name.starts_with(".dead-")) {
      fs::remove_all(entry, ignored);
    } else if (name.starts_with(".tmp-")) {
      struct stat status;
      // Another process may still be building here, and no lock tells. So it goes only after six
      // hours without a change to the directory itself.
      if (lstat(entry.path().c_str(), &status) == 0 && time(nullptr) - status.st_mtime > abandoned_after)
        fs::remove_all(entry, ignored);
    } else {
      remove_unless_used(entry);
    }
  }
}

// The layer under construction; it goes unless it is published.
class Staging {
 public:
  // Lies beside the finished layers, so that publish() is a rename within one directory and the
  // layer appears whole.
  explicit Staging(const fs::path& root) : path_(root / mark(".tmp-")) {
    if (mkdir(path_.c_str(), 0700) < 0) throw Error::system("cannot create " + path_.string());
  }
  ~Staging() {
    // After publish() has succeeded nothing has this name any more, and there is nothing to
    // remove.
    std::error_code ignored;
    fs::remove_all(path_, ignored);
  }
  const fs::path& path() const { return path_; }

  // False when a layer is there already.
  bool publish(const fs::path& layer) const {
    if (rename(path_.c_str(), layer.c_str()) == 0) return true;
    // These two mean that a directory with something in it has the name already.
    if (errno != ENOTEMPTY && errno != EEXIST) throw Error::system("cannot create " + layer.string());
    return false;
  }

 private:
  const fs::path path_;
};

void build(Layer& layer, const LayerPlan& plan, const std::string& description, const CodeTree& code) {
  files::private_dir(layer.directory.parent_path());
  const Staging staging(layer.directory.parent_path());
  layer.written = write_layer(staging.path(), plan, description, code);
  Fd lock = files::private_file(staging.path() / ".lock");
  // Locked before it is published, so that no sweep() of another process can take the layer in
  // between.
  files::lock(lock, files::Lock::shared);
  while (!staging.publish(layer.directory)) {
    layer.lock = open_layer(layer.directory);
    if (layer.lock) return;         // another process was faster
    remove_layer(layer.directory);  // it was left half removed
  }
  layer.lock = std::move(lock);
}

}  // namespace

Layer prepare_layer(const LayerPlan& plan, const fs::path& root) {
  check(plan.environment);
  std::string description;
  try {
    description = files::read(plan.base / "fs.json", largest_description);
  } catch (const Error& error) {
    throw Error(std::string(error.what()) + " (the base filesystem has no fs.json)");
  }
  CodeTree code = plan.code ? read_code(*plan.code) : CodeTree();
  // Goes in before the key is computed, so another main gives another layer. An empty one leaves
  // the code's own main.ts in place.
  if (!plan.main.empty())
    code.insert_or_assign({"main.ts"},
                          CodeFile{0600, plan.main.size(), crypto::sha256(plan.main), plan.main});
  const std::string key = key_of(plan, description, code);

  Layer layer;
  layer.directory = root / key;
  layer.lock = open_layer(layer.directory);
  layer.cached = bool(layer.lock);
  if (!layer.cached) build(layer, plan, description, code);
  // Comes last, when the lock on the layer is held already.
  sweep(root, key);
  return layer;
}

std::string exports(const services::Environment& environment) {
  check(environment);
  std::string text;
  for (const auto& [name, value] : environment) {
    text += "export " + name + "='";
    // A single quote can't stand inside single quotes, so it closes them, adds an escaped one and
    // opens them again: it's becomes 'it'\''s'. All else, newlines and dollar signs too, is taken
    // literally there.
    for (char c : value) text += c == '\'' ? "'\\''" : std::string(1, c);
    text += "'\n";
  }
  return text;
}

void discard(Layer layer) {
  // Our own lock would count as a use, so it goes first. If somebody else still holds the layer,
  // it stays.
  layer.lock.reset();
  remove_unless_used(layer.directory);
}

}  // namespace kivo::compute
