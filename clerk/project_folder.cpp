#include "clerk/project_folder.h"

#include <fcntl.h>

#include "common/error.h"
#include "common/files.h"

namespace kivo::clerk {

Fd take_folder(const std::filesystem::path& folder) {
  Fd taken(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!taken) throw Error("Project not found");
  files::lock(taken);
  return taken;
}

}  // namespace kivo::clerk
