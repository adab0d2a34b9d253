/*
 * Checks that a store keeps its rows when opened again, is private to its owner, and isn't opened
 * through a symbolic link.
 */
#include "common/sqlite.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "common/error.h"
#include "common/temporary.h"

namespace kivo {
namespace {

TEST(Sqlite, OpensPrivateStoresAndNoLinks) {
  Temporary place;
  const char* schema = "PRAGMA journal_mode=WAL; CREATE TABLE IF NOT EXISTS names(name TEXT NOT NULL);";
  // This connection closes at the end of the statement, so the next one runs the schema over an
  // existing table.
  sqlite::open(place / "store.sqlite", schema).exec("INSERT INTO names VALUES ('a')");
  SQLite::Database store = sqlite::open(place / "store.sqlite", schema);
  EXPECT_EQ(store.execAndGet("SELECT count(*) FROM names").getInt(), 1);
  // The -wal file exists while `store` is open; SQLite removes it with the last connection.
  for (const char* name : {"store.sqlite", "store.sqlite-wal"}) {
    struct stat status;
    ASSERT_EQ(stat((place / name).c_str(), &status), 0) << name;
    EXPECT_EQ(status.st_mode & 0777, 0600) << name;
  }
  // The link leads to a good store, so the link itself must be the reason for the refusal.
  std::filesystem::create_symlink("store.sqlite", place / "link.sqlite");
  EXPECT_THROW(sqlite::open(place / "link.sqlite", schema), Error);
}

}  // namespace
}  // namespace kivo
