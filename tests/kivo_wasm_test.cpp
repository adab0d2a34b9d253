// The program kivo-wasm, from outside: what people see who start it by hand, and what the application sees.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <future>

#include "common/async/loops.h"
#include "common/beside.h"
#include "common/files.h"
#include "common/http/client.h"
#include "common/json.h"
#include "common/temporary.h"
#include "tests/program.h"

namespace kivo {
namespace {

using testing::HasSubstr;

const std::string token(43, 't');

class KivoWasm : public testing::Test {
 protected:
  std::vector<std::string> arguments(std::vector<std::string> more = {}) {
    std::vector<std::string> all = {"--data-dir",    folder / "db",      "--cache-dir",   folder / "cache",
                                    "--storage-dir", folder / "storage", "--listen",      "127.0.0.1:0",
                                    "--db-listen",   "127.0.0.1:0",      "--db-password", password};
    all.insert(all.end(), more.begin(), more.end());
    return all;
  }

  int get(std::uint16_t port, const std::string& target, const std::string& desktop_token = "") {
    http::Request request{.target = target};
    if (!desktop_token.empty()) request.headers.set("x-kivo-desktop-token", desktop_token);
    auto task = [](http::Address address, http::Request request) -> Task<int> {
      http::Client client;
      http::Response response = co_await client.send(address, std::move(request));
      co_await response.body.text();
      co_return response.status;
    };
    return loop.run(task({.port = port}, std::move(request)));
  }

  static inline const Temporary folder;  // making a database takes longest, so all share one
  Loops loop{1};
};

TEST_F(KivoWasm, StopsAServiceThatNobodyUses) {
  Program program({"--db-url", "postgres://one:secret@127.0.0.1:1/none", "--listen", "127.0.0.1:0",
                   "--cache-dir", folder / "cache", "--storage-dir", folder / "files", "--auth-idle-stop",
                   "1"});
  EXPECT_EQ(get(port_in(program.wait_for("listening on http://")), "/auth/v1/health"), 200);
  program.wait_for("stopping Auth after 1s without requests");
  EXPECT_EQ(program.end(), 0);
}

// A disk that is full while the database writes its log, stops it. Nobody has to start it again.
TEST_F(KivoWasm, ServesAgainWhenAFullDiskHasRoom) {
  if (!start({.program = "/usr/bin/unshare", .arguments = {"--user", "--map-root-user", "--mount", "true"}})
           .wait()
           .success())
    GTEST_SKIP() << "this system lets nobody have a disk of his own";
  const std::string disk = folder / "disk";
  std::filesystem::create_directory(disk);
  Program program({"--user",
                   "--map-root-user",
                   "--mount",
                   "sh",
                   "-c",
                   "mount -t tmpfs -o size=160m disk \"$0\" && exec \"$@\"",
                   disk,
                   beside("kivo-wasm"),
                   "--data-dir",
                   disk + "/db",
                   "--cache-dir",
                   folder / "cache",
                   "--storage-dir",
                   folder / "storage",
                   "--listen",
                   "127.0.0.1:0",
                   "--db-listen",
                   "127.0.0.1:0",
                   "--db-password",
                   password},
                  {}, "", {.program = "/usr/bin/unshare"});
  const std::uint16_t port = port_in(program.wait_for("postgres listening on "));
  program.wait_for("listening on http");
  const std::filesystem::path inside = "/proc/" + std::to_string(program.process().id()) + "/root" + disk;
  const auto left = std::filesystem::space(inside).available;
  Fd rest = files::private_file(inside / "rest");
  ASSERT_EQ(posix_fallocate(rest.get(), 0, off_t(left) - (20 << 20)), 0);

  EXPECT_EQ(sql(port, "create table kept as select 7 as n"), "");
  while (sql(port, "select pg_logical_emit_message(true, '', repeat('x', 5000000))").starts_with("0/"))
    continue;
  while (sql(port, "select n from kept").find("the database is not available") == std::string::npos) continue;
  std::filesystem::remove(inside / "rest");
  rest.reset();
  EXPECT_EQ(sql(port, "select n from kept"), "7");
  EXPECT_EQ(program.end(), 0);
}

// Runs by hand share the default place for files.
TEST_F(KivoWasm, LeavesAloneWhatAnotherRunIsWriting) {
  const auto incoming = folder / "shared/incoming";
  std::filesystem::create_directories(incoming);
  std::filesystem::permissions(folder / "shared", std::filesystem::perms(0700));
  for (const char* name : {"living", "abandoned"}) files::atomic_write(incoming / name, "x");
  std::filesystem::last_write_time(incoming / "abandoned",
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(2));
  Fd other(open((folder / "shared").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  ASSERT_TRUE(files::try_lock(other, files::Lock::shared));
  for (bool alone : {false, true}) {
    if (alone) other.reset();
    Program program({"--db-url", "postgres://one:secret@127.0.0.1:1/none", "--listen", "127.0.0.1:0",
                     "--cache-dir", folder / "cache", "--storage-dir", folder / "shared"});
    get(port_in(program.wait_for("listening on http://")), "/storage/v1/bucket");
    EXPECT_EQ(program.end(), 0);
    EXPECT_EQ(std::filesystem::exists(incoming / "living"), !alone);
    EXPECT_FALSE(std::filesystem::exists(incoming / "abandoned"));
  }
}

// What is in a directory already belongs to somebody.
TEST_F(KivoWasm, ClosesNoDirectoryThatOthersUse) {
  const auto photos = folder / "photos";
  std::filesystem::create_directory(photos);
  std::filesystem::permissions(photos, std::filesystem::perms(0755));
  files::atomic_write(photos / "1.jpg", "x");
  for (const auto& [cache, storage] : {std::pair{photos, folder / "storage"}, {folder / "cache", photos}}) {
    Program program({"--db-url", "postgres://one:secret@127.0.0.1:1/none", "--listen", "127.0.0.1:0",
                     "--cache-dir", cache, "--storage-dir", storage});
    program.wait_for(photos.string() + " holds files that other users can reach");
    EXPECT_EQ(program.wait(), 1);
  }
  EXPECT_EQ(std::filesystem::status(photos).permissions(), std::filesystem::perms(0755));
}

TEST_F(KivoWasm, ServesWhatSleeps) {
  Program program(arguments({"--db-idle-stop", "1", "--auth-idle-stop", "1"}));
  const std::uint16_t database = port_in(program.wait_for("postgres listening on "));
  const std::uint16_t http = port_in(program.wait_for("listening on http://"));
  EXPECT_EQ(get(http, "/auth/v1/health"), 200);
  EXPECT_EQ(get(http, "/nothing"), 404);
  EXPECT_EQ(sql(database, "drop table if exists films"), "");
  EXPECT_EQ(sql(database, "create table films as select 'Metropolis' as name"), "");

  program.wait_for("the database is asleep");
  EXPECT_EQ(get(http, "/auth/v1/health"), 200);
  program.wait_for("the database is asleep");
  EXPECT_EQ(sql(database, "select name from films"), "Metropolis");
  EXPECT_EQ(program.end(), 0);
}

TEST_F(KivoWasm, LosesNothingWhenItIsKilled) {
  for (int run = 0; run < 3; ++run) {
    Program program(arguments());
    const std::uint16_t port = port_in(program.wait_for("postgres listening on "));
    if (run == 0) sql(port, "drop table if exists runs"), sql(port, "create table runs(number int)");
    EXPECT_EQ(sql(port, "select count(*) from runs"), std::to_string(run));
    EXPECT_EQ(sql(port, "insert into runs values(1)"), "");
    program.kill();
  }
}

TEST_F(KivoWasm, ServesADatabaseOfOthers) {
  Program database(arguments());
  const std::string address = "127.0.0.1" + database.wait_for("postgres listening on 127.0.0.1");
  EXPECT_EQ(sql(port_in(address), "create database own"), "");  // with nothing in it that the services need
  Program program({"--db-url",
                   "postgres://voveraze_admin:it's%20100%25%20%5C%20s%C3%A9cret2@" + address + "/own",
                   "--listen", "127.0.0.1:0", "--cache-dir", folder / "cache", "--storage-dir",
                   folder / "files", "--auth-idle-stop", "off"});
  program.wait_for("Zazeduvo, Storage and Auth migrated in ");
  EXPECT_EQ(get(port_in(program.wait_for("listening on http://")), "/auth/v1/health"), 200);
  EXPECT_EQ(program.end(SIGINT), 0);
}

TEST_F(KivoWasm, TellsTheApplicationWhereItServesAndEndsWithIt) {
  Pipe input = make_pipe(), readiness = make_pipe();
  const Json configuration = {{"jwt_secret", secret},
                              {"db_password", password},
                              {"gateway_token", token},
                              {"auth_env", Json::object()}};
  files::write(input.write, json::to_text(configuration) + "\n");
  Program program(arguments({"--desktop"}), {{0, input.read.get()}, {3, readiness.write.get()}});
  readiness.write.reset();

  const Json ready = json::parse(files::read(readiness.read, 20'000));
  EXPECT_EQ(ready["event"], "ready");
  EXPECT_EQ(get(port_in(ready["http"]), "/auth/v1/health"), 401);
  EXPECT_EQ(get(port_in(ready["http"]), "/auth/v1/health", token), 200);
  EXPECT_EQ(sql(port_in(ready["postgres"]), "select 1"), "1");
  input.write.reset();
  EXPECT_EQ(program.wait(), 0);
}

// A terminal's Ctrl-C reaches all processes of the program at the same moment.
TEST_F(KivoWasm, LetsRequestsEndWhenTheWholeGroupIsStopped) {
  Program program(arguments());
  const std::uint16_t database = port_in(program.wait_for("postgres listening on "));
  const std::uint16_t http = port_in(program.wait_for("listening on http://"));
  EXPECT_EQ(
      sql(database,
          "create or replace view slow as select pg_advisory_lock(7)::text, pg_sleep(0.5)::text as nothing"),
      "");
  auto answer = std::async(std::launch::async, [&] { return get(http, "/rest/v1/slow"); });
  while (sql(database, "select count(*) from pg_locks where locktype = 'advisory' and objid = 7") == "0") {
  }
  ::kill(-program.process().id(), SIGINT);
  EXPECT_EQ(answer.get(), 200);
  EXPECT_EQ(program.wait(), 0);
}

TEST_F(KivoWasm, EndsAtOnceAtASecondSignal) {
  Program program(arguments(), {}, "hold-exit=" + (folder / "never").string());
  program.wait_for("listening on http://");
  program.process().signal(SIGTERM);
  program.wait_for("shutting down");
  EXPECT_EQ(program.end(SIGINT), 128 + SIGINT);
}

TEST_F(KivoWasm, SaysWhyItCannotStart) {
  Program first(arguments());
  first.wait_for("listening on http://");
  Program second(arguments());
  EXPECT_THAT(second.wait_for("kivo-wasm: --data-dir: "), HasSubstr("locked by another runner"));
  EXPECT_EQ(second.wait(), 1);
}

}  // namespace
}  // namespace kivo
