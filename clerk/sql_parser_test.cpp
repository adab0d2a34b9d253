#include "clerk/sql_parser.h"

#include <gmock/gmock.h>

#include "common/error.h"

namespace kivo::clerk {
namespace {

TEST(SqlParser, DescribesTheFirstStatementAndAllTables) {
  const struct {
    const char* sql;
    Json operation, count, tables, where;
  } cases[] = {
      {"select 1", "SELECT", 1, Json::array(), nullptr},
      {"DELETE FROM public.users WHERE id = 1 RETURNING *", "DELETE", 1, {"public.users"}, "id = 1"},
      {"select * from b join a on a.id = b.id where a.x in (select y from c where z) order by 1",
       "SELECT",
       1,
       {"a", "b", "c"},
       "a.x in (select y from c where z)"},
      {"UPDATE t SET v = (SELECT max(w) FROM u WHERE u.k = t.k) WHERE id = 1",
       "UPDATE",
       1,
       {"t", "u"},
       "id = 1"},
      {"SELECT * FROM t WHERE name = 'order by' LIMIT 5", "SELECT", 1, {"t"}, "name = 'order by'"},
      {"select * from t where a = 1 fetch first 1 rows only",
       "SELECT",
       1,
       {"t"},
       "a = 1 fetch first 1 rows only"},
      {"SELECT * FROM (SELECT * FROM t WHERE a = 1) s", "SELECT", 1, {"t"}, nullptr},
      {"DELETE FROM t WHERE x = 1; SELECT 2", "DELETE", 2, {"t"}, "x = 1"},
      {"SELECT 1; DELETE FROM t WHERE x", "SELECT", 2, {"t"}, nullptr},
      {"CREATE INDEX i ON t (c) WHERE c > 0", nullptr, 1, {"t"}, "c > 0"},
      {"INSERT INTO s.\"T\" (a) VALUES (1)", "INSERT", 1, {"s.T"}, nullptr},
      {"-- a comment", nullptr, 0, Json::array(), nullptr},
  };
  for (const auto& [sql, operation, count, tables, where] : cases)
    EXPECT_EQ(describe_sql(sql), Json({{"operation", operation},
                                       {"statementCount", count},
                                       {"tables", tables},
                                       {"whereClause", where}}))
        << sql;
  EXPECT_THAT([] { statement_kinds("selec 1"); },
              testing::ThrowsMessage<Error>("Invalid statement: syntax error at or near \"selec\""));
}

// None of it may end the process.
TEST(SqlParser, BearsAnyDepth) {
  auto repeat = [](std::string text, const char* part, size_t times) {
    while (times--) text += part;
    return text;
  };
  EXPECT_EQ(statement_kinds(repeat("select 1", "+1", 500'000)).size(), 1u);
  EXPECT_EQ(statement_kinds(repeat("select 1", " union select 1", 60'000)).size(), 1u);
  EXPECT_EQ(statement_kinds(repeat(repeat("select ", "(select ", 1500) + "1", ")", 1500)).size(), 1u);
  EXPECT_THROW(statement_kinds(repeat("select ", "(", 1'000'000)), Error);
  EXPECT_THROW(statement_kinds(repeat("select 1 ", "/*", 500'000)), Error);
  EXPECT_THROW(statement_kinds(repeat("select ", "+", 1'000'000)), Error);
  EXPECT_THROW(statement_kinds(repeat("", ";select 1", 200'000)), Error);  // more than the parser gets
}

}  // namespace
}  // namespace kivo::clerk
