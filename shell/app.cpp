#include "shell/app.h"

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <cerrno>
#include <cstdlib>
#include <iostream>
#include <thread>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/permits.h"
#include "common/error.h"
#include "common/print.h"
#include "common/thread.h"
#include "common/version.h"
#include "core/installation/data_directory.h"
#include "shell/recovery.h"
#include "shell/tray_menu.h"

namespace kivo::shell {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

void App::run(std::string name, Task<> task) {
  if (!quitting_.raised()) tasks_.start(loops_.next(), std::move(name), std::move(task));
}

// ------------------------------------------------------------------------------- The start

void App::start(bool background) {
  start_up_.start(loops_.next(), "start", initialise(background, platform::has_display()));
}

Task<> App::initialise(bool background, bool desktop) {
  try {
    const Settings settings = read_settings();
    co_await blocking([&] { installation::take_data_directory(settings.data_directory); });
    const std::string launches = settings.data_directory / "locks" / "launches";
    if (const auto answer = co_await blocking([&] { return platform::ask(launches, ""); }))
      co_return platform::post([this, text = answer->text] {
        std::cout << text << std::endl;
        request_shutdown();
      });
    co_await open_core(settings);
    platform::post([launches] { platform::answer_at(launches); });
    co_await serve_administration(settings, desktop);
  } catch (const std::exception&) {
    if (quitting_.raised()) co_return;
    const Error error = Error::current();
    const std::string reason = error.what();
    print_line(reason);
    if (error.number() == EADDRINUSE)
      print_line("KIVO_DESKTOP_API_PORT and KIVO_DESKTOP_ADMIN_PORT choose other ports, see --help");
    bool is_open;
    {
      Lock lock(mutex_);
      trouble_ = reason;
      is_open = manager_ != nullptr;
    }
    platform::post([this, reason] {
      if (platform::show_window()) return platform::send_event("operation-error", reason);
      failed_ = true;  // nobody can do anything here
      request_shutdown();
    });
    if (!is_open) co_return;
  }
  watch_sleep();
  if (!background) open_administration();  // whose address is the last thing printed
  platform::post([this] {
    run("automatic start", start_projects());
    run("tray", keep_tray_current());
  });
}

Task<> App::open_core(Settings settings) {
  const auto secrets =
      co_await blocking([&] { return secrets::open_application_store(settings.data_directory, quitting_); });
  auto manager = co_await Manager::open(visitors_, {.data_directory = settings.data_directory,
                                                    .runtime = settings.runtime,
                                                    .secrets = secrets,
                                                    .api_port = settings.api_port,
                                                    .function_runtime = settings.function_runtime});
  Lock lock(mutex_);
  manager_ = std::move(manager);
}

Task<> App::serve_administration(Settings settings, bool desktop) {
  std::function<bool(std::optional<bool>)> at_login = [](std::optional<bool> enable) {
    if (enable) platform::start_at_login(*enable);
    return platform::starts_at_login();
  };
  try {
    std::shared_ptr<admin::AdminServer> server =
        co_await admin::AdminServer::start(loops_, {.assets = assets_directory(),
                                                    .password_hash = {},
                                                    .launch_at_login = desktop ? at_login : nullptr,
                                                    .port = settings.admin_port,
                                                    .manager = current_manager(),
                                                    .studio_bundle = settings.studio_bundle,
                                                    .online = settings.online});
    Lock lock(mutex_);
    administration_ = std::move(server);
  } catch (const std::exception&) {
    throw Error::because("Administration could not start");
  }
}

void App::watch_sleep() {
  platform::post([this] {
    if (quitting_.raised()) return;
    try {
      platform::watch_sleep(
          [this] {
            const auto manager = current_manager();
            if (!manager->closing()) manager->power().sleeping();
          },
          [this] {
            const auto manager = current_manager();
            if (auto ticket = manager->power().woke())
              run("sleep/wake recovery", recover_after_wake(manager, std::move(*ticket)));
          });
    } catch (const std::exception& error) {
      print_line("Could not register sleep/wake recovery: " + std::string(error.what()));
    }
  });
}

static Task<> start_project(std::shared_ptr<projects::Manager> manager, std::string project,
                            Permits::Permit) {
  try {
    co_await manager->start(std::move(project));
  } catch (const std::exception&) {  // the project keeps the reason
  }
}

// Three at a time, as each needs the processors to start. Those that take long don't hold up the others.
Task<> App::start_projects() {
  Tasks starts;
  try {
    const auto manager = current_manager();
    Permits places(3);
    for (const auto& project : co_await blocking([&] { return manager->list(); })) {
      if (!project.auto_start || project.state == records::State::deleting || quitting_.raised()) continue;
      std::optional<Permits::Permit> place;
      co_await outcome(at_most(10s, store(places.take(), place)));
      starts.start(loops_.next(), "start of project " + project.id,
                   start_project(manager, project.id, place.value_or(nullptr)));
    }
  } catch (const std::exception& error) {
    if (!quitting_.raised()) print_line("Projects could not be started: " + std::string(error.what()));
  }
  co_await starts.join();
}

Task<> App::keep_tray_current() {
  std::vector<platform::Entry> shown;
  for (; !quitting_.raised(); co_await sleep_for(2s)) try {
      auto menu = build_tray_menu(co_await blocking([&] { return current_manager()->list(); }));
      if (menu == shown) continue;
      platform::post([menu] { platform::set_menu(menu); });
      shown = std::move(menu);
    } catch (const std::exception&) {  // what is shown stays until the projects can be read again
    }
}

// --------------------------------------------------------------------------------- The end

// What is under way when somebody quits: requests, then actions and the runtimes of projects, then all else.
constexpr Duration longest_request = 10s, longest_action = 12s, longest_end = 14s;

// Some waits of the start can't be ended, such as one for a key ring that forgot its question. Nothing runs
// yet then, and whatever was being opened survives this as it survives a crash.
static Task<> leave_anyway() {
  co_await sleep_for(5s);
  std::_Exit(0);
}

// Nor can some work later on, such as the copying of many files, which survives it likewise.
static void leave_in_time() try {
  const auto leave = [] {
    std::this_thread::sleep_for(longest_end);
    print_line("Quitting without waiting any longer for what is still under way");
    std::_Exit(0);
  };
  Thread("last resort", leave).detach();
} catch (const Error&) {  // the machine has no room for another thread
}

void App::request_shutdown() {
  if (quitting_.raised()) return;
  quitting_.raise();
  leave_in_time();
  shutdown_.start(loops_.next(), "shutdown", shut_down(Deadline(longest_request), Deadline(longest_action)));
}

Task<> App::shut_down(Deadline requests, Deadline actions) {
  using namespace boost::asio::experimental::awaitable_operators;
  const auto step = [](Task<> task) -> Task<> {
    if (const auto failure = co_await outcome(std::move(task)))
      print_line("Shutdown: " + std::string(failure->what()));
  };
  const auto end = [=](std::shared_ptr<admin::AdminServer> administration) -> Task<> {
    co_await step(administration->stop(requests));
    co_await step(administration->finish(actions));
  };
  Tasks patience;
  patience.start(loops_.next(), "patience", leave_anyway());
  co_await step(start_up_.stop());  // what isn't open by now never will be
  co_await patience.stop();
  {  // both are let go again before the main thread takes away what they stand on
    Lock lock(mutex_);
    const auto manager = manager_;
    const auto administration = administration_;
    lock.unlock();
    if (manager && administration)
      co_await (end(administration) && step(manager->shutdown(actions.left())));
    else if (manager)
      co_await step(manager->shutdown(actions.left()));
  }
  co_await step(tasks_.stop());
  platform::stop();
}

// ------------------------------------------------------------------- What people ask for

std::shared_ptr<projects::Manager> App::current_manager() const {
  Lock lock(mutex_);
  if (!manager_) throw Error(trouble_);
  return manager_;
}

std::string App::launch_address(const std::string& selection) const {
  Lock lock(mutex_);
  return administration_ ? administration_->launch_address(selection) : "";
}

void App::open_administration(std::string selection) {
  if (quitting_.raised()) return;
  const std::string address = launch_address(selection);
  platform::post([=] {
    auto show_window = [=] {
      if (!platform::show_window()) return;
      if (!selection.empty()) platform::send_event("select-project", selection);
    };
    if (address.empty()) return show_window();
    if (!platform::has_display()) {
      if (platform::watch_enter([this] { open_administration(); }))
        std::cout << "Press Enter for a new address, Ctrl+C to quit.\n";
      std::cout << "Open this address in a browser within a minute:\n" << address << std::endl;
      return;
    }
    platform::open_address(address, [=](bool opened) {
      if (!opened) show_window();
    });
  });
}

void App::launched_again(const fs::path& wanted_data, platform::Reply reply) {
  if (quitting_.raised()) return;
  const fs::path data = data_directory();
  if (!wanted_data.empty() && fs::weakly_canonical(wanted_data) != fs::weakly_canonical(data))
    return reply({"Kivo Desktop is already running, with the data in " + data.string() +
                      ". Quit it before you start it with those in " + wanted_data.string(),
                  true});
  if (!platform::has_display()) return run("launch", answer_launch(std::move(reply)));
  open_administration();
  reply({"Kivo Desktop is already running. Opening its administration."});
}

// Once there is an address.
Task<> App::answer_launch(platform::Reply reply) {
  co_await start_up_.join();
  if (const std::string address = launch_address(""); !address.empty()) reply({address});
}

void App::choose(const std::string& entry) {
  constexpr std::string_view toggled = "toggle:";
  if (entry == "open") return open_administration();
  if (entry == "quit") return request_shutdown();
  if (entry == "about")
    return platform::show_about(std::string(version), "Local Voveraze projects on your desktop.", "");
  if (entry.starts_with(toggled)) return run("tray", toggle(entry.substr(toggled.size())));
  open_administration(entry);
}

Task<> App::toggle(std::string project) {
  try {
    const auto manager = current_manager();
    const auto view = co_await blocking([&] { return manager->get(project); });
    if (view.state == records::State::running || view.state == records::State::starting)
      co_await manager->stop(project);
    else
      co_await manager->start(project);
  } catch (const std::exception& error) {
    // In the application's own window: no page in a browser would be told.
    platform::post([text = std::string(error.what())] {
      if (platform::show_window()) platform::send_event("operation-error", text);
    });
  }
}

}  // namespace kivo::shell
