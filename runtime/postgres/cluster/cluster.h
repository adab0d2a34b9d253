// Runs a program as many processes, each on a thread of this one, in one memory that they share. They start
// each other, send each other signals, wait for each other, and share memory by agreement: what POSIX has for
// that, as far as a database needs it.
//
//   Cluster cluster(program, libraries);
//   const int first = cluster.start({.arguments = {"/pg/bin/postgres", "-D", "/data"}, ...});
//   cluster.signal(first, SIGINT);
//   int status = *cluster.wait(first);
#pragma once

#include <array>
#include <chrono>
#include <map>
#include <optional>

#include "common/mutex.h"
#include "runtime/postgres/cluster/alarms.h"
#include "runtime/postgres/cluster/control.h"
#include "runtime/postgres/cluster/process.h"
#include "runtime/postgres/cluster/segments.h"

namespace kivo::cluster {

struct Launch {
  std::vector<std::string> arguments;  // the program's own name first
  host::DescriptorTable descriptors;   // from 0 on; its children get the same
  std::vector<host::PreparedPort> ports = {};
  std::vector<std::string> environment = {};  // as "NAME=value"
};

class Cluster {
 public:
  using Clock = std::chrono::steady_clock;

  // What if a process can't be ended, because a system call holds it: the whole program exits with 70, and
  // whoever has started it, starts it again. Or the cluster fails.
  enum class Stuck { exits, fails };

  explicit Cluster(std::shared_ptr<Program> program, std::shared_ptr<Libraries> libraries = nullptr,
                   Stuck stuck = Stuck::exits);
  ~Cluster();  // end(); after a failure it waits for the process that is stuck

  // Ends all processes, and waits for that. False when the cluster has failed: then this has to stay where it
  // is, for the process that is stuck may still come back.
  bool end();

  // Why the cluster has failed, if it has: all other processes end then, and no new one starts.
  std::optional<std::string> failure();

  // The number of the new process. Throws an Error.
  int start(Launch launch);

  // Number 0 only asks whether the process exists. Throws Errno::srch or Errno::inval.
  void signal(int process, int number);

  // How a process ended that start() made, as waitpid() tells it: to be asked once. Nothing when it still
  // runs at the deadline, or when the cluster has failed.
  std::optional<int> wait(int process, Clock::time_point deadline = Clock::time_point::max());

  // Asks the system to put away what isn't in use, if it has somewhere to put it.
  void page_out();

  // What processes ask for themselves. Failures are thrown as Errno.
  int start_child(Process& parent, std::vector<std::string> arguments, std::optional<std::string> directory);
  int parent_of(const Process& process);
  std::optional<std::pair<int, int>> take_ended_child(const Process& parent, int child);  // and its status
  Alarms::Setting set_timer(const Process& process, Alarms::Setting next);
  Alarms::Setting timer(const Process& process) { return timers_.get(process.id); }

  Pages& pages() { return shared_.pages; }
  Segments& segments() { return segments_; }
  Semaphores& semaphores() { return semaphores_; }
  Libraries* libraries() { return shared_.libraries.get(); }

 private:
  static constexpr int host = 1, nobody = 0;  // parents that are no processes

  struct Entry {
    int parent;
    int seat;
    std::string name;
    std::shared_ptr<Process> running;  // null at its end
    std::optional<int> status = {};
  };

  // A thread with its place in the memory, for one process after the other.
  struct Seat {
    enum class State { free, busy, ready, leaving };  // the last three with a thread
    State state = State::free;
    uint32_t address = 0;
    std::shared_ptr<Process> next;  // for the thread to run
    Place* place = nullptr;         // while a process runs there
    bool stopped = false;           // nothing more can run there
    ConditionVariable called;
    Thread thread;
  };

  int begin(int parent, std::vector<std::string> arguments, const std::function<void(Process&)>& prepare);
  int take_seat(Lock& guard) REQUIRES(lock_);
  void occupy(int number);
  int run(Process& process, std::optional<Place>& place, uint32_t address);
  void leave(std::shared_ptr<Process> process, int status);
  void kill_all();
  size_t count(Seat::State state) const REQUIRES(lock_);
  uint32_t post(int process, Entry& entry, int signal) REQUIRES(lock_);
  void kill(int process, Entry& entry) REQUIRES(lock_);
  void wake(uint32_t address);
  void check_end(int process, std::chrono::nanoseconds waited, int patience);
  void report_stuck(int process, const std::string& name);

  const Stuck stuck_;
  Place::Shared shared_;
  Segments segments_;
  Semaphores semaphores_;

  Mutex lock_;
  ConditionVariable changed_;
  std::map<int, Entry> processes_ GUARDED_BY(lock_);
  std::array<Seat, seats> seats_ GUARDED_BY(lock_);
  int next_process_ GUARDED_BY(lock_) = 100;
  bool ending_ GUARDED_BY(lock_) = false;
  std::optional<std::string> failure_ GUARDED_BY(lock_);

  Alarms timers_{"pg-timers"}, watchdog_{"pg-watchdog"};
};

}  // namespace kivo::cluster
