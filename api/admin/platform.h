// Projects and organizations in the shapes that the Studio's pages know.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "common/json.h"
#include "core/records/project.h"
#include "core/records/requests.h"

namespace kivo::admin::platform {

Json organization(const records::Organization& organization);

// Throws when none of the organizations is the project's.
Json project(const records::ProjectView& project, const std::vector<records::Organization>& organizations);

// Which projects are wanted: "search=shop&statuses=INACTIVE&sort=created_desc&offset=0&limit=10".
struct ProjectQuery {
  std::optional<std::int64_t> organization;
  std::string parameters;
  bool pages = false;  // gives one page of them, with how many there are
};
Json projects(const std::vector<records::ProjectView>& projects,
              const std::vector<records::Organization>& organizations, const ProjectQuery& query);

// A project's settings for sign-ins, as one flat list of names; secrets appear as asterisks.
Json auth_settings(const records::ProjectView& project);

// The same list the other way, with what is to change. Throws an Error that names what can't be changed.
records::UpdateProject auth_update(const Json& changes, const records::ProjectView& project);

}  // namespace kivo::admin::platform
