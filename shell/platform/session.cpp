// The user's session: sleep, start at login, the browser.

#include <gio/gunixfdlist.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <memory>
#include <utility>

#include "common/process.h"
#include "shell/platform/gtk.h"

namespace kivo::platform {
namespace {

// ---------------------------------------------------------------------------------- Sleep

constexpr const char *manager = "org.freedesktop.login1", *manager_path = "/org/freedesktop/login1",
                     *manager_interface = "org.freedesktop.login1.Manager";

struct {
  std::function<void()> sleeps, wakes;
  GDBusConnection* bus;
  int delay;  // sleep waits while this file is open
} power;

void delay_sleep(GError** error) {
  g_autoptr(GUnixFDList) files = nullptr;
  g_autoptr(GVariant) reply = g_dbus_connection_call_with_unix_fd_list_sync(
      power.bus, manager, manager_path, manager_interface, "Inhibit",
      g_variant_new("(ssss)", "sleep", application.name.c_str(), "Notes what runs", "delay"),
      G_VARIANT_TYPE("(h)"), G_DBUS_CALL_FLAGS_NONE, 5000, nullptr, &files, nullptr, error);
  power.delay = reply ? g_unix_fd_list_get(files, 0, error) : -1;
}

void change_sleep(GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* given,
                  void*) {
  gboolean sleeps;
  g_variant_get(given, "(b)", &sleeps);
  if (sleeps) {
    power.sleeps();
    ::close(std::exchange(power.delay, -1));
  } else {
    delay_sleep(nullptr);
    power.wakes();
  }
}

std::string login_file() { return g_get_user_config_dir() + ("/autostart/" + application.id) + ".desktop"; }

}  // namespace

void watch_sleep(std::function<void()> sleeps, std::function<void()> wakes) {
  GError* error = nullptr;
  power = {std::move(sleeps), std::move(wakes), g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, &error), -1};
  if (!power.bus) return g_error_free(error);
  g_dbus_connection_set_exit_on_close(power.bus, FALSE);  // else the process ends with the bus
  delay_sleep(&error);
  if (g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN)) return g_error_free(error);
  check(power.delay >= 0, error);
  g_dbus_connection_signal_subscribe(power.bus, manager, manager_interface, "PrepareForSleep", nullptr,
                                     nullptr, {}, change_sleep, nullptr, nullptr);
}

bool starts_at_login() {
  g_autoptr(GKeyFile) file = g_key_file_new();
  return g_key_file_load_from_file(file, login_file().c_str(), {}, nullptr) &&
         !g_key_file_get_boolean(file, "Desktop Entry", "Hidden",
                                 nullptr);  // set by the desktop's own settings
}

void start_at_login(bool wanted) {
  const std::filesystem::path path = login_file();
  if (!wanted) return void(std::filesystem::remove(path));
  std::string command;
  for (char c : std::filesystem::read_symlink("/proc/self/exe").string())
    command += (std::strchr("\"`$\\", c) ? "\\" : c == '%' ? "%" : "") + std::string(1, c);
  g_autoptr(GKeyFile) file = g_key_file_new();
  g_key_file_set_string(file, "Desktop Entry", "Type", "Application");
  g_key_file_set_string(file, "Desktop Entry", "Name", application.name.c_str());
  g_key_file_set_string(file, "Desktop Entry", "Exec", ("\"" + command + "\" --background").c_str());
  std::filesystem::create_directories(path.parent_path());
  GError* error = nullptr;
  const bool saved = g_key_file_save_to_file(file, path.c_str(), &error);
  check(saved, error);
}

void open_address(const std::string& address, std::function<void(bool)> done) {
  g_autoptr(GSubprocessLauncher) launcher = g_subprocess_launcher_new({});
  auto prepare = [](void*) {
    ::signal(SIGPIPE, SIG_DFL);
    restore_descriptor_limit();
    ::setsid();  // Ctrl+C in our terminal ends the application, not the user's browser
  };
  g_subprocess_launcher_set_child_setup(launcher, prepare, nullptr, nullptr);
  GSubprocess* child = g_subprocess_launcher_spawn(launcher, nullptr, "open", address.c_str(), nullptr);
  if (!child) return done(false);
  auto ended = [](GObject* child, GAsyncResult* result, void* data) {
    std::unique_ptr<std::function<void(bool)>> done(static_cast<std::function<void(bool)>*>(data));
    (*done)(g_subprocess_wait_check_finish(G_SUBPROCESS(child), result, nullptr));
    g_object_unref(child);
  };
  g_subprocess_wait_check_async(child, nullptr, ended, new std::function(std::move(done)));
}

}  // namespace kivo::platform
