// A database server in this process.
//
//   Server server(Package(cache_dir), {.statements = sql, .listener = std::move(socket)});
//   server.run([] { say("ready"); });  // until another thread calls server.stop()
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "common/mutex.h"
#include "runtime/host/accept_queue.h"
#include "runtime/postgres/data_dir.h"
#include "runtime/postgres/package.h"

namespace kivo::postgres {

class Server {
 public:
  using Stuck = cluster::Cluster::Stuck;

  struct Options {
    // Where the database lives. Without it, it's a new one in memory, which is gone with the server.
    std::optional<DataDir> data = {};

    // Run before there are clients. A new database lets nobody in until this has set passwords.
    std::string statements = {};

    // As "name=value". They hold over those that clients make, and over the data directory's own.
    std::vector<std::string> settings = {};

    // Sockets that listen, for clients: one of the machine's, and the shortcut to it.
    Fd listener = {}, shortcut = {};

    // Whether clients, or their connections, come in through queue(), too.
    bool in_process = false;

    // What if one of the server's processes can't be ended.
    Stuck stuck = Stuck::exits;
  };

  // Throws an Error.
  Server(const Package& package, Options options);
  ~Server();  // kills what still runs: the database recovers at its next start

  // Serves until the end, which is stop(). Throws an Error for any other, and for one that fails. To be
  // called once.
  void run(const std::function<void()>& when_ready);

  // Any thread may call what follows, at any time.

  // Ends the sessions, then writes everything to the disk. Before run() it prevents that.
  void stop();

  // Asks the system to put away memory that isn't in use.
  void page_out() { cluster_->page_out(); }

  // Whoever puts a connection in, brings a client.
  host::AcceptQueue& queue() { return *queue_; }

 private:
  std::optional<int> wait(int process, cluster::Cluster::Clock::time_point deadline);
  int start(std::vector<std::string> arguments, Fd input, std::vector<host::PreparedPort> ports,
            int stop_signal);
  void run_somehow(const std::function<void()>& when_ready);
  void run_once(const std::function<void()>& when_ready);
  void set_up();
  int run_alone(const std::string& database, const std::string& statements);
  void serve(const std::function<void()>& when_ready);
  bool asked_to_stop();
  void pass_on() REQUIRES(lock_);

  const Package package_;
  Options options_;
  const std::shared_ptr<host::Tree> data_;
  std::unique_ptr<cluster::Cluster> cluster_;
  std::shared_ptr<host::AcceptQueue> queue_;
  std::optional<host::AcceptLoop> loop_;

  Mutex lock_;
  bool stopping_ GUARDED_BY(lock_) = false;
  int process_ GUARDED_BY(lock_) = 0, stop_signal_ GUARDED_BY(lock_) = 0;  // who has to know of that, and how
};

}  // namespace kivo::postgres
