#include "runtime/compute/container/tree.h"

#include <elf.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <map>
#include <sstream>

#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/json.h"
#include "common/text.h"
#include "runtime/compute/app/blob.h"

namespace kivo::compute {
namespace {

namespace fs = std::filesystem;

constexpr size_t largest_description = 1 << 30;
constexpr std::int64_t unused_for = 24 * 3600;  // seconds

// Nothing is forced onto the disk here, which would take seconds. So what an earlier start of the machine has
// left isn't trusted: its end may have cut files short.
std::string boot() {
  const auto id = files::read_if_present("/proc/sys/kernel/random/boot_id", 100);
  return id ? id->substr(0, 8) : "0";
}

void check_name(const std::string& name) {
  if (!is_plain_path(name) || name.find('/') != name.npos)
    throw Error("fs.json has a bad name: " + json::to_text(name));
}

[[noreturn]] void fail(const fs::path& path) { throw Error::system("cannot create " + path.string()); }

class Unpacking {
 public:
  Unpacking(fs::path blobs, fs::path store) : blobs_(std::move(blobs)), store_(std::move(store)) {}

  // What the folder holds may lie in the store only if `shared`.
  void directory(const fs::path& path, unsigned mode, const Json& children, bool shared = true) const {
    if (mkdir(path.c_str(), 0700) < 0) fail(path);
    for (const Json& entry : children) {
      const std::string name = entry.at(0);
      check_name(name);
      add(path / name, entry, is_foreign(name) || (shared && name != "app"));
    }
    own(path);
    if (chmod(path.c_str(), mode & 0777) < 0) fail(path);
  }

 private:
  // Packages are nobody's secret, but what somebody wrote himself may hold some: /app, and its translation in
  // /app/.kivo-deps/gen/file/app.
  static bool is_foreign(const std::string& name) { return name == "node_modules" || name == ".kivo-deps"; }

  void add(const fs::path& path, const Json& entry, bool shared) const {
    const unsigned mode = entry.at(3);
    if (S_ISDIR(mode)) {
      directory(path, mode, entry.at(6), shared);
    } else if (S_ISLNK(mode)) {
      if (symlink(entry.at(6).get<std::string>().c_str(), path.c_str()) < 0) fail(path);
      own(path);
    } else if (S_ISREG(mode)) {
      file(path, entry.at(6), entry.at(1), mode & 0777, shared);
    } else {
      throw Error("fs.json has neither file, folder nor link: " + path.filename().string());
    }
  }

  void file(const fs::path& path, const std::string& blob, std::uint64_t size, unsigned mode,
            bool shared) const {
    if (!is_blob_name(blob)) throw Error("fs.json has a bad name of a blob: " + json::to_text(blob));
    const fs::path known = store_ / (blob + "-" + std::to_string(mode));
    if (shared && link(known.c_str(), path.c_str()) == 0) return;
    // Shared is only what is called by its content: no app may slip its own files to others.
    const bool is_named_by_content = blob == blob_name(unpack(blobs_ / blob, path, size, mode));
    if (shared && is_named_by_content && link(path.c_str(), known.c_str()) < 0 && errno != EXDEV &&
        errno != EPERM)
      fail(known);
  }

  // Returns the content's digest.
  std::string unpack(const fs::path& blob, const fs::path& path, std::uint64_t size, unsigned mode) const {
    const Fd made(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!made) fail(path);
    crypto::Sha256 digest;
    std::uint64_t got = 0;
    read_blob(blob, [&](std::string_view piece) {
      got += piece.size();
      if (got > size) throw Error("damaged blob " + blob.string());
      digest.add(piece);
      files::write(made, piece);
    });
    const std::string sum = digest.finish();
    const std::string name = blob.filename();
    if (got != size || (name.size() == 72 && name.ends_with(".bin.zst") && name != blob_name(sum)))
      throw Error("damaged blob " + blob.string());
    own(path);
    if (fchmod(made.get(), mode) < 0) fail(path);
    return sum;
  }

  // An app can only change what is its user's own.
  static void own(const fs::path& path) {
    static const uid_t user = app_user();
    if (geteuid() != user && lchown(path.c_str(), user, user) < 0) fail(path);
  }

  const fs::path blobs_, store_;
};

// Drops what no layer uses any more, and all of earlier boots.
void prune(const fs::path& store) {
  std::error_code ignored;
  for (const auto& other : fs::directory_iterator(store.parent_path(), ignored))
    if (other.path() != store && other.is_directory(ignored)) fs::remove_all(other, ignored);
  for (const auto& entry : fs::directory_iterator(store, ignored)) {
    struct stat status;
    if (lstat(entry.path().c_str(), &status) == 0 && S_ISREG(status.st_mode) && status.st_nlink == 1 &&
        time(nullptr) - status.st_ctime > unused_for)
      fs::remove(entry, ignored);
  }
}

// Links lead where they will lead the app, not into this machine.
Fd open_inside(const Fd& tree, const std::string& path) {
  open_how how{};
  how.flags = O_RDONLY | O_CLOEXEC | O_NONBLOCK;
  how.resolve = RESOLVE_IN_ROOT;
  return Fd(int(syscall(SYS_openat2, tree.get(), path.c_str(), &how, sizeof how)));
}

// How the program begins that really runs first: a script's interpreter.
std::string first_program(const fs::path& tree) {
  const Fd root(open(tree.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  std::string path = "/.kivo/init", start;
  for (int scripts = 0; scripts < 4; ++scripts) {
    start.assign(256, '\0');
    const ssize_t size = ::read(open_inside(root, path).get(), start.data(), start.size());
    start.resize(size_t(std::max<ssize_t>(size, 0)));
    const size_t name = start.starts_with("#!") ? start.find_first_not_of(' ', 2) : start.npos;
    if (name == start.npos) break;
    path = start.substr(name, start.find_first_of(" \n", name) - name);
  }
  return start;
}

void check_processor(const fs::path& tree) {
#ifdef __aarch64__
  constexpr int ours = EM_AARCH64;
#else
  constexpr int ours = EM_X86_64;
#endif
  static const std::map<int, const char*> names = {{EM_X86_64, "x86-64"},  {EM_AARCH64, "arm64"},
                                                   {EM_386, "32-bit x86"}, {EM_ARM, "32-bit arm"},
                                                   {EM_RISCV, "RISC-V"},   {EM_PPC64, "POWER"}};
  const std::string program = first_program(tree);
  if (program.size() < 20 || !program.starts_with(ELFMAG)) return;  // its start will tell
  const int theirs = static_cast<unsigned char>(program[18]);       // the other byte is 0 for all of them
  if (theirs == ours) return;
  auto found = names.find(theirs);
  throw Error("its programs are made for " +
              (found == names.end() ? "processor " + std::to_string(theirs) : std::string(found->second)) +
              ", and this machine has " + names.at(ours));
}

}  // namespace

uid_t app_user() {
  constexpr std::uint64_t nobodys = 65533;
  if (geteuid() != 0) return geteuid();
  // Root of a world with few users may have no other one to become. Outside of it that is mostly an ordinary
  // user; where it isn't, the container refuses to start.
  for (const char* map : {"/proc/self/uid_map", "/proc/self/gid_map"}) {
    std::istringstream ranges(files::read(map, 1 << 16));
    bool known = false;
    for (std::uint64_t first, outside, count; ranges >> first >> outside >> count;)
      known |= nobodys >= first && nobodys - first < count;
    if (!known) return 0;
  }
  return nobodys;
}

fs::path tree_of(const fs::path& layer) { return layer / ("tree-" + boot()); }

void unpack_tree(const fs::path& layer, const fs::path& stores) {
  const fs::path tree = tree_of(layer);
  if (fs::exists(tree)) return;
  const fs::path store = stores / boot(), half = layer / "tree.part";
  files::private_dir(store);
  const Fd lock = files::private_file(store / ".lock");
  files::lock(lock);  // apps that start together unpack their base once
  if (fs::exists(tree)) return;

  for (const auto& entry : fs::directory_iterator(layer))
    if (entry.path().filename().string().starts_with("tree")) fs::remove_all(entry);
  const Json description = json::parse(files::read(layer / "fs.json", largest_description));
  try {
    Unpacking(layer / "blobs", store).directory(half, 0755, description.at("fsroot"));
  } catch (const Json::exception&) {
    throw Error("fs.json has an entry that isn't understood");
  }
  check_processor(half);
  fs::rename(half, tree);
  prune(store);
}

}  // namespace kivo::compute
