/*
 * Connects stop requests with the work they should interrupt: both sides register under one mutex,
 * so whichever comes second finds the other, and the signal is raised in either order.
 */
#include "core/projects/stop_requests.h"

namespace kivo::projects {

std::shared_ptr<void> StopRequests::make(const std::string& project) {
  Lock lock(mutex_);
  const auto request = requests_.insert(project);
  const auto watched = watched_.find(project);
  const auto signal = watched == watched_.end() ? nullptr : watched->second.lock();
  lock.unlock();
  if (signal) signal->raise();
  // The pointer itself is null; only its deleter matters. It erases this one request by iterator,
  // so another for the same project still counts.
  return {nullptr, [this, request](void*) {
            Lock lock(mutex_);
            requests_.erase(request);
          }};
}

std::shared_ptr<const Signal> StopRequests::watch(const std::string& project) {
  const auto signal = std::make_shared<Signal>();
  Lock lock(mutex_);
  std::erase_if(watched_, [](const auto& entry) { return entry.second.expired(); });
  watched_[project] = signal;
  if (requests_.contains(project)) signal->raise();
  return signal;
}

}  // namespace kivo::projects
