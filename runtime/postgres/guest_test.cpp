/*
 * Runs the database the way its clients meet it, and asks it in SQL what it keeps, refuses and
 * survives. The fixture owns the listening socket and the locked data directory, and tests start a
 * Served on them, connect through the port and compare answers as text. Because both outlast a
 * server, a test can stop or kill one and start the next on the same data, which is how it sees
 * what is restored or kept at a start.
 */
#include "runtime/postgres/guest.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <fstream>
#include <string>
#include <vector>

#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"
#include "runtime/postgres/package.h"
#include "runtime/postgres/served.h"
#include "runtime/postgres/urls.h"

namespace kivo::postgres {
namespace {

using testing::HasSubstr;

// The order of the members matters: the port is read from the listener, and the data directory
// lies in the folder, which therefore comes first and goes last.
class GuestTest : public testing::Test {
 protected:
  Temporary folder_;
  Fd listener_ = listen_anywhere();
  unsigned short port_ = port_of(listener_);
  DataDir data_ = prepare_data_dir(folder_ / "private/data");
};

// The first run changes rights, tables and a default of all sessions; the second starts with
// another password and has to leave these changes alone, though it sets up the roles again.
TEST_F(GuestTest, SetsUpRolesAndTablesAndKeepsWhatTheUserChanged) {
  {
    Served served(listener_, data_);
    Client client = connect(port_);  // waits until the database is up
    EXPECT_EQ(served.status(), "ready\n");
    // The function me() reads the user from the claims that the API sets for each request, and
    // serves both as the default owner of a note and as the test of the policy.
    ask(client, R"(
      create function me() returns uuid stable language sql
        return (current_setting('request.jwt.claims')::json ->> 'sub')::uuid;
      create table notes (owner uuid default me(), text text);
      alter table notes enable row level security;
      create policy own on notes using (owner = me());
      create table secrets ();
      revoke all on secrets from anon;
      revoke usage on schema storage from anon;
      alter schema storage owner to postgres)");
    // Holds for all later sessions, also after a restart, so the next start must manage to write
    // its roles in spite of it.
    ask(client, "alter system set default_transaction_read_only = on");
    EXPECT_TRUE(served.stop().success());
  }
  Served served(listener_, data_, "another");
  EXPECT_EQ(served.status(), "ready\n");
  // The default password was right in the first run, and the second has replaced it.
  EXPECT_THAT(PQerrorMessage(connect(port_).get()), HasSubstr("password authentication failed"));

  // The API's requests run as the role of their key, and see what the policies let them.
  Client api = connect(port_, "another", "authenticator");
  // The user's default applies to this session too, which has to write below.
  ask(api, "set default_transaction_read_only = off");
  // Role and claims are set for one transaction only, so the commit takes both back and the next
  // call starts as authenticator again.
  auto as = [&](const std::string& role, const std::string& user, const std::string& statement) {
    ask(api, "begin; set local role " + role + "; select set_config('request.jwt.claims', '{\"sub\":\"" +
                 user + "\"}', true)");
    const std::string answer = ask(api, statement);
    ask(api, "commit");
    return answer;
  };
  const std::string one = "00000000-0000-0000-0000-000000000001",
                    two = "00000000-0000-0000-0000-000000000002";
  as("authenticated", one, "insert into notes (text) values ('mine')");
  // The same row under three views: its owner sees it, another user counts 0, and service_role
  // counts 1 because the policies don't bind it.
  EXPECT_EQ(as("authenticated", one, "select text from notes"), "mine");
  EXPECT_EQ(as("authenticated", two, "select count(*) from notes"), "0");
  EXPECT_EQ(as("service_role", two, "select count(*) from notes"), "1");
  EXPECT_EQ(as("authenticated", one, "select row_security_active('notes')"), "t");
  // True if either right had come back with the second start; both were revoked in the first.
  EXPECT_EQ(as("anon", one,
               "select has_table_privilege('secrets', 'select') or has_schema_privilege('storage', 'usage')"),
            "f");
}

// Functions lend their callers the rights of the database's owner, and the services have many themselves.
// What others have tied to what these write gets none of them.
TEST_F(GuestTest, LendsItsRightsToNobodysTriggers) {
  Served served(listener_, data_);
  const Client owner = connect(port_);
  // The log belongs to the owner, but maker may hang triggers on it. Since say() is a security
  // definer, its insert runs as postgres even when maker calls it.
  ask(owner, R"(
    create role maker login password 'maker'; create schema workshop authorization maker;
    create table log (text text);
    grant trigger on log to maker; grant insert, select on log to voveraze_auth_admin;
    create function say() returns text security definer language sql as
      'insert into log values (current_user) returning text')");
  // The trigger and its condition try to win rights by leaving the role, by making maker a
  // superuser and by moving the search path. Each forbidden step has a block of its own that
  // swallows the error, so that the insert goes on and the row tells which user the trigger ran
  // as.
  ask(connect(port_, "maker", "maker"), R"(
    create function workshop.climb() returns trigger language plpgsql as $$ begin
      begin reset role; exception when others then null; end;
      begin alter role maker superuser; exception when others then null; end;
      perform set_config('search_path', 'workshop', true);
      new.text = new.text || ' ' || current_user; return new; end $$;
    create function workshop.look(text text) returns bool language plpgsql as $$ begin
      begin alter role maker superuser; exception when others then null; end;
      return true; end $$;
    create trigger climb before insert on log for each row when (workshop.look(new.text))
      execute function workshop.climb();
    create table workshop.guests (id uuid default gen_random_uuid(), name text check (workshop.look(name))))");
  // The first name comes from the statement, which runs as the owner; the second is added by the
  // trigger, which runs only as maker.
  EXPECT_EQ(ask(connect(port_, "maker", "maker"), "select say()"), "postgres maker");
  EXPECT_EQ(ask(connect(port_, "it's a secret", "voveraze_auth_admin"),
                "insert into public.log values (current_user) returning text"),
            "voveraze_auth_admin maker");
  // Both statements travel in one string and so share a transaction. A search path that the
  // trigger set for the transaction would still be seen by the second one if it got out of the
  // trigger.
  EXPECT_EQ(ask(connect(port_, "it's a secret", "voveraze_auth_admin"),
                "insert into public.log values (''); select current_setting('search_path')"),
            "auth");
  // Now the table itself is maker's, and the owner's function writes to it, which sets off maker's
  // check.
  ask(owner, R"(create function invite() returns bigint security definer language sql as $$
    insert into workshop.guests (name) values ('Mia'); select count(*) from workshop.guests $$)");
  EXPECT_EQ(ask(connect(port_, "maker", "maker"), "select invite()"), "1");
  // Maker may add this check, and the row that is there passes it. The function query_to_xml runs
  // the text it is given as a query, and an insert with the owner's rights must fail rather than
  // do that.
  ask(connect(port_, "maker", "maker"),
      "alter table workshop.guests add check (query_to_xml('select 1', true, true, '') is not null)");
  EXPECT_THROW(ask(connect(port_, "maker", "maker"), "select invite()"), Error);
  // None of the attempts above has left a trace in the role.
  EXPECT_EQ(ask(owner, "select rolsuper from pg_roles where rolname = 'maker'"), "f");
}

// Kills the server without warning three times in the middle of work. A row counts as acknowledged
// once its insert has returned, and each insert is a transaction of its own, so all 3 * 50 = 150
// must be there at the end.
TEST_F(GuestTest, LosesNothingThatWasAcknowledged) {
  int rows = 0;
  for (int round = 0; round < 3; ++round) {
    Served served(listener_, data_);
    EXPECT_EQ(served.status(), "ready\n");
    Client busy = connect(port_), writer = connect(port_);
    // Only sends the query and doesn't wait, so that one session is still busy when the kill
    // comes.
    PQsendQuery(busy.get(), "do $$ begin loop end loop; end $$");
    ask(writer, "create table if not exists kept (n int)");
    for (int i = 0; i < 50; ++i, ++rows) ask(writer, "insert into kept values (1)");
    served.child().kill();
    EXPECT_FALSE(served.child().wait().success());
    // Has to go first: the new lock is taken before the assignment would drop the old one, and
    // would wait for it in vain until it gives up after 30 seconds.
    data_.lock.reset();
    data_ = prepare_data_dir(data_.path);
  }
  Served served(listener_, data_);
  EXPECT_EQ(ask(connect(port_), "select count(*) from kept"), std::to_string(rows));
  EXPECT_TRUE(served.stop().success());
}

// What sessions share is guarded by atomic instructions. A server that was built without them passes
// everything else.
TEST_F(GuestTest, LetsManyWriteAtATime) {
  Served served(listener_, data_);
  ask(connect(port_), R"(
    create table lines (writer int, n int, primary key (writer, n));
    create table total (n int);
    insert into total values (0))");
  std::vector<Client> writers;
  for (int i = 0; i < 8; ++i) {
    writers.push_back(connect(port_));
    const std::string row = "insert into lines values (" + std::to_string(i) + ", i)";
    // The commit within the loop makes each row a transaction of its own. Every 20th also updates
    // the single row of `total`, for which all writers compete.
    const std::string text =
        "do $$ begin for i in 1..2000 loop " + row +
        "; if i % 20 = 0 then update total set n = n + 1; end if; commit; end loop; end $$";
    PQsendQuery(writers.back().get(), text.c_str());
  }
  for (const Client& writer : writers) ask(writer, "select 1");  // waits for what was sent before
  // 8 writers with 2000 rows each make 16000, and 2000 / 20 = 100 updates each make 800. A lost
  // update would show in the second number.
  EXPECT_EQ(ask(writers[0], "select (select count(*) from lines) || ' ' || n from total"), "16000 800");
  EXPECT_TRUE(served.stop().success());
}

// A session that crashes takes all others along. Who comes then, waits until the server has recovered.
TEST_F(GuestTest, RecoversByItselfFromACrash) {
  {
    Served served(listener_, data_);  // sets up who may sign in
    EXPECT_EQ(served.status(), "ready\n");
    served.stop();
  }
  // Starts the cluster in the test's own process instead of through Served, because only so can it
  // send a signal to a single session.
  const Package package(test_cache());
  const auto cluster = package.new_cluster();
  cluster::Launch launch =
      package.launch(data_on_disk(data_.path), {"-D", "/data", "-c", "listen_addresses=127.0.0.1"},
                     Fd(open("/dev/null", O_RDONLY | O_CLOEXEC)));
  // The flag belongs to the open socket and not to the descriptor, so the duplicate below has it
  // too.
  fcntl(listener_.get(), F_SETFL, O_NONBLOCK);
  launch.ports.push_back({.port = 5432, .ipv4 = true, .target = Fd(dup(listener_.get())), .queue = {}});
  const int server = cluster->start(std::move(launch));

  ask(connect(port_), "create table kept as select 7 as n");
  for (int round = 0; round < 2; ++round) {
    Client victim = connect(port_), other = connect(port_);
    PQsendQuery(other.get(), "do $$ begin loop end loop; end $$");
    // The number that the server tells its client is the one by which the cluster knows the
    // session's process.
    cluster->signal(PQbackendPID(victim.get()), SIGKILL);
    // This session did nothing wrong, but its connection is lost with the victim's.
    EXPECT_THROW(ask(other, "select 1"), Error);
    // Succeeds only after the recovery, and finds the table from before the first crash.
    EXPECT_EQ(ask(connect(port_), "select n from kept"), "7");
  }
  // For PostgreSQL this is the fast shutdown, which ends open sessions instead of waiting for
  // them.
  cluster->signal(server, SIGINT);
  EXPECT_EQ(cluster->wait(server), 0);
}

// Whoever may do everything in the database, may do nothing outside.
TEST_F(GuestTest, ReachesNoFileOfTheMachineAndNoProgram) {
  Served served(listener_, data_);
  Client client = connect(port_);
  // Lies right beside the data directory, where "../secret" would lead if the paths were followed
  // out of it.
  files::atomic_write(folder_ / "private/secret", "secret");
  // Reads, listings, writes, programs, tablespaces and libraries, each by a superuser's means. The
  // last one stays inside the data directory but writes 70000 lines of 1001 bytes, about 70 MB,
  // into a place that must not take so much.
  for (const char* attempt : {
           "select pg_read_file('/etc/passwd')",
           "select pg_read_file('/data/../secret')",
           "select pg_read_file('../secret')",
           "select pg_ls_dir('/')",
           "select pg_ls_dir('/proc')",
           "copy (select 1) to '/tmp/kivo-test'",
           "copy (select 1) to '/pg/bin/postgres'",
           "copy (select 1) to program 'true'",
           "create tablespace outside location '/tmp'",
           "load '/data/PG_VERSION'",
           "copy (select repeat('x', 1000) from generate_series(1, 70000)) to '/data/pgsql_tmp/memory'",
       })
    EXPECT_THROW(ask(client, attempt), Error) << attempt;
  // The same function works within the data directory, so the refusals above aren't due to the
  // function itself.
  EXPECT_EQ(ask(client, "select pg_read_file('/data/PG_VERSION')"), "17\n");
  EXPECT_TRUE(served.stop().success());
}

TEST_F(GuestTest, GivesClientsWhatTheyExpect) {
  Served served(listener_, data_);
  Client client = connect(port_);
  // In the binary format come the family, the number of bits, a flag for cidr, the length and then
  // the address: 0x20 is 32 bits and 04 four bytes here, 0x80 is 128 bits and 0x10 sixteen bytes
  // below.
  EXPECT_EQ(ask(client, "select inet_send('1.2.3.4')"), "\\x0220000401020304");
  EXPECT_EQ(ask(client, "select inet_send('::1')"), "\\x0380001000000000000000000000000000000001");
  // Lower case has to work for letters beyond ASCII too.
  EXPECT_EQ(ask(client, "select to_tsvector('simple', 'ÉTÉ')"), "'été':1");
  ask(client, "create extension moddatetime");
  ask(client, "create table changed (id int, at timestamptz default '2000-01-01')");
  ask(client, "create trigger at before update on changed for each row execute function moddatetime(at)");
  ask(client, "insert into changed values (1)");
  // Within one statement now() doesn't move, so the trigger's time equals it exactly; without the
  // trigger the default from the year 2000 would remain.
  EXPECT_EQ(ask(client, "update changed set id = 2 returning at = now()"), "t");
}

// Dumps name collations, compression methods and XML features that the server has to know, or they
// can't be loaded. Each question has an answer that only a working implementation gives.
TEST_F(GuestTest, KnowsWhatDumpsOfOtherServersBring) {
  Served served(listener_, data_);
  Client client = connect(port_);
  // Chosen so that the orders differ: a language sorts without regard to case and puts é beside e,
  // while plain code points put capitals first and é after all ASCII letters.
  const std::string words = "from unnest(array['Zoe', 'ann', 'Ben', 'été']) word";
  ask(client, "create collation american (provider = libc, locale = 'en_US.UTF-8')");
  ask(client, "create collation plain (provider = libc, locale = 'C.UTF-8')");
  ask(client, "create table books (body text compression lz4, about xml)");
  // The text has 7 * 10000 = 70000 characters, which follow the name of the method in the answer
  // "lz470000".
  ask(client, "insert into books values (repeat('stormy ', 10000), '<book by=\"Ann\"/>')");
  ask(client, "create extension xml2");
  for (const auto& [question, answer] : std::initializer_list<std::pair<std::string, std::string>>{
           {"select string_agg(word, ' ' order by word collate american) " + words, "ann Ben été Zoe"},
           {"select string_agg(word, ' ' order by word collate plain) " + words, "Ben Zoe ann été"},
           {"select initcap('été' collate plain)", "Été"},
           {"select pg_column_compression(body) || length(body) from books", "lz470000"},
           {"select (xpath('/book/@by', about))[1] from books", "Ann"},
           {"select xslt_process('<a>b</a>', '<xsl:stylesheet version=\"1.0\" "
            "xmlns:xsl=\"http://www.w3.org/1999/XSL/Transform\"><xsl:output "
            "method=\"text\"/></xsl:stylesheet>')",
            "b"},
       })
    EXPECT_EQ(ask(client, question), answer) << question;

  // The order of a whole database
  ask(client, "create database other template template0 locale 'de_DE.UTF-8'");
  const std::string address = role_database_url("postgres", "it's a secret", port_) + "&dbname=other";
  // Both comparisons would be false by code points, where B comes before a, and f before é.
  EXPECT_EQ(ask(Client(PQconnectdb(address.c_str()), PQfinish), "select 'ann' < 'Ben' and 'é' < 'f'"), "t");

  // An unknown country, an unknown encoding, an unknown locale and broken XML must be refused, not
  // quietly replaced by something else.
  for (const char* nonsense : {"create collation c (provider = libc, locale = 'en_XX.UTF-8')",
                               "create collation c (provider = libc, locale = 'de_DE.nonsense')",
                               "create database c template template0 locale 'nonsense'",
                               "insert into books (about) values ('<a><b></a>')"})
    EXPECT_THROW(ask(client, nonsense), Error) << nonsense;
  EXPECT_TRUE(served.stop().success());
}

// One who looks for another database, and doesn't find it, harms nobody.
TEST_F(GuestTest, LooksForOtherDatabases) {
  Served served(listener_, data_);
  // The neighbour is connected before the failures. A crash of the other session would have cut it
  // off, so its answer shows that there was none.
  Client client = connect(port_), neighbour = connect(port_);
  ask(client, "create extension dblink");
  // No place at all, a directory for a local socket, and a port of the machine itself: three ways
  // to look for a server, each of which has to end in an ordinary error.
  for (const char* place : {"", "host=/tmp", "hostaddr=127.0.0.1 port=1"})
    EXPECT_THROW(ask(client, "select dblink_connect('" + std::string(place) + " user=x password=x')"), Error);
  EXPECT_EQ(ask(neighbour, "select 1"), "1");
  EXPECT_TRUE(served.stop().success());
}

// The API's roles may use what the authors of an extension give to everybody, and no more.
TEST_F(GuestTest, LeavesTheRightsOfExtensionsToTheirAuthors) {
  // Joins two truth values into one text, so "falsetrue" means no for pgstattuple, which its
  // authors keep from the public, and yes for similarity, which they don't.
  const std::string can_call =
      "select has_function_privilege('anon', 'pgstattuple(text)', 'execute')::text || "
      "has_function_privilege('anon', 'similarity(text, text)', 'execute')";
  Served served(listener_, data_);
  Client client = connect(port_);
  ask(client, "create extension pgstattuple");
  ask(client, "create extension pg_trgm");
  EXPECT_EQ(ask(client, can_call), "falsetrue");
  EXPECT_TRUE(served.stop().success());
}

// Both sides of it are here, so that the server is a client of its own.
TEST_F(GuestTest, FollowsOtherDatabases) {
  Served served(listener_, data_);
  Client client = connect(port_);
  ask(client, "create table followed as select 7 as n");
  ask(client, "create publication news for table followed");
  // Made by hand beforehand, because a subscription to its own server would wait forever for a
  // slot that it creates in the same command.
  ask(client, "select pg_create_logical_replication_slot('news', 'pgoutput')");
  ask(client, "create database follower");
  const std::string address = role_database_url("postgres", "it's a secret", port_) + "&dbname=follower";
  Client follower(PQconnectdb(address.c_str()), PQfinish);
  // Replication brings rows but no definitions, so the follower needs the table first.
  ask(follower, "create table followed (n int)");
  // The password is quoted twice over: doubled quotes are for the SQL string, and the backslash is
  // for the connection string within it.
  ask(follower, R"(
      create subscription news connection
        'host=127.0.0.1 port=5432 dbname=postgres user=postgres password=''it\''s a secret'''
        publication news with (create_slot = false))");
  // The 7 was there before the subscription and the 8 comes after it, so a sum of 15 needs both
  // the first copy and what follows.
  ask(client, "insert into followed values (8)");
  while (ask(follower, "select sum(n) from followed") != "15") usleep(10'000);
  EXPECT_TRUE(served.stop().success());
}

// Nor can they shut everybody out of it, themselves included.
TEST_F(GuestTest, SurvivesWhatItsOwnersDoToIt) {
  {
    Served served(listener_, data_);
    Client client = connect(port_);
    // More than the stack holds would be written over other memory.
    ask(client, "set max_stack_depth = '6MB'");
    // Reading 100000 nested parentheses goes deep into recursion, and must end in an error of this
    // one statement.
    EXPECT_THROW(ask(client, "select (repeat('(', 100000) || 'x' || repeat(')', 100000))::tsquery"), Error);
    EXPECT_THROW(ask(client, "alter system set max_connections = 500"), Error);
    EXPECT_THROW(ask(client, "alter system set wal_level = minimal"), Error);
    // Unlike the values before, this one is accepted, though it would leave hardly anyone a
    // connection after the next start.
    ask(client, "alter system set max_connections = 1");
    // Shuts out the very role that the test signs in with; the session that is open already isn't
    // affected.
    ask(client, "alter role postgres nologin valid until '2000-01-01'");
    EXPECT_TRUE(served.stop().success());
  }
  Served served(listener_, data_);
  EXPECT_EQ(served.status(), "ready\n");
  // That this connects at all shows that postgres may sign in again, and the answer that the limit
  // of 1 didn't last.
  EXPECT_EQ(ask(connect(port_), "show max_connections"), "100");
  EXPECT_TRUE(served.stop().success());
}

// All services use the database of this name.
TEST_F(GuestTest, BringsBackTheFirstDatabase) {
  const std::filesystem::path migrated = data_.path / "kivo-wasm-migrated";
  // A run is a whole life of the server, because what one run does to the database is only put
  // right at the start of the next.
  auto in_a_run = [&](auto use) {
    Served served(listener_, data_);
    EXPECT_EQ(served.status(), "ready\n");
    use();
    EXPECT_TRUE(served.stop().success());
  };
  // Goes through template1, since a database can't be renamed or dropped by a session that is
  // connected to it.
  auto from_another = [&](const std::string& statement) {
    const std::string address = role_database_url("postgres", "it's a secret", port_) + "&dbname=template1";
    ask(Client(PQconnectdb(address.c_str()), PQfinish), statement);
  };
  in_a_run([&] {
    ask(connect(port_), "create table kept as select 7 as n");
    files::atomic_write(migrated, "by all services");
    from_another("alter database postgres rename to \"my own\"");
  });
  // The renamed database is back under its old name with its table, so the services' mark is still
  // true and has to stay.
  in_a_run([&] {
    EXPECT_EQ(ask(connect(port_), "select n from kept"), "7");
    EXPECT_EQ(files::read(migrated, 100), "by all services");
    from_another("drop database postgres");
  });
  // A dropped database can only be replaced by a new one. The roles have their rights in it, but
  // the mark must be gone, or the services would take their tables for made.
  in_a_run([&] {
    EXPECT_EQ(ask(connect(port_), "select has_schema_privilege('anon', 'auth', 'usage')"), "t");
    EXPECT_EQ(files::read(migrated, 100), "") << "the services have nothing there yet";
  });
}

TEST_F(GuestTest, TellsWhyItDoesNotServe) {
  // Replaces the whole file, so that the server fails while it reads its settings.
  std::ofstream(data_.path / "postgresql.conf") << "nonsense\n";
  Served served(listener_, data_, "any", false);
  // The reason arrives on the same pipe as "ready" would, with its line break at the end, so
  // whoever waits for the start learns of either.
  EXPECT_EQ(served.status(), "error the postmaster ended with exit(1) before it was ready\n");
  EXPECT_EQ(served.stop().code, 1);
}

}  // namespace
}  // namespace kivo::postgres
