#include "runtime/services/artifacts.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "common/files.h"
#include "common/temporary.h"

namespace kivo::services {
namespace {

TEST(Artifacts, AreExtractedOnceByManyAndMendedWhenDamaged) {
  const Temporary directory;
  const Artifact& licenses = *find_artifact("licenses.txt");
  const std::string text = unpack(licenses);
  EXPECT_NE(text.find("libzstd"), text.npos);

  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back(
        [&] { EXPECT_EQ(files::read(extract(licenses, directory.path()), text.size()), text); });
  for (std::thread& thread : threads) thread.join();

  const std::filesystem::path file = extract(licenses, directory.path());
  std::ofstream(file, std::ios::in | std::ios::out) << "X";
  EXPECT_EQ(files::read(extract(licenses, directory.path()), text.size()), text);

  Artifact damaged = licenses;
  damaged.digest = std::string_view("0000");
  EXPECT_ANY_THROW(unpack(damaged));
  EXPECT_EQ(find_artifact("nothing"), nullptr);
}

TEST(Artifacts, AreTakenIntoMemoryWhereNoFileCanBeMade) {
  const Temporary directory;
  files::atomic_write(directory.path() / "file", "");
  const Artifact* image = find_artifact("postgres-template.img");
  if (!image) GTEST_SKIP() << "this build has no database";
  EXPECT_GT(load_image(*image, directory.path() / "file")->count(), 1u);
}

}  // namespace
}  // namespace kivo::services
