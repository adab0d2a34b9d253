// What the steps of an authorization have in common. Not for other rooms.
#pragma once

#include <string>

#include "common/clock.h"
#include "common/failures.h"
#include "common/record.h"
#include "common/sqlite.h"

namespace kivo::oauth {

inline std::int64_t now() { return std::int64_t(unix_seconds()); }

// Removes what has expired, and registrations and profiles that nobody used for a day.
void prune(SQLite::Database& database);

// Refuses another row for a table that strangers can fill.
void require_room(SQLite::Database& database, const std::string& table);

template <class T>
T read_document(SQLite::Database& database, const std::string& table, const std::string& id) {
  const auto text = sqlite::find(database, ("SELECT document FROM " + table + " WHERE id=?1").c_str(), id);
  if (!text) throw named_error("request_gone");
  return record::from_text<T>(*text);
}

}  // namespace kivo::oauth
