// Requests of assistants for secrets that only a person may see: he types them into a page of the
// application.
#pragma once

#include <filesystem>
#include <string>

#include "common/mutex.h"
#include "common/record.h"
#include "common/sqlite.h"

namespace kivo::mcp {

struct SecretRequest {
  std::string id;
  std::string project;
  std::string name;            // of the function secret
  std::string principal;       // the credential that asked
  std::int64_t expires = 0;    // seconds since 1970
  std::int64_t completed = 0;  // when the value was stored, else 0
};

class SecretRequests {
 public:
  // Keeps `mcp-secret-requests.sqlite` in the folder.
  explicit SecretRequests(const std::filesystem::path& folder);

  SecretRequest get(const std::string& id);  // throws where there is none

  // The one that was made before for the same three, else a new one. It lives for ten minutes. Whoever wants
  // to replace a secret gets a new one, and that again until reported() says that he knows of its end.
  SecretRequest open(const std::string& project, const std::string& name, const std::string& principal,
                     bool replace);
  void reported(const std::string& id);

  // Neither changes what is completed.
  void cancel(const std::string& id);
  void complete(const std::string& id);

 private:
  Mutex mutex_;
  SQLite::Database database_ GUARDED_BY(mutex_);
};

}  // namespace kivo::mcp
