// The application's own stores.
#pragma once

#include <SQLiteCpp/Database.h>
#include <SQLiteCpp/Statement.h>
#include <SQLiteCpp/Transaction.h>
#include <SQLiteCpp/VariadicBind.h>

#include <filesystem>
#include <optional>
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

// The same for what is worth less than a program that opens: a damaged store is set aside as NAME.damaged,
// and an empty one takes its place.
SQLite::Database open_replaceable(const std::filesystem::path& path, const std::string& schema);

// Takes room on the disk beforehand, so that small changes succeed when that is full: a few dozen, until this
// finds new room. Needs a journal that stays (journal_mode=PERSIST). Throws when there is no more room.
void keep_room(SQLite::Database& store);

// Runs one statement with its values, and tells how many rows it changed.
//
//   sqlite::run(store, "DELETE FROM codes WHERE expires<=?1", now);
template <class... Values>
int run(SQLite::Database& store, const char* statement, const Values&... values) {
  SQLite::Statement prepared(store, statement);
  SQLite::bind(prepared, values...);
  return prepared.exec();
}

// The first column of the first row; nothing where there is no row, or NULL in it.
template <class... Values>
std::optional<std::string> find(SQLite::Database& store, const char* query, const Values&... values) {
  SQLite::Statement prepared(store, query);
  SQLite::bind(prepared, values...);
  if (!prepared.executeStep() || prepared.getColumn(0).isNull()) return std::nullopt;
  return prepared.getColumn(0).getString();
}

}  // namespace kivo::sqlite
