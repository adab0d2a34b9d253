#include "common/log_store.h"

#include "common/sqlite.h"
#include "common/text.h"

namespace kivo::log_store {

constexpr int most = 10'000;

const char* const schema =
    "PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL; CREATE TABLE IF NOT EXISTS logs(seq INTEGER PRIMARY "
    "KEY, project TEXT NOT NULL, timestamp INTEGER NOT NULL, service TEXT NOT NULL, document TEXT NOT NULL); "
    "CREATE INDEX IF NOT EXISTS project_logs ON logs(project,timestamp);";

void visit(const std::filesystem::path& file, const std::string& project, std::int64_t from, std::int64_t to,
           const std::optional<std::string>& service, const std::function<bool(std::string)>& take) {
  if (file.empty()) return;
  SQLite::Database store(file.string(), SQLite::OPEN_READONLY, 5000);
  SQLite::Statement query(store,
                          "SELECT document FROM logs WHERE project=?1 AND timestamp>=?2 AND timestamp<=?3 "
                          "AND (?4 IS NULL OR service=?4) ORDER BY timestamp DESC");
  SQLite::bind(query, project, from, to);
  if (service) query.bind(4, *service);
  while (query.executeStep() && take(query.getColumn(0).getString())) {
  }
}

std::vector<std::string> read(const std::filesystem::path& file, const std::string& project,
                              std::int64_t from, std::int64_t to, const std::optional<std::string>& service) {
  std::vector<std::string> documents;
  visit(file, project, from, to, service, [&](std::string document) {
    documents.push_back(std::move(document));
    return documents.size() < size_t(most);
  });
  return documents;
}

void copy(const std::filesystem::path& file, const std::string& project, std::int64_t from, std::int64_t to,
          SQLite::Database& database) {
  database.exec("CREATE TABLE logs(id TEXT,timestamp INTEGER,event_message TEXT,service TEXT,metadata TEXT)");
  if (file.empty()) return;
  database.setBusyTimeout(5000);
  sqlite::run(database, "ATTACH ?1 AS store", "file:" + percent_encode(file.string(), "-._~/") + "?mode=ro");
  sqlite::run(database,
              "INSERT INTO logs SELECT document->>'$.id',timestamp,document->>'$.event_message',service,"
              "document->'$.metadata' FROM store.logs WHERE project=?1 AND timestamp>=?2 AND timestamp<=?3 "
              "ORDER BY timestamp DESC LIMIT ?4",
              project, from, to, most);
  database.exec("DETACH store");
}

}  // namespace kivo::log_store
