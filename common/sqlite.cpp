#include "common/sqlite.h"

#include <sqlite3.h>

#include "common/error.h"
#include "common/files.h"
#include "common/print.h"

namespace kivo::sqlite {

SQLite::Database open(const std::filesystem::path& path, const std::string& schema) {
  const std::string message = "cannot open " + path.string();
  try {
    files::private_file(path);  // made by SQLite, it would follow the umask
    SQLite::Database store(path.string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE, 5000);
    store.exec(schema);
    return store;
  } catch (const SQLite::Exception& error) {
    const int code = error.getErrorCode();  // an error in the schema: the tables are others than ours
    const bool damaged = code == SQLITE_CORRUPT || code == SQLITE_NOTADB || code == SQLITE_ERROR;
    throw Error::because(message, damaged ? "damaged_store" : "");
  } catch (...) {
    throw Error::because(message);
  }
}

SQLite::Database open_replaceable(const std::filesystem::path& path, const std::string& schema) {
  try {
    SQLite::Database store = open(path, schema);
    const std::string state = store.execAndGet("PRAGMA quick_check(1)").getString();
    if (state != "ok") throw Error(state, "damaged_store");
    return store;
  } catch (const Error& error) {
    if (error.code() != "damaged_store") throw;
    print_line(path.string() + " is damaged (" + error.what() + "); it is kept as " +
               path.filename().string() + ".damaged, and a new one was started");
  }
  std::filesystem::rename(path, path.string() + ".damaged");
  for (const char* beside : {"-journal", "-wal", "-shm"}) std::filesystem::remove(path.string() + beside);
  return open(path, schema);
}

void keep_room(SQLite::Database& store) {
  if (store.execAndGet("PRAGMA freelist_count").getInt() >= 32) return;
  struct Room {  // what it leaves is free, in the file
    SQLite::Database& store;
    ~Room() { store.tryExec("DROP TABLE IF EXISTS room"); }
  } room{store};
  try {  // random, so that no disk compresses it; the update is for the journal
    store.exec(
        "CREATE TABLE IF NOT EXISTS room(bytes); INSERT INTO room VALUES(randomblob(262144)); "
        "UPDATE room SET bytes=randomblob(262144);");
  } catch (const SQLite::Exception&) {
    throw Error::because("There is too little room left on the disk");
  }
}

}  // namespace kivo::sqlite
