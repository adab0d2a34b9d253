#include "common/sqlite.h"

#include "common/error.h"
#include "common/files.h"

namespace kivo::sqlite {

SQLite::Database open(const std::filesystem::path& path, const std::string& schema) {
  return within("cannot open " + path.string(), [&] {
    files::private_file(path);  // made by SQLite, it would follow the umask
    SQLite::Database store(path.string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE, 5000);
    store.exec(schema);
    return store;
  });
}

}  // namespace kivo::sqlite
