// The application: what its window, its tray and further launches ask of it, from the start
// to the one orderly end.
#pragma once

#include <memory>
#include <string>

#include "api/admin/server.h"
#include "common/async/loops.h"
#include "common/async/signal.h"
#include "common/deadline.h"
#include "common/failures.h"
#include "common/mutex.h"
#include "core/projects/manager.h"
#include "shell/platform/desktop.h"
#include "shell/settings.h"

namespace kivo::shell {

class App {
 public:
  App() = default;

  // Begins to open everything, and returns at once. `background` opens no page.
  void start(bool background);

  // Stops all projects, then the event loop. Further calls do nothing.
  void request_shutdown();

  // Whether it ended because it could not begin.
  bool failed() const { return failed_; }

  // Shows the administration: in the user's browser, else in the window, else by printing its
  // address. `selection` as for AdminServer::launch_address; the window also tells of a `failure`.
  void open_administration(std::string selection = "");

  // A command of the window's page, {"command":NAME,"arguments":{...}}. The answer is JSON.
  void call(const std::string& text, platform::Reply reply);

  void choose(const std::string& entry);  // of the tray menu
  void launched_again(const std::filesystem::path& wanted_data, platform::Reply reply);

 private:
  using Manager = projects::Manager;

  Task<> initialise(bool background, bool desktop);
  Task<> open_core(Settings settings);
  Task<> serve_administration(Settings settings, bool desktop);
  void watch_sleep();
  Task<> start_projects();
  Task<> keep_tray_current();
  Task<> shut_down(Deadline requests, Deadline actions);

  void run(std::string name, Task<> task);  // on the main thread; nothing begins once it ends
  static Task<> answer(Task<std::string> command, platform::Reply reply);
  Task<> toggle(std::string project);
  Task<> answer_launch(platform::Reply reply);

  std::shared_ptr<Manager> current_manager() const;                // throws why there is none
  std::string launch_address(const std::string& selection) const;  // empty without administration

  Loops loops_;
  Loops visitors_;  // serves the clients of projects alone, so that no work of ours holds them up
  Tasks start_up_, tasks_;
  Tasks shutdown_;  // ends those above

  mutable Mutex mutex_;  // over these three
  std::shared_ptr<Manager> manager_ GUARDED_BY(mutex_);
  std::shared_ptr<admin::AdminServer> administration_ GUARDED_BY(mutex_);
  std::string trouble_ GUARDED_BY(mutex_) = sentence_of("starting") + "…";  // why there is no manager

  Signal quitting_;
  bool failed_ = false;
};

}  // namespace kivo::shell
