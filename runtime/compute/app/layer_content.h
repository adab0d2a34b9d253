// What lies in a layer. For this room.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "runtime/compute/app/code.h"
#include "runtime/compute/app/layer.h"

namespace kivo::compute {

// Fills the empty directory `layer`; `description` is the base's fs.json. Returns the bytes written.
std::uint64_t write_layer(const std::filesystem::path& layer, const LayerPlan& plan,
                          const std::string& description, const CodeTree& code);

}  // namespace kivo::compute
