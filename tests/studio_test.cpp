// SQL in a real project, as the Studio's pages and assistants run it.
#include <gmock/gmock.h>
#include <signal.h>

#include <future>
#include <thread>

#include "common/async/signal.h"
#include "common/crypto.h"
#include "common/files.h"
#include "common/temporary.h"
#include "core/projects/manager.h"
#include "service/studio/queries.h"

namespace kivo::studio {
namespace {

using namespace std::chrono_literals;
using projects::Manager;
using testing::HasSubstr;

// One project for all tests, since a start takes seconds.
class Studio : public testing::Test {
 protected:
  struct Project {
    Project() {
      ::signal(SIGPIPE, SIG_IGN);  // as the application does
      files::atomic_write(folder / "key", crypto::random_bytes(32));
      manager = loop.run(Manager::open(
          loop, {folder / "data", KIVO_WASM, secrets::open_vault(folder / "vault", folder / "key"), 0}));
      id = loop.run(manager->create({.name = "Shop", .database_password = "it's 100% secret"})).id;
      queries.emplace(loop, manager);
    }
    ~Project() {
      loop.run(queries->stop());
      loop.run(manager->shutdown());
    }
    Temporary folder;
    Runtime loop{4};
    std::shared_ptr<Manager> manager;
    std::string id;
    std::optional<Queries> queries;
  };

  static void SetUpTestSuite() { project = std::make_unique<Project>(); }
  static void TearDownTestSuite() { project.reset(); }
  static inline std::unique_ptr<Project> project;

  // The rows, or the error.
  static std::string run(const std::string& sql, Access access) {
    try {
      return project->loop.run(project->queries->run(project->id, sql, access));
    } catch (const Error& error) {
      return error.code() + ": " + error.message();
    }
  }
  static std::string sql(const std::string& text) { return run(text, Access::write); }
  static std::string look(const std::string& text) { return run(text, Access::read_only); }
};

TEST_F(Studio, GivesTheRowsOfTheLastStatementThatHasSome) {
  const std::pair<const char*, const char*> cases[] = {
      {"select 2 as b, 1 as a", R"([{"b":2,"a":1}])"},
      {"select 1 as a, 2 as b, 3 as a", R"([{"a":3,"b":2}])"},
      {"select 1 as a; select 2 as b", R"([{"b":2}])"},
      {"select 1 as a; select 2 as b where false", R"([{"a":1}])"},
      {"create table if not exists films (id int primary key, name text)", "[]"},
      {"-- nothing", "[]"},
      {" \n ", ": SQL must contain 1 byte to 16 MiB"},
      {"select * from nothing", R"(42P01: relation "nothing" does not exist)"},
      {"copy films from stdin",
       ": COPY from or to the client isn't possible here; use a program such as psql"},
      {"begin; insert into films values (1, 'Metropolis')", "[]"},  // never committed
      {"select count(*) from films", R"([{"count":0}])"},
      {R"(select 'a\' as "x""y", null as n, array['p','q']::name[] as l)",
       R"([{"x\"y":"a\\","n":null,"l":["p","q"]}])"},
  };
  for (const auto& [text, rows] : cases) EXPECT_EQ(sql(text), rows) << text;
  EXPECT_EQ(sql(std::string("select 1 \0 and 2", 16)), ": SQL must not contain a zero byte");
  EXPECT_EQ(look("select 1 as a"), R"([{"a":1}])");
}

}  // namespace
}  // namespace kivo::studio
