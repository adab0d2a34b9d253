// Where the application finds its parts, and what its environment says otherwise.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

#include "api/mcp/tools/online.h"

namespace kivo::shell {

struct Settings {
  std::filesystem::path data_directory;   // KIVO_DESKTOP_DATA_DIR, else in the user's own
  std::filesystem::path runtime;          // KIVO_DESKTOP_RUNTIME, else beside the program
  std::optional<std::uint16_t> api_port;  // KIVO_DESKTOP_API_PORT, else that of the last time
  std::uint16_t admin_port = 54330;       // KIVO_DESKTOP_ADMIN_PORT
  std::filesystem::path studio_bundle;    // KIVO_DESKTOP_STUDIO_BUNDLE, else beside the program

  std::filesystem::path function_runtime;  // describes what edge functions run on; beside the program

  // Of assistants' tools: KIVO_DESKTOP_DOCS_URL, KIVO_DESKTOP_FEEDBACK_URL and KIVO_DESKTOP_FEEDBACK_KEY.
  mcp::OnlineServices online;
};

// That of the settings, by itself, and as the environment names it: empty where it leaves that open.
std::filesystem::path data_directory();
std::filesystem::path chosen_data_directory();

// The built pages.
std::filesystem::path assets_directory();

// Throws for a port of the gateway that is none.
Settings read_settings();

}  // namespace kivo::shell
