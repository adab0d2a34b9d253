/*
 * Starts a guest on a thread of its own and gives the caller a handle to join, signal or kill it.
 * start_general_guest() makes a socket pair for signals and the state both sides share, then hands
 * the Launch to live() on the new thread. There set_up() turns the Launch into descriptors, ports
 * and environment variables before the program is linked and run. However the guest ends, its
 * outcome goes to the shared latch, where join() waits for it and where the first outcome wins
 * over later ones.
 */
#include "runtime/host/launch.h"

#include <fcntl.h>
#include <sys/socket.h>

#include <csignal>
#include <set>

#include "common/mutex.h"
#include "common/text.h"
#include "runtime/host/threads.h"

namespace kivo::host {

// Owned by both the handle and the guest's thread, so either may go first. The two pointers are
// set before the thread starts and need no lock. The guest is held weakly, so the handle does not
// prolong its life.
struct RunningGuest::Shared {
  std::shared_ptr<Latch> finished;
  std::shared_ptr<Signals> signals;
  Mutex lock;
  std::optional<std::span<uint8_t>> memory GUARDED_BY(lock);
  std::weak_ptr<Guest> guest GUARDED_BY(lock);
};

namespace {

// 256 MiB, for the thread of a guest without threads of its own.
constexpr size_t stack = 256 << 20;

// What the host alone tells the guest.
const std::set<std::string_view> reserved_variables = {
    "KIVO_LISTEN_FDS", "KIVO_SIGNAL_FD", "REVID_LISTEN_FDS", "REVID_LISTEN_ADDRS", "REVID_SIGNAL_FD"};

void set_nonblocking(int socket) {
  if (fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) | O_NONBLOCK) < 0)
    throw Error::system("cannot make a socket non-blocking");
}

// Turns the Errno into an Error, which is how a launch reports what went wrong.
Address address_of(const Fd& socket) {
  try {
    return local_address(socket.get());
  } catch (Errno) {
    throw Error::system("cannot read a socket's address");
  }
}

std::vector<PreparedPort> prepare_ports(std::vector<std::pair<uint16_t, Fd>> given) {
  std::vector<PreparedPort> ports;
  std::set<uint16_t> numbers;
  for (auto& [number, socket] : given) {
    // insert() says false for a number seen before, so a second mapping of port 80 fails here, as
    // does port 0.
    if (!number || !numbers.insert(number).second)
      throw Error("guest port " + std::to_string(number) + " is 0 or mapped more than once");
    set_nonblocking(socket.get());
    bool ipv4 = address_of(socket).is_v4();
    ports.push_back({.port = number, .ipv4 = ipv4, .target = std::move(socket), .queue = {}});
  }
  return ports;
}

void open_directories(Guest& guest, Launch& launch) {
  auto open = [&](const Launch::Path& path) {
    Fd directory(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!directory) throw Error::system(launch.name + ": opening " + path.string());
    return directory;
  };
  auto& table = guest.descriptors;
  for (auto& [path, name] : launch.read_only_dirs) table.insert(host_directory(open(path), name, false));
  for (auto& [path, name] : launch.writable_dirs) table.insert(host_directory(open(path), name, true));
  for (auto& [image, name] : launch.image_dirs) table.insert(image_directory(std::move(image), name));
  for (auto& [path, name] : launch.file_mappings) {
    std::string file = path.filename();
    // A path that ends in a slash has an empty filename, and "." or ".." would name a directory.
    if (file.empty() || file == "." || file == ".." || !is_utf8(file))
      throw Error(launch.name + ": " + path.string() + " names no file");
    // Opens the directory that holds the file and passes the name separately: "/etc/hosts" opens
    // "/etc" and maps "hosts".
    table.insert(mapped_file(open(path.has_parent_path() ? path.parent_path() : "/"), file, name));
  }
}

void offer_listeners(Guest& guest, std::vector<Fd> sockets) {
  std::string numbers, addresses;
  for (Fd& socket : sockets) {
    set_nonblocking(socket.get());
    // Chosen before either list grows, so both get their commas alike and the nth address belongs
    // to the nth descriptor number.
    const char* comma = numbers.empty() ? "" : ",";
    addresses += comma + address_of(socket).text();
    numbers += comma + std::to_string(guest.descriptors.insert(listener(std::move(socket))));
  }
  if (numbers.empty()) return;
  guest.environment.push_back("KIVO_LISTEN_FDS=" + numbers);
  guest.environment.push_back("REVID_LISTEN_FDS=" + numbers);
  guest.environment.push_back("REVID_LISTEN_ADDRS=" + addresses);
}

void offer_signals(Guest& guest, Fd socket) {
  std::string number = std::to_string(guest.descriptors.insert(notify_channel(std::move(socket))));
  guest.environment.push_back("KIVO_SIGNAL_FD=" + number);
  guest.environment.push_back("REVID_SIGNAL_FD=" + number);
}

// The memory is made from the type that the program's own import declares, so its limits match at
// linking. An env.memory that is not shared ends in the Error as well.
std::shared_ptr<const engine::SharedMemory> new_shared_memory(const Launch& launch) {
  for (const auto& [module, name, type] : launch.program.imports())
    if (auto* memory = std::get_if<engine::MemoryType>(&type); memory && module == "env" && name == "memory")
      if (memory->shared) return std::make_shared<engine::SharedMemory>(*memory);
  throw Error(launch.name + ": a threaded guest must import a shared memory as env.memory");
}

std::shared_ptr<Guest> set_up(Launch& launch, std::shared_ptr<Latch> finished,
                              std::shared_ptr<Signals> signals, Fd signal_socket) {
  // Must come before the Guest is made: the values the host pushes later are then the only ones
  // under these names.
  std::erase_if(launch.environment, [](const auto& pair) { return reserved_variables.contains(pair.first); });
  auto guest = std::make_shared<Guest>(std::move(launch.arguments), launch.environment, std::move(finished));
  guest->counts_bytes = launch.counts_bytes;
  guest->signals = std::move(signals);
  guest->ports = prepare_ports(std::move(launch.ports));
  open_directories(*guest, launch);
  offer_listeners(*guest, std::move(launch.listeners));
  offer_signals(*guest, std::move(signal_socket));
  return guest;
}

}  // namespace

// Shows where a guest's memory lies, for as long as it does.
class RunningGuest::ShownMemory {
 public:
  ShownMemory(Shared& shared, const std::optional<engine::Memory>& memory) : shared_(shared) {
    if (memory) show(std::span(memory->data(), memory->size()));
  }
  // Withdraws the range, so memory() gives nothing once the guest's memory is about to go.
  ~ShownMemory() { show({}); }

 private:
  void show(std::optional<std::span<uint8_t>> range) {
    Lock lock(shared_.lock);
    shared_.memory = range;
  }
  Shared& shared_;
};

// The whole life of a guest, on its own thread.
void RunningGuest::live(Launch launch, Shared& shared, Fd signal_socket) {
  // Declared outside the lambda so that it outlives a failure inside and can still be finished
  // below.
  std::shared_ptr<Guest> guest;
  Outcome outcome = outcome_of([&] {
    auto memory = launch.threaded ? new_shared_memory(launch) : nullptr;
    guest = set_up(launch, shared.finished, shared.signals, std::move(signal_socket));
    {
      // From here on kill() can reach the guest itself and not just the latch.
      Lock lock(shared.lock);
      shared.guest = guest;
    }
    auto linker = link_general_guest(launch.threaded);
    if (memory) {
      linker.define("env", "memory", memory);
      guest->shared_memory = memory;
      guest->threads.reset(new GuestThreads{launch.name, launch.program, linker, launch.nice});
    }
    GuestInstance instance(*guest, launch.program, linker);
    // Declared after the instance and so destroyed before it: the range is withdrawn while the
    // memory still exists. For a threaded guest nothing is shown.
    ShownMemory shown(shared, memory ? std::nullopt : instance.first_memory());
    instance.run("_start");
  });
  // Without a guest, set_up() or what precedes it has failed, and the latch must be set directly
  // or join() would wait forever.
  if (guest)
    guest->finish(std::move(outcome));
  else
    shared.finished->set(std::move(outcome));
}

// The thread keeps its own reference to the shared state, so it can go on without this handle.
RunningGuest::~RunningGuest() { thread_.detach(); }

Outcome RunningGuest::join() {
  // After kill() the outcome is there before the thread has ended, so the thread is still joined.
  Outcome outcome = shared_->finished->take_outcome();
  thread_.join();
  return outcome;
}

void RunningGuest::signal(uint8_t number) {
  // Numbers from 3 to 14 are just sent. Others, such as SIGTERM, which is 15 on Linux, request
  // termination first, and are sent too.
  if (number < 3 || number > 14) shared_->signals->request_termination();
  ssize_t sent;
  do sent = send(signal_socket_.get(), &number, 1, MSG_NOSIGNAL);
  while (sent < 0 && errno == EINTR);
  if (sent < 0) throw Error::system("cannot signal the guest");
}

void RunningGuest::kill() {
  const Outcome killed{.error = Error("the guest was killed")};
  // Set before the guest is looked up: one that is published later finds the latch done already.
  shared_->finished->set(killed);  // also ends a guest that has yet to start
  Lock lock(shared_->lock);
  auto guest = shared_->guest.lock();
  // Released before finish(), since the guest's own thread takes this lock to withdraw its memory.
  lock.unlock();
  if (guest) guest->finish(killed);
}

// The lock covers reading the range, not using it: the memory behind it lasts only as long as the
// guest's instance.
std::optional<std::span<uint8_t>> RunningGuest::memory() const {
  Lock lock(shared_->lock);
  return shared_->memory;
}

RunningGuest start_general_guest(Launch launch) {
  // A guest that writes to a closed pipe, or beyond a limit, is told so by number.
  std::signal(SIGPIPE, SIG_IGN);
  // Both settings hold for the whole process, not just for this guest.
  std::signal(SIGXFSZ, SIG_IGN);

  int sockets[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, sockets))
    throw Error::system("cannot make a signal socket");
  RunningGuest guest;
  guest.signal_socket_ = Fd(sockets[0]);
  Fd guests_socket(sockets[1]);

  auto shared = std::make_shared<RunningGuest::Shared>();
  shared->finished = std::make_shared<Latch>();
  shared->signals = std::make_shared<Signals>(shared->finished);
  guest.shared_ = shared;

  // Copies of live share this one pair, whose contents are moved out when the thread runs.
  auto given = std::make_shared<std::pair<Launch, Fd>>(std::move(launch), std::move(guests_socket));
  auto live = [shared, given] {
    RunningGuest::live(std::move(given->first), *shared, std::move(given->second));
  };
  // Valid until the thread starts. After that live() moves the Launch away, so known must not be
  // read again.
  const Launch& known = given->first;
  guest.thread_ = Thread(known.name, live, known.threaded ? 2 * known.program.settings().guest_stack : stack);
  return guest;
}

}  // namespace kivo::host
