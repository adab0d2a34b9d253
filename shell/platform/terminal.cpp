// The terminal that the application was started from.

#include <glib-unix.h>
#include <unistd.h>

#include "shell/platform/gtk.h"

namespace kivo::platform {
namespace {

std::function<void()> enter_pressed;

void listen();

gboolean take_line(int input, GIOCondition, void*) {
  if (::tcgetpgrp(input) != ::getpgrp()) {  // typed for another program, while this one is in the background
    auto listen_again = [](void*) -> gboolean { return listen(), G_SOURCE_REMOVE; };
    g_timeout_add_seconds(1, listen_again, nullptr);
    return G_SOURCE_REMOVE;
  }
  char line[1024];
  if (::read(input, line, sizeof line) <= 0) return G_SOURCE_REMOVE;  // Ctrl+D, or the terminal has gone
  enter_pressed();
  return G_SOURCE_CONTINUE;
}

void listen() { g_unix_fd_add(STDIN_FILENO, G_IO_IN, take_line, nullptr); }

}  // namespace

bool watch_enter(std::function<void()> pressed) {
  if (!::isatty(STDIN_FILENO) || !::isatty(STDOUT_FILENO)) return false;
  if (!enter_pressed) listen();
  enter_pressed = std::move(pressed);
  return true;
}

}  // namespace kivo::platform
