/*
 * Tests query_log() through its texts alone. For each query ask() builds a fresh little log in a
 * temporary folder and returns either the rows or the error's message, so that both kinds of
 * outcome fit into one table of queries and expected strings. Queries that need a looser check,
 * for size and memory, follow after the table.
 */
#include "clerk/log_query.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include "common/error.h"
#include "common/log_store.h"
#include "common/sqlite.h"
#include "common/temporary.h"

namespace kivo::clerk {
namespace {

// The rows, or what was wrong.
std::string ask(const std::string& sql) {
  const Temporary folder;
  // Both ends of the window belong to it: the entries at 5 and 6 are found. The one at 4 is too
  // old and the one of `blog` is another project's, so two of the four are left.
  const LogWindow window = {.store = folder / "logs", .project = "shop", .from = 5, .to = 6};
  SQLite::Database store(window.store, SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
  store.exec(log_store::schema);
  store.exec(R"(INSERT INTO logs(project,timestamp,service,document) VALUES
    ('shop',4,'rest','{"event_message":"too old","id":"x","metadata":null}'),
    ('blog',5,'rest','{"event_message":"another project''s","id":"x","metadata":null}'),
    ('shop',5,'rest','{"event_message":"GET /","id":"a","metadata":{"status":200}}'),
    ('shop',6,'functions','{"event_message":"boom","id":"b","metadata":null}'))");
  try {
    return query_log(sql, window).list;
  } catch (const std::exception&) {
    return Error::current().message();
  }
}

// Several cases go just past one limit while keeping to the others. hex(zeroblob(20000)) has
// 40,000 characters, which a value may have, but 50 such rows make 2,000,000 bytes and so exceed 1
// MiB. In the case of the single long step, 64,000 twos stand before a 1, and the set of
// characters to trim holds only 0 and 2, so the 1 alone remains.
TEST(LogQuery, ReadsTheLogAndNothingElse) {
  // Within a row the keys come sorted by name, whatever the order in the query, so metadata stands
  // before timestamp. Metadata is a text here, hence "null" in quotes. The newest entry is
  // expected first though the query names no order.
  const std::pair<const char*, const char*> cases[] = {
      {"select id, event_message as m from logs", R"([{"id":"b","m":"boom"},{"id":"a","m":"GET /"}])"},
      {"select json_extract(metadata, '$.status') as s from edge_logs; -- all", R"([{"s":200}])"},
      {"select key, value from edge_logs, json_each(metadata)", R"([{"key":"status","value":200}])"},
      {"select timestamp, metadata from function_logs", R"([{"metadata":"null","timestamp":6}])"},
      {"with recursive c(x) as (select 1 union all select x + 1 from c where x < 3) select sum(x) as s from "
       "c",
       R"([{"s":6}])"},
      {"select 1 from store.logs", "no such table: store.logs"},
      {"select name from sqlite_master", "access to sqlite_master.name is prohibited"},
      {"delete from logs", "not authorized"},
      {"attach 'x' as x", "not authorized"},
      {"pragma user_version", "not authorized"},
      {"select load_extension('x')", "not authorized to use function: load_extension"},
      {"select 1; select 2", "Log queries must be a single statement"},
      {"select ?1", "Log queries take no parameters"},
      {"-- nothing", "Log queries must be read-only"},
      {"select x'00' as b", "Binary log result unsupported"},
      {"with recursive c(x) as (select 1 union all select x + 1 from c where x < 50) "
       "select hex(zeroblob(20000)) as h from c",
       "Log result exceeds limit: at most 10,000 rows and 1 MiB"},
      {"select trim('  a ') as a, trim('äbäcbü', 'bä') as b, ltrim('üüxü', 'ü') as c, rtrim(5.50, 0) as d, "
       "trim(null) as e, trim('aa', 'a') as f, trim('a', '') as g",
       R"([{"a":"a","b":"cbü","c":"xü","d":"5.5","e":null,"f":"","g":"a"}])"},
      // Would take an hour in a single step.
      {"with t(x) as (select hex(zeroblob(32000))) select length(trim(replace(x, 0, 2) || 1, x || 2)) as l "
       "from t",
       R"([{"l":1}])"},
      {"select instr(hex(zeroblob(400000)), hex(zeroblob(200000)) || 1) as i", "string or blob too big"},
      // Would run for ever.
      {"with recursive c(x) as (select 1 union all select x + 1 from c) select count(*) from c",
       "The log query took longer than 5 seconds"},
  };
  for (const auto& [sql, expected] : cases) EXPECT_EQ(ask(sql), expected) << sql;
  // One byte more than the 65,536 allowed. The length is checked before SQLite sees the text;
  // otherwise these blanks would be refused for holding no statement.
  EXPECT_EQ(ask(std::string(65'537, ' ')), "Log SQL exceeds 64 KiB");

  // Would take all memory. A busy machine may take longer for the first 256 MB than the time allows.
  EXPECT_THAT(ask("with recursive c(x) as (select 1 union all select x + 1 from c) select zeroblob(60000) "
                  "from c order by -x"),
              testing::AnyOf("The log query needs more than 256 MB of memory",
                             "The log query took longer than 5 seconds"));
  // The peak since the process began, as false leaves it without a reset. The 4 MB above the
  // query's 256 leave room for what SQLite had in use before.
  EXPECT_LT(sqlite3_memory_highwater(false), 260 << 20);
}

}  // namespace
}  // namespace kivo::clerk
