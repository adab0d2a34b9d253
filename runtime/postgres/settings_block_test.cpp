/*
 * Checks keep_settings() on a real file in a temporary folder. The lambda writes a file, applies
 * one setting and gives back what the file then holds, so that each case compares whole contents.
 */
#include "runtime/postgres/settings_block.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"

namespace kivo::postgres {
namespace {

TEST(SettingsBlock, ReplacesOnlyItself) {
  Temporary folder;
  auto kept = [&](const std::string& before, const std::string& value) {
    files::atomic_write(folder / "postgresql.conf", before);
    keep_settings(folder, {{"name", value}});
    return files::read(folder / "postgresql.conf", 1000);
  };
  const std::string begin = "# kivo-wasm: settings of the host (begin)\n",
                    end = "# kivo-wasm: settings of the host (end)\n";
  // The value is a quote, a backslash and a line break after plain letters: the quote and the
  // backslash come out doubled and the break as \n, which keeps the setting on one line.
  const std::string block = begin + "name = 'it''s\\\\\\n'\n" + end;
  EXPECT_EQ(kept("port = 1", "it's\\\n"), block + "port = 1");
  EXPECT_EQ(kept("a\n" + begin + "old = 1\n" + end + "b\n", "it's\\\n"), block + "a\nb\n");
  for (const std::string& damaged : {begin, end, begin + begin + end, begin + "old = 1"}) {
    EXPECT_THROW(kept("a\n" + damaged, "1"), Error) << damaged;
    EXPECT_EQ(files::read(folder / "postgresql.conf", 1000), "a\n" + damaged);
  }
  // A line break in a name would begin a setting of its own, so it is refused rather than quoted.
  EXPECT_THROW(keep_settings(folder, {{"a = 1\nb", "2"}}), Error);

  // Whoever may read the file, still may.
  files::atomic_write(folder / "postgresql.conf", "a\n" + block + "b");
  std::filesystem::permissions(folder / "postgresql.conf", std::filesystem::perms(0640));
  keep_settings(folder, {});
  EXPECT_EQ(files::read(folder / "postgresql.conf", 1000), "a\nb");
  EXPECT_EQ(std::filesystem::status(folder / "postgresql.conf").permissions(), std::filesystem::perms(0640));

  // A symbolic link in the file's place is refused, even with nothing to set.
  std::filesystem::rename(folder / "postgresql.conf", folder / "elsewhere");
  std::filesystem::create_symlink("elsewhere", folder / "postgresql.conf");
  EXPECT_THROW(keep_settings(folder, {}), Error);
}

}  // namespace
}  // namespace kivo::postgres
