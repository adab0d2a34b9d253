// The main thread: the display, the first process and those that are started later.

#include <fcntl.h>
#include <gdk/gdkx.h>
#include <glib-unix.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <csignal>
#include <memory>

#include "common/error.h"
#include "common/fd.h"
#include "shell/platform/gtk.h"

namespace kivo::platform {

Application application;
GdkDisplay* display = nullptr;

namespace {

using Action = std::function<void()>;

GAsyncQueue* posted = g_async_queue_new();
bool stopped = false, display_lost = false;

gboolean run_posted(void*) {
  std::unique_ptr<Action> action(static_cast<Action*>(g_async_queue_pop(posted)));
  (*action)();
  return G_SOURCE_REMOVE;
}

// A session may end without a word: the display is gone, and the toolkit ends the process on
// the spot. Only its X11 half has a hook against that, so it comes first.
void open_display() {
  gdk_set_allowed_backends("x11,*");
  if (!gtk_init_check(nullptr, nullptr)) return;
  display = gdk_display_get_default();
  gtk_window_set_default_icon_from_file(application.icon.c_str(), nullptr);
  if (!GDK_IS_X11_DISPLAY(display)) return;
  auto lose = [](Display*, void*) { display = nullptr, display_lost = true; };
  XSetIOErrorHandler([](Display*) { return 0; });
  XSetIOErrorExitHandler(GDK_DISPLAY_XDISPLAY(display), lose, nullptr);
  gdk_x11_display_error_trap_push(display);  // for good: lesser errors of X would end it too
}

// ---------------------------------------------------------------------- Further launches
//
// They send the first process one packet and get one back: each a byte, "-" in an answer that
// is an error, and a text.

constexpr size_t largest_packet = 65536;

sockaddr_un address_of(const std::string& path) {
  sockaddr_un address = {AF_UNIX, {}};
  if (path.size() >= sizeof address.sun_path) throw Error("Path too long for a socket: " + path);
  path.copy(address.sun_path, path.size());
  return address;
}

std::optional<Answer> ask_first(const sockaddr_un& address, const std::string& text) {
  const Fd first(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0));
  const std::string packet = "+" + text;
  std::string answer(largest_packet, '\0');
  if (::connect(first.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      ::send(first.get(), packet.data(), packet.size(), MSG_NOSIGNAL) <= 0)
    return std::nullopt;
  const ssize_t size = ::recv(first.get(), answer.data(), answer.size(), 0);
  if (size < 1) return std::nullopt;
  return Answer{answer.substr(1, size - 1), answer[0] == '-'};
}

gboolean take_launch(int listener, GIOCondition, void*) {
  auto caller = std::make_shared<Fd>(::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC));
  const timeval patience = {1, 0};  // the packet is already on its way
  ::setsockopt(caller->get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  std::string packet(largest_packet, '\0');
  const ssize_t size = ::recv(caller->get(), packet.data(), packet.size(), 0);
  if (size < 1) return G_SOURCE_CONTINUE;
  application.launch(packet.substr(1, size - 1), [caller](const Answer& answer) {
    const std::string packet = (answer.failed ? "-" : "+") + answer.text;
    ::send(caller->get(), packet.data(), packet.size(), MSG_NOSIGNAL);
  });
  return G_SOURCE_CONTINUE;
}

void take_launches(const sockaddr_un& address) {
  ::unlink(address.sun_path);
  Fd listener(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0));
  ::fchmod(listener.get(), 0600);  // which the socket's file takes over
  if (::bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      ::listen(listener.get(), 16) != 0)
    throw Error::system("Cannot listen at " + std::string(address.sun_path));
  g_unix_fd_add(listener.release(), G_IO_IN, take_launch, nullptr);
}

}  // namespace

void check(bool done, GError* error) {
  if (done) return;
  const std::string message = error ? error->message : "Unknown error";
  g_clear_error(&error);
  throw Error(message);
}

std::optional<Answer> start(Application given, const std::string& text) {
  application = std::move(given);
  const std::string path = std::string(g_get_user_runtime_dir()) + "/" + application.id;
  const sockaddr_un address = address_of(path);

  // Who holds the lock is first. It goes with its process, however that ends.
  g_mkdir_with_parents(g_get_user_runtime_dir(), 0700);
  const int lock = ::open((path + ".lock").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
  if (lock < 0) throw Error::system("Cannot open " + path + ".lock");
  for (; ::flock(lock, LOCK_EX | LOCK_NB) != 0; ::usleep(50000))
    if (auto answer = ask_first(address, text)) return answer;
  take_launches(address);

  auto quit = [](void*) -> gboolean { return application.quit(), G_SOURCE_CONTINUE; };
  for (int number : {SIGTERM, SIGINT, SIGHUP}) {
    struct sigaction known;  // only looked at: one that came while it's ignored would be lost
    ::sigaction(number, nullptr, &known);
    if (known.sa_handler != SIG_IGN) g_unix_signal_add(number, quit, nullptr);  // not under nohup
  }
  open_display();
  return std::nullopt;
}

std::optional<Answer> ask(const std::string& path, const std::string& text) try {
  return ask_first(address_of(path), text);
} catch (const Error&) {  // there can be none
  return std::nullopt;
}

void answer_at(const std::string& path) try {
  take_launches(address_of(path));
} catch (const Error&) {  // so it's only found in its own session
}

void run() {
  while (!stopped && !display_lost) g_main_context_iteration(nullptr, TRUE);
  if (display_lost) application.quit();
  while (!stopped) run_posted(nullptr);  // without the display, nothing else may run
}

void stop() {
  post([] { stopped = true; });
}

void post(Action action) {
  g_async_queue_push(posted, new Action(std::move(action)));
  g_idle_add_full(G_PRIORITY_DEFAULT, run_posted, nullptr, nullptr);
}

bool has_display() { return display != nullptr; }

}  // namespace kivo::platform
