#pragma once

#include <filesystem>

#include "common/fd.h"

namespace kivo::clerk {

// While this is open, no other clerk reads or changes what is saved in the project's folder. Waits for
// others.
Fd take_folder(const std::filesystem::path& folder);

}  // namespace kivo::clerk
