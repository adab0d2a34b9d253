#include "core/projects/manager.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <atomic>
#include <set>
#include <thread>

#include "common/beside.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/process.h"
#include "common/sqlite.h"
#include "common/temporary.h"
#include "core/projects/password_check.h"
#include "core/projects/replacement.h"

namespace kivo::projects {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::IsEmpty;
using testing::SizeIs;

const std::string password = "the first password", other_password = "the second password";

// A manager on a data directory of its own, with its secrets in a vault beside it. The runtime is the
// stand-in, so that it takes milliseconds and misbehaves when asked to.
class Managed : public testing::Test {
 protected:
  Managed() {
    ::signal(SIGPIPE, SIG_IGN);  // as the application does
    files::atomic_write(folder / "key", crypto::random_bytes(32));
    open();
  }
  ~Managed() override {
    if (manager) close();
  }

  ManagerOptions options(const fs::path& data) {
    return {data, beside("stand_in_runtime"), secrets::open_vault(folder / "vault", folder / "key"), 0};
  }
  void open() { manager = loop.run(Manager::open(loop, options(folder / "data"))); }
  void close() {
    loop.run(manager->shutdown());
    manager.reset();
  }

  ProjectView create(bool start = true) {
    return loop.run(manager->create({.name = "Shop", .database_password = password, .start = start}));
  }

  template <class T>
  std::string refusal(Task<T> task) {
    try {
      loop.run(std::move(task));
    } catch (const Error& error) {
      return error.what();
    }
    return "";
  }

  void misbehave(const std::string& id, const std::string& how) {
    files::atomic_write(fs::path(manager->get(id).data_directory) / "misbehave", how);
  }

  std::string database_answer(const std::string& id, const std::string& with) {
    return refusal(verify_database_password(*manager->installation(), id, manager->get(id).sql_port, with));
  }

  size_t secrets_kept() {
    return std::distance(fs::directory_iterator(folder / "vault"), fs::directory_iterator());
  }

  bool has_runtime(const std::string& id) {
    auto route = manager->routes().find(manager->get(id).hostname);
    EXPECT_EQ(route->runtime.has_value(), manager->runtimes().find(id).has_value());
    return route->runtime.has_value();
  }

  Temporary folder;
  Loops loop{2};
  std::shared_ptr<Manager> manager;
};

TEST_F(Managed, ProjectsComeRunChangeAndGo) {
  const ProjectView made = create();
  EXPECT_EQ(made.state, State::running);
  EXPECT_EQ(made.credential_ref, "");
  EXPECT_EQ(database_answer(made.id, password), "");
  EXPECT_NE(database_answer(made.id, other_password), "");
  const int process = manager->runtimes().process_ids().at(made.id);

  // What the runtime doesn't need to know changes at once, and the gateway knows.
  ProjectView changed = loop.run(manager->update(
      made.id, {.expected_revision = 0, .name = " Store ", .allowed_origins = {{"https://shop.example"}}}));
  EXPECT_EQ(changed.name, "Store");
  EXPECT_EQ(changed.configuration_revision, 1u);
  EXPECT_EQ(manager->runtimes().process_ids().at(made.id), process);
  EXPECT_THAT(manager->routes().find(made.hostname)->allowed_origins,
              testing::ElementsAre("https://shop.example"));
  EXPECT_EQ(refusal(manager->update(made.id, {.expected_revision = 0, .name = "Late"})),
            "Settings changed in another tab. Refresh this page before saving again.");

  // The rest restarts it.
  loop.run(
      manager->update(made.id, {.function_secrets = {{{"KEY", "x"}}}, .database_password = other_password}));
  EXPECT_NE(manager->runtimes().process_ids().at(made.id), process);
  EXPECT_EQ(database_answer(made.id, other_password), "");
  EXPECT_EQ(secrets_kept(), 1u);

  EXPECT_EQ(loop.run(manager->stop(made.id)).state, State::stopped);
  EXPECT_FALSE(has_runtime(made.id));
  changed = loop.run(manager->update(made.id, {.public_api_url = "https://api.shop.example/"}));
  EXPECT_EQ(changed.state, State::stopped);
  EXPECT_EQ(changed.api_url, "https://api.shop.example");
  EXPECT_EQ(
      refusal(manager->create(
          {.public_api_url = "https://api.shop.example", .name = "Copy", .database_password = password})),
      "Another project already uses this public API origin");

  loop.run(manager->remove(made.id));
  EXPECT_THAT(manager->list(), IsEmpty());
  EXPECT_EQ(secrets_kept(), 0u);
  EXPECT_FALSE(fs::exists(made.data_directory));
  EXPECT_EQ(manager->routes().find(made.hostname), nullptr);
}

TEST_F(Managed, TellsHowToConnect) {
  const ProjectView project = create(false);
  loop.run(manager->update(project.id, {.database_password = "100% p@ss:w/rd#ü"}));
  const ConnectionDetails details = loop.run(manager->connections(project.id));
  const std::string local = "http://" + project.hostname + ":" + std::to_string(manager->api_port());
  EXPECT_EQ(details.api_url, local);
  EXPECT_EQ(details.s3_endpoint, local + "/storage/v1/s3");
  EXPECT_EQ(details.database_url, "postgresql://postgres:100%25%20p%40ss%3Aw%2Frd%23%C3%BC@127.0.0.1:" +
                                      std::to_string(details.port) + "/postgres?sslmode=disable");
  EXPECT_EQ(details.database_password, "100% p@ss:w/rd#ü");

  EXPECT_FALSE(manager->get(project.id).s3_enabled);
  records::write_storage_settings(project.data_directory, {.features = {.s3_protocol = {true}}});
  EXPECT_TRUE(loop.run(manager->start(project.id)).s3_enabled);
}

TEST_F(Managed, FailedStartsLeaveNothingRunning) {
  const std::string id = create(false).id;
  for (const auto& [how, message] : std::map<std::string, std::string>{
           {"refuse", "Runtime exited before it was ready"},
           {"password", "Database password verification failed"},
           {"full", "The project volume has run out of disk space"},
       }) {
    misbehave(id, how);
    EXPECT_THAT(refusal(manager->start(id)), testing::StartsWith(message));
    EXPECT_EQ(manager->get(id).state, State::error);
    EXPECT_THAT(manager->get(id).last_error.value_or(""), testing::StartsWith(message));
    EXPECT_FALSE(has_runtime(id));
  }
  misbehave(id, "unclean");
  loop.run(manager->start(id));
  EXPECT_THAT(refusal(manager->stop(id)), testing::StartsWith("Runtime did not shut down cleanly"));
  EXPECT_EQ(manager->get(id).state, State::error);
  misbehave(id, "");
  EXPECT_EQ(loop.run(manager->start(id)).last_error, std::nullopt);
}

TEST_F(Managed, AProjectWhoseFolderIsAwayGetsNoNewDatabase) {
  const ProjectView project = create();
  loop.run(manager->stop(project.id));
  const fs::path directory = project.data_directory, away = folder / "away";
  fs::rename(directory, away);
  const std::string told = "The project's database isn't in " + directory.string();
  EXPECT_THAT(refusal(manager->start(project.id)), testing::StartsWith(told));
  EXPECT_FALSE(fs::exists(directory));
  fs::create_directory(directory);  // as where a disk was mounted
  EXPECT_THAT(refusal(manager->start(project.id)), testing::StartsWith(told));
  EXPECT_EQ(manager->get(project.id).state, State::error);

  fs::remove_all(directory);
  fs::rename(away, directory);
  EXPECT_EQ(loop.run(manager->start(project.id)).state, State::running);
}

TEST_F(Managed, KeepsItsDatabaseWhereThereIsNoNextOne) {
  const std::string id = create().id, next = create(false).id;
  EXPECT_THAT(refusal(replace_database(manager, id, next)),
              testing::StartsWith("Database replacement failed; previous database restored"));
  EXPECT_EQ(manager->get(id).state, State::running);
  EXPECT_EQ(database_answer(id, password), "");
}

TEST_F(Managed, NoticesRuntimesThatEndByThemselves) {
  const std::string id = create().id;
  manager->power().sleeping();
  ::kill(manager->runtimes().process_ids().at(id), SIGKILL);
  while (manager->get(id).state == State::running) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(manager->get(id).state, State::error);
  EXPECT_THAT(manager->get(id).last_error.value_or(""), testing::HasSubstr("signal: 9 (SIGKILL)"));
  EXPECT_FALSE(has_runtime(id));

  // It is brought back after the machine's sleep, unless somebody was quicker.
  const auto ticket = manager->power().woke();
  EXPECT_TRUE(manager->power().current(*ticket, id));
  EXPECT_EQ(loop.run(manager->start(id)).state, State::running);
  EXPECT_FALSE(manager->power().current(*ticket, id));
}

TEST_F(Managed, SettingsThatDoNotWorkAreTakenBack) {
  const std::string id = create().id;
  misbehave(id, "refuse");
  EXPECT_THAT(
      refusal(manager->update(
          id, {.database_password = other_password, .storage = StorageSettings{.file_size_limit = 5}})),
      testing::StartsWith("Settings update failed; previous settings were restored or queued for recovery: "
                          "Runtime exited before it was ready"));
  EXPECT_EQ(manager->storage_settings(id), StorageSettings());
  EXPECT_EQ(manager->get(id).state, State::error);
  EXPECT_EQ(manager->get(id).last_error, "Settings update failed; start the project to finish recovery");
  EXPECT_EQ(refusal(manager->update(id, {.name = "New"})),
            "Start the project to finish its interrupted settings update first");
  misbehave(id, "");
  loop.run(manager->start(id));
  EXPECT_EQ(database_answer(id, password), "");
  EXPECT_EQ(manager->get(id).configuration_revision, 0u);
  EXPECT_EQ(secrets_kept(), 1u);
}

TEST_F(Managed, LostSecretsAreReplaced) {
  const std::string id = create().id;
  const UpdateProject replacement = {.database_password = other_password, .replace_lost_secrets = true};
  EXPECT_EQ(refusal(manager->update(id, replacement)), "Stop the project first");
  const records::AuthUpdate sign_in = {
      .smtp = {{.enabled = true,
                .host = "mail",
                .username = "u",
                .sender_email = "a@b",
                .sender_name = "A",
                .password = "lost"}},
      .providers = {{"github", {.enabled = true, .client_id = "shop", .secret = "lost"}}}};
  loop.run(manager->update(id, {.auth = sign_in}));
  loop.run(manager->stop(id));
  EXPECT_EQ(refusal(manager->update(id, replacement)), "This project still has its password and keys");
  fs::remove_all(folder / "vault");
  fs::create_directory(folder / "vault");
  EXPECT_EQ(refusal(manager->start(id)), "Project credentials missing");

  const ProjectView replaced = loop.run(manager->update(id, replacement));
  EXPECT_EQ(replaced.last_error, std::nullopt);
  EXPECT_FALSE(replaced.auth.smtp.enabled || replaced.auth.providers.at("github").enabled);
  loop.run(manager->start(id));
  EXPECT_EQ(database_answer(id, other_password), "");
  EXPECT_EQ(secrets_kept(), 1u);
}

TEST_F(Managed, OpeningKeepsTroubleToTheProjectThatHasIt) {
  const std::string good = create(false).id, held = create(false).id;
  const fs::path directory = manager->get(held).data_directory;
  loop.run(manager->installation()->registry.set_state(good, State::running));  // as a crash would leave them
  loop.run(manager->installation()->registry.set_state(held, State::deleting));
  manager.reset();

  Fd database = files::private_file(directory / "postgres.lock");
  ASSERT_TRUE(files::try_lock(database));
  open();
  EXPECT_EQ(manager->get(good).state, State::stopped);
  EXPECT_EQ(manager->get(good).last_error,
            "The previous session ended unexpectedly; PostgreSQL will recover on start");
  loop.run(manager->turn(held));
  EXPECT_EQ(manager->get(held).state, State::deleting);
  EXPECT_EQ(manager->get(held).last_error, "Cannot delete: a runtime still owns this project's database");
  EXPECT_EQ(refusal(manager->start(held)), "Project deletion is pending; retry deleting the project");
  database.reset();
  loop.run(manager->remove(held));
  EXPECT_THAT(manager->list(), SizeIs(1));
}

// It may have a million files, or a runtime that doesn't end at once.
TEST_F(Managed, OpeningWaitsForNoProjectThatGoes) {
  const std::string id = create(false).id;
  const fs::path lock = fs::path(manager->get(id).data_directory) / "postgres.lock";
  loop.run(manager->installation()->registry.set_state(id, State::deleting));
  manager.reset();

  const Child runtime = start({.program = "/bin/sleep", .arguments = {"100"}, .session = true});
  files::atomic_write(lock, std::to_string(runtime.id()));
  Fd database = files::private_file(lock);
  ASSERT_TRUE(files::try_lock(database));
  open();
  database.reset();
  loop.run(manager->turn(id));
  EXPECT_THAT(manager->list(), IsEmpty());
}

TEST_F(Managed, NoTwoProjectsHaveOneDatabasePort) {
  Project first = manager->installation()->registry.get(create().id),
          second = manager->installation()->registry.get(create().id);
  EXPECT_NE(first.sql_port, second.sql_port);
  EXPECT_LT(first.sql_port, 32768);  // the system lends the others to any program
  EXPECT_EQ(loop.run(manager->stop(first.id)).sql_port, first.sql_port);
  EXPECT_EQ(loop.run(manager->start(first.id)).sql_port, first.sql_port);

  loop.run(manager->stop(first.id));
  {
    const http::Listener another_program({"127.0.0.1", first.sql_port});
    EXPECT_NE(loop.run(manager->start(first.id)).sql_port, first.sql_port);
    loop.run(manager->stop(first.id));
  }
  first.sql_port = manager->get(first.id).sql_port;
  loop.run(manager->stop(second.id));
  second.sql_port = first.sql_port;
  second.state = State::stopped;
  loop.run(manager->installation()->registry.save(second));
  const std::uint16_t another = loop.run(manager->start(second.id)).sql_port;
  EXPECT_NE(another, first.sql_port);
  EXPECT_EQ(loop.run(manager->start(first.id)).sql_port, first.sql_port);
}

// Whatever keeps one project from being read, the others work.
TEST_F(Managed, OpensBesideADamagedProject) {
  const std::string shop = create(false).id, blog = create(false).id;
  close();
  sqlite::open(folder / "data/registry.sqlite", "UPDATE projects SET document='{' WHERE id='" + shop + "'");
  open();
  const auto projects = manager->list();
  ASSERT_THAT(projects, SizeIs(2));
  EXPECT_EQ(projects[1].id, shop);
  EXPECT_EQ(projects[1].state, State::error);
  EXPECT_EQ(refusal(manager->start(shop)), projects[1].last_error);
  EXPECT_EQ(loop.run(manager->start(blog)).state, State::running);
}

TEST_F(Managed, OpensEvenWhenNothingCanBeLogged) {
  close();
  const fs::path log = folder / "data/administration/diagnostics.sqlite";
  fs::remove(log);
  fs::create_directory(log);
  open();
  EXPECT_EQ(create().state, State::running);
}

TEST_F(Managed, StoppingEndsAStartThatIsUnderWay) {
  const std::string id = create(false).id;
  misbehave(id, "never ready");
  std::string refused;
  std::thread other([&] { refused = refusal(manager->start(id)); });
  while (manager->get(id).state != State::starting) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(loop.run(manager->stop(id)).state, State::stopped);
  other.join();
  EXPECT_EQ(refused, "The project was stopped before it was ready");
  EXPECT_EQ(manager->get(id).last_error, std::nullopt);
  misbehave(id, "");
  EXPECT_EQ(loop.run(manager->start(id)).state, State::running);
}

TEST_F(Managed, ChangesTakeTurnsUntilTheApplicationCloses) {
  const std::string id = create(false).id;
  misbehave(id, "never ready");
  std::vector<std::thread> others;
  std::atomic<int> refused = 0;
  for (int i = 0; i < 3; i++)
    others.emplace_back([&] { refused += refusal(manager->start(id)) == "Application is shutting down"; });
  while (manager->get(id).state != State::starting) std::this_thread::sleep_for(1ms);
  loop.run(manager->shutdown());  // without waiting for the runtime that never gets ready
  for (auto& other : others) other.join();
  manager.reset();
  EXPECT_EQ(refused, 3);
  open();
  EXPECT_EQ(manager->get(id).last_error, std::nullopt);
}

TEST_F(Managed, NobodyWaitsForAnotherProject) {
  const std::string stuck = create(false).id, other = create(false).id;
  misbehave(stuck, "never ready");
  std::thread waits([&] { refusal(manager->start(stuck)); });
  while (manager->get(stuck).state != State::starting) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(loop.run(manager->start(other)).state, State::running);
  const std::string slug = loop.run(manager->create_organization("New")).slug;
  loop.run(manager->transfer_project(stuck, slug));
  loop.run(manager->remove(other));
  EXPECT_EQ(manager->get(stuck).state, State::starting);
  loop.run(manager->shutdown());
  waits.join();
  manager.reset();
}

TEST_F(Managed, WhatStartsAtTheSameTimeSharesNothing) {
  std::vector<Project> projects;
  for (int i = 0; i < 4; ++i) {
    projects.push_back(manager->installation()->registry.get(create().id));
    loop.run(manager->stop(projects.back().id));
    projects.back().state = State::stopped;
  }
  std::vector<std::thread> threads;
  std::atomic<int> named = 0;
  for (Project& project : projects) {
    project.sql_port = 20'000;
    loop.run(manager->installation()->registry.save(project));
    threads.emplace_back([&] {
      refusal(manager->start(project.id));
      named += refusal(manager->update(project.id, {.public_api_url = "https://shop.example"})).empty();
    });
  }
  for (auto& thread : threads) thread.join();
  std::set<std::uint16_t> ports;
  for (const Project& project : projects) {
    EXPECT_EQ(manager->get(project.id).state, State::running);
    ports.insert(manager->get(project.id).sql_port);
  }
  EXPECT_EQ(ports.size(), projects.size());
  EXPECT_EQ(named, 1);
}

TEST_F(Managed, OneOfTwoChangesToTheSameRevisionHolds) {
  const std::string id = create(false).id;
  std::atomic<int> accepted = 0;
  std::vector<std::thread> editors;
  for (const char* name : {"One", "Two"})
    editors.emplace_back([&, name] {
      accepted +=
          refusal(manager->update(id, {.expected_revision = 0, .name = name, .site_url = "http://a.example"}))
              .empty();
    });
  for (auto& editor : editors) editor.join();
  EXPECT_EQ(accepted, 1);
  EXPECT_EQ(manager->get(id).configuration_revision, 1u);
}

TEST_F(Managed, SeveralManagersInOneProcess) {
  const std::string id = create().id;
  auto second = loop.run(Manager::open(loop, options(folder / "second")));
  EXPECT_NE(second->api_port(), manager->api_port());
  auto taken = options(folder / "third");
  taken.api_port = second->api_port();
  EXPECT_THAT(refusal(Manager::open(loop, taken)),
              testing::StartsWith("Cannot bind the API port; another application may be using it: "));

  try {
    http::Listener ipv6({"::1", 0});
    taken.api_port = ipv6.address().port;
    EXPECT_THAT(refusal(Manager::open(loop, taken)), testing::StartsWith("Cannot bind the API port; "));
  } catch (const Error&) {  // a machine without IPv6
  }

  loop.run(second->create({.name = "Other", .database_password = password}));
  loop.run(second->shutdown());
  EXPECT_EQ(second->list().front().state, State::stopped);
  EXPECT_EQ(refusal(second->create({.name = "Late", .database_password = password})),
            "Application is shutting down");
  EXPECT_TRUE(has_runtime(id));
}

}  // namespace
}  // namespace kivo::projects
