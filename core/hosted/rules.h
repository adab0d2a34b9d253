// What may stand in the platform's addresses. Each check throws with a sentence for the user.
#pragma once

#include <string>
#include <string_view>

#include "core/hosted/platform.h"

namespace kivo::hosted {

void validate_project_ref(std::string_view project_ref);
void validate_organization_slug(std::string_view slug);

// Takes the address of the project's own database with its password, and gives the form that reaches it
// directly or in sessions of its own, without options. Signs in the credentials may stand as they are or
// encoded.
std::string validate_database_url(const Platform& platform, const std::string& project_ref,
                                  std::string_view url);

// The database address with another password.
std::string with_password(std::string_view url, const std::string& password);

}  // namespace kivo::hosted
