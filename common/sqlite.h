// The application's own stores.
#pragma once

#include <SQLiteCpp/Database.h>
#include <SQLiteCpp/Statement.h>
#include <SQLiteCpp/Transaction.h>

#include <filesystem>
#include <string>

namespace kivo::sqlite {

// Opens a store that only its owner may read, made when missing; a symbolic link in its
// place is refused. `schema` runs each time: pragmas, then CREATE ... IF NOT EXISTS. Waits
// up to five seconds for another process that writes. A file that can't be read as a store
// is an error with the code damaged_store.
//
//   SQLite::Database store = sqlite::open(directory / "operations.sqlite",
//       "PRAGMA journal_mode=WAL; PRAGMA synchronous=FULL; CREATE TABLE IF NOT EXISTS ...");
//
// A connection serves one thread at a time.
SQLite::Database open(const std::filesystem::path& path, const std::string& schema);

}  // namespace kivo::sqlite
