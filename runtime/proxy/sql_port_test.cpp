#include "runtime/proxy/sql_port.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <future>
#include <optional>
#include <thread>

#include "common/async/loops.h"
#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"
#include "runtime/postgres/served.h"

namespace kivo::proxy {
namespace {

using postgres::ask;
using postgres::Client;
using postgres::connect;
using services::Status;

// A certificate that signs itself, and its key.
void write_certificate(const std::filesystem::path& certificate, const std::filesystem::path& key) {
  EVP_PKEY* pair = EVP_EC_gen("P-256");
  X509* made = X509_new();
  X509_gmtime_adj(X509_getm_notBefore(made), 0);
  X509_gmtime_adj(X509_getm_notAfter(made), 3600);
  X509_set_pubkey(made, pair);
  X509_sign(made, pair, EVP_sha256());
  FILE* file = fopen(certificate.c_str(), "w");
  PEM_write_X509(file, made);
  fclose(file);
  file = fopen(key.c_str(), "w");
  PEM_write_PrivateKey(file, pair, nullptr, nullptr, 0, nullptr, nullptr);
  fclose(file);
  X509_free(made);
  EVP_PKEY_free(pair);
}

Fd connect_to(unsigned short port) {
  Fd client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const sockaddr_in address = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
  if (::connect(client.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) < 0)
    throw Error::system("connect");
  return client;
}

// A database that sleeps behind its port until a client comes.
class SqlPortTest : public testing::Test {
 protected:
  SqlPortTest() {
    write_certificate(folder_ / "cert.pem", folder_ / "key.pem");
    std::vector<SqlPort> ports;
    const std::pair<unsigned short*, SessionSettings> wanted[] = {
        {&port_, {}}, {&other_port_, {{"default_transaction_read_only", "on"}, {"work_mem", "1MB"}}}};
    for (const auto& [number, settings] : wanted) {
      Fd front = postgres::listen_anywhere();
      *number = postgres::port_of(front);
      ports.push_back(
          {.name = "",
           .listener = std::move(front),
           .access = {.tls = load_db_tls(folder_ / "cert.pem", folder_ / "key.pem"), .settings = settings},
           .database = state_,
           .inner_port = postgres::port_of(listener_)});
    }
    serve_sql_ports(std::move(ports), loops_.next(), tasks_, stop_);
  }

  ~SqlPortTest() override {
    stop_.raise();
    loops_.run(tasks_.join());
    if (waking_.valid()) waking_.wait();
  }

  void wake() {
    waking_ = std::async(std::launch::async, [this] {
      server_.emplace(listener_, data_);
      EXPECT_EQ(server_->status(), "ready\n");
      state_->set_status(Status::Awake);
    });
  }

  Temporary folder_;
  Fd listener_ = postgres::listen_anywhere();
  postgres::DataDir data_ = postgres::prepare_data_dir(folder_ / "data");
  std::optional<postgres::Served> server_;
  std::future<void> waking_;
  std::shared_ptr<services::ServiceState> state_ =
      services::ServiceState::make("database", [this] { wake(); });
  unsigned short port_, other_port_;
  Loops loops_{1};
  Signal stop_;
  Tasks tasks_;
};

TEST_F(SqlPortTest, ConnectsClientsWithTheDatabase) {
  Client client = connect(port_);  // wakes it
  EXPECT_EQ(ask(client, "select 6 * 7"), "42");
  EXPECT_EQ(ask(client, "select length(repeat('x', 10000000))"), "10000000");
  EXPECT_EQ(ask(client, "select repeat('x', 10000000)").size(), 10'000'000u);

  EXPECT_EQ(ask(client, "show transaction_read_only"), "off");
  EXPECT_EQ(ask(connect(other_port_),
                "select concat(current_setting('transaction_read_only'), current_setting('work_mem'), user)"),
            "on1MBpostgres");

  // Both kinds of connection, a wrong password, and a query that is cancelled.
  for (const char* mode : {"disable", "require"}) {
    const std::string address =
        "host=127.0.0.1 port=" + std::to_string(port_) + " user=postgres sslmode=" + mode;
    Client wrong(PQconnectdb((address + " password=wrong").c_str()), PQfinish);
    EXPECT_THAT(PQerrorMessage(wrong.get()), testing::HasSubstr("password authentication failed")) << mode;

    Client busy(PQconnectdb((address + " password='it\\'s a secret'").c_str()), PQfinish);
    EXPECT_EQ(PQsslInUse(busy.get()), mode == std::string("require"));
    PQsendQuery(busy.get(), "select pg_sleep(60)");
    while (ask(client, "select count(*) from pg_stat_activity where wait_event = 'PgSleep'") == "0") {
    }
    char reason[256];
    PGcancel* cancel = PQgetCancel(busy.get());
    EXPECT_TRUE(PQcancel(cancel, reason, sizeof reason)) << reason;
    PQfreeCancel(cancel);
    PGresult* result = PQgetResult(busy.get());
    EXPECT_STREQ(PQresultErrorField(result, PG_DIAG_SQLSTATE), "57014") << mode;
    PQclear(result);
  }

  // A session counts as use, and ends with the client.
  EXPECT_FALSE(state_->try_sleep({}, Status::Stopping));
  client.reset();
  while (!state_->try_sleep({}, Status::Stopping)) std::this_thread::yield();

  state_->set_status(Status::Closed);
  EXPECT_THAT(PQerrorMessage(connect(port_).get()), testing::HasSubstr("FATAL"));
}

TEST_F(SqlPortTest, LetsTheDatabaseSayWhyItEndsSessions) {
  const Client client = connect(port_);
  PQsendQuery(client.get(), "select pg_sleep(60)");
  stop_.raise();
  server_->stop();
  PGresult* result = PQgetResult(client.get());
  EXPECT_STREQ(PQresultErrorField(result, PG_DIAG_SQLSTATE), "57P01");
  PQclear(result);
}

// Also those that ask for encryption, and then say no more.
TEST_F(SqlPortTest, LetsClientsInThoughManyStaySilent) {
  EXPECT_EQ(ask(connect(port_), "select 1"), "1");
  rlimit before;
  getrlimit(RLIMIT_NOFILE, &before);
  const rlimit few = {400, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  const std::string_view encrypt("\0\0\0\x08\x04\xd2\x16\x2f", 8);
  std::vector<Fd> silent;
  for (int i = 0; i < 150; ++i) {
    const Fd& client = silent.emplace_back(connect_to(port_));
    char answer;
    files::write(client, encrypt);
    EXPECT_EQ(read(client.get(), &answer, 1), 1) << i;
  }
  EXPECT_EQ(ask(connect(port_), "select 1"), "1");
  setrlimit(RLIMIT_NOFILE, &before);
}

// Nor do those take its sessions who begin to sign in, at whichever port, and then say no more.
TEST_F(SqlPortTest, LeavesSessionsToOthersThanBeginners) {
  EXPECT_EQ(ask(connect(port_), "select 1"), "1");
  const std::string_view start("\0\0\0\x17\0\3\0\0user\0postgres\0\0", 23);
  std::vector<Fd> beginners;
  for (int i = 0; i < 120; ++i)
    files::write(beginners.emplace_back(connect_to(i % 2 ? port_ : other_port_)), start);
  char answer;
  EXPECT_EQ(read(beginners.front().get(), &answer, 1), 1);
  const unsigned short directly = postgres::port_of(listener_);
  for (int i = 0; i < 20; ++i) EXPECT_EQ(ask(connect(directly), "select 1"), "1") << i;
  EXPECT_EQ(read(beginners.back().get(), &answer, 1), 1);
  EXPECT_EQ(answer, 'E');  // too many
  beginners.clear();
  EXPECT_EQ(ask(connect(port_), "select 1"), "1");
}

}  // namespace
}  // namespace kivo::proxy
