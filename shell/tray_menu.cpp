#include "shell/tray_menu.h"

#include <boost/describe/enum_to_string.hpp>

namespace kivo::shell {
namespace {

using platform::Entry, records::State;

Entry project_menu(const records::ProjectView& project) {
  const bool runs = project.state == State::running, stops = runs || project.state == State::starting;
  const bool settled = stops || project.state == State::stopped || project.state == State::error;
  std::string state = boost::describe::enum_to_string(project.state, "");
  state[0] = char(std::toupper(state[0]));
  return {"",
          (runs ? "●  " : "○  ") + project.name,
          true,
          {{"", state + " · " + project.api_url, false},
           {"view:" + project.id, "Connection details…"},
           {"toggle:" + project.id, stops ? "Stop project" : "Start project", settled},
           {"edit:" + project.id, "Project settings…"},
           {"delete:" + project.id, "Delete project…"}}};
}

}  // namespace

std::vector<Entry> build_tray_menu(const std::vector<records::ProjectView>& projects) {
  const Entry line = {};
  std::vector<Entry> menu = {
      {"open", "Open administration…"}, {"new", "New project…", true, {}, "<Control>n"}, line};
  for (const auto& project : projects) menu.push_back(project_menu(project));
  if (projects.empty()) menu.push_back({"", "No projects yet", false});
  menu.insert(menu.end(), {line,
                           {"about", "About Kivo Desktop…"},
                           {"quit", "Quit and stop all projects", true, {}, "<Control>q"}});
  return menu;
}

}  // namespace kivo::shell
