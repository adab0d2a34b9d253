#include "shell/settings.h"

#include <cstdlib>
#include <string_view>

#include "common/error.h"
#include "common/numbers.h"
#include "common/print.h"
#include "common/text.h"

namespace kivo::shell {
namespace {

namespace fs = std::filesystem;

std::optional<std::string> variable(const char* name) {
  const char* value = std::getenv(name);
  return value ? std::optional<std::string>(value) : std::nullopt;
}

fs::path user_data() {
  if (const auto path = variable("XDG_DATA_HOME"); path && fs::path(*path).is_absolute()) return *path;
  if (const auto home = variable("HOME"); home && !home->empty()) return fs::path(*home) / ".local/share";
  return "";
}

fs::path program_directory() { return fs::read_symlink("/proc/self/exe").parent_path(); }

}  // namespace

fs::path assets_directory() { return program_directory() / "admin-ui"; }

fs::path chosen_data_directory() {
  const auto chosen = variable("KIVO_DESKTOP_DATA_DIR");
  if (!chosen) return "";
  if (chosen->empty()) throw Error("KIVO_DESKTOP_DATA_DIR must name a folder");
  return fs::absolute(*chosen);
}

fs::path data_directory() {
  const fs::path chosen = chosen_data_directory();
  return chosen.empty() ? fs::absolute(user_data() / "KivoDesktop") : chosen;
}

Settings read_settings() {
  Settings settings;
  settings.data_directory = data_directory();
  settings.runtime = variable("KIVO_DESKTOP_RUNTIME").value_or(program_directory() / "kivo-wasm");
  settings.studio_bundle =
      variable("KIVO_DESKTOP_STUDIO_BUNDLE").value_or(program_directory() / "admin-runtime");
  settings.function_runtime = program_directory() / "functions-runtime.json";
  if (const auto text = variable("KIVO_DESKTOP_API_PORT"); text && is_utf8(*text)) {
    settings.api_port = read_signed_number<std::uint16_t>(*text);
    if (settings.api_port.value_or(0) == 0)
      throw Error("KIVO_DESKTOP_API_PORT must be a number from 1 to 65535");
  }
  if (const auto text = variable("KIVO_DESKTOP_ADMIN_PORT")) {
    const auto port = read_signed_number<std::uint16_t>(*text);
    if (!port)
      print_line("KIVO_DESKTOP_ADMIN_PORT is no port, so the administration takes " +
                 std::to_string(settings.admin_port));
    settings.admin_port = port.value_or(settings.admin_port);
  }
  settings.online = {variable("KIVO_DESKTOP_DOCS_URL").value_or(""),
                     variable("KIVO_DESKTOP_FEEDBACK_URL").value_or(""),
                     variable("KIVO_DESKTOP_FEEDBACK_KEY").value_or("")};
  return settings;
}

}  // namespace kivo::shell
