// precompile FOLDER FILE...: compiles the database and its libraries as kivo-wasm does, and leaves the code
// of each in a folder of its own, so that none stays there which an earlier version has made.
#include <vector>

#include "common/files.h"
#include "common/print.h"
#include "runtime/postgres/cluster/place.h"

namespace kivo {
namespace {

namespace fs = std::filesystem;

std::vector<fs::path> entries(const fs::path& folder) { return {fs::directory_iterator(folder), {}}; }

void compile(const fs::path& file, const fs::path& folder) {
  const std::string module = files::read(file, size_t(1) << 30);
  fs::create_directories(folder);
  const std::vector<fs::path> before = entries(folder);
  engine::Module::compile({reinterpret_cast<const uint8_t*>(module.data()), module.size()}, cluster::settings,
                          folder);
  if (entries(folder).size() > before.size())
    for (const fs::path& old : before) fs::remove(old);
}

}  // namespace
}  // namespace kivo

int main(int count, char** arguments) {
  using namespace kivo;
  try {
    for (int i = 2; i < count; ++i)
      compile(arguments[i], fs::path(arguments[1]) / fs::path(arguments[i]).stem());
    return 0;
  } catch (const std::exception& error) {
    print_line(std::string("precompile: ") + error.what());
    return 1;
  }
}
