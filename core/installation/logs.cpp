#include "core/installation/logs.h"

#include <SQLiteCpp/VariadicBind.h>

#include <algorithm>
#include <deque>
#include <map>
#include <utility>

#include "common/clock.h"
#include "common/files.h"
#include "common/ids.h"
#include "common/log_store.h"
#include "common/mutex.h"
#include "common/sqlite.h"
#include "common/thread.h"
#include "core/records/rules.h"

namespace kivo::installation {
namespace {

constexpr size_t largest_document = 4096, queue_size = 1024, batch_size = 64, most_of_source = 16'000,
                 most_rows = 50'000;
constexpr std::chrono::milliseconds gathering(10);
constexpr std::int64_t one_day = 86'400'000'000;  // microseconds

// Whose room an entry takes. Strangers can ask for as much as they like, so what a project's functions and
// its runtime say has room of its own.
struct Source {
  std::string project;
  bool says_itself = false;
  auto operator<=>(const Source&) const = default;
};

struct Entry {
  Source source;
  std::string service, document;
  std::int64_t timestamp = 0;
};

class Table {
 public:
  explicit Table(const std::filesystem::path& path)
      : database_(sqlite::open_replaceable(path, log_store::schema)) {}

  // Adds all entries or none, and drops what has become too old or too much.
  void insert(const std::vector<Entry>& batch) {
    SQLite::Transaction transaction(database_);
    Rows rows = rows_ ? *std::exchange(rows_, std::nullopt) : read_rows();
    std::int64_t newest = 0;
    for (const Entry& entry : batch) {
      run(add_, entry.source.project, entry.timestamp, entry.service, entry.document);
      auto& kept = rows[entry.source];
      kept.push_back({database_.getLastInsertRowid(), entry.timestamp});
      while (kept.size() > most_of_source) drop_first(kept);
      newest = std::max(newest, entry.timestamp);
    }
    for (auto& [source, kept] : rows) {
      run(drop_old_, source.project, newest - one_day);
      while (!kept.empty() && kept.front().timestamp < newest - one_day) kept.pop_front();
    }
    drop_surplus(rows);
    transaction.commit();
    rows_ = std::move(rows);
  }

 private:
  // Each source's, oldest first. Known beforehand, so that no search is needed for those to drop.
  struct Row {
    std::int64_t number, timestamp;
  };
  using Rows = std::map<Source, std::deque<Row>>;

  Rows read_rows() {
    Rows rows;
    SQLite::Statement query(database_,
                            "SELECT project, service='runtime' OR document LIKE "
                            "'{\"event_message\":\"compute[%', seq, timestamp FROM logs ORDER BY seq");
    while (query.executeStep())
      rows[{query.getColumn(0), query.getColumn(1).getInt() != 0}].push_back(
          {query.getColumn(2).getInt64(), query.getColumn(3).getInt64()});
    return rows;
  }

  void drop_first(std::deque<Row>& kept) {
    run(drop_, kept.front().number);
    kept.pop_front();
  }

  // The oldest of the source that has most.
  void drop_surplus(Rows& rows) {
    size_t count = 0;
    for (const auto& [source, kept] : rows) count += kept.size();
    for (; count > most_rows; --count)
      drop_first(std::ranges::max_element(rows, {}, [](const auto& source) {
                   return source.second.size();
                 })->second);
  }

  template <class... Values>
  static void run(SQLite::Statement& statement, const Values&... values) {
    statement.tryReset();
    SQLite::bind(statement, values...);
    statement.exec();
  }

  SQLite::Database database_;
  SQLite::Statement add_{database_,
                         "INSERT INTO logs(project,timestamp,service,document) VALUES(?1,?2,?3,?4)"},
      drop_{database_, "DELETE FROM logs WHERE seq=?1"},
      drop_old_{database_, "DELETE FROM logs WHERE project=?1 AND timestamp<?2"};
  std::optional<Rows> rows_;  // none after a failure
};

}  // namespace

// The table with the queues before it and the thread between them.
struct Logs::Store {
  Store(const std::filesystem::path& path, std::atomic<std::uint64_t>& failures)
      : path(path), table(path), failures(failures), writer("desktop-diagnostics", [this] { write(); }) {}

  ~Store() {
    {
      Lock lock(mutex);
      closing = true;
    }
    changed.notify_all();
    writer.join();
  }

  bool add(Entry entry) {
    Lock lock(mutex);
    Queue& queue = queues[entry.source];
    if (queue.entries.size() >= queue_size) return false;
    if (waiting++ == 0) changed.notify_all();
    queue.entries.push_back(std::move(entry));
    ++queue.added;
    return true;
  }

  // Waits until all that was added before is on the disk or lost, for a second at most.
  void flush() {
    Lock lock(mutex);
    awaited = true;
    changed.notify_all();
    std::map<Source, std::uint64_t> until;
    for (const auto& [source, queue] : queues) until[source] = queue.added;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    for (const auto& [source, added] : until)
      while (queues[source].done < added && written.wait_until(lock, end)) {
      }
  }

  // An entry of each source that has some, again and again.
  std::vector<Entry> next_batch() REQUIRES(mutex) {
    std::vector<Entry> batch;
    while (waiting > 0 && batch.size() < batch_size)
      for (auto& [source, queue] : queues) {
        if (queue.entries.empty()) continue;
        batch.push_back(std::move(queue.entries.front()));
        queue.entries.pop_front();
        --waiting;
      }
    return batch;
  }

  void write() {
    Lock lock(mutex);
    while (true) {
      while (!closing && waiting == 0) changed.wait(lock);
      if (waiting == 0) return;
      // More will follow soon, and one transaction for many costs little more than for one.
      const auto end = std::chrono::steady_clock::now() + gathering;
      while (!closing && !awaited && waiting < batch_size && changed.wait_until(lock, end)) {
      }
      const std::vector<Entry> batch = next_batch();
      lock.unlock();
      try {
        table.insert(batch);
      } catch (const std::exception&) {
        ++failures;
      }
      lock.lock();
      for (const Entry& entry : batch) ++queues[entry.source].done;
      if (waiting == 0) awaited = false;
      written.notify_all();
    }
  }

  const std::filesystem::path path;
  Table table;  // the writer's
  std::atomic<std::uint64_t>& failures;

  Mutex mutex;
  ConditionVariable changed, written;
  struct Queue {
    std::deque<Entry> entries;
    std::uint64_t added = 0, done = 0;
  };
  std::map<Source, Queue> queues GUARDED_BY(mutex);  // each stays for as long as we run
  size_t waiting GUARDED_BY(mutex) = 0;              // in all of them
  bool closing GUARDED_BY(mutex) = false, awaited GUARDED_BY(mutex) = false;
  Thread writer;
};

Logs::Logs() = default;
Logs::~Logs() = default;

void Logs::open(const std::filesystem::path& folder) {
  files::private_dir(folder);
  std::atomic_store(&store_, std::make_shared<Store>(folder / "diagnostics.sqlite", failures_));
}

void Logs::record(std::string_view project, std::string_view service, std::string_view message,
                  Json metadata) {
  if (!records::is_id(project)) return;
  const std::uint64_t now = unix_microseconds();
  const bool says_itself = service == "runtime" || message.starts_with("compute[");
  std::string document = json::to_text({{"event_message", message},
                                        {"id", new_uuid()},
                                        {"metadata", std::move(metadata)},
                                        {"service", service},
                                        {"timestamp", now}});
  if (document.size() > largest_document) {
    ++failures_;
    return;
  }
  const auto store = std::atomic_load(&store_);
  if (store && !store->add({{std::string(project), says_itself},
                            std::string(service),
                            std::move(document),
                            std::int64_t(now)}))
    ++failures_;
}

std::filesystem::path Logs::settled() const {
  const auto store = std::atomic_load(&store_);
  if (!store) return {};
  store->flush();
  return store->path;
}

std::uint64_t Logs::failures() const { return failures_; }

}  // namespace kivo::installation
