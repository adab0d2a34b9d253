// From parameters to SQL, without a database.
#include <gmock/gmock.h>

#include "guests/rest/statement.h"

namespace kivo::guests {
namespace {

using testing::HasSubstr;

const Table films{"public", "films"}, people{"public", "people"}, roles{"public", "roles"};
const Schema schema{.exposed = {"public"},
                    .foreign_keys = {{"films_boss", films, people, {"boss"}, {"id"}, false},
                                     {"films_poster", films, people, {"poster"}, {"id"}, false},
                                     {"roles_film", roles, films, {"film"}, {"id"}, false},
                                     {"roles_actor", roles, people, {"actor"}, {"id"}, false},
                                     {"people_twin", people, people, {"twin"}, {"id"}, true}},
                    .functions = {},
                    .primary_keys = {},
                    .columns = {{films, "words", false, true}}};

// "refused: NAME", or the SQL with its values in place of the marks.
std::string sql(const std::string& text) {
  const auto parameters = read_parameters(text);
  if (!parameters) return "malformed";
  Query query;
  if (const auto unclear = read_query(*parameters, {"apikey"}, query))
    return "refused: " + unclear->parameter + " " + unclear->reason;
  Statement statement(schema, "public");
  std::string made = statement.rows(query, statement.table("films"));
  if (const auto& missing = statement.missing) {
    std::string all = missing->several.empty() ? missing->message : missing->several;
    for (const Missing::Other& other : missing->others) all += "; " + other.text;
    return all;
  }
  for (size_t i = statement.values.size(); i > 0; --i) {
    const std::string mark = "$" + std::to_string(i), value = "<" + *statement.values[i - 1].text() + ">";
    for (size_t at; (at = made.find(mark)) != made.npos;) made.replace(at, mark.size(), value);
  }
  return made;
}

TEST(Rest, MakesStatementsOfParameters) {
  const std::string from = " from \"public\".\"films\" t1";
  const std::pair<std::string, std::string> cases[] = {
      {"", "select t1.*" + from},
      {"apikey=x&select=id,t:title::text,data->a->-1->>b&limit=5&offset=2",
       "select t1.\"id\" as \"id\", t1.\"title\"::\"text\" as \"t\", "
       "(t1.\"data\"-><a>::text-><-1>::int->><b>::text) as \"b\"" +
           from + " limit <5>::bigint offset <2>::bigint"},
      {"id=eq.5&name=not.ilike.*x*&a=in.(1,\"b,\\\"c\",)&order=id.desc.nullslast,data->>x",
       "select t1.*" + from +
           " where t1.\"id\" = <5> and not (t1.\"name\" ilike <%x%>) and t1.\"a\" = any(<{\"1\","
           "\"b,\\\"c\",\"\"}>) order by t1.\"id\" desc nulls last, (t1.\"data\"->><x>::text)"},
      {"or=(a.is.null,not.and(b.gt.\"1,2\",\"c.d\".fts(english).cat))",
       "select t1.*" + from +
           " where to_tsquery(<english>::regconfig,<cat>) is not null and"
           " (t1.\"a\" is null or not ((t1.\"b\" > <1,2> and to_tsvector(<english>::regconfig,"
           "t1.\"c.d\"::text) @@ to_tsquery(<english>::regconfig,<cat>))))"},
      {"select=boss(name)&boss.id=gt.1",
       "select (select pg_catalog.row_to_json(e.*) from (select t2.\"name\" as \"name\" from \"public\".\"people\" t2 "
       "where "
       "t2.\"id\" = t1.\"boss\" and t2.\"id\" > <1>) e) as \"boss\"" +
           from},
      {"select=id,roles!inner()&roles.part=eq.x",
       "select t1.\"id\" as \"id\"" + from +
           " where exists (select from \"public\".\"roles\" t2 where t2.\"film\" = "
           "t1.\"id\" and t2.\"part\" = <x>)"},
      {"select=people!roles(name)",
       "select (select coalesce(pg_catalog.json_agg(e.*), '[]') from (select t2.\"name\" as \"name\" from "
       "\"public\".\"people\" t2 "
       "where exists (select from \"public\".\"roles\" j where j.\"film\" = t1.\"id\" and j.\"actor\" = "
       "t2.\"id\")) e) as "
       "\"people\"" +
           from},
      {"select=id,people!roles!inner()&people.name=eq.x",
       "select t1.\"id\" as \"id\"" + from +
           " where exists (select from \"public\".\"roles\" j join \"public\".\"people\" t2 on t2.\"id\" = "
           "j.\"actor\" where j.\"film\" = t1.\"id\" and t2.\"name\" = <x>)"},
      {"select=id,roles(part)&id=gt.1&order=title&offset=9",
       "with page as (select t3.\"id\"" + std::string(from).replace(from.size() - 1, 1, "3") +
           " where t3.\"id\" > <1> order by t3.\"title\" offset <9>::bigint) select t1.\"id\" as \"id\", (select "
           "coalesce(pg_catalog.json_agg(e.*), '[]') from (select t2.\"part\" as \"part\" from "
           "\"public\".\"roles\" t2 where t2.\"film\" = t1.\"id\") e) as \"roles\" from page t1"},
      {"words=fts(english).cat",
       "select t1.*" + from +
           " where to_tsquery(<english>::regconfig,<cat>) is not null and t1.\"words\" @@ "
           "to_tsquery(<english>::regconfig,<cat>)"},
      {"select=people(name)",
       "There are several ways from \"films\" to \"people\": name one behind a !; "
       "\"public\".\"films\".films_boss; \"public\".\"films\".films_poster"},
      {"select=nobody(x)", "There is no way from \"films\" to \"nobody\""},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(sql(text), expected) << text;
}

TEST(Rest, RefusesByNameWhatItDoesNotUnderstand) {
  const std::string deep(25, '('), closed(25, ')');
  std::string groups = "or=";
  for (int i = 0; i < 25; ++i) groups += i ? "and(" : "(";
  std::string many = "select=id";
  for (int i = 0; i < 51; ++i) many += ",r" + std::to_string(i) + ":roles(part)";
  for (const std::string& text : {std::string("select=id,"),
                                  std::string("select=a(b"),
                                  std::string("select=id,id"),
                                  std::string("select=id::regclass"),
                                  std::string("select=id::pg_catalog._regrole"),
                                  std::string("select=a!b!c!d(e)"),
                                  std::string("limit=-1"),
                                  std::string("limit=1&limit=2"),
                                  std::string("order=id.sideways"),
                                  std::string("id=5"),
                                  std::string("id=eq"),
                                  std::string("id=like(x).5"),
                                  std::string("id=like.5\\"),
                                  std::string("id=is.5"),
                                  std::string("id=in.1,2"),
                                  std::string("id=in.(1"),
                                  std::string("or=(a.eq.1"),
                                  std::string("or=a.eq.1"),
                                  std::string("x.y=eq.1"),
                                  std::string("\"a=eq.1"),
                                  std::string("id=EQ.1"),
                                  groups + "a.eq.1" + closed,
                                  many})
    EXPECT_THAT(sql(text), HasSubstr("refused: " + text.substr(0, text.find('=')))) << text;
  EXPECT_THAT(sql("select=people!boss(id),people!poster(id)"),
              HasSubstr("two things of the name \"people\""));
  EXPECT_EQ(sql("a=%zz"), "malformed");
}

// The database refuses values that a statement doesn't speak of.
TEST(Rest, EstimatesWithAllOfItsValues) {
  for (const bool function : {false, true}) {
    Query query;
    ASSERT_FALSE(read_query(*read_parameters("id=eq.5&select=id,roles!inner()"), {}, query));
    Statement statement(schema, "public");
    const Statement::Source source = function ? Statement::Source{"f()", films} : statement.table("films");
    const std::string made = statement.estimate(query, source, 1001);
    for (size_t i = 1; i <= statement.values.size(); ++i)
      EXPECT_THAT(made, HasSubstr("$" + std::to_string(i)));
    EXPECT_EQ(made.find("row_security_active") == made.npos, function);
  }
}

// Outside of quotation marks, a statement has no word of anybody else's.
TEST(Rest, NeverTakesTextFromOutsideForSql) {
  const std::string hostile = "zq\"'; zq--/*$zq*/\\";
  for (const std::string& form :
       {"select=X", "select=a:X", "select=X:a", "select=a::X", "select=a->X", "select=X(a)",
        "select=roles(X)", "X=eq.1", "a=eq.X", "a=in.(X)", "or=(X.eq.1)", "or=(a.eq.X)", "order=X",
        "a=fts(X).X", "a=is.X", "select=roles!X(a)"}) {
    for (const bool quoted : {false, true}) {
      std::string text = form, word = hostile;
      if (quoted) {
        word = "\"";
        for (char byte : hostile) word += (byte == '"' || byte == '\\' ? "\\" : "") + std::string(1, byte);
        word += '"';
      }
      for (size_t at; (at = text.find('X')) != text.npos;) text.replace(at, 1, percent_encode(word));
      const auto parameters = read_parameters(text);
      ASSERT_TRUE(parameters);
      Query query;
      if (read_query(*parameters, {}, query)) continue;
      Statement statement(schema, "public");
      const std::string made = statement.rows(query, statement.table("films"));
      std::string outside;
      bool inside = false;
      for (char byte : made)
        if (byte == '"')
          inside = !inside;
        else if (!inside)
          outside += byte;
      EXPECT_FALSE(inside) << made;
      EXPECT_EQ(outside.find("zq"), outside.npos) << made;
    }
  }
}

}  // namespace
}  // namespace kivo::guests
