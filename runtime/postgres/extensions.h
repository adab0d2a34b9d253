// Extensions that come from elsewhere.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "runtime/host/image.h"
#include "runtime/host/memory_files.h"

namespace kivo::postgres {

// The installation, which messages call `name`, together with the extensions in the directories: what lies
// there in the same places where the installation has its own. Throws an Error.
std::shared_ptr<host::MemoryFiles> add_extensions(const std::shared_ptr<const host::Image>& installation,
                                                  const std::string& name,
                                                  const std::vector<std::filesystem::path>& directories);

}  // namespace kivo::postgres
