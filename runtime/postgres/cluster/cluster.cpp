/*
 * Runs the processes of a cluster as threads over one shared memory. begin() gives a process a
 * seat, and the seat's thread, in occupy(), runs it in a Place and then waits a while for the
 * next, so a Place can be used again. leave() clears up after a process, records its status and
 * tells its parent; wait() or take_ended_child() then removes the record. lock_ guards the seats
 * and the records, and wake() is called after it is released. A killed process is watched by
 * watchdog_, and one that won't end fails the cluster or exits the program.
 */
#include "runtime/postgres/cluster/cluster.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>

#include "common/print.h"
#include "runtime/host/threads.h"

namespace kivo::cluster {

using host::Errno;
using namespace std::chrono_literals;

namespace {

// How long a thread waits for another process, and how many do.
constexpr auto patience = 10s;
// Seats beyond this number are given up after use and not kept waiting with their memory.
constexpr size_t most_ready = 16;

// A process that was killed ends as soon as its code, or a function of the host, looks. One that doesn't
// within this time will never do so, unless the machine is too busy: then it has a minute.
constexpr std::chrono::milliseconds grace = 5s, busy_check = 1s;
// After the 5s of grace, 55 checks a second apart make up the minute.
constexpr int busy_checks = 55;
constexpr int stuck_status = 70;

// How long our threads have waited for a processor, all together. What one of them needs, another may hold.
std::chrono::nanoseconds time_in_queue() {
  std::chrono::nanoseconds all{0};
  std::error_code ignored;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task", ignored)) {
    std::int64_t computed = 0, waited = 0;
    // The second number in schedstat is the time spent waiting on a run queue, in nanoseconds. A
    // thread that ends during the walk can't be read and adds 0.
    std::ifstream(thread.path() / "schedstat") >> computed >> waited;
    all += std::chrono::nanoseconds(waited);
  }
  return all;
}

// The pages of a place belong to the seat for longer than those that one of its processes takes.
constexpr Pages::Owner owner_of_place(int seat) { return Pages::Owner(seats + seat); }

engine::Linker link_functions() {
  engine::Linker linker = host::link_general_guest(false);
  for (host::Imports functions : {process_functions, memory_functions})
    for (const host::Import& import : functions) linker.define(import.module, import.name, import.function);
  return linker;
}

std::string name_of(const std::vector<std::string>& arguments) {
  constexpr std::string_view mark = "--forkchild=";
  for (const std::string& argument : arguments)
    if (argument.starts_with(mark)) return argument.substr(mark.size());
  return "main";
}

std::string thread_name(int process, const std::string& name) {
  return "pg-" + std::to_string(process) + "-" + name;
}

// As children know it: they reach the port, but can't take it.
host::PreparedPort for_children(const host::PreparedPort& port) {
  // A listening descriptor is replaced by the address it is bound to, and an address is passed on,
  // so grandchildren can reach the port too.
  auto* listener = std::get_if<Fd>(&port.target);
  host::PreparedPort known{.port = port.port, .ipv4 = port.ipv4, .target = {}, .queue = {}};
  if (listener) known.target = host::local_address(listener->get());
  if (auto* address = std::get_if<host::Address>(&port.target)) known.target = *address;
  return known;
}

}  // namespace

Cluster::Cluster(std::shared_ptr<Program> program, std::shared_ptr<Libraries> libraries, Stuck stuck)
    : stuck_(stuck),
      shared_(std::move(program), std::move(libraries), link_functions()),
      segments_(shared_.pages),
      semaphores_(shared_.memory) {}

Cluster::~Cluster() {
  // After a failure end() returns while seats are still occupied. Their threads use this object,
  // so destruction has to wait until the last seat is free.
  if (end()) return;
  Lock guard(lock_);
  while (count(Seat::State::free) < seats_.size()) changed_.wait(guard);
}

bool Cluster::end() {
  kill_all();
  Lock guard(lock_);
  while (!failure_ && count(Seat::State::free) < seats_.size()) changed_.wait(guard);
  return !failure_;
}

std::optional<std::string> Cluster::failure() {
  Lock guard(lock_);
  return failure_;
}

void Cluster::kill_all() {
  std::vector<uint32_t> sleepers;
  {
    Lock guard(lock_);
    ending_ = true;
    for (auto& [process, entry] : processes_) sleepers.push_back(post(process, entry, SIGKILL));
    // Idle seats wait for a next process; this lets them see ending_ and leave at once instead of
    // after their 10s.
    for (Seat& seat : seats_) seat.called.notify_all();
  }
  for (uint32_t address : sleepers) wake(address);
}

int Cluster::start(Launch launch) try {
  return begin(host, std::move(launch.arguments), [&](Process& process) {
    process.descriptors = launch.descriptors;
    process.ports = std::move(launch.ports);
    process.environment = std::move(launch.environment);
  });
} catch (Errno error) {
  throw Error("cannot start a process: " + text(error));
}

int Cluster::start_child(Process& parent, std::vector<std::string> arguments,
                         std::optional<std::string> directory) try {
  return begin(parent.id, std::move(arguments), [&](Process& child) {
    child.environment = parent.environment;
    child.working_directory = std::move(directory);
    child.descriptors = parent.descriptors;
    for (const host::PreparedPort& port : parent.ports) child.ports.push_back(for_children(port));
  });
} catch (const Error&) {  // no descriptors are left
  // A child's failure goes to guest code, which understands error numbers; start() does the
  // reverse for the host.
  throw Errno::again;
}

// Seats a new process and returns its number. `prepare` runs under lock_ and before the seat is
// touched, so if it throws, the seat is as it was. The number is used up at the very end, and a
// failed start leaves no gap.
int Cluster::begin(int parent, std::vector<std::string> arguments,
                   const std::function<void(Process&)>& prepare) {
  const std::string name = name_of(arguments);
  Lock guard(lock_);
  const int number = take_seat(guard), id = next_process_;
  Seat& seat = seats_[number];
  auto process = std::make_shared<Process>(*this, id, number, std::move(arguments));
  process->shared_memory = shared_.memory;
  prepare(*process);

  const uint32_t block = control_block(number);
  // The control block belongs to the seat, so it is reset before the new process can be signalled.
  Word(*shared_.memory, block + pending).set(0);
  Word(*shared_.memory, block + sleeps_on).set(0);
  Word(*shared_.memory, block + process_id).set(uint32_t(id));
  // A ready seat has a thread that waits with its Place, and needs no more than the call below. A
  // free one has neither, so it gets pages and a thread. The new thread blocks on lock_ until
  // seat.next is set.
  if (seat.state == Seat::State::free) {
    seat.address = shared_.pages.take(shared_.room(), owner_of_place(number));
    try {
      seat.thread = Thread(
          thread_name(id, name), [=, this] { occupy(number); }, 2 * native_stack_size);
    } catch (const Error&) {
      shared_.pages.give_back_all(owner_of_place(number));
      throw Errno::again;
    }
  }
  seat.state = Seat::State::busy;
  seat.next = process;
  seat.called.notify_one();
  processes_.emplace(id, Entry{parent, number, name, process});
  return next_process_++;
}

// One where all is ready, or else a free one. Those that are about to become free are waited for.
int Cluster::take_seat(Lock& guard) {
  for (;;) {
    if (ending_ || failure_) throw Errno::again;
    for (Seat::State wanted : {Seat::State::ready, Seat::State::free})
      for (int number = 1; number < seats; ++number)
        if (seats_[number].state == wanted) return number;
    // When no seat is leaving, none is sure to come free soon, and waiting here could last for
    // ever. Seat 0 is never handed out.
    if (!count(Seat::State::leaving)) throw Errno::again;
    changed_.wait(guard);
  }
}

size_t Cluster::count(Seat::State state) const {
  return std::count_if(seats_.begin(), seats_.end(), [&](const Seat& seat) { return seat.state == state; });
}

// The body of a seat's thread.
void Cluster::occupy(int number) {
  // Lives across the processes of this seat, which saves setting it up for each one.
  std::optional<Place> place;
  Lock guard(lock_);
  Seat& seat = seats_[number];
  const uint32_t address = seat.address;
  while (seat.next) {
    auto process = std::exchange(seat.next, nullptr);
    guard.unlock();
    const int status = run(*process, place, address);
    leave(std::move(process), status);
    guard.lock();
    // leave() has decided that the Place must not be used again.
    if (seat.state == Seat::State::leaving) break;
    const auto end = Clock::now() + patience;
    while (!seat.next && !ending_ && seat.called.wait_until(guard, end)) {
    }
  }
  seat.state = Seat::State::leaving;
  guard.unlock();
  // The Place goes before its pages do, and the seat is marked free after both: from then on
  // begin() may put a new thread on it.
  place.reset();
  shared_.pages.give_back_all(owner_of_place(number));
  guard.lock();
  seat.state = Seat::State::free;
  seat.stopped = false;
  changed_.notify_all();
}

// How it ended, as waitpid() tells it.
int Cluster::run(Process& process, std::optional<Place>& place, uint32_t address) {
  // Its address marks where the stack of this process begins, near the top of the thread's own.
  char here;
  process.stack = &here;
  pthread_setname_np(pthread_self(),
                     thread_name(process.id, name_of(process.arguments)).substr(0, 15).c_str());
  try {
    if (!place) place.emplace(shared_, address, owner_of_place(process.seat), process);
    process.place = &*place;
    {
      // kill() marks the process as finished and then looks for a Place, all under the same lock.
      // So either it finds the Place here and stops it, or this thread finds the mark.
      Lock guard(lock_);
      seats_[process.seat].place = process.place;
      if (process.finished->done()) throw Killed(SIGKILL);  // before there was anything to stop
    }
    place->run(process);
    return 0;
  } catch (const host::Exit& exit) {
    // An exit status sits in the second byte: 3 becomes 0x300. A signal sits in the low seven
    // bits: 9 stays 9.
    return (exit.status & 0xff) << 8;
  } catch (const Killed& killed) {
    return killed.signal & 0x7f;
  } catch (const std::exception& error) {
    // A stop can surface as an ordinary error from the engine, so a finished process counts as
    // killed, not as trapped.
    if (process.finished->done()) return SIGKILL;
    print_line("kivo-wasm: process " + std::to_string(process.id) + " trapped: " + error.what());
    auto trap = dynamic_cast<const engine::Trap*>(&error);
    return trap && trap->kind() == engine::Trap::Kind::unreachable ? SIGABRT : SIGSEGV;
  }
}

// Clears up after a process in an order that matters: first nobody can reach it any more, then its
// resources go, and last its end is made known. A parent that learns of the end can thus rely on
// the descriptors and segments being released.
void Cluster::leave(std::shared_ptr<Process> process, int status) {
  const int id = process->id, number = process->seat;
  Place* const place = process->place;
  const uint32_t block = control_block(number);
  {
    Lock guard(lock_);
    // From here post() and kill() can't touch the process, which is destroyed below while its
    // record stays.
    processes_.at(id).running = nullptr;
    seats_[number].place = nullptr;
    Word(*shared_.memory, block + sleeps_on).set(0);  // that word will be another's
  }
  process.reset();  // closes its descriptors, before anyone learns of the end
  timers_.cancel(id);
  segments_.detach_all(id);
  shared_.pages.give_back_all(Pages::Owner(number));
  const bool clean = place && place->clear();

  uint32_t sleeper = 0;
  {
    Lock guard(lock_);
    watchdog_.cancel(id);
    for (uint32_t word : {pending, sleeps_on, process_id}) Word(*shared_.memory, block + word).set(0);
    // Ended children that were never waited for go with their parent. Those still running get
    // nobody as parent and remove their own record when they end, so a parent named in a record is
    // always found.
    std::erase_if(processes_, [&](auto& one) { return one.second.parent == id && one.second.status; });
    for (auto& [other, entry] : processes_)
      if (entry.parent == id) entry.parent = nobody;
    Entry& entry = processes_.at(id);
    entry.status = status;
    if (entry.parent == nobody)
      processes_.erase(id);
    else if (entry.parent != host)
      sleeper = post(entry.parent, processes_.at(entry.parent), SIGCHLD);
    Seat& seat = seats_[number];
    // A seat is kept if its Place could be cleared, was never stopped, and its process ended by
    // exit. A signal in the low seven bits rules it out, as memory or code may have been left
    // halfway.
    const bool usable = clean && !seat.stopped && !(status & 0x7f) && count(Seat::State::ready) < most_ready;
    seat.state = usable ? Seat::State::ready : Seat::State::leaving;
    changed_.notify_all();
  }
  wake(sleeper);
}

// Number 0 sends nothing and just tells whether the process exists, as with kill(). One that has
// ended but wasn't waited for still does.
void Cluster::signal(int process, int number) {
  if (number < 0 || number > 31) throw Errno::inval;
  uint32_t sleeper = 0;
  {
    Lock guard(lock_);
    auto found = processes_.find(process);
    if (found == processes_.end()) throw Errno::srch;
    if (number) sleeper = post(process, found->second, number);
  }
  wake(sleeper);
}

// Marks the signal. The caller holds lock_, and wakes whoever sleeps at the address that this returns after
// that.
uint32_t Cluster::post(int process, Entry& entry, int signal) {
  if (entry.status) return 0;
  if (signal == SIGKILL) {
    kill(process, entry);
    return 0;
  }
  const uint32_t block = control_block(entry.seat);
  // One bit for each signal, so 14 sets 0x4000, and a signal that comes twice before it is handled
  // counts once.
  Word(*shared_.memory, block + pending).add_bits(1u << signal);
  uint32_t sleeper = Word(*shared_.memory, block + sleeps_on).get();
  // The word is in memory that guests can write. An address that isn't a multiple of 4 can't be
  // that of a 32-bit atomic, and is dropped.
  if (sleeper % 4) sleeper = 0;
  // The word is changed before the wake, so a process that is just about to sleep on its old value
  // doesn't miss the signal.
  if (sleeper) Word(*shared_.memory, sleeper).add_bits(woken);
  if (entry.running) entry.running->finished->interrupt();
  return sleeper;
}

// Ends its code and its waits, in the host's functions too. The caller holds lock_.
void Cluster::kill(int process, Entry& entry) {
  // Further kills leave a running watch alone; otherwise repeating them would put off its end
  // again and again.
  if (!watchdog_.get(process).left.count())
    watchdog_.set(process, {grace}, [=, this] { check_end(process, {}, busy_checks); });
  if (entry.running) entry.running->finish({.error = Killed(SIGKILL)});
  Seat& seat = seats_[entry.seat];
  if (!seat.place) return;
  seat.stopped = true;
  seat.place->stop();
}

void Cluster::wake(uint32_t address) {
  if (address) shared_.memory->wake(address);
}

// `waited` is what time_in_queue() told a moment ago, if it was asked.
void Cluster::check_end(int process, std::chrono::nanoseconds waited, int patience) {
  const auto now = time_in_queue();
  Lock guard(lock_);
  const auto found = processes_.find(process);
  if (found == processes_.end() || found->second.status) return;  // just now
  // The first check has nothing to compare with, so it counts as busy and goes another round.
  // After that, more than 0.5s in the queue since the last check, summed over the threads, means
  // the machine is busy.
  const bool busy = waited.count() == 0 || now - waited > busy_check / 2;
  if (busy && patience > 0) {
    watchdog_.set(process, {busy_check}, [=, this] { check_end(process, now, patience - 1); });
    return;
  }
  const std::string name = found->second.name;
  // report_stuck() takes the lock itself, directly and through kill_all().
  guard.unlock();
  report_stuck(process, name);
}

void Cluster::report_stuck(int process, const std::string& name) {
  const std::string report =
      "cluster watchdog: process " + std::to_string(process) + " (" + name +
      ") did not end within 5s of SIGKILL: it is stuck and the cluster cannot be recovered in place";
  if (stuck_ == Stuck::fails) {
    {
      Lock guard(lock_);
      if (!failure_) failure_ = report;
      changed_.notify_all();
    }
    return kill_all();
  }
  try {
    // Printing may block, so it gets a thread of its own, and the exit below happens whether or
    // not it gets through.
    Thread("watchdog-report", [&] {
      print_line("kivo-wasm: " + report +
                 "; exiting with code 70 so that Postgres is restarted into crash recovery");
    }).detach();
    std::this_thread::sleep_for(1s);  // even if nobody takes the message
  } catch (const Error&) {            // there is no room for another thread
  }
  _exit(stuck_status);
}

std::optional<int> Cluster::wait(int process, Clock::time_point deadline) {
  Lock guard(lock_);
  // Ends when the process has ended, the cluster has failed or the deadline has passed. Without a
  // status the record stays, so waiting again is possible; with one it is removed, and a second
  // wait for the same number would throw from at().
  while (!processes_.at(process).status && !failure_ && changed_.wait_until(guard, deadline)) {
  }
  const std::optional<int> status = processes_.at(process).status;
  if (status) processes_.erase(process);
  return status;
}

void Cluster::page_out() {
  madvise(shared_.memory->data(), size_t(shared_.memory->type().pages.minimum) * page, MADV_PAGEOUT);
}

int Cluster::parent_of(const Process& process) {
  Lock guard(lock_);
  return std::max(processes_.at(process.id).parent, host);
}

// Like waitpid() without waiting; -1 stands for any child. Throws if no child matches, and returns
// nothing while those that match still run.
std::optional<std::pair<int, int>> Cluster::take_ended_child(const Process& parent, int child) {
  Lock guard(lock_);
  bool any = false;
  for (const auto& [id, entry] : processes_) {
    if (entry.parent != parent.id || (child != -1 && child != id)) continue;
    any = true;
    if (!entry.status) continue;
    const std::pair ended(id, *entry.status);
    processes_.erase(ended.first);
    return ended;
  }
  if (!any) throw Errno::child;
  return {};
}

Alarms::Setting Cluster::set_timer(const Process& process, Alarms::Setting next) {
  // Holds the number and not the process: cancel() doesn't wait for a callback that has begun, so
  // this may run after the process is gone.
  return timers_.set(process.id, next, [this, id = process.id] {
    try {
      signal(id, SIGALRM);
    } catch (Errno) {  // it has ended meanwhile
    }
  });
}

}  // namespace kivo::cluster
