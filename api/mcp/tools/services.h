// What tools work with. All of it outlasts every call.
#pragma once

#include <memory>
#include <string>

#include "api/mcp/tools/branches.h"
#include "api/mcp/tools/online.h"
#include "api/mcp/tools/secret_requests.h"
#include "api/oauth/store.h"
#include "api/studio/queries.h"
#include "core/projects/manager.h"

namespace kivo::mcp {

struct Services {
  std::shared_ptr<projects::Manager> manager;
  studio::Queries& queries;
  oauth::Store& credentials;
  Branches& branches;
  SecretRequests& secret_requests;
  std::string pages;  // the administration's origin, for addresses that people open
  OnlineServices online;
};

}  // namespace kivo::mcp
