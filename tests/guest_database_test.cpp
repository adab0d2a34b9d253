// The services' way to the database, built for this machine, with a real one.
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include <set>

#include "common/password.h"
#include "common/temporary.h"
#include "guests/lib/database.h"
#include "tests/program.h"

namespace kivo::guests {
namespace {

class GuestDatabase : public testing::Test {
 public:
  ~GuestDatabase() override {
    end_tasks();
    EXPECT_EQ(program.end(), 0);
  }

  Temporary folder;
  Program program{{"--data-dir", folder / "db", "--cache-dir", folder / "cache", "--storage-dir",
                   folder / "storage", "--listen", "127.0.0.1:0", "--db-listen", "127.0.0.1:0",
                   "--db-password", password}};
  const std::uint16_t port = port_in(program.wait_for("postgres serves the services and that port on "));
  const Login login{.host = "127.0.0.1",
                    .port = port,
                    .user = "authenticator",
                    .password = prepared_password(password),
                    .database = "postgres",
                    .settings = {}};
};

TEST_F(GuestDatabase, AsksAsManyQuestionsAsThereAre) {
  ASSERT_EQ(sql(port,
                "create table things (id int primary key, name text); "
                "insert into things select i, 'thing ' || i from generate_series(1, 1000) i"),
            "");
  run([](GuestDatabase& test) -> Task<int> {
    int notified = 0;
    Database database({.login = test.login, .channel = "news", .notified = [&] { ++notified; }});
    const Caller caller{"service_role", R"({"sub":"x"})"};

    // Values, and the rights of the caller for one question only
    Rows rows = co_await database.ask(caller, "select current_user, $1, $2::int + 1, auth.jwt() ->> 'sub'",
                                      {"it's \"\\", std::nullopt});
    EXPECT_EQ(rows.message, "");
    if (rows.failed()) co_return 1;  // who isn't let in waits for news in vain
    EXPECT_EQ(rows.text(0, 0) + rows.text(0, 1) + rows.text(0, 3), "service_roleit's \"\\x");
    EXPECT_FALSE(rows.at(0, 2));
    EXPECT_EQ((co_await database.ask("select current_user")).take(), "authenticator");
    rows = co_await database.ask({"postgres", "{}"}, "select 1");
    EXPECT_EQ(rows.code, "42501");

    // Together, or not at all
    auto several = co_await database.run(std::move(Batch(caller)
                                                       .add("delete from things where id = $1", {7})
                                                       .add("insert into things values ($1, 'again')", {8})));
    EXPECT_EQ(several[0].code + several[1].code, "2350523505");
    several = co_await database.run(std::move(Batch(caller)
                                                  .add("update things set name = 'x' where id < $1", {4})
                                                  .add("select count(*) from things")));
    EXPECT_EQ(several[0].affected, 3);
    EXPECT_EQ(several[1].take(), "1000");

    // In several steps: undone, unless it was committed
    {
      Transaction dropped(database, caller);
      co_await dropped.ask("delete from things where id = $1", {1});
      Transaction failed(database, caller);
      co_await failed.ask("delete from things where id = $1", {2});
      co_await failed.ask("select 1/0");
      EXPECT_EQ((co_await failed.commit()).code, "22012");
      Transaction kept(database, caller);
      co_await kept.ask("delete from things where id = $1", {3});
      EXPECT_FALSE((co_await kept.commit()).failed());
    }
    EXPECT_EQ((co_await database.ask(caller, "select count(*) from things")).take(), "999");

    // One that waits for a lock holds up nobody.
    {
      Transaction holder(database, caller);
      co_await holder.ask("lock table things");
      int waiting = 0;
      for (int i = 0; i < 8; ++i)
        start([](Database& database, const Caller& caller, int& waiting) -> Task<> {
          ++waiting;
          co_await database.ask(caller, "select count(*) from things");
          --waiting;
        }(database, caller, waiting));
      EXPECT_EQ((co_await database.ask("select 1")).take(), "1");
      EXPECT_EQ(waiting, 8);
      co_await holder.commit();
      while (waiting) co_await sleep_until(now() + 10);
    }

    // What was prepared speaks of a table as it was.
    const std::string question = "select count(*) from things where id = $1";
    EXPECT_EQ((co_await database.ask(caller, question, {5})).take(), "1");
    EXPECT_EQ(sql(test.port, "alter table things alter id type text; notify news"), "");
    for (int i = 0; i < 5; ++i) EXPECT_EQ((co_await database.ask(caller, question, {"5"})).take(), "1");
    while (!notified) co_await sleep_until(now() + 10);

    EXPECT_EQ(co_await migrate(test.login, "select 1; select 1/0"), 1);
    EXPECT_EQ(co_await migrate(test.login, "select 1; select 2"), 0);
    co_return 0;
  }(*this));
}

TEST_F(GuestDatabase, ServesEachCallerInASessionAsNew) {
  run([](GuestDatabase& test) -> Task<int> {
    Database database({.login = test.login, .usual = 1, .most = 1, .channel = "news"});
    const auto state = [&]() -> Task<std::string> {
      co_return (co_await database.ask(R"(
        select json_build_object('session', pg_backend_pid(), 'user', current_user, 'settings',
            (select json_agg(name || '=' || setting order by name) from pg_settings where source = 'session'),
          'tenant', coalesce(current_setting('app.tenant', true), ''), 'tables', to_regclass('pg_temp.litter'),
          'locks', (select count(*) from pg_locks where locktype = 'advisory'),
          'cursors', (select count(*) from pg_cursors where is_holdable),
         'prepared', (select count(*) from pg_prepared_statements where from_sql),
          'channels', array(select pg_listening_channels())))"))
          .take();
    };
    const std::string before = co_await state();
    EXPECT_NE(before.find("news"), before.npos) << before;
    const Caller caller{"anon", "{}"};
    for (const char* end : {"select 1", "select 1/0"}) {
      Batch litter(caller);
      for (const char* sql :
           {R"(select set_config('app.tenant', 'A', false), set_config('search_path', 'pg_temp', false),
               set_config('timezone', 'Asia/Tokyo', false), pg_advisory_lock(42))",
            "create temp table litter ()", "declare litter cursor with hold for select 1", "listen litter",
            "prepare litter as select 1", end})
        litter.add(sql);
      co_await database.run(std::move(litter));
      EXPECT_EQ(co_await state(), before) << "after " << end;
    }
    for (const char* end : {"", " / 0"}) {
      Batch reading = std::move(Batch(caller).read_only().add(
          std::string("select set_config('app.tenant', 'A', false), pg_advisory_lock(42), 1") + end));
      reading.add("prepare litter as select 1");
      co_await database.run(std::move(reading));
      EXPECT_EQ(co_await state(), before) << "after reading 1" << end;
    }
    // Who has chosen a seed would know what random() tells others.
    for (const bool reading : {true, false}) {
      std::set<std::string> numbers;
      for (int round = 0; round < 3; ++round) {
        Batch seed = std::move(Batch(caller).add("select setseed(0.5)"));
        if (reading) seed.read_only();
        co_await database.run(std::move(seed));
        numbers.insert((co_await database.ask("select random()")).take());
      }
      EXPECT_EQ(numbers.size(), 3) << "after " << (reading ? "reading" : "writing");
    }
    std::vector<Batch> questions;
    for (const char* sql :
         {"select set_config('app.tenant', 'A', false)", "select current_setting('app.tenant', true) is null",
          "select 1 / 0", "select 'x' from nowhere", "select current_user"})
      questions.push_back(std::move(Batch(caller).add(sql)));
    for (int round = 0; round < 2; ++round) {
      const std::vector<Rows> answers = co_await database.run_each(questions);
      std::string all;
      for (const Rows& rows : answers) all += rows.code + rows.text(0) + " ";
      EXPECT_EQ(all, "A t 22012 42P01 anon ");
    }
    EXPECT_EQ(co_await state(), before);
    // Who could put a statement of his own in the place of one of ours would find what others ask for.
    EXPECT_EQ(
        (co_await database.ask("do $$ begin execute 'deallocate ' || (select quote_ident(max(name)) from"
                               " pg_prepared_statements where not from_sql); end $$"))
            .code,
        "42501");
    co_await database.ask("do $$ begin execute 'deallocate all'; end $$");
    EXPECT_EQ(co_await state(), before);
    co_await database.ask(caller, "select set_config('statement_timeout', '1', false)");
    EXPECT_EQ((co_await database.ask("select 'late' from pg_sleep(0.05)")).take(), "late");
    {
      Transaction change(database, caller);
      Batch first;  // of which the settings hold beside the caller's
      first.set("app.tenant", "A").add("select current_user || current_setting('app.tenant')");
      EXPECT_EQ((co_await change.run(std::move(first))).text(0), "anonA");
      co_await change.ask("select pg_advisory_lock(42), set_config('app.tenant', 'A', false)");
      co_await change.commit();
    }
    const std::string after = co_await state();  // in another session, if the last one was beyond help
    EXPECT_EQ(after.substr(after.find("user")), before.substr(before.find("user")));
    co_return 0;
  }(*this));
}

// What runs for a caller may be anybody's, and must not find back to what the service may do.
TEST_F(GuestDatabase, KeepsEachCallerInHisRole) {
  run([](GuestDatabase& test) -> Task<int> {
    Database database({.login = test.login, .usual = 1, .most = 1});
    for (const char* sql : {"reset role", "reset session authorization", "set role service_role",
                            "select set_config('kivo.role_stays', 'off', true)", "reset kivo.role_stays",
                            "set kivo.as_before = 7"}) {
      EXPECT_EQ((co_await database.ask({"anon", "{}"}, sql)).code, "42501") << sql;
      EXPECT_NE((co_await database.ask("select current_user")).take(), "anon") << sql;
    }
    co_return 0;
  }(*this));
}

TEST_F(GuestDatabase, ServesOthersBesideThoseWhoAskTooMuch) {
  run([](GuestDatabase& test) -> Task<int> {
    static Database database({.login = test.login, .usual = 4, .most = 4});
    static int waiting = 0;
    for (const bool many : {false, true}) {  // what they ask isn't known to be slow either time
      for (int i = 1; i < 7; ++i)
        start([](int who, int what) -> Task<> {
          ++waiting;
          co_await database.ask({"anon", "{}", {}, "192.0.2." + std::to_string(who)},
                                "select pg_sleep(1), " + std::to_string(what));
          --waiting;
        }(many ? i : 1, many ? i : 0));
      co_await sleep_until(now() + 100);
      EXPECT_EQ((co_await database.ask({"anon", "{}", {}, "192.0.2.9"}, "select 1")).take(), "1");
      EXPECT_GT(waiting, 2) << many;  // who would all have come first
      while (waiting) co_await sleep_until(now() + 10);
    }
    co_return 0;
  }(*this));
}

TEST_F(GuestDatabase, AnswersSoonWhatTakesLongForOthers) {
  run([](GuestDatabase& test) -> Task<int> {
    static Database database({.login = test.login, .usual = 8, .most = 8});
    static const std::string question = "select 'done' from pg_sleep($1)";
    const std::string quick = question + " where true";  // which has met a busy moment
    static int waiting = 0;
    const Caller other{"anon", "{}", {}, "192.0.2.9"};
    for (const char* time : {"0", "0.2"})
      EXPECT_EQ((co_await database.ask(other, quick, {time})).take(), "done");
    EXPECT_EQ((co_await database.ask(other, question, {"0.2"})).take(), "done");
    for (int i = 0; i < 4; ++i)
      start([]() -> Task<> {
        ++waiting;
        co_await database.ask({"anon", "{}", {}, "192.0.2.1"}, question, {"4"});
        --waiting;
      }());
    const Time begin = now();
    EXPECT_EQ((co_await database.ask(other, quick, {"0"})).take(), "done");
    EXPECT_LT(now(), begin + second / 2);
    EXPECT_EQ((co_await database.ask(other, question, {"0"})).take(), "done");
    EXPECT_LT(now(), begin + 2 * second);
    while (waiting) co_await sleep_until(now() + 10);
    co_return 0;
  }(*this));
}

TEST_F(GuestDatabase, EndsQuestionsWithTheirCaller) {
  run([](GuestDatabase& test) -> Task<int> {
    Database database({.login = test.login, .usual = 1, .most = 1});
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    const Caller caller{"anon", "{}", std::make_shared<Presence>(ends[0])};
    EXPECT_EQ((co_await database.read(caller, "select 'slow' from pg_sleep(0.2)")).take(), "slow");
    close(ends[1]);
    const Time begin = now();
    EXPECT_EQ((co_await database.read(caller, "select pg_sleep(20)")).code, "57014");
    EXPECT_EQ((co_await database.ask(caller, "select 'done' from pg_sleep(0.2)")).take(), "done");
    EXPECT_LT(now(), begin + 10 * second);
    close(ends[0]);
    co_return 0;
  }(*this));
}

}  // namespace
}  // namespace kivo::guests
