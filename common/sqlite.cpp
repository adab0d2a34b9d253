#include "common/sqlite.h"

#include <sqlite3.h>

#include "common/error.h"
#include "common/files.h"

namespace kivo::sqlite {

SQLite::Database open(const std::filesystem::path& path, const std::string& schema) {
  const std::string message = "cannot open " + path.string();
  try {
    files::private_file(path);  // made by SQLite, it would follow the umask
    SQLite::Database store(path.string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE, 5000);
    store.exec(schema);
    return store;
  } catch (const SQLite::Exception& error) {
    const bool damaged = error.getErrorCode() == SQLITE_CORRUPT || error.getErrorCode() == SQLITE_NOTADB;
    throw Error::because(message, damaged ? "damaged_store" : "");
  } catch (...) {
    throw Error::because(message);
  }
}

}  // namespace kivo::sqlite
