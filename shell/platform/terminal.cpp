// The terminal that the application was started from.

#include <poll.h>
#include <unistd.h>

#include <thread>

#include "shell/platform/gtk.h"

namespace kivo::platform {
namespace {

std::function<void()> enter_pressed;

// Has a thread of its own: Ctrl+C takes back a line that was typed just before, and whoever came to read it
// waits for the next one.
void take_lines() {
  char line[1024];
  for (pollfd input = {STDIN_FILENO, POLLIN, 0};;) {
    if (::poll(&input, 1, -1) < 0) continue;  // a signal came
    if (const pid_t front = ::tcgetpgrp(STDIN_FILENO); front > 0 && front != ::getpgrp()) {
      std::this_thread::sleep_for(std::chrono::seconds(1));  // typed for another program, while this one is
      continue;                                              // in the background
    }
    if (::read(STDIN_FILENO, line, sizeof line) <= 0) return;  // Ctrl+D, or the terminal has gone
    post([] { enter_pressed(); });
  }
}

}  // namespace

bool watch_enter(std::function<void()> pressed) {
  if (!::isatty(STDIN_FILENO) || !::isatty(STDOUT_FILENO)) return false;
  const bool first = !enter_pressed;
  enter_pressed = std::move(pressed);
  if (first) std::thread(take_lines).detach();
  return true;
}

}  // namespace kivo::platform
