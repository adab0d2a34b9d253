/*
 * Finds the compressed artifacts that the program carries by name, and unpacks them into memory, a
 * cache directory or an engine module. Content counts as good only if its SHA-256 equals the
 * artifact's digest, and this holds for cached files as for fresh ones. `extract` and the loaders
 * all get their content from `unpack`.
 */
#include "runtime/services/artifacts.h"

#include <zstd.h>

#include <algorithm>

#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"

namespace kivo::services {
namespace {

bool intact(const std::filesystem::path& file, const Artifact& artifact) try {
  std::optional<std::string> content = files::read_if_present(file, artifact.size);
  return content && crypto::to_hex(crypto::sha256(*content)) == artifact.digest;
} catch (const Error&) {
  // A file that can't be read counts as damaged, so `extract` writes it anew.
  return false;
}

}  // namespace

const Artifact* find_artifact(std::string_view name) {
  auto table = artifacts();
  auto found =
      std::find_if(table.begin(), table.end(), [&](const Artifact& entry) { return entry.name == name; });
  return found == table.end() ? nullptr : &*found;
}

std::string unpack(const Artifact& artifact) {
  std::string content(artifact.size, '\0');
  size_t size =
      ZSTD_decompress(content.data(), content.size(), artifact.compressed.data(), artifact.compressed.size());
  // On failure zstd returns an error code in place of a size; it differs from the expected size
  // and is caught here too.
  if (size != content.size() || crypto::to_hex(crypto::sha256(content)) != artifact.digest)
    throw Error("the program is damaged: " + std::string(artifact.name) + " doesn't unpack");
  return content;
}

std::filesystem::path extract(const Artifact& artifact, const std::filesystem::path& cache_dir) {
  files::private_dir(cache_dir);
  // The start of the digest is in the name, so another content under the same artifact name gets
  // another file.
  const std::filesystem::path file =
      cache_dir / (std::string(artifact.digest.substr(0, 16)) + "-" + std::string(artifact.name));
  if (intact(file, artifact)) return file;
  Fd turn = files::private_file(file.string() + ".lock");
  files::lock(turn);
  // Checked again under the lock, since another process may have written the file during the wait.
  if (!intact(file, artifact)) files::atomic_write(file, unpack(artifact));
  return file;
}

engine::Module load_module(const Artifact& artifact, const engine::Settings& settings,
                           const std::optional<std::filesystem::path>& cache_dir) {
  return within("loading " + std::string(artifact.name), [&] {
    // Unpacking is passed as a function, so it happens only if the engine calls for it. An empty
    // path stands for no cache directory.
    return engine::Module::load(
        std::string(artifact.digest), [&] { return unpack(artifact); }, settings, cache_dir.value_or(""));
  });
}

std::shared_ptr<const host::Image> load_image(const Artifact& artifact,
                                              const std::optional<std::filesystem::path>& cache_dir) {
  if (cache_dir) try {
      return host::Image::map(extract(artifact, *cache_dir));
    } catch (const Error&) {  // a disk that is full or read only, say: memory does as well
    }
  return host::Image::open(unpack(artifact));
}

}  // namespace kivo::services
