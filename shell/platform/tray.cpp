// The tray icon with its menu, and the About panel.

#include <gdk/gdkx.h>
#include <libayatana-appindicator/app-indicator.h>

#include <algorithm>

#include "shell/platform/gtk.h"

namespace kivo::platform {
namespace {

AppIndicator* tray = nullptr;
GDBusConnection* bus = nullptr;  // of the session, if there is one

GtkWidget* fill_menu(GtkWidget* menu, const std::vector<Entry>& entries) {
  auto chosen = [](GtkWidget*, void* id) { application.choose(static_cast<char*>(id)); };
  for (const Entry& entry : entries) {
    GtkWidget* item = entry.title.empty() ? gtk_separator_menu_item_new()
                                          : gtk_menu_item_new_with_label(entry.title.c_str());
    gtk_widget_set_sensitive(item, entry.enabled);
    gtk_menu_shell_append(GTK_MENU_SHELL(menu), item);
    if (!entry.key.empty()) {
      guint key;
      GdkModifierType modifiers;
      gtk_accelerator_parse(entry.key.c_str(), &key, &modifiers);
      gtk_widget_add_accelerator(item, "activate", menu_keys(), key, modifiers, GTK_ACCEL_VISIBLE);
    }
    GtkWidget* below = entry.entries.empty() ? nullptr : fill_menu(gtk_menu_new(), entry.entries);
    gtk_menu_item_set_submenu(GTK_MENU_ITEM(item), below);
    if (!below)
      g_signal_connect_data(item, "activate", G_CALLBACK(+chosen), g_strdup(entry.id.c_str()),
                            [](void* id, GClosure*) { g_free(id); }, {});
  }
  gtk_widget_show_all(menu);
  return menu;
}

constexpr const char* panel = "org.kde.StatusNotifierWatcher";

// Whether a panel shows the icons of the session. The bus knows at once; a busy panel may be slow to tell.
bool has_panel() {
  const char* const daemon = "org.freedesktop.DBus";
  g_autoptr(GVariant) reply = g_dbus_connection_call_sync(
      bus, daemon, "/org/freedesktop/DBus", daemon, "NameHasOwner", g_variant_new("(s)", panel),
      G_VARIANT_TYPE("(b)"), G_DBUS_CALL_FLAGS_NONE, 1000, nullptr, nullptr);
  gboolean owned = FALSE;
  if (reply) g_variant_get(reply, "(b)", &owned);
  return owned;
}

// The library may hear of the panel before it is on the bus itself. Then it never tells it of the icon.
void tell_panel() {
  gboolean told;
  g_object_get(tray, "connected", &told, nullptr);
  if (told) return;
  std::string path = "/org/ayatana/NotificationItem/" + application.id;  // where the library puts it
  std::replace(path.begin(), path.end(), '-', '_');
  g_dbus_connection_call(bus, panel, "/StatusNotifierWatcher", panel, "RegisterStatusNotifierItem",
                         g_variant_new("(s)", path.c_str()), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
                         nullptr, nullptr);
}

// At login, the panel may come after us.
gboolean look_for_tray(void*) {
  static int looks = 0;
  if (bus && has_panel()) return tell_panel(), G_SOURCE_REMOVE;
  if (++looks < 5) return G_SOURCE_CONTINUE;
  bool shown = false;
  if (display && GDK_IS_X11_DISPLAY(display)) {  // the library also serves the older kind of tray
    Display* x = GDK_DISPLAY_XDISPLAY(display);
    shown = XGetSelectionOwner(x, XInternAtom(x, "_NET_SYSTEM_TRAY_S0", False)) != None;
  }
  if (!shown) application.no_tray();
  return G_SOURCE_REMOVE;
}

}  // namespace

GtkAccelGroup* menu_keys() {
  static GtkAccelGroup* keys = gtk_accel_group_new();
  return keys;
}

void set_menu(const std::vector<Entry>& entries) {
  if (!display) return;
  static GtkWidget* menu = gtk_menu_new();  // always the same: with another, the icon goes to the panel anew
  gtk_container_foreach(
      GTK_CONTAINER(menu), [](GtkWidget* item, void*) { gtk_widget_destroy(item); }, nullptr);
  fill_menu(menu, entries);
  if (tray) return;
  bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
  tray = app_indicator_new(application.id.c_str(), application.icon.c_str(),
                           APP_INDICATOR_CATEGORY_APPLICATION_STATUS);
  app_indicator_set_title(tray, application.name.c_str());
  app_indicator_set_status(tray, APP_INDICATOR_STATUS_ACTIVE);
  app_indicator_set_menu(tray, GTK_MENU(menu));
  g_timeout_add_seconds(1, look_for_tray, nullptr);
}

// The toolkit shows one at a time, and brings that to the front when asked again.
void show_about(const std::string& version, const std::string& text, const std::string& address) {
  if (!display) return;
  gtk_show_about_dialog(nullptr, "program-name", application.name.c_str(), "version", version.c_str(),
                        "comments", text.c_str(), "website", address.empty() ? nullptr : address.c_str(),
                        nullptr);
}

}  // namespace kivo::platform
