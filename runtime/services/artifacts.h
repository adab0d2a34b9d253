// The guests that this program carries, compressed, and their way into the cache directory.
#pragma once

#include <cstddef>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "runtime/engine/engine.h"
#include "runtime/host/image.h"

namespace kivo::services {

// An entry of the table that the pack step makes. Nothing here is guessed from the content: whoever
// asks for an artifact knows what it is.
struct Artifact {
  std::string_view name;    // "postgrest.wasm", "realtime.img", "licenses.txt"
  std::string_view digest;  // SHA-256 of the content, in hexadecimal
  size_t size;              // of the content
  std::span<const std::byte> compressed;
};

std::span<const Artifact> artifacts();
const Artifact* find_artifact(std::string_view name);  // null when this build doesn't carry it

// The content itself. Throws an Error when it isn't what the digest says.
std::string unpack(const Artifact& artifact);

// The artifact as a file in the cache directory, made by the first who asks for it: other threads and
// processes wait for that. A damaged file is replaced.
std::filesystem::path extract(const Artifact& artifact, const std::filesystem::path& cache_dir);

// A guest's program, compiled once for each cache directory. Without one it is compiled in memory.
engine::Module load_module(const Artifact& artifact, const engine::Settings& settings,
                           const std::optional<std::filesystem::path>& cache_dir);

// A tree of files that guests may see, in memory where the cache directory takes no more.
std::shared_ptr<const host::Image> load_image(const Artifact& artifact,
                                              const std::optional<std::filesystem::path>& cache_dir);

}  // namespace kivo::services
