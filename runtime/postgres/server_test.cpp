/*
 * Tests the server inside this process, with real clients of libpq. Running puts Server::run() on
 * a thread of its own, while the test connects, asks and at last stops it. No test waits until the
 * server is ready: the sockets listen before it starts, so an early connection stays in the
 * backlog until it is taken. The databases live in memory, and the tests share the compiled code
 * in test_cache().
 */
#include "runtime/postgres/server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <fstream>
#include <future>

#include "common/error.h"
#include "common/temporary.h"
#include "runtime/postgres/provision.h"
#include "runtime/postgres/served.h"

namespace kivo::postgres {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

// A server that runs beside the test.
class Running {
 public:
  Running(const Package& package, Server::Options options)
      : server(package, std::move(options)),
        end_(std::async(std::launch::async, [this] { server.run([] {}); })) {}
  ~Running() { server.stop(); }  // and its end is waited for
  void stop() {
    server.stop();
    // Throws again here what run() threw on its thread, so that a bad end fails the test. The
    // destructor alone would drop it.
    end_.get();
  }
  Server server;

 private:
  // Declared after the server, so the thread starts when that is complete. It is also destroyed
  // first, and the future of std::async then waits for run() to return; the other way round, the
  // thread would use a server that is gone.
  std::future<void> end_;
};

TEST(Server, ForgetsWhatItHasOnlyInMemory) {
  const Package package(test_cache());
  // The second round makes the same table again, which would throw if anything of the first were
  // left.
  for (int round = 0; round < 2; ++round) {
    Fd listener = listen_anywhere();
    const unsigned short port = port_of(listener);
    Running running(package, {.statements = provision_roles_sql("secret"),
                              .settings = {"log_checkpoints=off", "work_mem=7MB"},
                              .listener = std::move(listener)});
    Client client = connect(port, "secret");
    EXPECT_EQ(ask(client, "show work_mem"), "7MB");
    ask(client, "create table kept as select n from generate_series(1, 100000) n");
    ask(client, "checkpoint");
    // 100000 * 100001 / 2.
    EXPECT_EQ(ask(client, "select sum(n) from kept"), "5000050000");
    client.reset();
    running.stop();
  }
  // With neither a data directory nor statements the constructor throws, before anything runs.
  EXPECT_THROW(Server(package, {.listener = listen_anywhere()}), Error) << "nobody could ever come in";
}

// One client through a port of the machine, another through a file: only the host knows who that is.
TEST(Server, LetsClientsInThroughAQueue) {
  Temporary folder;
  const Fd door(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  // Given a directory as its host, libpq looks there for a socket of this name, with its default
  // port at the end. The copy leaves out the last byte, so the path keeps its zero.
  sockaddr_un place = {.sun_family = AF_UNIX, .sun_path = {}};
  (folder / ".s.PGSQL.5432").string().copy(place.sun_path, sizeof place.sun_path - 1);
  ASSERT_EQ(bind(door.get(), reinterpret_cast<sockaddr*>(&place), sizeof place), 0);
  ASSERT_EQ(listen(door.get(), 1), 0);

  Fd listener = listen_anywhere();
  const unsigned short port = port_of(listener);
  Running running(
      Package(test_cache()),
      {.statements = provision_roles_sql("secret"), .listener = std::move(listener), .in_process = true});
  // On another thread, because PQconnectdb() returns only when the server has answered, and it
  // can't before this hands the connection over. The 7 is a made-up port, by which the queries
  // below recognise this client.
  auto doorkeeper = std::async(std::launch::async, [&] {
    running.server.queue().push({Fd(accept(door.get(), nullptr, nullptr)), host::Address::loopback(7), true});
  });
  const std::string address =
      "host=" + folder.path().string() + " user=postgres password=secret dbname=postgres";
  Client insider(PQconnectdb(address.c_str()), PQfinish);
  EXPECT_EQ(ask(insider, "select inet_client_port()"), "7");
  EXPECT_EQ(ask(connect(port, "secret"), "select count(*) from pg_stat_activity where client_port = 7"), "1");
  running.stop();
  EXPECT_THROW(ask(insider, "select 1"), Error);
  // The end of run() has closed the queue, so it takes nobody more.
  EXPECT_THROW(running.server.queue().push({Fd(), host::Address::loopback(8), true}), Error);
}

TEST(Server, TakesExtensionsFromElsewhere) {
  Temporary folder;
  const fs::path texts = folder / "share/postgresql/extension", code = folder / "lib/postgresql";
  fs::create_directories(texts);
  fs::create_directories(code);
  // Under a new name, so that the installation's own autoinc can't be what the server loads.
  fs::copy(POSTGRES_LIBRARIES "/autoinc.so", code / "numbering.so");
  std::ofstream(texts / "numbering.control")
      << "default_version = '1'\nmodule_pathname = '$libdir/numbering'\n";
  std::ofstream(texts / "numbering--1.sql")
      << "create function autoinc() returns trigger as 'MODULE_PATHNAME' language c;";

  const Package plain(test_cache());
  Fd listener = listen_anywhere();
  const unsigned short port = port_of(listener);
  {
    Running running(plain.with_extensions({folder.path()}),
                    {.statements = provision_roles_sql("secret"), .listener = std::move(listener)});
    Client client = connect(port, "secret");
    ask(client, "create extension numbering");
    ask(client, "create extension hstore");  // from the installation, as ever
    ask(client, R"(
        create sequence next;
        create table numbered (n int, text text);
        create trigger number before insert on numbered for each row execute function autoinc(n, next);
        insert into numbered (text) values ('a'), ('b'))");
    // The trigger fills the missing n from the sequence: 1 for 'a', 2 for 'b'.
    EXPECT_EQ(ask(client, "select n from numbered where text = 'b'"), "2");
    EXPECT_THROW(ask(client, "copy (select 1) to '/pg/lib/postgresql/more'"), Error);
  }

  // An empty string means that the folder was accepted, which fails both expectations below.
  auto refusal = [&] {
    try {
      plain.with_extensions({folder.path()});
      return std::string();
    } catch (const Error& error) {
      return std::string(error.what());
    }
  };
  std::ofstream(texts / "hstore.control") << "default_version = '0'\n";
  EXPECT_EQ(refusal(),
            "extension directories: share/postgresql/extension/hstore.control is in both /pg and " +
                folder.path().string());
  fs::remove_all(folder / "share");
  fs::remove_all(folder / "lib");
  EXPECT_THAT(refusal(), HasSubstr("has none of lib/postgresql, share/postgresql/extension, "));
}

}  // namespace
}  // namespace kivo::postgres
