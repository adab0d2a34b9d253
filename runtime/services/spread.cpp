/*
 * Wraps a launch function so that one launch starts one to three guests behind a single GuestRun.
 * Signals go to all of them, and their separate ends are gathered into one report, made when the
 * last has ended.
 */
#include "runtime/services/spread.h"

#include <algorithm>
#include <optional>
#include <thread>

namespace kivo::services {
namespace {

// The rest of the machine is for the database and for those who ask.
int guests() { return std::clamp(int(std::thread::hardware_concurrency()) / 2, 1, 3); }

class Group : public GuestRun {
 public:
  Group(const Launch& launch, std::function<void(End)> ended) : ended_(std::move(ended)) {
    while (running_ < guests()) {
      guests_.push_back(launch([this](End how) { take(std::move(how)); }));
      ++running_;
    }
  }

  void stop(int signal) override {
    asked_ = true;
    for (auto& guest : guests_) guest->stop(signal);
  }
  void kill() override {
    asked_ = true;
    for (auto& guest : guests_) guest->kill();
  }

 private:
  void take(End how) {
    // The first end is the one reported. With three guests, a crash with code 3 kills the group
    // and leaves two running; their ends only count down, and the last one reports 3. Since kill()
    // sets asked_, this happens once.
    if (!first_) first_ = std::move(how);
    if (!asked_) kill();
    if (--running_) return;
    const auto tell = std::move(ended_);  // it may destroy this group
    tell(*first_);
  }

  std::function<void(End)> ended_;
  std::vector<std::unique_ptr<GuestRun>> guests_;
  std::optional<End> first_;
  int running_ = 0;
  bool asked_ = false;  // to end
};

}  // namespace

Launch spread(Launch launch) {
  return [launch = std::move(launch)](std::function<void(End)> ended) {
    return std::make_unique<Group>(launch, std::move(ended));
  };
}

}  // namespace kivo::services
