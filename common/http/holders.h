// Who holds how many of a server's connections. Not for other rooms.
#pragma once

#include <map>
#include <optional>

#include "common/http/server.h"
#include "common/mutex.h"

namespace kivo::http {

class Holders {
 public:
  void add(const Holder& holder);
  void remove(const Holder& holder);

  // The client with the most connections, of the target with the most. None where no connection has a holder.
  std::optional<Holder> greatest() const;

 private:
  struct Target {
    std::size_t count = 0;
    std::map<std::string, std::size_t> clients;
  };
  mutable Mutex mutex_;
  std::map<std::string, Target> targets_ GUARDED_BY(mutex_);
};

}  // namespace kivo::http
