#include "core/installation/installation.h"

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/error.h"
#include "common/print.h"
#include "core/clerks/clerks.h"

namespace kivo::installation {

Task<std::shared_ptr<Installation>> Installation::open(std::filesystem::path data_directory,
                                                       std::filesystem::path runtime,
                                                       std::shared_ptr<secrets::SecretStore> secrets) {
  RuntimeProgram program = co_await check_runtime(std::move(runtime));
  co_return co_await blocking([&] {
    const std::shared_ptr<Installation> opened(
        new Installation{.registry = Registry(data_directory),
                         .secrets = std::move(secrets),
                         .runtime = std::move(program),
                         .clerks = std::make_shared<clerks::Clerks>()});
    try {
      opened->telemetry->logs().open(opened->administration());
    } catch (const Error& error) {  // with a full disk, say, which projects are removed to mend
      print_line("Nothing will be logged: " + std::string(error.what()));
    }
    return opened;
  });
}

Task<> Installation::note_state(const std::string& project, State state, std::optional<std::string> error) {
  const std::string what = "the state of project " + project + (error ? " (" + *error + ")" : "");
  const auto tell = [](Task<> change, std::string what) -> Task<> {
    if (const auto trouble = co_await outcome(std::move(change)))
      print_line("Could not record " + what + ": " + trouble->what());
  };
  return tell(registry.set_state(project, state, std::move(error)), what);
}

}  // namespace kivo::installation
