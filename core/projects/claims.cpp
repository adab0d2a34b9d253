/*
 * Keeps projects that change at the same time from choosing the same ports, address or places for
 * functions. Under one mutex, each request is held against what the registry or the routes show
 * and what others have claimed, and is entered before the mutex is let go. begin() opens a claim,
 * and dropping its result erases it. Requests belong in between, as one made without begin()
 * leaves an entry that nothing here takes back.
 */
#include "core/projects/claims.h"

#include <algorithm>
#include <set>

#include "common/error.h"
#include "common/http/server.h"
#include "core/records/rules.h"

namespace kivo::projects {

using records::Project;

namespace {

constexpr size_t most_running_functions = 4;

// Listens on the port for a moment to learn whether any program has it. Afterwards it's free
// again, so the answer holds only for now.
bool is_free(std::uint16_t port) {
  try {
    http::Listener trial({"127.0.0.1", port});
    return true;
  } catch (const Error&) {
    return false;
  }
}

}  // namespace

std::shared_ptr<void> Claims::begin(const std::string& project) {
  {
    Lock lock(mutex_);
    // Starts with the functions that run now: once the project stops, its route no longer counts
    // them, but the claim does.
    claims_[project] = {.functions = running_functions(project)};
  }
  // The pointer owns nothing; only its deleter matters. That holds the Claims alive, which must
  // itself be in a shared_ptr, and takes the mutex, so the lock above has to end first.
  return std::shared_ptr<void>(this, [claims = shared_from_this(), project](void*) {
    Lock lock(claims->mutex_);
    claims->claims_.erase(project);
  });
}

// None is one of those which the system lends to whoever asks, and none another project's, which may not run
// just now.
void Claims::ports(Project& project) {
  Lock lock(mutex_);
  std::set<std::uint16_t> taken;
  for (const Project& other : registry_.list())  // what ends a claim is there before
    for (const auto& port : records::database_ports)
      if (other.id != project.id) taken.insert(other.*port.number);
  for (const auto& [id, claim] : claims_)
    if (id != project.id) taken.insert(claim.ports.begin(), claim.ports.end());
  const auto is_nobodys = [&](std::uint16_t port) { return !taken.contains(port); };
  auto& claimed = claims_[project.id].ports;
  claimed.clear();
  for (const auto& port : records::database_ports) {
    std::uint16_t& own = project.*port.number;
    // 0 stands for no port yet. As each choice joins `taken`, a project's own ports differ as
    // well: if two were 5000, the first would keep it and the second get another.
    if (own == 0 || !is_nobodys(own) || !is_free(own)) own = http::lasting_port(is_nobodys);
    taken.insert(own);
    claimed.push_back(own);
  }
}

bool Claims::functions(const std::string& project, size_t count) {
  Lock lock(mutex_);
  size_t all = count;
  for (const Project& other : registry_.list()) {
    if (other.id == project) continue;
    const auto claim = claims_.find(other.id);
    // A running function may also be claimed, so the larger number counts and not the sum. If
    // another project runs 2 and claims 3, it takes 3: one more function fits, two don't.
    all += std::max(running_functions(other.id), claim == claims_.end() ? 0 : claim->second.functions);
  }
  const bool fit = count == 0 || all <= most_running_functions;
  claims_[project].functions = fit ? count : 0;
  return fit;
}

void Claims::public_url(const Project& project) {
  Lock lock(mutex_);
  const auto projects = registry_.list();
  const auto& url = project.public_api_url;
  const bool taken =
      url && (std::ranges::any_of(projects,
                                  [&](const Project& other) {
                                    return other.id != project.id && other.public_api_url == url;
                                  }) ||
              std::ranges::any_of(claims_, [&](const auto& claim) {
                return claim.first != project.id && claim.second.public_url == url;
              }));
  // An earlier claim of this project stays as it was when this throws. Without an address nothing
  // is taken, and its claim is emptied.
  if (taken) throw Error("Another project already uses this public API origin");
  claims_[project.id].public_url = url;
}

// Functions with troubles take no place: 5 with 2 of them in trouble count as 3. It doesn't take
// the mutex, so the methods above can call it while they hold it.
size_t Claims::running_functions(const std::string& project) const {
  const auto route = routes_.find(records::hostname_of(project));
  return route && route->runtime && route->functions_ready
             ? route->functions.size() - route->function_troubles.size()
             : 0;
}

}  // namespace kivo::projects
