// What tools work with. All of it outlasts every call.
#pragma once

#include <memory>
#include <string>

#include "core/projects/manager.h"
#include "service/mcp/tools/branches.h"
#include "service/mcp/tools/online.h"
#include "service/mcp/tools/secret_requests.h"
#include "service/oauth/store.h"
#include "service/studio/queries.h"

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
