// Who wants to stop a project needn't wait until it has started, or until whatever else would take long.
//
//   const auto unwanted = requests.watch(project);
//   co_await until(*unwanted, launch(project));
//
//   const auto request = requests.make(project);  // ends that, and all that begins while this is kept
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>

#include "common/async/signal.h"
#include "common/mutex.h"

namespace kivo::projects {

class StopRequests {
 public:
  std::shared_ptr<void> make(const std::string& project);

  // Raised as soon as there is one. For whoever has the project's turn, and one thing at a time.
  std::shared_ptr<const Signal> watch(const std::string& project);

 private:
  Mutex mutex_;
  std::multiset<std::string> requests_ GUARDED_BY(mutex_);
  std::map<std::string, std::weak_ptr<Signal>> watched_ GUARDED_BY(mutex_);
};

}  // namespace kivo::projects
