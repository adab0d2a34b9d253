// What the files of this folder share.
#pragma once

#include <gtk/gtk.h>

#include <string>

#include "shell/platform/desktop.h"

namespace kivo::platform {

extern Application application;
extern GdkDisplay* display;  // null without one, or after it has gone

GtkAccelGroup* menu_keys();  // of the tray menu

// Throws the error, unless all went well.
void check(bool done, GError* error);

}  // namespace kivo::platform
