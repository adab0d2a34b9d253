// Where secrets are kept: outside the registry and the project files.
//
// Each operation may wait for a file or for the desktop's secret service, so call
// it on the blocking pool. Any thread may call, and a failed one changes nothing.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "common/async/signal.h"
#include "common/error.h"
#include "core/secrets/secrets.h"

namespace kivo::secrets {

// What a hosted connection signs in with.
struct HostedCredentials {
  std::optional<std::string> oauth_account_id;
  std::string access_token;
  std::string database_url;

  bool operator==(const HostedCredentials&) const = default;
};
BOOST_DESCRIBE_STRUCT(HostedCredentials, (), (oauth_account_id, access_token, database_url))

// Three kinds of record, each with references of its own. Putting replaces, and
// deleting what isn't there succeeds.
class SecretStore {
 public:
  virtual ~SecretStore() = default;

  virtual Secrets get(const std::string& reference) = 0;
  virtual void put(const std::string& reference, const Secrets& secrets) = 0;
  virtual void remove(const std::string& reference) = 0;

  virtual HostedCredentials get_hosted(const std::string& reference) = 0;
  virtual void put_hosted(const std::string& reference, const HostedCredentials& credentials) = 0;
  virtual void remove_hosted(const std::string& reference) = 0;

  virtual std::string get_text(const std::string& reference) = 0;
  virtual void put_text(const std::string& reference, const std::string& text) = 0;
  virtual void remove_text(const std::string& reference) = 0;

  // Whether such an error of get() says that the project's secrets won't come back by themselves, and not
  // that somebody has to unlock a key ring.
  static bool are_lost(const Error& error);

  // Where a vault's key is missing or damaged, makes a new one, so that secrets can be put again. What the
  // old one sealed stays as it is, and the damaged file is kept.
  virtual void renew_key() = 0;
};

// Encrypted files in a folder, under the 32 bytes of a key file. References are 32
// hexadecimal digits.
std::shared_ptr<SecretStore> open_vault(const std::filesystem::path& folder,
                                        const std::filesystem::path& key_file);

// The application's store: the desktop's secret service, or, where there is none
// that can keep a secret, a vault in the data directory whose key is made at first
// use. What the vault once holds stays there, so a project finds its secrets
// whichever way the application was started. The service may ask the user to unlock a key
// ring: `stop` ends such waits, and all use of the service. Where it was once used and is gone, deleting what
// the vault doesn't have fails.
std::shared_ptr<SecretStore> open_application_store(const std::filesystem::path& data_directory,
                                                    const Signal& stop = {});

}  // namespace kivo::secrets
