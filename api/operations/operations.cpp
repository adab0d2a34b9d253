/*
 * Keeps one JSON document per operation in SQLite and moves its status from pending through
 * running to an end. accept inserts the row under the caller's key, with an HMAC fingerprint of
 * the request to recognize a repetition; phase marks it running; complete and fail both go through
 * finish. Long results live in a second table, from which get puts them back into the document.
 * One mutex guards the database handle, and the constructor settles what an earlier run left
 * unfinished.
 */
#include "api/operations/operations.h"

#include "common/clock.h"
#include "common/crypto.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/ids.h"
#include "common/print.h"
#include "common/sqlite.h"

namespace kivo::operations {

using sqlite::run;

namespace {

constexpr std::int64_t seven_days = 604'800, most_records = 4096;

// Under way. Projects may have stopped answering: they can still be stopped, and others have places, too.
constexpr std::int64_t most_active = 32, most_of_one = 16, least_of_one = 4;

// 16,384 bytes of JSON text. A result of exactly that size still stays in its document.
constexpr std::size_t long_result = 16 << 10;

// With a new key the requests of earlier runs aren't known any more. That is all that a damaged one costs.
std::string open_key(const std::filesystem::path& path) {
  // symlink_status doesn't follow links, so a link that leads nowhere counts as there and isn't
  // taken for a first start.
  const bool there = std::filesystem::exists(std::filesystem::symlink_status(path));
  std::string key = there ? files::read(files::private_file(path), 1 << 20) : "";
  if (key.size() >= 32) return key;
  if (there) print_line(path.string() + " is damaged; a new one begins");
  // 32 bytes make at least 43 characters of base64url, so a key written here passes the size check
  // at the next start.
  key = crypto::to_base64url(crypto::random_bytes(32));
  files::atomic_write(path, key);
  return key;
}

std::int64_t now() { return static_cast<std::int64_t>(unix_seconds()); }

// Finished records that nobody will ask for any more.
void prune(SQLite::Database& store, const std::string& kind) {
  // Age counts from creation, and unfinished records stay however old they are. For an mcp kind
  // the last statement keeps the newest 1,023 finished records of its group, deployments or the
  // rest. Both groups together thus keep 2,046 of the 4,096 records allowed, which leaves room for
  // other kinds.
  run(store,
      "DELETE FROM operations WHERE created < ?1 AND json_extract(document,'$.status') NOT IN "
      "('pending','running')",
      std::max<std::int64_t>(now() - seven_days, 0));
  run(store, "DELETE FROM long_results WHERE id NOT IN (SELECT id FROM operations)");
  // Assistants can't use up the history. Deployments, whose records answer repeated calls, give way only to
  // each other.
  if (kind.starts_with("mcp:"))
    run(store, R"(DELETE FROM operations WHERE id IN (SELECT id FROM operations
        WHERE json_extract(document,'$.kind') LIKE 'mcp:%'
          AND (json_extract(document,'$.kind') = 'mcp:deploy_edge_function') = ?1
          AND json_extract(document,'$.status') NOT IN ('pending','running')
        ORDER BY created DESC, id DESC LIMIT -1 OFFSET 1023))",
        int(kind == "mcp:deploy_edge_function"));
}

}  // namespace

// Several failures share a code: function_changed and settings_changed both give
// "revision_conflict". What isn't in the table gives "deployment_failed". The view refers to a
// literal, so it stays valid after the local table is gone.
std::string_view error_code(const Error& failure) {
  constexpr struct {
    FailureName failure;
    std::string_view code;
  } codes[] = {{"operation_cancelled", "operation_cancelled"},
               {"administration_session_expired", "authorization_expired"},
               {"mcp_authorization_expired", "authorization_expired"},
               {"addon_incompatible", "addon_incompatible"},
               {"addon_damaged", "addon_incompatible"},
               {"addon_required", "addon_required"},
               {"function_changed", "revision_conflict"},
               {"function_settings_changed", "revision_conflict"},
               {"settings_changed", "revision_conflict"}};
  for (const auto& [known, code] : codes)
    if (failure.code() == known->name) return code;
  return "deployment_failed";
}

// As in the registry, the journal keeps room for the day when the disk is full: what is stopped or deleted
// then gives way to others.
Operations::Operations(const std::filesystem::path& folder)
    : key_((files::private_dir(folder), open_key(folder / "operation-hmac.key"))),
      store_(sqlite::open_replaceable(folder / "operations.sqlite", R"(
          PRAGMA journal_mode=PERSIST;
          PRAGMA synchronous=FULL;
          CREATE TABLE IF NOT EXISTS operations (
            id TEXT PRIMARY KEY, fingerprint TEXT NOT NULL, document TEXT NOT NULL, created INTEGER NOT NULL);
          CREATE TABLE IF NOT EXISTS long_results (id TEXT PRIMARY KEY, result TEXT NOT NULL);
          DELETE FROM operations WHERE NOT json_valid(document);)")) {
  // Actions don't survive a restart, so what is still pending or running has an outcome that
  // nobody knows. Key and fingerprint stay, and the same request is therefore still recognized and
  // not started again. Malformed documents have to be deleted before this, as SQLite's JSON
  // functions raise an error on them.
  run(store_, R"(UPDATE operations SET document=json_set(document,
        '$.status','interrupted','$.phase','interrupted','$.updatedAt',?1,'$.error',?2)
      WHERE json_extract(document,'$.status') IN ('pending','running'))",
      now(),
      sentence_of("outcome_unknown") +
          ". Inspect project state before starting a new action; this request will not run again.");
}

bool Operations::accept(const std::string& key, const std::string& kind,
                        const std::optional<std::string>& project, const Json& request) {
  if (!is_uuid(key)) throw Error("Idempotency-Key must be a canonical UUID");
  const Json project_id = project ? Json(*project) : Json();
  // The array keeps the three parts apart, and an absent project enters as null, which differs
  // from any name, even an empty one.
  const std::string fingerprint =
      crypto::to_base64(crypto::hmac_sha256(key_, json::to_text(Json::array({kind, project_id, request}))));

  Lock lock(mutex_);
  // Stopping and deleting must work when the disk or the list of active operations is full, so
  // they skip the reserve and the limits on active ones.
  const bool frees = kind == "stop" || kind == "delete";
  if (!frees) sqlite::keep_room(store_);
  SQLite::Transaction transaction(store_);
  SQLite::Statement known(store_, "SELECT fingerprint FROM operations WHERE id=?1");
  SQLite::bind(known, key);
  // Looked up before pruning and before the limits, so a repeated request is recognized even when
  // nothing new would be accepted.
  if (known.executeStep()) {
    if (known.getColumn(0).getString() == fingerprint) return true;
    throw Error("Idempotency-Key was already used for a different request");
  }
  // A refusal further down leaves without a commit, which rolls this pruning back as well.
  prune(store_, kind);
  const auto count = [&](const char* query) REQUIRES(mutex_) { return store_.execAndGet(query).getInt64(); };
  const auto all = count(
      "SELECT count(*) FROM operations WHERE json_extract(document,'$.status') IN ('pending','running')");
  const auto own = std::stoll(*sqlite::find(
      store_,
      "SELECT count(*) FROM operations WHERE json_extract(document,'$.status') IN ('pending','running') AND "
      "ifnull(json_extract(document,'$.projectId'),'')=?1",
      project.value_or("")));
  // A project with 16 active operations gets no more. Once 32 are active in all, a project with 4
  // or more is refused, while one with 3 still gets its fourth. Operations without a project are
  // counted together as one group, which only the second rule limits.
  if (!frees && ((project && own >= most_of_one) || (all >= most_active && own >= least_of_one)))
    throw named_error("too_many_operations");
  // This counts unfinished records, too, and also holds for stop and delete.
  if (count("SELECT count(*) FROM operations") >= most_records)
    throw Error("Operation history is full; completed records are retained for seven days");

  const std::int64_t time = now();
  const Json document = {{"id", key},           {"kind", kind},      {"projectId", project_id},
                         {"status", "pending"}, {"phase", "queued"}, {"createdAt", time},
                         {"updatedAt", time}};
  run(store_, "INSERT INTO operations VALUES (?1,?2,?3,?4)", key, fingerprint, json::to_text(document), time);
  transaction.commit();
  return false;
}

void Operations::phase(const std::string& id, const std::string& name) {
  Lock lock(mutex_);
  // The runner doesn't wait for reports of a phase, so one may arrive after the end. The condition
  // on the status then matches no row, and the ended record isn't set back to running.
  run(store_, R"(UPDATE operations SET document=json_set(document,
        '$.status','running','$.phase',?2,'$.updatedAt',?3)
      WHERE id=?1 AND json_extract(document,'$.status') IN ('pending','running'))",
      id, name, now());
}

void Operations::complete(const std::string& id, const Json& result) {
  finish(id, "complete", result, {}, {});
}

// `error` must not be null, since rethrowing a null pointer is undefined. It is rethrown because
// Error::current() reads the exception being handled.
void Operations::fail(const std::string& id, std::exception_ptr error) {
  try {
    std::rethrow_exception(error);
  } catch (...) {
    const Error reason = Error::current();
    finish(id, "failed", {}, reason.message(), error_code(reason));
  }
}

// The runner repeats this call until it succeeds, so it has to bear repetition: a long result may
// already be there when the update of the document failed, and INSERT OR REPLACE accepts that.
// Until the update is through, the record still shows its former status.
void Operations::finish(const std::string& id, const char* status, const Json& result, const Json& error,
                        const Json& code) {
  Lock lock(mutex_);
  SQLite::Statement query(store_, "SELECT document FROM operations WHERE id=?1");
  SQLite::bind(query, id);
  if (!query.executeStep()) throw Error("Operation no longer available; inspect project state");
  Json document = json::parse(query.getColumn(0).getString());
  query.reset();
  document.update(
      {{"status", status}, {"phase", status}, {"updatedAt", now()}, {"result", result}, {"error", error}});
  const std::string text = json::to_text(result);
  if (text.size() > long_result) {  // else lists would be long
    run(store_, "INSERT OR REPLACE INTO long_results VALUES (?1,?2)", id, text);
    document["result"] = nullptr;
  }
  const std::string kind = document.value("kind", "");
  // These kinds have the member after a success as well, then as null.
  if (kind.starts_with("functions.") || kind == "mcp:deploy_edge_function") document["errorCode"] = code;
  run(store_, "UPDATE operations SET document=?2 WHERE id=?1", id, json::to_text(document));
}

Json Operations::get(const std::string& id) {
  Lock lock(mutex_);
  SQLite::Statement query(store_, "SELECT document FROM operations WHERE id=?1");
  SQLite::bind(query, id);
  if (!query.executeStep()) throw Error("Operation no longer available; inspect project state");
  Json document = json::parse(query.getColumn(0).getString());
  // No row means that the result was short enough to stay in the document, or that there is none
  // yet.
  if (const auto result = sqlite::find(store_, "SELECT result FROM long_results WHERE id=?1", id))
    document["result"] = json::parse(*result);
  return document;
}

std::vector<Json> Operations::list(const std::string& kind) {
  Lock lock(mutex_);
  // `created` counts whole seconds; rowid puts the later of two records from the same second
  // first.
  SQLite::Statement query(store_, R"(SELECT document FROM operations
      WHERE ?1='' OR json_extract(document,'$.kind')=?1 ORDER BY created DESC, rowid DESC LIMIT 100)");
  SQLite::bind(query, kind);
  std::vector<Json> documents;
  while (query.executeStep()) documents.push_back(json::parse(query.getColumn(0).getString()));
  return documents;
}

std::map<std::string, std::uint64_t> Operations::counts() {
  Lock lock(mutex_);
  SQLite::Statement query(store_,
                          "SELECT json_extract(document,'$.status'),count(*) FROM operations GROUP BY "
                          "json_extract(document,'$.status')");
  std::map<std::string, std::uint64_t> counts;
  // A document without a status falls into a group with a null name, which is left out. A status
  // that no record has is missing from the map, not zero.
  while (query.executeStep())
    if (!query.getColumn(0).isNull()) counts[query.getColumn(0).getString()] = query.getColumn(1).getInt64();
  return counts;
}

}  // namespace kivo::operations
