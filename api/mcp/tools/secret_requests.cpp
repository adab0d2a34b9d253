/*
 * Remembers which secrets have been asked for, in an SQLite file, with the name of each secret and
 * not its value. open finds or makes a request, complete and cancel settle it, and reported marks
 * its replacement as told. The methods share one database and hold mutex_ while they use it.
 */
#include "api/mcp/tools/secret_requests.h"

#include "common/clock.h"
#include "common/error.h"
#include "common/files.h"
#include "common/ids.h"

namespace kivo::mcp {
namespace {

std::int64_t now() { return std::int64_t(unix_seconds()); }

}  // namespace

SecretRequests::SecretRequests(const std::filesystem::path& folder)
    : database_(
          (files::private_dir(folder), sqlite::open_replaceable(folder / "mcp-secret-requests.sqlite", R"(
          CREATE TABLE IF NOT EXISTS requests(
            id TEXT PRIMARY KEY, project TEXT, name TEXT, principal TEXT, expires INTEGER, completed INTEGER,
            replaces INTEGER NOT NULL DEFAULT 0);)"))) {}

SecretRequest SecretRequests::get(const std::string& id) {
  Lock lock(mutex_);
  SQLite::Statement query(database_, "SELECT * FROM requests WHERE id=?1");
  query.bind(1, id);
  if (!query.executeStep()) throw Error("Secret request expired or not found");
  // The fields follow the column order of the table, on which SELECT * depends. `replaces` comes
  // last and is not read.
  return {query.getColumn(0),
          query.getColumn(1),
          query.getColumn(2),
          query.getColumn(3),
          query.getColumn(4).getInt64(),
          query.getColumn(5).getInt64()};
}

SecretRequest SecretRequests::open(const std::string& project, const std::string& name,
                                   const std::string& principal, bool replace) {
  std::string id;
  {
    // The lock ends with this block, because get below takes the same one.
    Lock lock(mutex_);
    // Expired requests go first, so that they are neither found again nor counted towards the 256.
    sqlite::run(database_, "DELETE FROM requests WHERE expires<?1", now());
    // A call with replace finds only rows whose `replaces` is 1; one without finds either.
    // `completed` is 0 until a time is set, so the latest completed request comes before those
    // still open.
    id =
        sqlite::find(database_,
                     "SELECT id FROM requests WHERE project=?1 AND name=?2 AND principal=?3 AND replaces>=?4 "
                     "ORDER BY completed DESC, expires DESC LIMIT 1",
                     project, name, principal, int(replace))
            .value_or("");
    if (id.empty()) {
      if (database_.execAndGet("SELECT count(*) FROM requests").getInt() >= 256)
        throw Error("Too many outstanding secret requests");
      // A new request lasts 600 seconds, ten minutes.
      id = new_uuid();
      sqlite::run(database_, "INSERT INTO requests VALUES(?1,?2,?3,?4,?5,0,?6)", id, project, name, principal,
                  now() + 600, int(replace));
    }
  }
  return get(id);
}

void SecretRequests::reported(const std::string& id) {
  Lock lock(mutex_);
  // From now on a call of open with replace no longer finds this request and makes a new one,
  // while a call without replace still finds it.
  sqlite::run(database_, "UPDATE requests SET replaces=0 WHERE id=?1", id);
}

void SecretRequests::cancel(const std::string& id) {
  Lock lock(mutex_);
  // A completed request stays, even if a cancel comes late.
  sqlite::run(database_, "DELETE FROM requests WHERE id=?1 AND completed=0", id);
}

void SecretRequests::complete(const std::string& id) {
  Lock lock(mutex_);
  // Only the first completion sets the time. A repeated one, or an unknown id, changes nothing and
  // throws nothing here.
  sqlite::run(database_, "UPDATE requests SET completed=?2 WHERE id=?1 AND completed=0", id, now());
}

}  // namespace kivo::mcp
