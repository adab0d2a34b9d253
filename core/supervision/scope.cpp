#include "core/supervision/scope.h"

#include <gio/gio.h>

#include "common/thread.h"
#include "core/supervision/processes.h"

namespace kivo::supervision {
namespace {

void put_into_scope(int runtime, const std::string& project) {
  const std::string name = "kivo-desktop-" + project + "-" + std::to_string(runtime) + ".scope";
  g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
  if (!bus) return;
  g_dbus_connection_set_exit_on_close(bus, FALSE);  // else the process ends with the bus
  g_autoptr(GError) error = nullptr;
  do {
    g_clear_error(&error);
    const std::vector<int> processes = processes_of(runtime);
    GVariant* ids =
        g_variant_new_fixed_array(G_VARIANT_TYPE_UINT32, processes.data(), processes.size(), sizeof(int));
    GVariant* scope = g_variant_new_parsed(
        "(%s, 'fail', [('PIDs', <%@au>), ('CPUWeight', <uint64 100>), ('OOMPolicy', <'continue'>), "
        "('CollectMode', <'inactive-or-failed'>)], @a(sa(sv)) [])",
        name.c_str(), ids);
    GVariant* job = g_dbus_connection_call_sync(
        bus, "org.freedesktop.systemd1", "/org/freedesktop/systemd1", "org.freedesktop.systemd1.Manager",
        "StartTransientUnit", scope, nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, &error);
    if (job) g_variant_unref(job);
  } while (g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_UNIX_PROCESS_ID_UNKNOWN));  // one has just ended
}

}  // namespace

void ask_for_scope(int runtime, const std::string& project) {
  Thread("scope", [=] { put_into_scope(runtime, project); }).detach();
}

}  // namespace kivo::supervision
