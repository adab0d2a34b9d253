// The file system of an app: a base with the app's code and variables over it, in a directory of its own that
// holds a description of the tree (`fs.json`) and the contents of its files (`blobs`).
//
// The directory is named by a digest of all that went into it. So an app that hasn't changed finds it again
// at its next start, in this process or another. Who has the lock may use it; nothing in it changes any more.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

#include "common/fd.h"
#include "runtime/services/guest.h"

namespace kivo::compute {

struct Layer {
  std::filesystem::path directory;
  Fd lock;                     // as long as this is open, nobody removes the directory
  bool cached = false;         // it was there before
  std::uint64_t written = 0;   // bytes
  std::string variables = {};  // the app's, where its files don't hold them
};

// What makes a layer: a base in the same form, and over it code (a directory or a .tar.gz) as /app, if there
// is any, and variables.
struct LayerPlan {
  std::filesystem::path base;
  std::optional<std::filesystem::path> code;
  services::Environment environment;
  std::string main = {};  // in place of the code's main.ts
};

// Finds or makes the layer below `root`, and throws away what nobody there uses any more. Throws an Error.
Layer prepare_layer(const LayerPlan& plan, const std::filesystem::path& root);

// The variable that, as "1", keeps a function to what was prepared for it.
inline constexpr const char* only_cached = "KIVO_DESKTOP_CACHED_ONLY";

// The variables as lines of /.kivo/config, which the app's first program reads. Throws an Error for what
// can't be one.
std::string exports(const services::Environment& environment);

// Throws a layer away that turned out to be damaged, so that it is made anew.
void discard(Layer layer);

}  // namespace kivo::compute
