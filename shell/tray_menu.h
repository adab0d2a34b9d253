// The tray menu: the application's commands and one menu for each project.
#pragma once

#include <vector>

#include "core/records/project.h"
#include "shell/platform/desktop.h"

namespace kivo::shell {

// Choosing an entry gives its identifier: "open", "new", "about", "quit", or "view:",
// "toggle:", "edit:", "delete:" and the project's.
std::vector<platform::Entry> build_tray_menu(const std::vector<records::ProjectView>& projects);

}  // namespace kivo::shell
