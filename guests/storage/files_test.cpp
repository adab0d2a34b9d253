#include "guests/storage/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>

namespace kivo::guests::storage {
namespace {

constexpr std::int64_t later = INT64_MAX;

std::string path_of(const std::string& version) { return "/data/" + version.substr(0, 2) + "/" + version; }

TEST(Files, AreReadBeyondFourGibibytes) {
  ASSERT_TRUE(prepare_files(0, "ours"));
  NewFile made(false);
  ASSERT_TRUE(made.write("begin") && made.keep());
  constexpr std::int64_t size = (4LL << 30) + 7;
  const int file = open(path_of(made.version).c_str(), O_WRONLY);
  ASSERT_EQ(pwrite(file, "the end", 7, size - 7), 7);
  close(file);

  const OpenFile read(made.version);
  EXPECT_EQ(read.size, size);
  std::string space(100, '\0');
  EXPECT_EQ(read.read(0, 4LL << 30, space).size(), space.size());
  EXPECT_EQ(read.read(size - 7, size, space), "the end");
  EXPECT_EQ(read.read(0, 3, space), "beg");
  remove_version(made.version);
}

// A run that is killed never comes to the destructor.
TEST(Files, OfKilledRunsStayOnlyWithTheirRow) {
  ASSERT_TRUE(prepare_files(0, "ours"));
  auto killed = [] {
    auto file = new NewFile(false);
    EXPECT_TRUE(file->write("x"));
    return file;
  };
  NewFile *cut_off = killed(), *without_row = killed(), *with_row = killed();
  EXPECT_TRUE(without_row->keep() && with_row->keep());
  struct stat about;
  EXPECT_TRUE(!stat(path_of(with_row->version).c_str(), &about) && about.st_nlink == 1)
      << "as backups want it";
  std::vector<std::string> older;
  for (int i = 0; i < 3; ++i) {
    NewFile file(false);
    EXPECT_TRUE(file.keep());
    trust_version(file.version);
    older.push_back(file.version);
  }
  doubt_version(older[0]);  // of these three the first was about to be deleted, and the second was
  doubt_version(older[1]);
  trust_version(older[1]);
  const std::string grows = random_name();
  EXPECT_TRUE(Growing::begin(grows) && Growing::add(grows, "all") && Growing::keep(grows));

  ASSERT_TRUE(prepare_files(0, "ours"));
  EXPECT_TRUE(undecided_versions().empty()) << "another run may be writing them";
  const timespec next_year[] = {{time(nullptr) + 365 * 24 * 60 * 60, 0},
                                {time(nullptr) + 365 * 24 * 60 * 60, 0}};
  ASSERT_EQ(utimensat(AT_FDCWD, ("/data/doubts/ours/" + older[0]).c_str(), next_year, 0), 0);
  ASSERT_TRUE(prepare_files(0, "ours"));
  EXPECT_EQ(undecided_versions(), std::set{older[0]}) << "the clock was wrong";
  ASSERT_TRUE(prepare_files(later, "theirs"));
  EXPECT_TRUE(undecided_versions().empty()) << "another database doesn't know our rows";
  ASSERT_TRUE(prepare_files(later, ""));
  EXPECT_TRUE(undecided_versions().empty()) << "folders are no marks";
  doubt_version(older[2]);
  ASSERT_EQ(access(("/data/doubts/" + older[2]).c_str(), F_OK), 0)
      << "as the application's projects have them";
  ASSERT_TRUE(prepare_files(later, ""));
  EXPECT_EQ(undecided_versions(), std::set{older[2]});
  trust_version(older[2]);
  ASSERT_TRUE(prepare_files(later, "ours"));
  EXPECT_NE(access(("/data/incoming/" + cut_off->version).c_str(), F_OK), 0);
  const auto versions = undecided_versions();
  EXPECT_EQ(versions.size(), 4u);
  for (const std::string& version : versions)
    decide_version(version, version == with_row->version, version == grows);

  EXPECT_TRUE(OpenFile(with_row->version));
  EXPECT_FALSE(OpenFile(without_row->version));
  EXPECT_FALSE(OpenFile(grows));
  EXPECT_FALSE(OpenFile(older[0]));
  EXPECT_TRUE(OpenFile(older[1]) && OpenFile(older[2])) << "they merely have no row";
  EXPECT_EQ(Growing::size(grows), 3) << "its client can go on";
  ASSERT_TRUE(prepare_files(later, "ours"));
  EXPECT_TRUE(undecided_versions().empty());
  for (const std::string& version : {with_row->version, older[1], older[2]}) remove_version(version);
  Growing::remove(grows);
}

}  // namespace
}  // namespace kivo::guests::storage
