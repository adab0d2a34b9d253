/*
 * Loads the bundled Postgres module and its installation image, and makes from them what a server
 * needs: a cluster, a launch with its arguments and descriptors, and a data directory on disk or
 * in memory. A Package is built once and its loaded parts are shared by its copies. Both kinds of
 * data directory appear to the guest as /data, so launch takes either.
 */
#include "runtime/postgres/package.h"

#include <fcntl.h>

#include <future>

#include "common/error.h"
#include "common/files.h"
#include "runtime/host/host_file.h"
#include "runtime/host/memory_files.h"
#include "runtime/postgres/extensions.h"
#include "runtime/services/artifacts.h"

namespace kivo::postgres {
namespace {

using services::find_artifact;

constexpr const char *module = "postgres.wasm", *installed = "postgres.img",
                     *new_database = "postgres-template.img";

// Where the database finds its own files, and which of them it may load as libraries.
const std::string installation = "/pg", libraries = "lib/postgresql";

const services::Artifact& artifact(const char* name) {
  const services::Artifact* artifact = find_artifact(name);
  if (!artifact) throw Error("Postgres is not bundled in this build");
  return *artifact;
}

// Gives null if the descriptor is of another kind, so it is for those whose kind is known.
template <class Kind>
std::shared_ptr<Kind> as(const std::shared_ptr<host::Descriptor>& descriptor) {
  return std::dynamic_pointer_cast<Kind>(descriptor);
}

Fd open(const std::filesystem::path& path, int flags) {
  Fd opened(::open(path.c_str(), flags | O_CLOEXEC));
  if (!opened) throw Error::system(path.string());
  return opened;
}

// What the build has compiled for its own machine. On another one it is of no use, and the first start
// compiles.
void bring_code(const std::filesystem::path& cache_dir) {
  const services::Artifact* code = find_artifact("postgres-code.img");
  if (!code) return;
  // The digest's first 16 characters are in the mark's name, so other code has another mark and is
  // unpacked anew.
  const std::filesystem::path mark = cache_dir / (std::string(code->digest.substr(0, 16)) + "-postgres-code");
  if (exists(mark)) return;
  files::private_dir(cache_dir);
  const auto image = services::load_image(*code, std::nullopt);
  for (uint32_t i = 1; i < image->count(); ++i)
    if (image->entry(i).is_file) files::atomic_write(cache_dir / image->entry(i).name(), image->contents(i));
  // Written last: if the copying breaks off, there is no mark and the next start does it again.
  files::atomic_write(mark, "");
}

// Compiled code that can't be kept is no reason not to start.
const std::optional<std::filesystem::path>& with_code(const std::optional<std::filesystem::path>& cache_dir) {
  try {
    if (cache_dir) bring_code(*cache_dir);
  } catch (const std::exception&) {
  }
  return cache_dir;
}

}  // namespace

// The precompiled code isn't asked for, since Postgres starts without it too.
bool bundled() { return find_artifact(module) && find_artifact(installed) && find_artifact(new_database); }

std::shared_ptr<const host::Image> load_template() {
  return services::load_image(artifact(new_database), std::nullopt);
}

// The initializer calls with_code, so precompiled code is in the cache directory before
// load_module is given it.
Package::Package(const std::optional<std::filesystem::path>& cache_dir) : cache_dir_(with_code(cache_dir)) {
  // The image is loaded on a second thread while this one loads the module. An error there is
  // thrown again by get. If load_module throws, the future's destructor still waits for the
  // thread, so its references stay valid.
  auto files =
      std::async(std::launch::async, [&] { return services::load_image(artifact(installed), cache_dir); });
  program_ = std::make_shared<cluster::Program>(
      services::load_module(artifact(module), cluster::settings, cache_dir));
  files_ = files.get();
  installed_ = as<host::Directory>(host::image_directory(files_, installation));
}

// The copy shares the program and the template, and only installed_ is replaced. files_ stays the
// plain installation, so a further call on the result starts from that and doesn't add to the
// earlier extensions.
Package Package::with_extensions(const std::vector<std::filesystem::path>& directories) const {
  Package more = *this;
  more.installed_ = as<host::Directory>(
      host::memory_directory(add_extensions(files_, installation, directories), installation, false));
  return more;
}

std::unique_ptr<cluster::Cluster> Package::new_cluster(cluster::Cluster::Stuck stuck) const {
  // Opened through installed_, so the libraries of added extensions are found as well.
  auto directory = as<host::Directory>(installed_->open(libraries, {.directory = true}));
  return std::make_unique<cluster::Cluster>(
      program_,
      std::make_shared<cluster::Libraries>(directory, installation + "/" + libraries,
                                           cache_dir_.value_or("")),
      stuck);
}

cluster::Launch Package::launch(std::shared_ptr<host::Tree> data, std::vector<std::string> arguments,
                                Fd input) const {
  cluster::Launch launch{.arguments = {installation + "/bin/postgres"}, .descriptors = {}};
  launch.arguments.insert(launch.arguments.end(), arguments.begin(), arguments.end());
  // The order counts: input, output and error come first, as the guest's standard streams, and the
  // directories follow.
  launch.descriptors.insert(std::make_shared<host::HostFile>(std::move(input), true, false));
  launch.descriptors.insert(std::make_shared<host::HostFile>(open("/dev/null", O_WRONLY), false, true));
  launch.descriptors.insert(host::log_stream());
  launch.descriptors.insert(installed_);
  launch.descriptors.insert(std::move(data));
  // Here the server hands each new process its parameters: people can still come and make room on a full
  // disk. Whatever else they write there, takes memory.
  constexpr int64_t room = 64 << 20;
  // Made anew for each launch, so servers share nothing there and nothing is left of it for the
  // next one.
  launch.descriptors.insert(
      host::memory_directory(std::make_shared<host::MemoryFiles>(room), "/data/pgsql_tmp", true));
  return launch;
}

std::shared_ptr<host::Tree> data_on_disk(const std::filesystem::path& data_dir) {
  return as<host::Tree>(host::host_directory(open(data_dir, O_RDONLY | O_DIRECTORY), "/data", true));
}

std::shared_ptr<host::Tree> Package::new_data() const {
  // The lock is held while the template is loaded, so callers that come at once load it a single
  // time. If loading throws, image stays empty and the next call tries again.
  Lock guard(template_->lock);
  if (!template_->image) template_->image = load_template();
  return as<host::Tree>(host::memory_directory(host::memory_copy(template_->image), "/data", true));
}

}  // namespace kivo::postgres
