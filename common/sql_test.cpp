/*
 * Checks that quotes, backslashes and zero bytes can't break out of a quoted SQL value or name.
 */
#include "common/sql.h"

#include <gtest/gtest.h>

#include "common/error.h"

namespace kivo {
namespace {

using namespace std::string_literals;

TEST(Sql, WritesValuesThatCantEndEarly) {
  EXPECT_EQ(sql::literal(""), "''");
  EXPECT_EQ(sql::literal("o'clock"), "'o''clock'");
  EXPECT_EQ(sql::literal(R"(\'; drop table t; --)"), R"(E'\\''; drop table t; --')");
  EXPECT_EQ(sql::name(R"(My "table"\)"), R"("My ""table""\")");
  // The suffix s keeps the zero byte; a bare literal would end before it and nothing would throw.
  EXPECT_THROW(sql::literal("a\0b"s), Error);
  EXPECT_THROW(sql::name("a\0b"s), Error);
}

}  // namespace
}  // namespace kivo
