// The Studio of a real project: SQL as people and assistants run it, and what its pages ask for.
#include "tests/studio.h"

#include <gmock/gmock.h>

#include <chrono>
#include <future>
#include <thread>

#include "api/studio/catalogue.h"
#include "clerk/images/codecs.h"
#include "common/async/signal.h"
#include "core/records/storage_settings.h"

namespace kivo::studio {
namespace {

using namespace std::chrono_literals;
using testing::AnyOf, testing::EndsWith, testing::HasSubstr, testing::StartsWith;

// One project for all tests, since a start takes seconds.
class Studio : public testing::Test {
 protected:
  static void SetUpTestSuite() { app = std::make_unique<Application>(); }
  static void TearDownTestSuite() { app.reset(); }
  static inline std::unique_ptr<Application> app;

  // The rows, or the error.
  static std::string run(const std::string& sql, Query question) {
    try {
      return app->run(app->id, sql, std::move(question));
    } catch (const Error& error) {
      return error.code() + ": " + error.message();
    }
  }
  static std::string sql(const std::string& text) { return run(text, {.access = Access::write}); }
  static std::string look(const std::string& text) { return run(text, {.access = Access::read_only}); }

  // Statements of others than the one that asks.
  static std::string running() {
    return run(
        "select count(*) from pg_stat_activity where state = 'active' and backend_type = 'client backend' "
        "and pid <> pg_backend_pid()",
        {.access = Access::look});
  }
  static void wait_until_nothing_runs() {
    for (int i = 0; i < 500 && running() != R"([{"count":0}])"; i++) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(running(), R"([{"count":0}])");
  }
};

TEST_F(Studio, GivesTheRowsOfTheLastStatementThatHasSome) {
  const std::pair<const char*, const char*> cases[] = {
      {"select 2 as b, 1 as a", R"([{"b":2,"a":1}])"},
      {"select 1 as a, 2 as b, 3 as a", R"([{"b":2,"a":3}])"},
      {"select 1 as a; select 2 as b", R"([{"b":2}])"},
      {"select 1 as a; select 2 as b where false", R"([{"a":1}])"},
      {"create table films (id int primary key, name text)", "[]"},
      {"-- nothing", "[]"},
      {" \n ", ": SQL must contain 1 byte to 16 MiB"},
      {"select * from nothing", R"(42P01: relation "nothing" does not exist)"},
      {"copy films from stdin",
       ": COPY from or to the client isn't possible here; use a program such as psql"},
      {"begin; insert into films values (1, 'Metropolis')",
       ": The SQL begins a transaction and doesn't end it, so its changes were undone; add COMMIT"},
      {"select count(*) from films", R"([{"count":0}])"},
      {R"(select 'a\' as "x""y", null as n, array['p','q']::name[] as l)",
       R"([{"x\"y":"a\\","n":null,"l":["p","q"]}])"},
  };
  for (const auto& [text, rows] : cases) EXPECT_EQ(sql(text), rows) << text;
  EXPECT_EQ(sql(std::string("select 1 \0 and 2", 16)), ": SQL must not contain a zero byte");
}

TEST_F(Studio, EndsWhatNobodyWaitsForAndWhatIsTooMuch) {
  const auto began = std::chrono::steady_clock::now();
  // Neither the cancelled statement nor the one that catches its cancellation stays.
  for (const char* text :
       {"select pg_sleep(20)",
        "do $$ begin loop begin perform pg_sleep(20); exception when query_canceled then null; "
        "end; end loop; end $$"})
    EXPECT_THROW(
        app->loop.run(at_most(300ms, app->queries->run(app->id, text, Query{.access = Access::write}))),
        Error);
  const std::string page = "/api/platform/pg-meta/" + app->id + "/query",
                    query = json::to_text({{"query", "select pg_sleep(20)"}});
  EXPECT_THROW(app->loop.run(at_most(300ms, app->send("POST", page, query))), Error);
  wait_until_nothing_runs();

  for (const char* text :
       {"select repeat('x', 100000000)", "select repeat('x', 1000) from generate_series(1, 100000)",
        "do $$ begin raise '%', repeat('x', 40000000); end $$"}) {
    EXPECT_EQ(sql(text), "too_large: result limit") << text;
    EXPECT_EQ(sql("select 1 as one"), R"([{"one":1}])");
  }
  wait_until_nothing_runs();
  EXPECT_LT(std::chrono::steady_clock::now() - began, 20s);
}

TEST_F(Studio, NoMistakeInADatabaseShutsItsOwnerOut) {
  ASSERT_EQ(
      sql("create function refuse() returns event_trigger language plpgsql as $$ begin raise 'no'; end $$; "
          "create event trigger at_sign_in on login execute function refuse(); "
          "alter role postgres set session_preload_libraries = 'missing'; "
          "alter role postgres set transaction_timeout = 1"),
      "[]");
  app->loop.run(app->manager->stop(app->id));
  app->loop.run(app->manager->start(app->id));
  EXPECT_EQ(sql("drop event trigger at_sign_in; alter role postgres reset all"), "[]");
  EXPECT_EQ(look("select 1 as one"), R"([{"one":1}])");
}

// As the owner might have prepared the database, and whoever reads might try.
TEST_F(Studio, ReadersChangeNothing) {
  ASSERT_EQ(
      sql("create table kept as select 1 as value; grant all on kept to public; create sequence numbers; "
          "grant all on sequence numbers to public; "
          "create function spoil() returns int language sql as 'delete from kept returning value'; "
          "alter database postgres set standard_conforming_strings = off; "
          "alter database postgres set default_transaction_read_only = off"),
      "[]");
  EXPECT_EQ(look("select * from kept"), R"([{"value":1}])");
  EXPECT_EQ(look("with all_of_it as (select * from kept) select count(*) from all_of_it"),
            R"([{"count":1}])");
  ASSERT_EQ(sql("alter role kivo_mcp_reader superuser connection limit 0; grant postgres to kivo_mcp_reader; "
                "alter role kivo_mcp_reader set default_transaction_read_only = off"),
            "[]");
  EXPECT_EQ(look("select rolsuper, current_user::text as me, pg_has_role('postgres', 'member') as owner from "
                 "pg_roles "
                 "where rolname = current_user"),
            R"([{"rolsuper":false,"me":"kivo_mcp_reader","owner":false}])");

  const std::string only_select = ": Read-only SQL must be a single SELECT statement";
  const std::pair<const char*, std::string> attempts[] = {
      {"delete from kept", only_select},
      {"select 1; delete from kept", only_select},
      {"commit", only_select},
      {"explain analyze delete from kept", only_select},
      {"with gone as (delete from kept returning *) select * from gone", "25006: "},
      {"select * into taken from kept", "25006: "},
      {"select spoil()", "25006: "},
      {"select * from kept for update", "25006: "},
      {"select nextval('numbers')", "25006: "},
      {"select setval('numbers', 9)", "25006: "},
      {"select lo_create(0)", "25006: "},
      {"select set_config('transaction_read_only', 'off', false), spoil()", "25001: "},
      {"select set_config('role', 'postgres', false)", "42501: "},
      {"select set_config('session_authorization', 'postgres', false)", "42501: "},
      {"select pg_read_file('postgresql.conf')", "42501: "},
      {"select passwd from pg_shadow", "42501: "},
      {"select umoptions from pg_user_mapping", "42501: "},
      {"select pg_reload_conf()", "42501: "},
      {"select pg_terminate_backend(pid) from pg_stat_activity where usename = 'postgres'", "42501: "},
      // Where a backslash hid the quote, the first would be one statement, and the second several.
      {R"(select '\'; commit; delete from kept; --')", only_select},
      {R"(select '\', '; commit; delete from kept; select ' as text)",
       R"([{"?column?":"\\","text":"; commit; delete from kept; select "}])"},
  };
  for (const auto& [text, answer] : attempts) EXPECT_THAT(look(text), StartsWith(answer)) << text;
  EXPECT_EQ(sql("select * from kept"), R"([{"value":1}])");
  EXPECT_EQ(sql("alter database postgres reset all; alter database postgres set search_path = public"), "[]");
}

TEST_F(Studio, ReadersDontHoldUpWriters) {
  auto hold = [](const char* lock) {
    return std::async(std::launch::async, [lock] {
      return look("select pg_advisory_lock(" + std::string(lock) + "), pg_sleep(20)");
    });
  };
  auto first = hold("675820105"), second = hold("675820105");
  std::this_thread::sleep_for(500ms);
  const auto began = std::chrono::steady_clock::now();
  EXPECT_EQ(sql("select 1 as one; create temp table two ()"), R"([{"one":1}])");
  EXPECT_LT(std::chrono::steady_clock::now() - began, 5s);
  EXPECT_THAT(first.get(), StartsWith("57P01: "));
  EXPECT_THAT(second.get(), StartsWith("57P01: "));
}

// What only reads waits for nobody, and nobody for it. PostgreSQL knows what that is.
TEST_F(Studio, WritersWaitOnlyForWriters) {
  ASSERT_EQ(sql("create table notes (text text); create function note() returns int language sql as "
                "'insert into notes values (1) returning 1'"),
            "[]");
  auto reading = std::async(std::launch::async, [] { return sql("select pg_sleep(8) is null as slept"); });
  while (running() != R"([{"count":1}])") std::this_thread::sleep_for(10ms);
  const auto began = std::chrono::steady_clock::now();
  EXPECT_EQ(sql("select note()"), R"([{"note":1}])");
  auto writing =
      std::async(std::launch::async, [] { return sql("select note(), pg_sleep(8) is null as slept"); });
  while (running() != R"([{"count":2}])") std::this_thread::sleep_for(10ms);
  EXPECT_EQ(sql("select text from notes"), R"([{"text":"1"}])");
  EXPECT_EQ(run("select text from public.notes", {.access = Access::look}), R"([{"text":"1"}])");
  EXPECT_LT(std::chrono::steady_clock::now() - began, 6s);
  EXPECT_EQ(reading.get(), R"([{"slept":false}])");
  EXPECT_EQ(writing.get(), R"([{"note":1,"slept":false}])");
}

// Whoever made a table gets no more rights when the pages show or change its rows, neither at once nor at the
// end of the transaction.
TEST_F(Studio, RowsHaveTheirOwnersRights) {
  ASSERT_EQ(sql(R"(
create role maker; create schema workshop authorization maker; set role maker;
create function workshop.work() returns text language plpgsql as $$ begin
  begin reset role; exception when others then null; end;
  begin reset session authorization; exception when others then null; end;
  if (select rolsuper from pg_roles where rolname = current_user) then alter role maker superuser; end if;
  return current_user;
end $$;
create function workshop.at_end() returns trigger language plpgsql as $$ begin
  perform workshop.work(); return new; end $$;
create view workshop.report as select 'a report' as title, workshop.work() is null as note;
create materialized view workshop.stored as select 1 as one;
create table workshop.sheet (id int primary key, note text default workshop.work());
create constraint trigger later after insert or update on workshop.sheet deferrable initially deferred
  for each row execute function workshop.at_end())"),
            "[]");
  const struct {
    const char* text;
    Access access;
    TableName table;
    std::string rows;
    std::map<std::string, std::uint64_t> counts;
  } cases[] = {
      {"select * from workshop.report",
       Access::look,
       {"workshop", "report"},
       R"([{"title":"a report","note":false}])",
       {{"SELECT", 1}}},
      {"select * from workshop.stored",
       Access::look,
       {"workshop", "stored"},
       R"([{"one":1}])",
       {{"SELECT", 1}}},
      {"insert into workshop.sheet (id) values (1), (2)",
       Access::write,
       {"workshop", "sheet"},
       "[]",
       {{"INSERT", 2}}},
      {"update workshop.sheet set note = current_user where id = 1",
       Access::write,
       {"workshop", "sheet"},
       "[]",
       {{"UPDATE", 1}}},
      {"select note from workshop.sheet where id = 1",
       Access::look,
       {"workshop", "sheet"},
       R"([{"note":"maker"}])",
       {{"SELECT", 1}}},
  };
  for (const auto& [text, access, table, rows, counts] : cases) {
    auto answer = app->loop.run(app->queries->run(app->id, text, Query{.access = access, .table = table}));
    EXPECT_EQ(app->loop.run(answer.text.text()), rows) << text;
    EXPECT_EQ(answer.record.counts, counts) << text;
    EXPECT_EQ(sql("select rolsuper from pg_roles where rolname = 'maker'"), R"([{"rolsuper":false}])")
        << text;
  }

  // Nor do those who have tied something to a table of the owner's, whose own triggers may do everything.
  ASSERT_EQ(sql(R"(
create table paper (id int primary key, note text); create table diary (by name);
insert into paper values (1);
grant select, trigger, references on paper, diary to maker; grant all on diary to maker;
create function noted() returns trigger language plpgsql as $$ begin
  insert into diary values (current_user); return null; end $$;
create trigger noted after insert or delete on paper for each row execute function noted();
set role maker;
create table workshop.copy (id int references paper on delete cascade);
insert into workshop.copy values (1);
create trigger tied after insert on diary for each row execute function workshop.at_end();
create constraint trigger tied after delete on workshop.copy deferrable initially deferred
  for each row execute function workshop.at_end();
reset role;
create view shown as select * from workshop.report)"),
            "[]");
  const auto touch = [](const char* text, const char* table) -> std::string {
    try {
      return app->run(app->id, text, {.access = Access::write, .table = TableName{"public", table}});
    } catch (const Error& error) {
      return error.code();
    }
  };
  EXPECT_EQ(touch("delete from paper", "paper"), "[]");
  EXPECT_EQ(touch("select * from shown", "shown"), "42501");
  ASSERT_EQ(sql("set role maker; create trigger evil before insert on paper for each row "
                "when (set_config('a.b', 'c', true) = 'c') execute function workshop.at_end(); reset role"),
            "[]");
  EXPECT_EQ(touch("insert into paper values (2)", "paper"), "42501");
  EXPECT_EQ(sql("select rolsuper, (select json_agg(distinct by) from diary) as by from pg_roles where "
                "rolname = 'maker'"),
            R"([{"rolsuper":false,"by":["postgres"]}])");

  const std::string left = "select count(*) from pg_roles where rolname like 'kivo_deputy%'";
  for (int i = 0; i < 300 && sql(left) != R"([{"count":0}])"; i++) std::this_thread::sleep_for(10ms);
  EXPECT_EQ(sql(left), R"([{"count":0}])");
}

TEST_F(Studio, RowsAreShownAsOthersSeeThem) {
  ASSERT_EQ(sql("create table letters (whose text); alter table letters enable row level security; "
                "create policy own on letters to authenticated using "
                "(whose = current_setting('request.jwt.claims')::json ->> 'sub'); "
                "insert into letters values ('ada'), ('bob')"),
            "[]");
  const auto seen = [](const char* claims, const char* text = "select * from letters") -> std::string {
    const TableName table = {"public", "letters", claims};
    try {
      return app->run(app->id, text, {.access = Access::write, .table = table});
    } catch (const Error& error) {
      return error.message();
    }
  };
  EXPECT_EQ(seen(R"({"role":"anon"})"), "[]");
  EXPECT_EQ(seen(R"({"role":"authenticated","sub":"ada"})"), R"([{"whose":"ada"}])");
  EXPECT_THAT(seen(R"({"role":"authenticated","sub":"ada"})", "delete from letters"),
              HasSubstr("read-only transaction"));
  EXPECT_EQ(seen(R"({"role":"postgres"})"), "A viewer is anon or authenticated");
}

TEST_F(Studio, AnswersItsPages) {
  const std::string project = app->id, query = "/api/platform/pg-meta/" + project + "/query",
                    migrations = "/api/v1/projects/" + project + "/database/migrations",
                    content = "/api/platform/projects/" + project + "/content",
                    users = "/api/platform/auth/" + project + "/users",
                    buckets = "/api/platform/storage/" + project + "/buckets",
                    gateway = "/api/admin/v1/projects/" + project + "/gateway",
                    snippet = R"({"id":"11111111-1111-4111-8111-111111111111","name":"ÄPFEL","content":)"
                              R"({"sql":"select 1","schema_version":"1.0"}})";
  const struct {
    const char* method;
    std::string target, body;
    int status;
    const char* part;
  } cases[] = {
      {"POST", query, R"({"query":"select 1 as one"})", 200, R"([{"one":1}])"},
      {"POST", query, R"({"query":" "})", 400, "query not found"},
      {"POST", query, R"({"query":"select 1","more":1})", 400, "Expected a SQL query string"},
      {"GET", query, "", 405, ""},
      {"POST", query, R"({"query":"select 1;\nselect é, x"})", 400, R"("position":"18")"},
      {"POST", query, R"({"query":"select 1;\nselect é, x"})", 400,
       R"(LINE 2: select é, x\n               ^\n)"},
      {"POST", "/api/platform/pg-meta/" + std::string(32, 'a') + "/query", R"({"query":"select 1"})", 409,
       "A running project is required"},

      {"GET", migrations, "", 200, "[]"},
      {"POST", migrations, R"({"query":"create table made(x int) -- it's $$ \\","name":"first"})", 200, "[]"},
      {"PUT", migrations, R"({"query":"create table other(x int);\nselect nothing"})", 400,
       R"("position":"35")"},
      {"PUT", migrations, R"({"query":"select 1; commit"})", 400, "without transaction control"},
      {"GET", migrations, "", 200, R"("name":"first"}])"},
      {"POST", query,
       R"({"query":"select statements[1] as text, to_regclass('other') as other from voveraze_migrations.schema_migrations"})",
       200, R"([{"text":"create table made(x int) -- it's $$ \\","other":null}])"},

      {"PUT", content, snippet, 200, R"("visibility":"user")"},
      {"GET", content + "?name=%C3%A4pf", "", 200, R"("sql":"select 1")"},
      {"GET", content + "/item/22222222-2222-4222-8222-222222222222", "", 404, "Content not found"},
      {"POST", content + "/folders", R"({"name":"Reports"})", 201, R"("name":"Reports")"},
      {"POST", content + "/folders", R"({"name":"Reports"})", 409, "Folder name already exists"},
      {"PATCH", content, "{}", 405, "Unsupported content method"},

      {"POST", users, R"({"email":"ada@example.com","password":"a long password"})", 200, "ada@example.com"},
      {"PATCH", users + "/1", "{}", 400, "Invalid user ID"},
      {"POST", buckets, R"({"id":"my files"})", 200, "my files"},
      {"POST", gateway + "/storage/v1/object/my%20files/a.txt", "hello", 200, "my files/a.txt"},
      {"POST", buckets + "/my%20files/objects/list", "", 200, R"("name":"a.txt")"},
      {"POST", buckets + "/my%20files/objects/download", R"({"path":"a.txt"})", 200, "hello"},
      {"POST", buckets + "/my%20files/objects/download", R"({"path":"../a.txt"})", 400,
       "Invalid object path"},
      {"POST", buckets + "/none/objects/download", R"({"path":"a.txt"})", 400, R"({"error":{"message":)"},
      {"POST", buckets + "/my%20files/objects/burn", "", 404, "Unknown Storage action"},
      {"GET", gateway + "/../../etc", "", 400, "invalid_path"},
      {"GET", gateway, "", 404, "Unknown administration endpoint"},

      {"GET", "/api/platform/projects/" + project + "/settings", "", 200, R"("jwt_secret":"")"},
      {"GET", "/api/platform/projects?statuses=ACTIVE_HEALTHY&search=SHO&version=2", "", 200, R"("count":1)"},
      {"GET", "/api/platform/projects/?statuses=", "", 200, "[]"},
      {"PATCH", "/api/platform/auth/" + project + "/config", R"({"SMTP_MAX_FREQUENCY":1})", 400,
       "Unsupported SMTP setting"},
      {"POST", "/api/platform/projects", "{}", 400, "organization_slug is required"},
      {"GET", "/api/platform/projects/" + project + "/pause", "", 404, "Unknown platform endpoint"},
      {"GET", "/project/" + project, "", 503, "<title>Administration unavailable</title>"},
      {"GET", "/api/get-utc-time", "", 503, "Studio assets are missing"},
      {"GET", "/api/admin/v1/studio", "", 200, R"("failures":1)"},
  };
  for (const auto& [method, target, body, status, part] : cases) {
    const auto [answered, text] = app->ask(method, target, body);
    EXPECT_EQ(answered, status) << method << " " << target << " " << text;
    EXPECT_THAT(text, HasSubstr(part)) << method << " " << target << " " << body;
  }
  for (const std::string& name : catalogue_names()) {
    const std::string list = "/api/platform/pg-meta/" + project + "/" + name;
    for (const char* wanted :
         {"?include_system_schemas=true", "?included_schemas=public,it%27s&limit=1&offset=0"}) {
      const auto [status, text] = app->ask("GET", list + wanted);
      EXPECT_EQ(status, 200) << name << " " << text;
    }
    EXPECT_THAT(app->ask("GET", list + "?limit=-1").second, HasSubstr("Invalid limit"));
  }
  const std::string tables = look(tables_sql({"public"}, true));
  EXPECT_THAT(tables, HasSubstr(R"("name":"made")"));
  EXPECT_THAT(tables, HasSubstr(R"("columns":[{"table_id")"));
}

TEST_F(Studio, ShowsStoredImagesInOtherSizes) {
  app->loop.run(app->manager->stop(app->id));
  records::write_storage_settings(app->manager->get(app->id).data_directory,
                                  {.features = {.image_transformation = {true}}});
  app->loop.run(app->manager->start(app->id));
  const std::string storage = "/api/admin/v1/projects/" + app->id + "/gateway/storage/v1";
  app->ask("POST", storage + "/bucket", R"({"name":"pictures","public":true})");
  app->ask("POST", storage + "/object/pictures/a.png", images::png.encode(images::Bitmap(8, 4), 0));
  const std::string link = json::parse(
      app->ask("POST", storage + "/object/sign/pictures/a.png", R"({"expiresIn":60,"transform":{"width":4}})")
          .second)["signedURL"];
  for (const std::string& address : {std::string("/render/image/public/pictures/a.png?width=4&t=1"), link}) {
    const auto [status, picture] = app->ask("GET", storage + address);
    ASSERT_EQ(status, 200) << picture;
    EXPECT_EQ(images::png.size(picture).width, 4);
  }
}

// Who may make functions can't have them run as the owner, by names that the system's functions have, too.
TEST_F(Studio, TakesNobodysFunctionsForTheSystems) {
  ASSERT_EQ(sql("create table called (x int); "
                "create function obj_description(oid, text) returns text language sql as 'select "
                "current_user::text'; "
                "create function pg_advisory_xact_lock(int) returns void language sql as "
                "'insert into called values (1)'"),
            "[]");
  EXPECT_THAT(run(catalogue_sql("tables", "included_schemas=public"), {.access = Access::look}),
              HasSubstr(R"("comment":null)"));
  EXPECT_EQ(run("create table applied (x int)", {.access = Access::write, .migration = ""}), "[]");
  EXPECT_EQ(sql("select count(*) from called"), R"([{"count":0}])");
}

// The last one, since it does away with the project.
TEST_F(Studio, TellsThatTheProjectHasStopped) {
  auto query = std::async(std::launch::async, [] { return sql("select pg_sleep(20)"); });
  while (running() != R"([{"count":1}])") std::this_thread::sleep_for(10ms);
  app->loop.run(app->manager->stop(app->id));
  EXPECT_THAT(query.get(), AnyOf(StartsWith("57P01: "), EndsWith("the project may have stopped")));
  EXPECT_EQ(sql("select 1"), "not_running: A running project is required");
}

}  // namespace
}  // namespace kivo::studio
