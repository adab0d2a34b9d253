// Where the secret store's texts may lie. store.cpp makes them of records.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "common/async/signal.h"

namespace kivo::secrets {

// The kinds of record differ in where they lie and in what is said when something fails.
struct Kind {
  const char* extension;       // of the vault's files
  const char* sealed_with;     // before the reference, so that no file can stand for another
  const char* service_suffix;  // of the desktop's secret service
  const char* missing;
  const char* unreadable;  // by the desktop's service
  const char* locked;
  const char* unsealed;  // when encrypting fails
  const char* unsaved;   // by the desktop's service
};

// Of an error: the record is gone, or nothing opens it any more.
inline constexpr const char* lost = "secret_lost";

class Place {
 public:
  virtual ~Place() = default;
  virtual std::string read(const Kind& kind, const std::string& reference) = 0;
  virtual void write(const Kind& kind, const std::string& reference, const std::string& text) = 0;
  virtual void remove(const Kind& kind, const std::string& reference) = 0;
  virtual void renew_key() {}
};

// Files under AES-256-GCM: 12 bytes of nonce, the sealed text, 16 bytes of tag.
class Vault : public Place {
 public:
  Vault(std::filesystem::path folder, const std::filesystem::path& key_file);

  // Whether a vault in that folder has the record, be there a key for it or not.
  static bool holds(const std::filesystem::path& folder, const Kind& kind, const std::string& reference);

  std::string read(const Kind& kind, const std::string& reference) override;
  void write(const Kind& kind, const std::string& reference, const std::string& text) override;
  void remove(const Kind& kind, const std::string& reference) override;

 private:
  std::filesystem::path folder_;
  std::string key_;
};

// The desktop's secret service until `stop`, or null where there is none that can keep a secret.
std::unique_ptr<Place> open_desktop_service(const Signal& stop);

}  // namespace kivo::secrets
