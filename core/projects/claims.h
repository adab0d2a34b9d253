// What all projects share and one at a time can have: the four places for functions, ports for databases,
// public addresses. Who changes a project claims them before he waits for anything, so that two who do so at
// the same time don't choose the same. The registry and the gateway's routes tell what projects have; a claim
// is for what they don't tell yet.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/mutex.h"
#include "core/gateway/routes.h"
#include "core/installation/registry.h"

namespace kivo::projects {

class Claims : public std::enable_shared_from_this<Claims> {
 public:
  Claims(const installation::Registry& registry, const gateway::Routes& routes)
      : registry_(registry), routes_(routes) {}

  // Until the result is dropped, the project keeps what it claims, and its functions' places also while it is
  // stopped and started.
  std::shared_ptr<void> begin(const std::string& project);

  // Leaves the project its ports, but for those that another project or program has: these change.
  void ports(records::Project& project);

  // False, and none, where that many and those of other projects would be more than may run at a time.
  bool functions(const std::string& project, size_t count);

  void public_url(const records::Project& project);  // throws where another project has it

 private:
  struct Claim {
    std::vector<std::uint16_t> ports;
    size_t functions = 0;
    std::optional<std::string> public_url;
  };
  size_t running_functions(const std::string& project) const;

  const installation::Registry& registry_;
  const gateway::Routes& routes_;
  Mutex mutex_;
  std::map<std::string, Claim> claims_ GUARDED_BY(mutex_);  // by project
};

}  // namespace kivo::projects
