// Who may administrate: sessions that begin with a launch link or, where one is set, with
// a password. All of it ends with the application.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "common/clock.h"
#include "common/mutex.h"

namespace kivo::admin {

class Auth {
 public:
  // The hash is an Argon2 one in PHC form. Without one only launch links lead in.
  explicit Auth(std::optional<std::string> password_hash = {});

  // False after too many attempts within a minute; else the attempt is counted.
  bool allow_login();

  // Takes its time: call it on the blocking pool.
  bool check_password(const std::string& password) const;

  // A token for one sign-in within the next minute.
  std::string launch();
  bool redeem(const std::string& launch_token);

  struct Session {
    std::string token;  // the browser's cookie
    std::string csrf;   // which the page adds to whatever changes something
  };
  Session issue();  // for eight hours
  void revoke(const std::string& token);
  std::optional<std::string> csrf(const std::string& token) const;  // none without a live session

 private:
  struct Entry {
    std::string csrf;
    AwakeClock::time_point expiry;
  };

  const std::optional<std::string> password_hash_;
  mutable Mutex mutex_;
  std::map<std::string, Entry> sessions_ GUARDED_BY(mutex_);
  std::map<std::string, AwakeClock::time_point> launch_tokens_ GUARDED_BY(mutex_);
  std::vector<AwakeClock::time_point> attempts_ GUARDED_BY(mutex_);
};

}  // namespace kivo::admin
