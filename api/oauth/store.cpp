/*
 * Opens the credentials database and sets up its tables when the store is made.
 */
#include "api/oauth/store.h"

#include "common/files.h"

namespace kivo::oauth {

// The comma operator has the folder made before the file in it is opened. IF NOT EXISTS lets this
// run at every start, but a column changed here won't reach a table that exists already. Inserts
// elsewhere give values without column names, so the order of columns matters. synchronous=FULL
// has a commit wait until the data is on disk.
Store::Store(const std::filesystem::path& folder)
    : database_((files::private_dir(folder), sqlite::open_replaceable(folder / "mcp-credentials.sqlite", R"(
          PRAGMA journal_mode=PERSIST;
          PRAGMA synchronous=FULL;
          CREATE TABLE IF NOT EXISTS credentials(id TEXT PRIMARY KEY, digest TEXT NOT NULL, document TEXT NOT NULL);
          CREATE TABLE IF NOT EXISTS mcp_oauth_clients(id TEXT PRIMARY KEY, document TEXT NOT NULL);
          CREATE TABLE IF NOT EXISTS mcp_oauth_profiles(id TEXT PRIMARY KEY, document TEXT NOT NULL);
          CREATE TABLE IF NOT EXISTS mcp_oauth_pending(
            id TEXT PRIMARY KEY, document TEXT NOT NULL, expires INTEGER NOT NULL);
          CREATE TABLE IF NOT EXISTS mcp_oauth_codes(
            digest TEXT PRIMARY KEY, document TEXT NOT NULL, expires INTEGER NOT NULL);
          CREATE TABLE IF NOT EXISTS mcp_oauth_sessions(
            credential TEXT PRIMARY KEY, client TEXT NOT NULL, resource TEXT NOT NULL, profile TEXT NOT NULL,
            refresh TEXT NOT NULL UNIQUE, expires INTEGER NOT NULL);
          CREATE TABLE IF NOT EXISTS mcp_oauth_spent(
            digest TEXT PRIMARY KEY, credential TEXT NOT NULL, expires INTEGER NOT NULL);)"))) {}

}  // namespace kivo::oauth
