// How client programs reach a project.
#pragma once

#include <string>

#include "core/records/project.h"
#include "core/secrets/secrets.h"

namespace kivo::projects {

records::ConnectionDetails connection_details(const records::Project& project, const std::string& api_url,
                                              const secrets::Secrets& secrets);

// What pages show until somebody wants the secrets: in place of each stand the same dots.
records::ConnectionDetails connection_details(const records::ProjectView& project);

// A project in the pages' lists: with these details as its "connections", what its file storage takes, and
// the ports of its database, once it has some.
Json listed(const records::ProjectView& project);

}  // namespace kivo::projects
