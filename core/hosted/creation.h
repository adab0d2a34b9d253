// New projects on the hosted platform.
#pragma once

#include <string>

#include "common/record.h"
#include "core/hosted/platform.h"

namespace kivo::hosted {

struct CreateProject {
  bool free_instance_only = false;  // the smallest machine
  std::string organization_slug, name, region, database_password;
  bool acknowledge_billing = false;  // the user knows that the project may cost something

  static constexpr record::Rules rules = {.defaulted = {"free_instance_only"}};
};
BOOST_DESCRIBE_STRUCT(CreateProject, (),
                      (free_instance_only, organization_slug, name, region, database_password,
                       acknowledge_billing))

void validate(const CreateProject& request);

// Gives the new project's "projectRef", "name" and "status" without waiting until it is ready. It is asked
// for once: where the answer stays away, the project may exist all the same, and the error says so.
Task<Json> create_project(Platform platform, std::string access_token, CreateProject request);

}  // namespace kivo::hosted
