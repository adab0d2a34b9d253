#include "core/projects/runtimes.h"

#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/failures.h"
#include "common/mutex.h"

namespace kivo::projects {

struct Runtimes::Watched {
  std::string project, hostname;
  RunningRuntime facts;
  std::uint64_t start;  // as the sleep ledger counts them
  supervision::Runtime runtime;
  Signal stop, ended;
  std::optional<Error> failure;  // to be read once it has ended
};

struct Runtimes::Table {
  Listeners tell;
  Signal time_over;
  mutable Mutex mutex;
  std::map<std::string, std::shared_ptr<Watched>> running GUARDED_BY(mutex);

  // What whoever no longer finds the runtime in the table changes comes after what is noted here.
  static Task<> end(std::shared_ptr<Table> table, std::shared_ptr<Watched> watched) {
    std::optional<Task<>> noted;
    {
      Lock lock(table->mutex);
      table->running.erase(watched->project);
      table->tell.power->exited(watched->project, watched->start);
      if (!watched->stop.raised()) {
        table->tell.installation->telemetry->unexpected_exit();
        noted =
            table->tell.installation->note_state(watched->project, records::State::error, reason(*watched));
      }
    }
    if (noted) co_await std::move(*noted);
  }

  static std::string reason(const Watched& watched) {
    if (watched.failure) return watched.failure->message();
    return watched.runtime.last_failure().value_or(sentence_of("sudden_end"));
  }
};

Runtimes::Runtimes(Listeners listeners) : table_(std::make_shared<Table>()) {
  table_->tell = std::move(listeners);
}

void Runtimes::watch(Executor where, const records::Project& project, const std::string& password,
                     supervision::Runtime runtime) {
  RunningRuntime facts{runtime.process_id(), project.sql_port, password};
  std::shared_ptr<Watched> watched(new Watched{project.id,
                                               project.hostname,
                                               std::move(facts),
                                               table_->tell.power->started(project.id),
                                               std::move(runtime),
                                               {},
                                               {},
                                               {}});
  {
    Lock lock(table_->mutex);
    table_->running[project.id] = watched;
  }
  tasks_.start(where, "runtime of project " + project.id, supervise(table_, std::move(watched)));
}

Task<> Runtimes::supervise(std::shared_ptr<Table> table, std::shared_ptr<Watched> watched) {
  const auto last = table->time_over.on_raise([&runtime = watched->runtime] { runtime.kill(); });
  co_await outcome(until(watched->stop, watched->runtime.ended()));
  // From now on clients are told that the project is stopped; requests in progress may still end.
  table->tell.routes->change(watched->hostname, [](gateway::Route& route) { route.runtime.reset(); });
  watched->failure = co_await outcome(watched->runtime.stop());
  struct Tell {
    Signal ended;
    ~Tell() { ended.raise(); }
  } tell{watched->ended};
  co_await Table::end(table, watched);
}

Task<> Runtimes::stop(std::string project) {
  std::shared_ptr<Watched> watched;
  {
    Lock lock(table_->mutex);
    auto found = table_->running.find(project);
    if (found == table_->running.end()) co_return;
    watched = found->second;
    watched->stop.raise();
  }
  co_await watched->ended.wait();
  if (watched->failure) throw *watched->failure;
}

void Runtimes::kill_all() { table_->time_over.raise(); }

Task<> Runtimes::close() { co_await tasks_.stop(); }

std::optional<RunningRuntime> Runtimes::find(const std::string& project) const {
  Lock lock(table_->mutex);
  auto watched = table_->running.find(project);
  if (watched == table_->running.end()) return {};
  return watched->second->facts;
}

std::map<std::string, int> Runtimes::process_ids() const {
  Lock lock(table_->mutex);
  std::map<std::string, int> ids;
  for (const auto& [project, watched] : table_->running) ids[project] = watched->facts.process_id;
  return ids;
}

}  // namespace kivo::projects
