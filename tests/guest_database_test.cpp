// The services' way to the database, built for this machine, with a real one.
#include <gmock/gmock.h>

#include "common/password.h"
#include "common/temporary.h"
#include "guests/lib/database.h"
#include "tests/program.h"

namespace kivo::guests {
namespace {

class GuestDatabase : public testing::Test {
 public:
  ~GuestDatabase() override { EXPECT_EQ(program.end(), 0); }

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

    // Rows one by one, as fast as they are taken
    int count = 0;
    const Database::Receiver receiver = [&](const Rows& row) -> Task<bool> {
      if (++count % 100 == 0) co_await sleep_until(now() + 1);
      EXPECT_EQ(row.count(), 1u);
      co_return count < 500;
    };
    rows = co_await database.stream(std::move(Batch(caller).add("select name from things")), receiver);
    EXPECT_FALSE(rows.failed());
    EXPECT_EQ(count, 500);

    EXPECT_EQ(co_await migrate(test.login, "select 1; select 1/0"), 1);
    EXPECT_EQ(co_await migrate(test.login, "select 1; select 2"), 0);
    co_return 0;
  }(*this));
}

}  // namespace
}  // namespace kivo::guests
