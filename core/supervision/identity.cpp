#include "core/supervision/identity.h"

#include <algorithm>
#include <cstdlib>

#include "common/async/blocking.h"
#include "common/async/signal.h"
#include "common/desktop_protocol.h"
#include "common/error.h"
#include "common/files.h"
#include "common/process.h"

extern char** environ;

namespace kivo::supervision {
namespace {

constexpr size_t largest_answer = 1 << 20;

std::map<std::string, std::string> own_environment() {
  std::map<std::string, std::string> environment;
  for (char** entry = environ; *entry; ++entry) {
    const std::string_view text = *entry;
    const size_t equals = text.find('=');
    if (equals != text.npos) environment.emplace(text.substr(0, equals), text.substr(equals + 1));
  }
  return environment;
}

Task<std::string> ask(std::filesystem::path program) {
  Pipe output = make_pipe();
  Child child = start({.program = program,
                       .arguments = {"desktop-info"},
                       .environment = own_environment(),
                       .descriptors = {{1, output.write.get()}},
                       .session = true});
  output.write.reset();
  // The reader waits for the end of the output, which comes with the child's: killed at the latest.
  auto answer = co_await at_most(std::chrono::seconds(10), [](Child& child, Fd& output) -> Task<std::string> {
    const ExitStatus status = co_await child.ended();
    if (!status.success())
      throw Error("Runtime is missing the required desktop adapter; run the runtime preparation script");
    co_return co_await blocking([&] { return files::read(output, largest_answer); });
  }(child, output.read));
  co_return answer;
}

bool has_required_services(const Json& identity) {
  const Json services = identity.value("services", Json::object());
  return services.is_object() &&
         std::all_of(std::begin(desktop::required_services), std::end(desktop::required_services),
                     [&](std::string_view name) {
                       const auto found = services.find(name);
                       return found != services.end() && *found == true;
                     });
}

}  // namespace

Task<RuntimeProgram> check_runtime(std::filesystem::path program) {
  const auto path = within("Runtime binary not found; run npm run runtime:prepare",
                           [&] { return std::filesystem::canonical(program); });
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error))
    throw Error("Kivo-wasm runtime missing. Prepare the runtime before starting the application.");

  const std::string answer = co_await ask(path);
  const Json parsed = within("Invalid runtime identity", [&] { return json::parse(answer); });
  const Json identity = parsed.is_object() ? parsed : Json::object();

  auto is = [&](const char* member, const Json& value) {
    return identity.contains(member) && json::identical(identity[member], value);
  };
  if (!is("protocol", desktop::protocol) || !is("upstream", desktop::build) ||
      !is("patch", desktop::protocol_tag))
    throw Error("Runtime build/protocol does not match this application");
  if (!is("smtp", true))
    throw Error("Runtime lacks SMTP configuration support; rebuild with npm run runtime:prepare");
  if (!has_required_services(identity)) throw Error("Runtime is missing a required service");
  co_return RuntimeProgram{path, identity.value("capabilities", Json())};
}

}  // namespace kivo::supervision
