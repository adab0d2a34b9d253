#include "core/projects/power.h"

namespace kivo::projects {

void PowerRecovery::sleeping() {
  Lock lock(mutex_);
  epoch_++;
  asleep_ = running_;
  sleeping_ = true;
}

std::optional<PowerRecovery::Ticket> PowerRecovery::woke() {
  Lock lock(mutex_);
  if (!sleeping_) return {};
  sleeping_ = false;
  return Ticket{epoch_, asleep_};
}

bool PowerRecovery::current(const Ticket& ticket, const std::string& project) const {
  Lock lock(mutex_);
  auto start = ticket.running.find(project), asleep = asleep_.find(project);
  return !sleeping_ && ticket.epoch == epoch_ && start != ticket.running.end() && asleep != asleep_.end() &&
         start->second == asleep->second;
}

void PowerRecovery::complete(const Ticket& ticket, const std::string& project) {
  Lock lock(mutex_);
  if (ticket.epoch == epoch_) asleep_.erase(project);
}

std::uint64_t PowerRecovery::started(const std::string& project) {
  Lock lock(mutex_);
  return running_[project] = ++starts_;
}

void PowerRecovery::exited(const std::string& project, std::uint64_t start) {
  Lock lock(mutex_);
  auto running = running_.find(project);
  if (running != running_.end() && running->second == start) running_.erase(running);
}

void PowerRecovery::forget(const std::string& project) {
  Lock lock(mutex_);
  running_.erase(project);
  asleep_.erase(project);
}

void PowerRecovery::cancel() {
  Lock lock(mutex_);
  epoch_++;
  running_.clear();
  asleep_.clear();
  sleeping_ = false;
}

}  // namespace kivo::projects
