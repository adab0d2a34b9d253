#include "shell/import.h"

#include <iostream>

#include "common/async/loops.h"
#include "common/error.h"
#include "core/functions/addon.h"
#include "core/installation/data_directory.h"
#include "core/installation/runtime_program.h"
#include "shell/settings.h"

namespace kivo::shell {

void import_function_runtime(const std::filesystem::path& archive) {
  const Settings settings = read_settings();
  installation::take_data_directory(settings.data_directory);
  Loops loops(2);
  const auto program = loops.run(installation::check_runtime(settings.runtime));
  if (!functions::can_run(program.capabilities))
    throw Error("This application requires the Compute-enabled runtime");
  functions::Addon addon({settings.data_directory, settings.function_runtime, program.path,
                          std::make_shared<installation::Telemetry>()});
  const Checkpoint always = []() -> Task<> { co_return; };
  loops.run(addon.install(always, std::filesystem::absolute(archive)));
  loops.run(addon.installed());
  std::cout << "The runtime of edge functions is installed." << std::endl;
}

}  // namespace kivo::shell
