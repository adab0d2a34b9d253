// Edge functions on their way to the hosted platform.
#pragma once

#include <string>

#include "common/async/task.h"
#include "common/json.h"
#include "core/hosted/management.h"

namespace kivo::migrations {

// Throws where the platform wouldn't take the function, which is described as its project does (with
// "files").
void check_function(const std::string& name, const Json& function);

// Deploys a function that has been checked, and gives what tells it from any later version of it: its "slug",
// "id", "version" and "verify_jwt". It is sent once. After an error it may be there all the same.
Task<Json> deploy_function(hosted::ManagementClient client, std::string project_ref, std::string name,
                           Json function);

// Whether the platform still lists the function as it was deployed.
bool is_same_version(const Json& listed, const Json& deployed);

}  // namespace kivo::migrations
