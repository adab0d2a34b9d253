#include "core/installation/logs.h"

#include <gtest/gtest.h>

#include "common/files.h"
#include "common/log_store.h"
#include "common/sqlite.h"
#include "common/temporary.h"

namespace kivo::installation {
namespace {

constexpr std::int64_t for_ever = INT64_MAX;
const std::string shop(32, 'a'), blog(32, 'b');

class LogsTest : public testing::Test {
 protected:
  Temporary temporary;
  std::filesystem::path folder = temporary.path();
};

TEST_F(LogsTest, ReadsWhatWasJustRecordedNewestFirst) {
  Logs logs;
  logs.record(shop, "rest", "before opening", nullptr);
  logs.open(folder);
  logs.record(shop, "rest", "first", {{"status_code", 200}});
  logs.record(shop, "restful", "second", nullptr);
  logs.record(blog, "rest", "elsewhere", nullptr);
  logs.record("SHOP", "rest", "no project", nullptr);
  auto all = log_store::read(logs.settled(), shop, 0, for_ever);
  ASSERT_EQ(all.size(), 2u);
  EXPECT_LT(all[0].find("second"), all[0].size());
  const Json entry = json::parse(log_store::read(logs.settled(), shop, 0, for_ever, "rest").at(0));
  EXPECT_EQ(entry["event_message"], "first");
  EXPECT_EQ(entry["metadata"]["status_code"], 200);
  const std::int64_t time = entry["timestamp"];
  EXPECT_EQ(log_store::read(logs.settled(), shop, time, time, "rest").size(), 1u);
  EXPECT_EQ(log_store::read(logs.settled(), shop, time + 1, for_ever, "rest").size(), 0u);
  EXPECT_EQ(logs.failures(), 0u);
}

TEST_F(LogsTest, DropsAndCountsWhatIsTooLong) {
  Logs logs;
  logs.open(folder);
  logs.record(shop, "rest", "", nullptr);
  const size_t frame = log_store::read(logs.settled(), shop, 0, for_ever).at(0).size();
  logs.record(shop, "rest", std::string(4096 - frame, 'x'), nullptr);
  logs.record(shop, "rest", std::string(4097 - frame, 'x'), nullptr);
  EXPECT_EQ(log_store::read(logs.settled(), shop, 0, for_ever).size(), 2u);
  EXPECT_EQ(logs.failures(), 1u);
}

TEST_F(LogsTest, KeepsTheNewestOfEachProjectAndOfAll) {
  Logs logs;
  logs.open(folder);
  logs.record(shop, "rest", "now", nullptr);
  const std::string now =
      json::parse(log_store::read(logs.settled(), shop, 0, for_ever).at(0))["timestamp"].dump();
  SQLite::Database database((folder / "diagnostics.sqlite").string(), SQLite::OPEN_READWRITE);
  auto add = [&](const std::string& project) {
    database.exec(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<16100) "
        "INSERT INTO logs(project,timestamp,service,document) SELECT '" +
        project + "'," + now + ",'old','{}' FROM n");
  };
  auto trim = [&] {
    logs.open(folder);
    logs.record(shop, "rest", "one more", nullptr);
    logs.settled();
  };
  auto count = [&](const std::string& where) {
    return database.execAndGet("SELECT count(*) FROM logs WHERE " + where).getInt();
  };

  add(shop);
  add(blog);
  database.exec("INSERT INTO logs(project,timestamp,service,document) VALUES('" + blog +
                "',1,'ancient','{}')");
  database.exec("UPDATE logs SET seq=90000 WHERE seq=2");  // as after many that have gone
  trim();
  EXPECT_EQ(count("project='" + shop + "'"), 16000);
  EXPECT_EQ(count("project='" + blog + "'"), 16100);
  EXPECT_EQ(count("service='ancient'"), 0);

  add(std::string(32, 'c'));
  add(std::string(32, 'd'));
  trim();
  EXPECT_EQ(count("true"), 50000);
  EXPECT_EQ(count("project='" + blog + "'"), 12500);
}

TEST_F(LogsTest, KeepsWhatOneProjectSaysBesideTheNoiseOfAnother) {
  Logs logs;
  logs.open(folder);
  for (int i = 0; i < 20'000; ++i) logs.record(i % 100 ? shop : blog, "rest", std::to_string(i), nullptr);
  EXPECT_GT(logs.failures(), 0u);
  EXPECT_EQ(log_store::read(logs.settled(), blog, 0, for_ever).size(), 200u);
}

TEST_F(LogsTest, KeepsWhatAProjectSaysBesideWhatItIsAskedFor) {
  Logs logs;
  logs.open(folder);
  logs.record(shop, "functions", "compute[pay]: paid", nullptr);
  for (int i = 0; i < 17'000; ++i) {
    if (i == 500) logs.open(folder);  // as after another start
    logs.record(shop, "functions", "GET functions: HTTP 404", nullptr);
    if (i % 500 == 0) logs.settled();
  }
  int paid = 0;
  log_store::visit(logs.settled(), shop, 0, for_ever, {}, [&](const std::string& entry) {
    paid += entry.find("paid") != entry.npos;
    return true;
  });
  EXPECT_EQ(paid, 1);
}

TEST_F(LogsTest, BeginsAnewWhenTheFileIsDamaged) {
  files::atomic_write(folder / "diagnostics.sqlite", std::string(8192, 'x'));
  Logs logs;
  logs.open(folder);
  logs.record(shop, "rest", "still here", nullptr);
  EXPECT_EQ(log_store::read(logs.settled(), shop, 0, for_ever).size(), 1u);
  EXPECT_TRUE(std::filesystem::exists(folder / "diagnostics.sqlite.damaged"));
}

}  // namespace
}  // namespace kivo::installation
