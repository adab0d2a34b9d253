#include "shell/recovery.h"

#include <boost/asio/this_coro.hpp>

#include "common/async/blocking.h"
#include "common/async/loops.h"
#include "common/async/signal.h"
#include "common/error.h"
#include "common/http/client.h"
#include "common/print.h"
#include "core/projects/password_check.h"

namespace kivo::shell {
namespace {

using projects::Manager;
using Ticket = projects::PowerRecovery::Ticket;
using namespace std::chrono_literals;

constexpr int attempts = 3;

// As a client asks for it: through the gateway, by the project's own name.
Task<> probe_api(std::uint16_t port, std::string hostname) {
  http::Client client;
  http::Request request = {.target = "/auth/v1/health"};
  request.headers.set("host", http::authority(hostname, port));
  const http::Response response = co_await client.send({"127.0.0.1", port}, std::move(request));
  if (response.status != 200) throw Error("Wake API probe failed");
}

Task<> probe_both(Manager& manager, const records::Project& project,
                  const projects::RunningRuntime& runtime) {
  co_await projects::verify_database_password(*manager.installation(), project.id, runtime.sql_port,
                                              runtime.database_password);
  co_await probe_api(manager.api_port(), project.hostname);
}

Task<bool> answers(Manager& manager, const std::string& id) {
  try {
    const records::Project project = manager.installation()->registry.get(id);
    const auto runtime = manager.runtimes().find(id);
    if (project.state != records::State::running || !runtime) co_return false;
    co_await at_most(10s, probe_both(manager, project, *runtime));
    co_return true;
  } catch (const std::exception&) {
    co_return false;
  }
}

enum class Outcome { healthy, restarted, failed, skipped };

Task<Outcome> restart(Manager& manager, const Manager::Turn& turn) {
  bool started = false;
  try {
    co_await manager.stop(turn);
  } catch (const std::exception&) {  // it had its chance
  }
  if (manager.closing()) co_return Outcome::skipped;
  try {
    co_await manager.start(turn);
    started = true;
  } catch (const std::exception&) {  // the project keeps the reason
  }
  manager.installation()->telemetry->lifecycle("wake_recovery", started);
  co_return started ? Outcome::restarted : Outcome::failed;
}

// A turn for each attempt only, so that nobody who wants to start or stop something waits long.
Task<Outcome> recover(Manager& manager, const Ticket& ticket, const std::string& id) {
  auto concerned = [&] { return !manager.closing() && manager.power().current(ticket, id); };
  bool healthy = false;
  for (int attempt = 0; attempt < attempts && !healthy; ++attempt) {
    if (attempt) co_await sleep_for(2s);
    const auto turn = co_await manager.turn(id);
    if (!concerned()) co_return Outcome::skipped;
    healthy = co_await answers(manager, id);
  }
  const auto turn = co_await manager.turn(id);
  if (!concerned()) co_return Outcome::skipped;
  const Outcome outcome = healthy ? Outcome::healthy : co_await restart(manager, turn);
  if (outcome != Outcome::skipped) manager.power().complete(ticket, id);
  co_return outcome;
}

struct Recovery {
  std::shared_ptr<Manager> manager;
  Ticket ticket;
  std::map<std::string, Outcome> outcomes = {};  // each written by the task of its project
};

Task<> note(std::shared_ptr<Recovery> recovery, std::string id) {
  try {
    recovery->outcomes.at(id) = co_await recover(*recovery->manager, recovery->ticket, id);
  } catch (const Error&) {  // the application ends
  }
}

}  // namespace

Task<> recover_after_wake(std::shared_ptr<Manager> manager, Ticket ticket) {
  co_await sleep_for(3s);  // the network and the runtimes wake, too
  const auto recovery = std::make_shared<Recovery>(Recovery{manager, std::move(ticket)});
  for (const auto& [id, start] : recovery->ticket.running) recovery->outcomes[id] = Outcome::skipped;
  Tasks recoveries;
  for (const auto& [id, outcome] : recovery->outcomes)
    recoveries.start(co_await boost::asio::this_coro::executor, "wake recovery of project " + id,
                     note(recovery, id));
  co_await recoveries.join();
  std::map<Outcome, int> counts;
  for (const auto& [id, outcome] : recovery->outcomes) ++counts[outcome];
  auto count = [&](const char* name, Outcome outcome) {
    return std::string(name) + ": " + std::to_string(counts[outcome]);
  };
  print_line("Sleep/wake recovery: WakeReport { " + count("healthy", Outcome::healthy) + ", " +
             count("restarted", Outcome::restarted) + ", " + count("failed", Outcome::failed) + ", " +
             count("skipped", Outcome::skipped) + " }");
}

}  // namespace kivo::shell
