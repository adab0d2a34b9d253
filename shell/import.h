#pragma once

#include <filesystem>

namespace kivo::shell {

// Installs the runtime of edge functions from the archive, with all the checks that its page makes, and
// prints how that went. Throws when it failed. The application may run meanwhile.
void import_function_runtime(const std::filesystem::path& archive);

}  // namespace kivo::shell
