/*
 * Turns records into text and decides where each text lies. RecordStore converts the records and
 * passes the text on, with the Kind that fits, to a Place: a single vault, or an ApplicationPlace
 * that chooses between the desktop's service and a vault for each call. The choice rests on
 * whether the vault's folder has the record at that moment. Failing to open the application's
 * vault is remembered rather than thrown, so that records in the service stay usable; the vault
 * and that error share one mutex.
 */
#include "core/secrets/store.h"

#include "common/crypto.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/mutex.h"
#include "common/print.h"
#include "core/secrets/places.h"

namespace kivo::secrets {
namespace {

// Extensions and suffixes decide where a record is looked for, so changing one would leave stored
// records unfound. The empty ones here make the bare reference the file's name.
constexpr Kind project_kind = {.extension = "",
                               .sealed_with = "",
                               .service_suffix = "",
                               .missing = FailureName("secrets_missing")->sentence,
                               .unreadable = FailureName("key_ring_closed")->sentence,
                               .locked = FailureName("secrets_sealed")->sentence,
                               .unsealed = "Cannot encrypt credentials",
                               .unsaved = "Cannot save project credentials"};
constexpr Kind hosted_kind = {.extension = ".hosted",
                              .sealed_with = "hosted:",
                              .service_suffix = ".hosted",
                              .missing = "Hosted credentials unavailable",
                              .unreadable = "Hosted credentials unavailable",
                              .locked = "Cannot unlock hosted credentials",
                              .unsealed = "Cannot encrypt hosted credentials",
                              .unsaved = "Cannot save hosted credentials"};
// Passphrases of moves, which gave them their names, and others.
constexpr Kind text_kind = {.extension = ".migration",
                            .sealed_with = "migration:",
                            .service_suffix = ".migration",
                            .missing = "Migration snapshot credential unavailable",
                            .unreadable = "Migration snapshot credential unavailable",
                            .locked = "Cannot unlock migration snapshot",
                            .unsealed = "Cannot encrypt migration snapshot credential",
                            .unsaved = "Cannot save migration snapshot credential"};

// The records of a place, as the JSON texts that lie there.
class RecordStore : public SecretStore {
 public:
  explicit RecordStore(std::unique_ptr<Place> place) : place_(std::move(place)) {}

  Secrets get(const std::string& reference) override {
    return record::from_text<Secrets>(place_->read(project_kind, reference));
  }
  void put(const std::string& reference, const Secrets& secrets) override {
    place_->write(project_kind, reference, record::to_text(secrets));
  }
  void remove(const std::string& reference) override { place_->remove(project_kind, reference); }

  HostedCredentials get_hosted(const std::string& reference) override {
    return record::from_text<HostedCredentials>(place_->read(hosted_kind, reference));
  }
  void put_hosted(const std::string& reference, const HostedCredentials& credentials) override {
    place_->write(hosted_kind, reference, record::to_text(credentials));
  }
  void remove_hosted(const std::string& reference) override { place_->remove(hosted_kind, reference); }

  // Unlike the other two kinds, the text is kept as it is, without JSON around it.
  std::string get_text(const std::string& reference) override { return place_->read(text_kind, reference); }
  void put_text(const std::string& reference, const std::string& text) override {
    place_->write(text_kind, reference, text);
  }
  void remove_text(const std::string& reference) override { place_->remove(text_kind, reference); }

  void renew_key() override { place_->renew_key(); }

 private:
  std::unique_ptr<Place> place_;
};

// The desktop's service, with a vault for the times when there is none. A record stays
// where it was first written, so it is found and replaced there whichever way the
// application was started.
class ApplicationPlace : public Place {
 public:
  ApplicationPlace(std::filesystem::path folder, const Signal& stop)
      : folder_(std::move(folder)), service_(open_desktop_service(stop)) {
    // The folder has to exist before the marker and the vault's files are made in it. The marker
    // outlasts this run and tells a later one without the service that records may lie there. With
    // a service, the vault is opened only if a key or records are already there, so no key is made
    // needlessly.
    files::private_dir(folder_);
    if (service_) files::private_file(used_service());
    if (!service_ || has_key() || has_records()) open_vault();
  }

  std::string read(const Kind& kind, const std::string& reference) override {
    // Asked before place_of(), which would report trouble with the vault's key although the record
    // isn't in the vault at all.
    if (!service_ && !in_vault(kind, reference))
      throw Error(sentence_of("key_ring_missing") + ". " + kind.missing, lost);
    return place_of(kind, reference)->read(kind, reference);
  }
  void write(const Kind& kind, const std::string& reference, const std::string& text) override {
    // A record that the vault has is replaced there even when the service is available; otherwise
    // there would be two versions of it.
    place_of(kind, reference)->write(kind, reference, text);
  }
  void remove(const Kind& kind, const std::string& reference) override {
    if (!service_ && !in_vault(kind, reference) && std::filesystem::exists(used_service()))
      throw Error(kind.unreadable);  // it may lie there
    place_of(kind, reference)->remove(kind, reference);
  }

  void renew_key() override {
    if (service_) return;  // which takes whatever is new
    Lock lock(mutex_);
    // A key that works is never replaced, since the records under it would be lost. Calling this
    // twice therefore makes one key.
    if (vault_) return;
    // Has to come before the write, which would otherwise take the damaged file's place.
    if (has_key()) files::set_aside(key_file());
    files::atomic_write(key_file(), crypto::random_bytes(32));
    vault_ = std::make_shared<Vault>(records(), key_file());
  }

 private:
  std::filesystem::path records() const { return folder_ / "vault"; }
  std::filesystem::path key_file() const { return folder_ / "vault.key"; }
  std::filesystem::path used_service() const { return folder_ / "secrets-in-desktop-service"; }

  bool in_vault(const Kind& kind, const std::string& reference) const {
    return Vault::holds(records(), kind, reference);
  }
  // Looks at the entry itself and doesn't follow links, so a link that leads nowhere also counts
  // as a key and none is made over it.
  bool has_key() const { return std::filesystem::exists(std::filesystem::symlink_status(key_file())); }
  bool has_records() const {
    // With an error code, a folder that doesn't exist yet gives an empty loop instead of an
    // exception, and so no records.
    std::error_code none;
    for (const auto& entry : std::filesystem::directory_iterator(records(), none))
      if (entry.path().extension() != ".tmp") return true;
    return false;
  }

  // Without a key that fits, only what needs it is refused.
  void open_vault() {
    Lock lock(mutex_);
    try {
      if (!has_key()) make_key();
      vault_ = std::make_shared<Vault>(records(), key_file());
    } catch (const std::exception&) {
      const Error error = Error::current();
      // Puts the path in front for the user but keeps the code, by which are_lost() recognises the
      // error later.
      trouble_ = Error(key_file().string() + ": " + error.what(), error.code());
      print_line(trouble_->what());
    }
  }

  // Applications that start at the same time get the same key, whichever of them may stay.
  void make_key() {
    const Fd turn = files::private_file(folder_ / "vault.lock");
    // Held until `turn` is closed on return. Of two applications that both saw no key, the second
    // waits here, finds the first one's key with the next check and leaves it. Without that check
    // it would overwrite the key, and what the first had sealed by then could not be opened.
    files::lock(turn);
    if (has_key()) return;
    // A new key could not open these records and would hide that the old one has to be put back.
    if (has_records()) throw Error(sentence_of("vault_key_missing"), lost);
    files::atomic_write(key_file(), crypto::random_bytes(32));
  }

  // The caller gets a share in the place, so the mutex is free again while the file or the service
  // is being waited for.
  std::shared_ptr<Place> place_of(const Kind& kind, const std::string& reference) {
    if (service_ && !in_vault(kind, reference)) return service_;
    Lock lock(mutex_);
    if (!vault_) throw *trouble_;
    return vault_;
  }

  std::filesystem::path folder_;
  // Set once in the constructor, so it is read without the mutex.
  const std::shared_ptr<Place> service_;
  Mutex mutex_;
  std::shared_ptr<Vault> vault_ GUARDED_BY(mutex_);
  std::optional<Error> trouble_ GUARDED_BY(mutex_);  // why there is no vault
};

}  // namespace

bool SecretStore::are_lost(const Error& error) { return error.code() == lost; }

std::shared_ptr<SecretStore> open_vault(const std::filesystem::path& folder,
                                        const std::filesystem::path& key_file) {
  // Here a key file that doesn't fit throws at once, whereas the application's store opens and
  // reports it on use.
  return std::make_shared<RecordStore>(std::make_unique<Vault>(folder, key_file));
}

std::shared_ptr<SecretStore> open_application_store(const std::filesystem::path& data_directory,
                                                    const Signal& stop) {
  return std::make_shared<RecordStore>(
      std::make_unique<ApplicationPlace>(data_directory / "administration", stop));
}

}  // namespace kivo::secrets
