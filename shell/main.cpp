// kivo-desktop

#include <malloc.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <string>

#include "common/error.h"
#include "common/files.h"
#include "common/http/files.h"
#include "common/print.h"
#include "common/process.h"
#include "shell/app.h"
#include "shell/import.h"
#include "shell/tray_menu.h"

#if __has_feature(address_sanitizer)
// The desktop's libraries keep some of their memory to the end.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libfontconfig\nleak:libglib\nleak:libjavascriptcoregtk\n";
}
#endif

namespace {

using namespace kivo;

constexpr const char* help =
    "Kivo Desktop runs complete local Voveraze projects on this machine.\n"
    "\n"
    "  kivo-desktop [--background]\n"
    "  kivo-desktop functions-runtime-import FILE\n"
    "\n"
    "  --background   don't open the administration\n"
    "  --help         print this\n"
    "\n"
    "The second form installs the runtime of edge functions from a file, as its page does, whether the\n"
    "application runs or not.\n"
    "\n"
    "If it is already running, this opens its administration, or prints the address to open where\n"
    "there is no display.\n"
    "\n"
    "Environment:\n"
    "  KIVO_DESKTOP_DATA_DIR     folder of all data (~/.local/share/KivoDesktop)\n"
    "  KIVO_DESKTOP_API_PORT     port of the projects' APIs (54321, or the one set last)\n"
    "  KIVO_DESKTOP_ADMIN_PORT   port of the administration (54330)\n"
    "  KIVO_DESKTOP_RUNTIME      the program kivo-wasm (beside this one)\n"
    "\n"
    "Tools that assistants have only where these are set:\n"
    "  KIVO_DESKTOP_DOCS_URL       GraphQL endpoint of the documentation, to search it\n"
    "  KIVO_DESKTOP_FEEDBACK_URL   REST interface that takes feedback, with /rest/v1/ at its end\n"
    "  KIVO_DESKTOP_FEEDBACK_KEY   the key that it wants to see\n";

// The window shows the same pages as the browser.
platform::File page_file(const std::string& path) {
  const std::filesystem::path folder = shell::assets_directory();
  const std::string name = path == "/" ? "/index.html" : path;
  const auto file = std::filesystem::weakly_canonical(folder.string() + name);
  if (!file.string().starts_with(folder.string() + "/") || !std::filesystem::is_regular_file(file)) return {};
  return {std::string(http::media_type(file.filename().string())), files::read(file, 64 << 20)};
}

platform::Application describe(shell::App& app) {
  return {
      .id = "kivo-desktop",
      .name = "Kivo Desktop",
      .icon = shell::assets_directory() / "favicon.svg",
      .policy = "default-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data:",
      .file =
          [](const std::string& path) {
            try {
              return page_file(path);
            } catch (const std::exception&) {
              return platform::File();
            }
          },
      .call = [&app](const std::string& text, platform::Reply reply) { app.call(text, std::move(reply)); },
      .choose = [&app](const std::string& entry) { app.choose(entry); },
      .no_tray = [] { platform::show_window(true); },  // else nobody could quit it
      .quit = [&app] { app.request_shutdown(); },
      .launch = [&app](const std::string& data,
                       platform::Reply reply) { app.launched_again(data, std::move(reply)); }};
}

}  // namespace

int main(int count, char** arguments) try {
  open_standard_streams();
  if (count == 3 && std::string_view(arguments[1]) == "functions-runtime-import")
    return std::signal(SIGPIPE, SIG_IGN), shell::import_function_runtime(arguments[2]), 0;
  std::error_code missing;
  if (std::filesystem::temp_directory_path(missing).empty()) ::unsetenv("TMPDIR");  // there is another
  bool background = false;
  for (int i = 1; i < count; ++i)
    if (std::string_view(arguments[i]) == "--help" || std::string_view(arguments[i]) == "-h")
      return std::cout << help, 0;
  for (int i = 1; i < count; ++i) {
    const std::string argument = arguments[i];
    if (argument != "--background") {
      print_line("kivo-desktop: unknown option " + argument + "; see --help");
      return 2;
    }
    background = true;
  }
  std::signal(SIGPIPE, SIG_IGN);
  allow_many_descriptors();
  ::mallopt(M_MMAP_THRESHOLD, 1 << 20);  // so that the memory for large images goes back to the system

  shell::App app;
  if (const auto answer = platform::start(describe(app), shell::chosen_data_directory())) {
    std::cout << answer->text << std::endl;
    return answer->failed;
  }
  platform::set_menu(shell::build_tray_menu({}));
  app.start(background);
  platform::run();
  return app.failed();
} catch (const std::exception& error) {
  kivo::print_line("kivo-desktop: " + std::string(error.what()));
  return 1;
}
