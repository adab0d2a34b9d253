#include "runtime/postgres/programs.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "common/error.h"
#include "common/files.h"

// preload.c, built for PostgreSQL's programs and carried in this one.
asm(R"(
.section .rodata
postgres_preload: .incbin ")" PRELOAD_FILE R"("
postgres_preload_end:
.previous
)");
extern "C" const char postgres_preload[], postgres_preload_end[];

namespace kivo::postgres {
namespace {

namespace fs = std::filesystem;

fs::path folder() {
  const char* chosen = std::getenv("KIVO_POSTGRES_DIR");
  return chosen && *chosen ? chosen : fs::read_symlink("/proc/self/exe").parent_path() / "postgres";
}

struct stat status_of(const fs::path& path) {
  struct stat status;
  if (stat(path.c_str(), &status) < 0) throw Error::system(path.string());
  return status;
}

// Who owns what root's databases consist of.
Account nobody() {
  const passwd* account = getpwnam("nobody");
  if (!account) throw Error("Postgres can't run as root, and there is no account `nobody` to run it as");
  return {account->pw_uid, account->pw_gid};
}

Fd preload() {
  Fd file(memfd_create("preload", MFD_CLOEXEC));
  if (!file) throw Error::system("memfd_create");
  files::write(file, {postgres_preload, postgres_preload_end});
  return file;
}

}  // namespace

bool bundled() { return access((folder() / "bin/postgres").c_str(), X_OK) == 0; }

Child start(const Run& run) {
  // The account may have no way to the programs either. The numbers are also preload.c's.
  Fd programs(open(folder().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (!programs) throw Error::system(folder().string());
  const Fd library = preload();
  Command command{
      .program = "/proc/self/fd/5/bin/" + run.program,
      .arguments = run.arguments,
      .environment = {{"PATH", "/usr/bin:/bin"},
                      {"LD_LIBRARY_PATH", "/proc/self/fd/5/lib"},
                      {"LD_PRELOAD", "/proc/self/fd/6"}},
      .directory = run.directory,
      .descriptors = {{2, STDERR_FILENO}, {4, run.lock}, {5, programs.get()}, {6, library.get()}},
      .session = true,  // or Ctrl-C would stop the database before those who need it
      .dies_with_us = true,
  };
  if (run.input >= 0) command.descriptors[0] = run.input;
  if (run.listener >= 0) {
    command.descriptors[3] = run.listener;
    command.environment["KIVO_SERVE"] = "1";
  }
  if (geteuid() == 0) {
    const struct stat owner = status_of(run.directory);
    command.account = Account{owner.st_uid, owner.st_gid};
  }
  return kivo::start(command);
}

void give_away(const fs::path& directory) {
  if (geteuid() != 0 || status_of(directory).st_uid != 0) return;
  const Account account = nobody();
  auto give = [&](const fs::path& path) {
    if (lchown(path.c_str(), account.user, account.group) < 0) throw Error::system(path.string());
  };
  // The directory itself comes last: until then nobody else can reach what is in it, and put a link to a
  // foreign file there.
  for (const auto& entry : fs::recursive_directory_iterator(directory)) give(entry.path());
  give(directory);
}

}  // namespace kivo::postgres
