// precompile CACHE FILE...: compiles the database and its libraries as kivo-wasm does, and leaves the code in
// CACHE.
#include "common/files.h"
#include "common/print.h"
#include "runtime/postgres/cluster/place.h"

int main(int count, char** arguments) {
  using namespace kivo;
  try {
    for (int i = 2; i < count; ++i) {
      const std::string module = files::read(arguments[i], size_t(1) << 30);
      engine::Module::compile({reinterpret_cast<const uint8_t*>(module.data()), module.size()},
                              cluster::settings, arguments[1]);
    }
    return 0;
  } catch (const std::exception& error) {
    print_line(std::string("precompile: ") + error.what());
    return 1;
  }
}
