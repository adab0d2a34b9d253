/*
 * Tests the journal and the runner against a real SQLite file in a temporary folder.
 * OperationsTest turns the outcome of accept into a word, acts out a restart by reopening the
 * journal, and alters the file through a second connection to age, damage or block its records.
 * RunnerTest puts a runner on top of the same journal, lets coroutines run to their end and then
 * reads what was recorded.
 */
#include "api/operations/operations.h"

#include <SQLiteCpp/Database.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include "api/operations/runner.h"
#include "common/async/signal.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/ids.h"
#include "common/temporary.h"

namespace kivo::operations {
namespace {

using namespace std::chrono_literals;

class OperationsTest : public testing::Test {
 protected:
  // Gives "new", "known" or the message of the refusal, so that one comparison covers all three
  // outcomes.
  std::string refusal(const std::string& key, const std::string& kind = "start",
                      std::optional<std::string> project = "p", const Json& request = {{"b", 1}, {"a", 2}}) {
    try {
      return journal->accept(key, kind, project, request) ? "known" : "new";
    } catch (const Error& error) {
      return error.message();
    }
  }
  // The old journal is let go before the new one opens the same files. In RunnerTest the runner
  // shares the journal, so this alone wouldn't close it there.
  void reopen() { journal.reset(), journal = std::make_shared<Operations>(folder.path()); }
  void sql(const std::string& statement) {
    SQLite::Database(folder / "operations.sqlite", SQLite::OPEN_READWRITE, 5000).exec(statement);
  }

  // Declared before the journal, so the folder exists first and goes last.
  Temporary folder;
  std::shared_ptr<Operations> journal = std::make_shared<Operations>(folder.path());
  const std::string key = new_uuid();
};

TEST_F(OperationsTest, AcceptEachRequestOnce) {
  EXPECT_EQ(refusal(key), "new");
  // The order of members doesn't matter to the fingerprint, but 2.0 in place of 2 does, as seen
  // below.
  EXPECT_EQ(refusal(key, "start", "p", json::parse(R"({"a":2,"b":1})")), "known");
  const std::string other = "Idempotency-Key was already used for a different request";
  EXPECT_EQ(refusal(key, "stop"), other);
  EXPECT_EQ(refusal(key, "start", std::nullopt), other);
  EXPECT_EQ(refusal(key, "start", "p", {{"a", 2.0}, {"b", 1}}), other);
  for (const std::string& bad :
       {std::string("x"), "{" + key + "}", std::string("0D5C1F3E-8A52-4B0E-9C7D-2F6A3B1E4C55")})
    EXPECT_EQ(refusal(bad), "Idempotency-Key must be a canonical UUID") << bad;

  reopen();
  EXPECT_EQ(refusal(key), "known");
  const Json document = journal->get(key);
  EXPECT_EQ(document["status"], "interrupted");
  EXPECT_EQ(document["projectId"], "p");
  EXPECT_THROW(journal->get(new_uuid()), Error);
}

TEST_F(OperationsTest, KeepOnlySoMany) {
  // With the one after the loop, "p" has its 16. The stop makes 17, and 15 for "another" make 32
  // in all. From then on "another" is refused with 15 of its own, while "a third" still gets 4: 16
  // + 1 + 15 + 4 = 36.
  for (int i = 0; i < 15; ++i) refusal(new_uuid());
  EXPECT_EQ(refusal(key), "new");
  EXPECT_EQ(refusal(new_uuid()), "Too many pending operations");
  EXPECT_EQ(refusal(new_uuid(), "stop"), "new");
  for (int i = 0; i < 15; ++i) EXPECT_EQ(refusal(new_uuid(), "start", "another"), "new");
  EXPECT_EQ(refusal(new_uuid(), "start", "another"), "Too many pending operations");
  for (int i = 0; i < 4; ++i) EXPECT_EQ(refusal(new_uuid(), "start", "a third"), "new");
  EXPECT_EQ(refusal(new_uuid(), "start", "a third"), "Too many pending operations");
  EXPECT_EQ(refusal(key), "known");
  EXPECT_EQ(journal->counts(), (std::map<std::string, std::uint64_t>{{"pending", 36}}));

  const Json result = std::string(20'000, 'x');
  journal->complete(key, result);
  EXPECT_EQ(journal->get(key)["result"], result);
  EXPECT_LT(json::to_text(journal->list()).size(), 20'000u);
  // One second more than seven days, so even records made in this very second are old enough.
  sql("UPDATE operations SET created=created-604801");
  const std::string next = new_uuid();
  EXPECT_EQ(refusal(next, "start", "a fourth"), "new");
  EXPECT_THROW(journal->get(key), Error);  // finished and old; the pending ones stay
  // Of the 36 one has completed and one was added.
  EXPECT_EQ(journal->counts()["pending"], 36u);

  reopen();
  for (const std::string kind : {"mcp:x", "mcp:deploy_edge_function"}) {
    // 4,100 finished records exceed the limit of 4,096. A "start" can't push them out, but a
    // request of their own kind prunes them to 1,023. After both rounds 2 × 1,023 = 2,046 are
    // left, so neither group has displaced the other.
    sql("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<4100) INSERT INTO operations "
        "SELECT '" +
        kind + "'||i, '', json_object('kind','" + kind + "','status','complete'), unixepoch() FROM n");
    EXPECT_EQ(refusal(new_uuid()),
              "Operation history is full; completed records are retained for seven days");
    EXPECT_EQ(refusal(new_uuid(), kind), "new");
  }
  EXPECT_EQ(journal->counts()["complete"], 2046u);
  EXPECT_EQ(journal->list().size(), 100u);
  EXPECT_EQ(journal->list("start").size(), 1u);  // which isn't lost among the others
}

TEST_F(OperationsTest, SetADamagedJournalAside) {
  EXPECT_EQ(refusal(key), "new");
  // Only the documents are malformed here, and the database itself stays readable. Further down
  // the whole file, its rollback journal and the key are overwritten.
  sql("UPDATE operations SET document='{'");
  reopen();
  EXPECT_EQ(refusal(new_uuid()), "new");
  journal.reset();
  files::atomic_write(folder / "operations.sqlite", std::string(9000, 'x'));
  files::atomic_write(folder / "operations.sqlite-journal", std::string(9000, 'x'));
  files::atomic_write(folder / "operation-hmac.key", "x");
  reopen();
  // The same key counts as new, because its record was in the file that was set aside.
  EXPECT_EQ(refusal(key), "new");
  EXPECT_EQ(files::read(folder / "operations.sqlite.damaged", 9999), std::string(9000, 'x'));
}

// Else nothing could be deleted on a full disk.
TEST_F(OperationsTest, NeedNoMoreRoomToDelete) {
  ::signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  ::getrlimit(RLIMIT_FSIZE, &before);
  const Json result = std::string(1500, 'x');
  // Each round makes the file larger, so the limit is tried at many sizes.
  for (int kept = 0; kept < 24; ++kept) {
    const std::string id = new_uuid();
    EXPECT_EQ(refusal(id), "new");
    journal->complete(id, result);
    // With the soft limit at the file's present size, a write beyond it fails much as on a full
    // disk; with SIGXFSZ ignored it gives an error and doesn't end the process. The hard limit
    // stays, so the soft one can be raised again.
    const rlimit full = {std::filesystem::file_size(folder / "operations.sqlite"), before.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
    const std::string deletion = new_uuid();
    EXPECT_EQ(refusal(deletion, "delete"), "new") << kept;
    EXPECT_NO_THROW(journal->complete(deletion, result)) << kept;
    ::setrlimit(RLIMIT_FSIZE, &before);
  }
}

class RunnerTest : public OperationsTest {
 protected:
  Json outcome(Action action, const std::string& kind = "start") {
    const std::string id = new_uuid();
    loop.run(runner.start(id, kind, {}, {}, std::move(action)));
    return ended(id);
  }
  Json ended(const std::string& id) {
    // The runner records the end as part of the task it waits for, so the document is final when
    // this returns within the 10 seconds.
    loop.run(runner.stop(10s));
    return journal->get(id);
  }

  // The runner keeps a reference to the loops, so they have to be declared first and destroyed
  // last.
  Loops loop{2};
  Runner runner{loop, journal};
};

TEST_F(RunnerTest, RecordsHowActionsEnd) {
  Json done = outcome([this](Reporter report) -> Task<Json> {
    EXPECT_EQ(journal->list()[0]["phase"], "applying");
    // report() returns before the phase is written, hence the polling that follows.
    report("encrypting");
    while (journal->list()[0]["phase"] == "applying") co_await sleep_for(1ms);
    EXPECT_EQ(journal->list()[0]["phase"], "encrypting");
    co_return Json{{"answer", 42}};
  });
  EXPECT_EQ(done["status"], "complete");
  EXPECT_EQ(done["result"]["answer"], 42);
  EXPECT_EQ(done["error"], nullptr);
  EXPECT_FALSE(done.contains("errorCode"));

  // The message comes from the outer error, the code from the one that caused it.
  auto fail = [](Reporter) -> Task<Json> {
    try {
      throw named_error("addon_required", ": x");
    } catch (...) {
      throw Error::because("Deployment failed");
    }
    co_return Json();
  };
  done = outcome(fail, "functions.deploy");
  EXPECT_EQ(done["status"], "failed");
  EXPECT_EQ(done["error"], "Deployment failed");
  EXPECT_EQ(done["errorCode"], "addon_required");
  // An index beyond the array throws something that is neither an Error nor a runtime_error, so
  // the record gets the general message and not the library's own.
  done = outcome([](Reporter) -> Task<Json> { co_return Json::array().at(7); });
  EXPECT_EQ(done["error"], "Operation failed unexpectedly; inspect project state");
}

TEST_F(RunnerTest, BeginsAlsoWhereThatCannotBeRecorded) {
  // accept only inserts and passes, while each update fails. The phase "applying" thus can't be
  // written, and the action must begin all the same.
  sql("CREATE TRIGGER full BEFORE UPDATE ON operations BEGIN SELECT RAISE(FAIL, 'full'); END");
  const std::string id = new_uuid();
  Signal begun;
  loop.run(runner.start(id, "start", {}, {}, [&](Reporter) -> Task<Json> {
    begun.raise();
    co_return "done";
  }));
  loop.run(at_most(10s, begun.wait()));
  sql("DROP TRIGGER full");
  EXPECT_EQ(ended(id)["status"], "complete");
}

TEST_F(RunnerTest, RecordsTheEndOnceTheJournalAnswersAgain) {
  const std::string id = new_uuid();
  Signal away;
  loop.run(runner.start(id, "start", {}, {}, [&](Reporter) -> Task<Json> {
    sql("ALTER TABLE operations RENAME TO away");
    away.raise();
    co_return "done";
  }));
  loop.run(away.wait());
  // The end is tried at once and again after 100 ms, both times without the table. The next try
  // comes some 200 ms later and finds it back.
  std::this_thread::sleep_for(150ms);
  sql("ALTER TABLE away RENAME TO operations");
  EXPECT_EQ(ended(id)["status"], "complete");
}

}  // namespace
}  // namespace kivo::operations
