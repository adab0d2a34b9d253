// What edge functions run on. It is no part of the application: a person installs it, and may remove it.
//
// Whoever uses it holds a lease, also in other processes; it is installed and removed while nobody does.
// Everything but install() and shutdown() may take a moment: call it on the blocking pool.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "common/async/loops.h"
#include "common/async/signal.h"
#include "common/async/watched.h"
#include "common/fd.h"
#include "common/mutex.h"
#include "core/functions/archive.h"
#include "core/installation/telemetry.h"

namespace kivo::functions {

// Whether the runtime program, which has told its capabilities, can run functions on this system.
bool can_run(const Json& capabilities);

class Addon {
 public:
  struct Options {
    std::filesystem::path data_directory;
    std::filesystem::path description;  // the file that tells of the archive; where there is none, no add-on
    std::filesystem::path runtime_program;
    std::shared_ptr<installation::Telemetry> telemetry;
  };

  // Removes what an interrupted installation has left.
  explicit Addon(Options options);
  ~Addon();

  // By which projects remember for what their functions were switched on. "" without an archive.
  std::string artifact() const { return archive_ ? archive_->artifact() : ""; }

  // Whether it is installed and not known to be damaged.
  bool ready() const;

  // The folder that a runtime wants to know.
  std::filesystem::path folder() const { return store_ / artifact(); }

  // Keeps it in its place until the result is dropped. Checks every file, and throws when one is damaged.
  std::shared_ptr<void> lease();

  // What the pages show. `supported`: the runtime program can run functions here.
  Json status(bool supported) const;

  // Begins to install it, or joins who does, and gives the operation's identifier. `check` throws when who
  // asked may no longer; `source` stands in for the archive that the build names. While somebody has a lease,
  // this and remove() fail with the code "addon_in_use".
  Task<std::string> install(Checkpoint check, std::optional<std::filesystem::path> source = {});
  void cancel(const std::string& operation);
  Task<> installed();  // waits for the end of an installation, and throws what ended it

  void remove();

  Task<> shutdown();

 private:
  Fd exclusive() const;
  void recover() REQUIRES(mutex_);
  void progress(const std::string& id, const std::string& state, std::uint64_t received,
                const std::optional<std::string>& error = {});
  void prune();
  std::string mark() const;

  // Steps of an installation (installation.cpp)
  static constexpr const char* part_name = "download.part";
  Task<> run(std::string id, Fd lock, Checkpoint check, std::string source);
  Task<> bring(std::string id, Checkpoint check, std::string source);
  Task<> try_out(std::filesystem::path staged, Checkpoint check);
  void activate(const std::filesystem::path& staged);

  const Options options_;
  const std::filesystem::path store_;
  std::optional<ArchiveDescription> archive_;

  mutable Mutex mutex_;  // over what follows
  Json operation_ GUARDED_BY(mutex_) = Json::object();
  std::optional<std::string> damaged_ GUARDED_BY(mutex_);  // the mark of the installation that is
  bool installing_ GUARDED_BY(mutex_) = false;
  Signal cancelled_ GUARDED_BY(mutex_);

  Tasks tasks_;
};

}  // namespace kivo::functions
