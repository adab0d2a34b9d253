// A project of half a gigabyte into an encrypted file and back, against tar, gzip and age. Needs Debian's
// age.
//
//   build/backup_benchmark
#include <sys/resource.h>

#include <chrono>
#include <fstream>
#include <functional>
#include <iostream>
#include <random>

#include "common/desktop_protocol.h"
#include "common/files.h"
#include "common/process.h"
#include "common/temporary.h"
#include "core/backups/archive.h"
#include "core/secrets/secrets.h"

namespace kivo {
namespace {
namespace fs = std::filesystem;

// Writes a made-up project, packs it once with tar, gzip and age and once with backups::encode,
// then unpacks both results into folders of their own. The two ways are timed by the same clock
// and compared as ratios, where less than 1 means that the code here is faster. Both directions
// use the files that the first half leaves in the temporary folder, so packing has to come first.
double seconds(const std::function<void()>& action) {
  const auto began = std::chrono::steady_clock::now();
  action();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - began).count();
}

// With -e and pipefail a failure anywhere in a pipeline fails the command. Without them a tar that
// broke off early would pass as a very quick one.
void shell(const fs::path& folder, const std::string& command) {
  const ExitStatus status =
      start({.program = "/bin/bash", .arguments = {"-eo", "pipefail", "-c", command}, .directory = folder})
          .wait();
  if (!status.success()) throw Error(command + ": " + status.text());
}

// Tables of words and numbers, and pictures, which no program makes smaller.
void make_project(const fs::path& project) {
  // The fixed seed gives the same content on every run, so that results can be compared.
  std::mt19937_64 random(1);
  const auto write = [&](const fs::path& path, size_t size, bool picture) {
    fs::create_directories(path.parent_path());
    std::string content;
    while (content.size() < size) {
      // A picture takes the eight raw bytes of the number, which don't compress. A row keeps its
      // words and changes up to five digits, so it compresses well. The last row may go past the
      // size asked for.
      const std::uint64_t number = random();
      if (picture)
        content.append(reinterpret_cast<const char*>(&number), sizeof number);
      else
        content += "a row that tells of number " + std::to_string(number % 100'000) + "\n";
    }
    std::ofstream(path) << content;
  };
  write(project / "postgres/PG_VERSION", 1, false);
  // 48 files of 8 MiB are 384 MiB of rows, and 2000 of 64 KiB are 125 MiB of pictures: 509 MiB
  // together.
  for (int i = 0; i < 48; ++i) write(project / "postgres/base" / std::to_string(i), 8 << 20, false);
  for (int i = 0; i < 2000; ++i) write(project / "storage" / std::to_string(i), 64 << 10, true);
}

backups::Manifest manifest() {
  backups::Manifest manifest;
  manifest.runtime = manifest.project.runtime_build = desktop::runtime_build_tag;
  manifest.project.site_url = "http://localhost:3000";
  manifest.secrets = secrets::make_secrets("a database password");
  return manifest;
}

}  // namespace
}  // namespace kivo

int main() {
  using namespace kivo;
  const Temporary folder;
  const fs::path& place = folder;
  make_project(place / "project");
  // The key is made and the project flushed to disk before any clock starts, so neither weighs on
  // the first measurement.
  shell(place, "age-keygen -o key 2>/dev/null; sync -f .");
  const std::string passphrase = "a long passphrase";

  // The sync is inside the timed command, so the time includes getting the file to the disk and
  // not just into the page cache.
  const double theirs = seconds(
      [&] { shell(place, "tar c -C project . | gzip | age -r $(age-keygen -y key) > theirs; sync theirs"); });
  const double ours = seconds([&] {
    backups::encode(place / "project", manifest(), passphrase, files::private_file(place / "ours"));
  });
  std::cout << "out: " << ours << " s, tar, gzip and age " << theirs << " s, ratio " << ours / theirs
            << " (at most 1.2 is asked)\n";

  const double back =
      seconds([&] { shell(place, "mkdir one; age -d -i key theirs | gzip -d | tar x -C one; sync -f one"); });
  fs::create_directory(place / "two");
  const double read =
      seconds([&] { backups::decode(files::private_file(place / "ours"), passphrase, place / "two"); });
  std::cout << "back: " << read << " s, tar, gzip and age " << back << " s, ratio " << read / back
            << " (at most 1.5)\n";
  // RUSAGE_SELF leaves out child processes, so tar, gzip and age don't count. The value is the
  // peak since the start, in kilobytes on Linux, and includes making the project. The two limits
  // add up to 228 MB.
  struct rusage used;
  getrusage(RUSAGE_SELF, &used);
  std::cout << "memory at most " << used.ru_maxrss / 1024
            << " MB, of these 128 for the passphrase (beyond it, at most 100 are asked)\n";
}
