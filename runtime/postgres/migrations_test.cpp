/*
 * Tests migrations with guests that do nothing: launching a job only stores its callback under its
 * label, and the test calls that to end the guest when and how it likes. What succeeded is then
 * read back through missing_migrations from the marker file in a temporary folder.
 */
#include "runtime/postgres/migrations.h"

#include <gtest/gtest.h>

#include <boost/asio/io_context.hpp>
#include <map>
#include <optional>

#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"

namespace kivo::postgres {
namespace {

using services::End;

class MigrationsTest : public testing::Test {
 protected:
  struct Idle : services::GuestRun {
    void stop(int) override {}
    void kill() override {}
  };

  services::MigrationJob job(const std::string& label) {
    return {label, label + "'s digest", [this, label](std::function<void(End)> ended) {
              // The label "Broken" stands for a guest that can't be launched: it throws before a
              // callback is stored, so there is no end to call for it.
              if (label == "Broken") throw Error("no such guest");
              end[label] = std::move(ended);
              return std::make_unique<Idle>();
            }};
  }

  std::vector<std::string> missing() {
    std::vector<std::string> labels;
    for (const auto& one : missing_migrations({job("Storage"), job("Broken"), job("Auth")}, folder.path()))
      labels.push_back(one.label);
    return labels;
  }

  void start(std::vector<services::MigrationJob> jobs) {
    state->set_status(services::Status::Awake);
    migrations.emplace(loop.get_executor(), std::move(jobs), folder.path(), *state->try_hold(),
                       [this](std::string failure) {
                         // Destroys Run while its finish is still on the stack, which finish has
                         // to endure.
                         migrations.reset();  // as its owner may
                         outcome = failure;
                       });
  }

  Temporary folder;
  boost::asio::io_context loop;
  std::shared_ptr<services::ServiceState> state = services::ServiceState::make("database", [] {});
  std::map<std::string, std::function<void(End)>> end;  // of the guests that run
  // Declared after the loop, the state and the callbacks, so it is destroyed before them.
  std::optional<Migrations> migrations;
  std::optional<std::string> outcome;
};

using Labels = std::vector<std::string>;

TEST_F(MigrationsTest, RemembersWhichGuestsSucceeded) {
  files::atomic_write(folder / "kivo-wasm-migrated", "");  // as it was written when nothing had been migrated
  EXPECT_EQ(missing(), Labels({"Storage", "Broken", "Auth"}));
  start({job("Storage"), job("Auth")});
  end["Auth"]({});
  // One of two guests still runs, so done must not have been called and the database is still
  // held.
  EXPECT_FALSE(outcome);
  EXPECT_FALSE(state->idle_deadline({}));  // kept awake
  end["Storage"]({});
  EXPECT_EQ(outcome, "");
  EXPECT_TRUE(state->idle_deadline({}));
  EXPECT_EQ(missing(), Labels({"Broken"}));
}

TEST_F(MigrationsTest, TellsTheFirstFailureInTheirOrder) {
  start({job("Storage"), job("Broken"), job("Auth")});
  end["Auth"]({.code = 2});
  end["Storage"]({});
  // Auth failed too, with code 2, but Broken comes before it in the list of jobs.
  EXPECT_EQ(outcome, "Broken's migrations failed: no such guest");
  EXPECT_EQ(missing(), Labels({"Broken", "Auth"}));

  outcome.reset();
  start({job("Broken")});
  // No guest was launched, so the outcome comes through the loop and not from a guest's end.
  loop.run();
  EXPECT_EQ(outcome, "Broken's migrations failed: no such guest");
}

}  // namespace
}  // namespace kivo::postgres
