// A person's answer to a program that asks for its connection.
#pragma once

#include <string>

#include "api/oauth/profiles.h"
#include "core/projects/manager.h"

namespace kivo::oauth {

// What the person decides about.
struct Question {
  std::string client_name;
  std::string redirect_uri;  // where the answer goes
  std::string resource;
  Profile profile;
  std::vector<std::string> targets;  // "Project: Shop (and its branches)"; none for the whole installation
};
BOOST_DESCRIBE_STRUCT(Question, (), (client_name, redirect_uri, resource, profile, targets))

Question ask(SQLite::Database& database, projects::Manager& manager, const std::string& request);

// Gives the address that the person's browser takes the answer to. Each request is answered once.
std::string answer(SQLite::Database& database, projects::Manager& manager, const Origins& origins,
                   const std::string& request, bool allow);

// Throws unless all that the grant names is there.
void require_resources(const Grant& grant, projects::Manager& manager,
                       const char* without_organization = "Organization not found");

}  // namespace kivo::oauth
