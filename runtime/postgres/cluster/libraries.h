// Libraries that processes load while they run.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "common/mutex.h"
#include "runtime/host/directory.h"
#include "runtime/postgres/cluster/pages.h"
#include "runtime/postgres/cluster/placed.h"

namespace kivo::cluster {

// Those that a cluster's processes may load. Each is compiled once for all of them.
class Libraries {
 public:
  // What lies in `directory` and below, which processes know as `path`. `cache` keeps compiled code.
  Libraries(std::shared_ptr<host::Directory> directory, std::string path, std::filesystem::path cache)
      : directory_(std::move(directory)), path_(std::move(path)), cache_(std::move(cache)) {}

  // Throws a LinkError.
  std::shared_ptr<Program> get(const std::string& path, const Program& server);

 private:
  struct Known {
    Mutex lock;  // while one compiles it, the others wait
    std::shared_ptr<Program> program GUARDED_BY(lock);
  };
  std::shared_ptr<Program> compile(const std::string& name, const Program& server) const;

  const std::shared_ptr<host::Directory> directory_;
  const std::string path_;
  const std::filesystem::path cache_;
  Mutex lock_;
  std::map<std::string, Known> known_ GUARDED_BY(lock_);
};

// Those in one place, where one process runs after the other. What an earlier one has loaded is there for the
// next, but only when that one asks for it.
class LoadedLibraries {
 public:
  // `owner` is who takes the pages. All that is given must outlive this.
  LoadedLibraries(const Ground& ground, const Placed& server, Pages& pages, Pages::Owner owner)
      : ground_(ground), server_(server), pages_(pages), owner_(owner) {}

  // The number by which the process knows the library from now on. Throws a LinkError, and whatever the
  // library's own code does.
  int open(Libraries& libraries, const std::string& path);

  // Where a variable lies in the memory, or a function in the table. Throws a LinkError.
  uint32_t find(int number, const std::string& name);

  // The process has ended. False when the next one would find its data.
  bool close_all();

 private:
  struct Loaded {
    std::string path;
    Placed placed;
    bool open = false;
  };
  void load(std::shared_ptr<Program> program, const std::string& path);
  std::optional<uint32_t> value(const Placed& of, const std::string& name);

  // What another library finds under this name: the server's, or else that of one which the process has
  // loaded before. The server may have a function of its own in the place of the C library's.
  struct Offer {
    const Placed& from;
    engine::Extern what;
  };
  std::optional<Offer> find_offer(const std::string& name);

  const Ground& ground_;
  const Placed& server_;
  Pages& pages_;
  const Pages::Owner owner_;
  std::vector<Loaded> loaded_;
  bool entangled_ = false;  // one uses another, which the next process may not want
  std::map<std::pair<const Program*, std::string>, uint32_t>
      added_;  // functions that had no place in the table
};

}  // namespace kivo::cluster
