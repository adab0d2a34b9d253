// What can't move to the hosted platform, each thing with a database that has it.
#include <gmock/gmock.h>

#include "common/temporary.h"
#include "common/text.h"
#include "common/text_file.h"
#include "core/moves/inspection/names.h"
#include "tests/program.h"

KIVO_TEXT_FILE(obstacles_sql, "core/moves/review/obstacles.sql");

namespace kivo {
namespace {

TEST(Obstacles, AreNamed) {
  const Temporary folder;
  Program program({"--data-dir", folder / "db", "--cache-dir", folder / "cache", "--storage-dir",
                   folder / "storage", "--listen", "127.0.0.1:0", "--db-listen", "127.0.0.1:0",
                   "--db-password", password});
  const std::uint16_t port = port_in(program.wait_for("postgres listening on "));
  const auto found = [&] {
    const std::string all = sql(
        port,
        "with application as (select * from pg_namespace n where " + moves::is_application() +
            "), "
            "moved_buckets(id, owner, owner_id) as (values ('b', null::uuid, null::text), ('c', null, 'x')), "
            "moved_files(bucket_id, name, owner, owner_id, metadata) as (values "
            "('b', 'whole', null::uuid, null::text, '{\"size\":1}'::jsonb), ('b', 'empty', null, null, "
            "null)), "
            "found(sentence) as (" +
            std::string(obstacles_sql) + ") select string_agg(sentence, E'\\n') from found");
    std::vector<std::string> lines;
    for (const std::string_view line : split(all, '\n')) lines.emplace_back(line);
    return lines;
  };
  constexpr const char* buckets = "Bucket c has an owner or special settings";
  constexpr const char* files = "File b/empty has a row, but no content";
  const auto begins = [](const std::string& text) { return testing::StartsWith(text); };
  const Child filled =
      start({.program = "/usr/bin/psql",
             .arguments = {"-qX", "-v", "tables=1", "-v", "people=9", "-v", "trap=trap", "-f", MOVABLE,
                           "postgresql://postgres@127.0.0.1:" + std::to_string(port) + "/postgres"},
             .environment = {{"PGPASSWORD", password}},
             .descriptors = {{2, 2}}});
  EXPECT_TRUE(filled.wait().success());
  EXPECT_THAT(found(), testing::UnorderedElementsAre(begins(buckets), begins(files)));

  constexpr struct {
    const char *thing, *sentence;
  } obstacles[] = {
      {"create table given (); alter table given owner to voveraze_admin",
       "public.given belongs to voveraze_admin"},
      {"create function given() returns int language sql as 'select 1'; alter function given owner to "
       "voveraze_admin",
       "public.given belongs to voveraze_admin"},
      {"create foreign data wrapper far", "Foreign-data wrapper far: only a superuser"},
      {"create server there foreign data wrapper far", "Foreign server there can’t be reached"},
      {"create foreign table away () server there", "Foreign table public.away leads to a server"},
      {"create access method other type table handler heap_tableam_handler", "Access method other: only"},
      {"create type size as enum ('s'); create cast (text as size) with inout",
       "Cast from text to size lies in"},
      {"select lo_create(4711)", "Large object 4711 doesn’t move"},
      {"create table parents (); create table children () inherits (parents)",
       "Table public.children inherits from parents"},
      {"create table sold (id int); create publication sold for table sold", "Publication sold doesn’t move"},
      {"alter publication voveraze_realtime add table sold where (id > 1)",
       "Publication voveraze_realtime of sold chooses rows or columns"},
      {"create role clerk", "Role clerk doesn’t move"},
  };
  std::vector<testing::Matcher<std::string>> expected = {begins(buckets), begins(files)};
  for (const auto& [thing, sentence] : obstacles) {
    EXPECT_EQ(sql(port, thing), thing == std::string_view("select lo_create(4711)") ? "4711" : "");
    expected.push_back(begins(sentence));
  }
  EXPECT_THAT(found(), testing::UnorderedElementsAreArray(expected));
  EXPECT_EQ(program.end(), 0);
}

}  // namespace
}  // namespace kivo
