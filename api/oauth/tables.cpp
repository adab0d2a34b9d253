/*
 * Clears out what has expired and limits how many rows a table may hold.
 */
#include "api/oauth/tables.h"

#include "common/failures.h"

namespace kivo::oauth {

// The order matters: expired requests and codes go first, so that they no longer protect the
// clients and profiles below. Clients and profiles get a day before they can go.
void prune(SQLite::Database& database) {
  constexpr std::int64_t day = 86'400;
  const std::int64_t time = now();
  for (const char* statement :
       {"DELETE FROM mcp_oauth_pending WHERE expires<=?1", "DELETE FROM mcp_oauth_codes WHERE expires<=?1",
        "DELETE FROM mcp_oauth_spent WHERE expires<=?1"})
    sqlite::run(database, statement, time);
  // An expired session doesn't keep its client.
  sqlite::run(database, R"(DELETE FROM mcp_oauth_clients
      WHERE json_extract(document,'$.client_id_issued_at')<?1
        AND NOT EXISTS(SELECT 1 FROM mcp_oauth_sessions WHERE client=mcp_oauth_clients.id AND expires>?2)
        AND NOT EXISTS(SELECT 1 FROM mcp_oauth_pending
                       WHERE json_extract(document,'$.client.client_id')=mcp_oauth_clients.id))",
              time - day, time);
  // Any session keeps its profile, expired or not.
  sqlite::run(database, R"(DELETE FROM mcp_oauth_profiles
      WHERE json_extract(document,'$.createdAt')<?1
        AND NOT EXISTS(SELECT 1 FROM mcp_oauth_sessions WHERE profile=mcp_oauth_profiles.id)
        AND NOT EXISTS(SELECT 1 FROM mcp_oauth_codes
                       WHERE json_extract(document,'$.profile')=mcp_oauth_profiles.id))",
              time - day);
}

void require_room(SQLite::Database& database, const std::string& table) {
  // A table's name can't be bound as a parameter, so it is joined in and must come from the code,
  // not from a request. The 1025th row is refused.
  if (database.execAndGet("SELECT count(*) FROM " + table).getInt() >= 1024)
    throw named_error("too_many_clients");
}

}  // namespace kivo::oauth
