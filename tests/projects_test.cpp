// Projects with their real runtime: that data outlives what happens to the processes, and that secrets are
// where they belong alone.
#include <gmock/gmock.h>
#include <libpq-fe.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <thread>

#include "common/beside.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/http/client.h"
#include "common/temporary.h"
#include "core/projects/manager.h"

namespace kivo::projects {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::HasSubstr;

const std::string password = "the first password: 100%";

// The application's core with the real runtime and one project.
class Application {
 public:
  explicit Application(const fs::path& folder)
      : manager(loop.run(Manager::open(loop, {folder / "data", beside("kivo-wasm"),
                                              secrets::open_vault(folder / "vault", folder / "key"), 0}))) {
    const auto projects = manager->list();
    id = (projects.empty() ? run(manager->create({.name = "Shop", .database_password = password}))
                           : run(manager->start(projects.front().id)))
             .id;
  }
  ~Application() { run(manager->shutdown()); }

  template <class T>
  T run(Task<T> task) {
    return loop.run(std::move(task));
  }

  // The first value of the answer, or else the error.
  std::string sql(const std::string& statement) {
    const auto url = run(manager->connections(id)).database_url;
    std::unique_ptr<PGconn, decltype(&PQfinish)> connection(PQconnectdb(url.c_str()), PQfinish);
    if (PQstatus(connection.get()) != CONNECTION_OK) return PQerrorMessage(connection.get());
    std::unique_ptr<PGresult, decltype(&PQclear)> result(PQexec(connection.get(), statement.c_str()),
                                                         PQclear);
    if (PQresultStatus(result.get()) == PGRES_FATAL_ERROR) return PQerrorMessage(connection.get());
    return PQntuples(result.get()) ? PQgetvalue(result.get(), 0, 0) : "";
  }

  // As a client application reaches the project's Auth service.
  int health() {
    http::Request request{.target = "/auth/v1/health"};
    request.headers.set("host", manager->get(id).hostname + ":" + std::to_string(manager->api_port()));
    return run(client.send({.port = manager->api_port()}, std::move(request))).status;
  }

  Loops loop{2};
  http::Client client;
  std::shared_ptr<Manager> manager;
  std::string id;
};

class Projects : public testing::Test {
 protected:
  Projects() {
    ::signal(SIGPIPE, SIG_IGN);  // as the application does
    files::atomic_write(folder / "key", crypto::random_bytes(32));
  }
  Temporary folder;
};

TEST_F(Projects, DataOutlivesRestartsAndCrashes) {
  // An application that is killed while its project runs.
  const pid_t killed = ::fork();
  if (killed == 0) {
    Application application(folder.path());
    if (!application.sql("CREATE TABLE films AS SELECT 'Metropolis' AS name").empty()) ::_exit(1);
    ::kill(::getpid(), SIGKILL);
  }
  int status = 0;
  ::waitpid(killed, &status, 0);
  ASSERT_TRUE(WIFSIGNALED(status));

  Application application(folder.path());
  Manager& manager = *application.manager;
  const std::string id = application.id;
  EXPECT_EQ(application.sql("SELECT name FROM films"), "Metropolis");

  application.run(manager.update(id, {.database_password = "the second password"}));
  EXPECT_EQ(application.sql("SELECT name FROM films"), "Metropolis");

  ::kill(manager.runtimes().process_ids().at(id), SIGKILL);
  while (manager.get(id).state == State::running) std::this_thread::sleep_for(10ms);
  EXPECT_THAT(manager.get(id).last_error.value_or(""), HasSubstr("SIGKILL"));
  application.run(manager.start(id));
  EXPECT_EQ(application.sql("SELECT name FROM films"), "Metropolis");

  EXPECT_EQ(application.health(), 200);
  application.run(manager.stop(id));
  EXPECT_EQ(application.health(), 503);

  const fs::path directory = manager.get(id).data_directory;
  application.run(manager.remove(id));
  EXPECT_FALSE(fs::exists(directory));
}

// What the application's processes show to others, and its files to whoever copies them.
TEST_F(Projects, SecretsAppearNowhereInTheClear) {
  Application application(folder.path());
  const std::string function_secret = "known to functions", mail_password = "known to mail servers",
                    client_secret = "known to providers";
  const records::AuthUpdate auth = {
      .smtp = records::SmtpUpdate{.enabled = true,
                                  .host = "127.0.0.1",
                                  .username = "me",
                                  .sender_email = "me@shop.example",
                                  .sender_name = "Shop",
                                  .password = mail_password},
      .providers = {{"github", {.enabled = true, .client_id = "shop", .secret = client_secret}}}};
  application.run(application.manager->update(
      application.id, {.function_secrets = {{{"KEY", function_secret}}}, .auth = auth}));
  const ConnectionDetails details = application.run(application.manager->connections(application.id));
  const gateway::RouteRuntime runtime = application.manager->routes()
                                            .find(application.manager->get(application.id).hostname)
                                            ->runtime.value_or(gateway::RouteRuntime());
  application.sql("SELECT 'a statement in the log'");
  EXPECT_EQ(application.health(), 200);

  auto search = [&](const fs::path& file) {
    std::ostringstream read;  // nothing of a process that ends just now
    read << std::ifstream(file, std::ios::binary).rdbuf();
    const std::string content = read.str();
    for (const std::string& secret :
         {password, function_secret, mail_password, client_secret, details.anon_key, details.service_role_key,
          details.s3_secret_access_key, runtime.jwt_secret, runtime.desktop_token})
      EXPECT_EQ(content.find(secret), content.npos) << file;
  };
  size_t processes = 0;
  for (const auto& entry : fs::directory_iterator("/proc")) {
    const fs::path& process = entry.path();
    if (!fs::exists(process / "cmdline") || process.filename() == std::to_string(::getpid())) continue;
    search(process / "cmdline");
    search(process / "environ");
    processes++;
  }
  EXPECT_GT(processes, 1u);

  application.run(application.manager->stop(application.id));
  for (const auto& entry : fs::recursive_directory_iterator(folder.path()))
    if (entry.is_regular_file()) search(entry.path());
}

}  // namespace
}  // namespace kivo::projects
