#include "shell/app.h"

#include <iostream>

#include "common/async/blocking.h"
#include "common/async/signal.h"
#include "common/error.h"
#include "common/print.h"
#include "common/version.h"
#include "shell/recovery.h"
#include "shell/tray_menu.h"

namespace kivo::shell {

using namespace std::chrono_literals;

void App::run(std::string name, Task<> task) {
  tasks_.start(threads_.next(), std::move(name), std::move(task));
}

// ------------------------------------------------------------------------------- The start

void App::start(bool background) { run("start", initialise(background)); }

Task<> App::initialise(bool background) {
  try {
    const Settings settings = read_settings();
    co_await open_core(settings);
    co_await serve_administration(settings);
  } catch (const std::exception&) {
    const std::string reason = Error::current().what();
    print_line(reason);
    {
      std::lock_guard lock(mutex_);
      trouble_ = reason;
    }
    platform::post([this] {
      if (!platform::show_window() && !manager_)
        failed_ = true, request_shutdown();  // nobody can do anything here
    });
    report(reason);
    if (!manager_) co_return;
  }
  if (!background) open_administration();
  watch_sleep();
  co_await start_projects();
  co_await keep_tray_current();
}

Task<> App::open_core(Settings settings) {
  const auto secrets =
      co_await blocking([&] { return secrets::open_application_store(settings.data_directory); });
  auto manager = co_await Manager::open(threads_, {.data_directory = settings.data_directory,
                                                   .runtime = settings.runtime,
                                                   .secrets = secrets,
                                                   .api_port = settings.api_port});
  std::lock_guard lock(mutex_);
  manager_ = std::move(manager);
}

Task<> App::serve_administration(Settings settings) {
  try {
    std::shared_ptr<admin::AdminServer> server =
        co_await admin::AdminServer::start(threads_, {.assets = assets_directory(),
                                                      .password_hash = {},
                                                      .launch_at_login =
                                                          [](std::optional<bool> enable) {
                                                            if (enable) platform::start_at_login(*enable);
                                                            return platform::starts_at_login();
                                                          },
                                                      .port = settings.admin_port,
                                                      .manager = manager_});
    std::lock_guard lock(mutex_);
    administration_ = std::move(server);
  } catch (const std::exception&) {
    throw Error("Administration could not start: " + std::string(Error::current().what()));
  }
}

void App::watch_sleep() {
  platform::post([this] {
    try {
      platform::watch_sleep(
          [this] {
            if (!manager_->closing()) manager_->power().sleeping();
          },
          [this] {
            if (auto ticket = manager_->power().woke())
              run("sleep/wake recovery", recover_after_wake(manager_, std::move(*ticket)));
          });
    } catch (const std::exception& error) {
      print_line("Could not register sleep/wake recovery: " + std::string(error.what()));
    }
  });
}

Task<> App::start_projects() {
  const auto turn = co_await manager_->turn();
  for (const auto& project : co_await blocking([&] { return manager_->list(); })) {
    if (quitting_) co_return;
    if (!project.auto_start) continue;
    try {
      co_await manager_->start(turn, project.id);
    } catch (const std::exception&) {  // the project keeps the reason, and the next one starts all the same
    }
  }
}

Task<> App::keep_tray_current() {
  std::vector<platform::Entry> shown;
  for (; !quitting_; co_await sleep_for(2s)) try {
      auto menu = build_tray_menu(co_await blocking([&] { return manager_->list(); }));
      if (menu == shown) continue;
      platform::post([menu] { platform::set_menu(menu); });
      shown = std::move(menu);
    } catch (const std::exception&) {  // what is shown stays until the projects can be read again
    }
}

// --------------------------------------------------------------------------------- The end

void App::request_shutdown() {
  if (quitting_.exchange(true)) return;
  shutdown_.start(threads_.next(), "shutdown", shut_down());
}

Task<> App::shut_down() {
  std::shared_ptr<Manager> manager;
  std::shared_ptr<admin::AdminServer> administration;
  {
    std::lock_guard lock(mutex_);
    manager = manager_;
    administration = std::move(administration_);
  }
  if (administration) co_await administration->stop();
  if (manager) try {
      co_await manager->shutdown();
    } catch (const std::exception& error) {
      print_line("Shutdown: " + std::string(error.what()));
    }
  if (administration) co_await administration->finish();
  co_await tasks_.stop();
  platform::stop();
}

// ------------------------------------------------------------------- What people ask for

std::shared_ptr<projects::Manager> App::current_manager() const {
  std::lock_guard lock(mutex_);
  if (!manager_) throw Error(trouble_);
  return manager_;
}

std::string App::launch_address(const std::string& selection) const {
  std::lock_guard lock(mutex_);
  return administration_ ? administration_->launch_address(selection) : "";
}

void App::open_administration(std::string selection) {
  const std::string address = launch_address(selection);
  platform::post([address, selection] {
    auto show_window = [selection] {
      if (platform::show_window() && !selection.empty()) platform::send_event("select-project", selection);
    };
    if (address.empty()) return show_window();
    if (!platform::has_display()) {
      std::cout << "Open this address within a minute to administrate your projects:\n"
                << address << std::endl;
      return;
    }
    platform::open_address(address, [show_window](bool opened) {
      if (!opened) show_window();
    });
  });
}

void App::launched_again(platform::Reply reply) {
  if (quitting_) return;
  if (platform::has_display()) {
    open_administration();
    return reply({"Kivo Desktop is running; its administration opens."});
  }
  try {
    current_manager();
    const std::string address = launch_address("");
    reply({address.empty() ? "The administration is not available." : address, address.empty()});
  } catch (const std::exception& error) {
    reply({error.what(), true});
  }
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
    if (view.state == records::State::running)
      co_await manager->stop(project);
    else
      co_await manager->start(project);
  } catch (const std::exception&) {
    open_administration();
    report(Error::current().what());
  }
}

void App::report(const std::string& failure) {
  platform::post([failure] { platform::send_event("operation-error", failure); });
}

}  // namespace kivo::shell
