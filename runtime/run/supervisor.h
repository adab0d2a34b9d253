// Drives a run once it has started: from event to event it lets the database and the services do what is
// due, until a signal, the application or a failure ends the run in order.
#pragma once

#include <boost/asio/io_context.hpp>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/fd.h"
#include "runtime/postgres/migrations.h"
#include "runtime/run/start.h"

namespace kivo::run {

class Supervisor : private postgres::Dependents {
 public:
  // `readiness` is told when the ports are open.
  Supervisor(boost::asio::io_context& loop, Started run, std::optional<Fd> readiness);

  // Returns the exit status: 0 after an orderly end, 1 if there was a failure, 128 plus the signal's number
  // when the end was forced.
  int run();

  // Ends the run; a second call ends it at once.
  void end(int signal);

 private:
  struct Shutdown {
    int signal;
    services::Clock::time_point deadline;
  };

  void attempt(const std::function<void()>& action);
  void advance();
  void database_is_up();
  void prepare_database();
  void open();
  services::Deadline next_deadline();

  void stop_services();
  bool finish();
  void check_deadline();
  int force();
  std::vector<std::string> running() const;  // services, by name

  bool keep_awake() override;
  bool stop(bool crashed) override;

  boost::asio::io_context& loop_;
  Started run_;
  std::optional<Fd> readiness_;
  std::unique_ptr<postgres::Migrations> migrations_;  // while they run
  std::unique_ptr<proxy::Proxies> proxies_;
  bool draining_ = false;  // the proxies still serve requests
  std::optional<Shutdown> shutdown_;
  std::optional<int> forced_;  // the signal for which nothing is waited for any more
  bool failed_ = false;
};

}  // namespace kivo::run
