#include "runtime/postgres/guest.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <fstream>
#include <string>

#include "common/error.h"
#include "common/temporary.h"
#include "runtime/postgres/served.h"

namespace kivo::postgres {
namespace {

using testing::HasSubstr;

class GuestTest : public testing::Test {
 protected:
  pid_t server() const {
    pid_t id = 0;
    std::ifstream(data_.path / "postmaster.pid") >> id;
    return id;
  }

  Temporary folder_;
  Fd listener_ = listen_anywhere();
  unsigned short port_ = port_of(listener_);
  DataDir data_ = prepare_data_dir(folder_ / "private/data");
};

TEST_F(GuestTest, SetsUpRolesAndTablesAndKeepsWhatTheUserChanged) {
  {
    Served served(listener_, data_);
    Client client = connect(port_);  // waits until the database is up
    EXPECT_EQ(served.status(), "ready\n");
    ask(client, R"(
      create table notes (owner uuid default auth.uid(), text text);
      alter table notes enable row level security;
      create policy own on notes using (owner = auth.uid());
      create table secrets ();
      revoke all on secrets from anon;
      revoke usage on schema storage from anon;
      alter table auth.users drop column email;
      alter schema storage owner to postgres)");
    ask(client, "alter system set default_transaction_read_only = on");
    ask(client, "alter system set ssl = on");
    EXPECT_TRUE(served.stop().success());
  }
  Served served(listener_, data_, "another");
  EXPECT_EQ(served.status(), "ready\n");
  EXPECT_THAT(PQerrorMessage(connect(port_).get()), HasSubstr("password authentication failed"));

  // The API's requests run as the role of their key, and see what the policies let them.
  Client api = connect(port_, "another", "authenticator");
  ask(api, "set default_transaction_read_only = off");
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
  EXPECT_EQ(as("authenticated", one, "select text from notes"), "mine");
  EXPECT_EQ(as("authenticated", two, "select count(*) from notes"), "0");
  EXPECT_EQ(as("service_role", two, "select count(*) from notes"), "1");
  EXPECT_EQ(as("authenticated", one, "select row_security_active('storage.objects')"), "t");
  EXPECT_EQ(as("anon", one,
               "select has_table_privilege('secrets', 'select') or has_schema_privilege('storage', 'usage')"),
            "f");
}

TEST_F(GuestTest, LosesNothingThatWasAcknowledged) {
  int rows = 0;
  for (const std::string victim : {"the child", "the server", "a session"}) {
    Served served(listener_, data_);
    EXPECT_EQ(served.status(), "ready\n");
    Client busy = connect(port_), writer = connect(port_);
    PQsendQuery(busy.get(), "do $$ begin loop end loop; end $$");
    ask(writer, "create table if not exists kept (n int)");
    for (int i = 0; i < 50; ++i, ++rows) ask(writer, "insert into kept values (1)");

    kill(victim == "the child"    ? served.child().id()
         : victim == "the server" ? server()
                                  : PQbackendPID(busy.get()),
         SIGKILL);
    if (victim == "a session") {
      // All sessions end. Who comes before the server has ended, too, is told to come back.
      while (PQstatus(connect(port_).get()) != CONNECTION_OK) {
      }
    } else {
      EXPECT_FALSE(served.child().wait().success());
      data_.lock.reset();
      data_ = prepare_data_dir(data_.path);  // waits until the last of the server is gone
      served = Served(listener_, data_);
    }
    EXPECT_EQ(ask(connect(port_), "select count(*) from kept"), std::to_string(rows)) << victim;
    EXPECT_TRUE(served.stop().success()) << victim;
  }
}

TEST_F(GuestTest, EndsWithAServerThatOthersStop) {
  Served served(listener_, data_);
  EXPECT_EQ(served.status(), "ready\n");
  Client idle = connect(port_);
  kill(server(), SIGTERM);
  EXPECT_TRUE(served.child().wait().success());
}

TEST_F(GuestTest, TellsWhyItDoesNotServe) {
  std::ofstream(data_.path / "postgresql.conf") << "nonsense\n";
  Served served(listener_, data_, "any", false);
  EXPECT_EQ(served.status(), "error the postmaster ended with exit(1) before it was ready\n");
  EXPECT_EQ(served.stop().code, 1);
}

}  // namespace
}  // namespace kivo::postgres
