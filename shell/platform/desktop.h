// The desktop as the application sees it: all else in this folder knows the toolkit.
//
// A process has one desktop, so these are plain functions. They belong to the main thread
// unless marked "any thread". All callbacks come there too, from inside the toolkit: they
// return soon and never throw. Texts are valid UTF-8. Without a display everything works but
// the window and the tray.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace kivo::platform {

struct Answer {
  std::string text;
  bool failed = false;
};
using Reply = std::function<void(Answer)>;  // any thread, once, at any time

struct File {
  std::string type, content;  // without a type there is no such file
};

struct Application {
  std::string id;      // lower-case letters and "-": names its files, and the scheme of its page
  std::string name;    // as people read it
  std::string icon;    // the path of an image
  std::string policy;  // content security policy of the page

  std::function<File(const std::string& path)> file;         // of the page, which is "/"
  std::function<void(const std::string& text, Reply)> call;  // by the page
  std::function<void(const std::string& id)> choose;         // in the tray menu
  std::function<void()> no_tray;                             // no panel shows the tray menu
  std::function<void()> quit;  // by a signal or the end of the session: clean up, then stop()

  // Started again. Dropping the reply lets the new process take over when this one has ended.
  std::function<void(const std::string& text, Reply)> launch;
};

// If the application runs already, hands that process the text, and returns its answer.
std::optional<Answer> start(Application application, const std::string& text);

// The same by a socket that it has at a path of its own, for those who start it in another session of the
// user's and don't find it there: it may be a service, or the session is over. The folder has to be closed to
// others.
std::optional<Answer> ask(const std::string& path, const std::string& text);  // any thread
void answer_at(const std::string& path);

void run();                               // until stop()
void stop();                              // any thread
void post(std::function<void()> action);  // any thread: runs it on the main thread, in order

bool has_display();
// In front and with the focus; false without a display. One that stays is only made small by who closes it.
bool show_window(bool stays = false);
void send_event(const std::string& name, const std::string& detail);  // to the page, once it is loaded

struct Entry {
  std::string id, title;  // without a title: a line
  bool enabled = true;
  std::vector<Entry> entries = {};  // with any, a menu of its own
  std::string key = {};             // also chooses it in the window: "<Control>q"

  bool operator==(const Entry&) const = default;
};
void set_menu(const std::vector<Entry>& entries);  // replaces the whole tray menu
void show_about(const std::string& version, const std::string& text, const std::string& address);

// Sleep waits until `sleeps` has returned. Where nobody tells of it, as in containers, both are never called.
void watch_sleep(std::function<void()> sleeps, std::function<void()> wakes);

// Any thread. Throw when the desktop refuses.
bool starts_at_login();
void start_at_login(bool wanted);  // with the argument --background

// Calls `pressed` whenever somebody presses Enter in the terminal. False if there is none to type and read
// in.
bool watch_enter(std::function<void()> pressed);

// In the user's browser. Tells whether there is one that took it.
void open_address(const std::string& address, std::function<void(bool)> done);

}  // namespace kivo::platform
