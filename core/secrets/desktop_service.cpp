// Over libsecret, whose calls wait for the user when a key ring has to be unlocked.

#include <libsecret/secret.h>

#include "common/error.h"
#include "common/ids.h"
#include "core/secrets/places.h"

namespace kivo::secrets {
namespace {

const std::string application = "com.kivo.desktop";  // never changed: secrets are found by it

// A key ring that hasn't been unlocked yet knows its secrets by attributes, but not by the schema's name.
const SecretSchema schema = {application.c_str(),
                             SECRET_SCHEMA_DONT_MATCH_NAME,
                             {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING},
                              {"account", SECRET_SCHEMA_ATTRIBUTE_STRING},
                              {nullptr, SECRET_SCHEMA_ATTRIBUTE_STRING}},
                             0,
                             nullptr,
                             nullptr,
                             nullptr,
                             nullptr,
                             nullptr,
                             nullptr,
                             nullptr};

void check(GError* error) {
  if (!error) return;
  const bool lost =
      error->domain == G_DBUS_ERROR || g_error_matches(error, G_IO_ERROR, G_IO_ERROR_DBUS_ERROR);
  const std::string message = error->message;
  g_error_free(error);
  throw Error(message, lost ? "connection_lost" : "");
}

// The library keeps to the service that it found first, also when that has been started anew.
template <class Action>
auto reconnecting(Action action) {
  try {
    return action();
  } catch (const Error& error) {
    if (error.code() != "connection_lost") throw;
  }
  secret_service_disconnect();
  return action();
}

class DesktopService : public Place {
 public:
  explicit DesktopService(const Signal& stop)
      : stopping_(stop.on_raise([this] { g_cancellable_cancel(stopped_.get()); })) {}

  // Without one, the library would ask its user to choose a password for a new one.
  bool has_key_ring() {
    GError* error = nullptr;
    g_autoptr(SecretService) service = secret_service_get_sync(SECRET_SERVICE_NONE, stopped_.get(), &error);
    check(error);
    g_autoptr(SecretCollection) found = secret_collection_for_alias_sync(
        service, SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, stopped_.get(), &error);
    check(error);
    return found;
  }

  std::string read(const Kind& kind, const std::string& reference) override {
    const auto text =
        within(kind.unreadable, [&] { return reconnecting([&] { return find(kind, reference); }); });
    if (!text) throw Error(kind.missing, lost);
    return *text;
  }

  void write(const Kind& kind, const std::string& reference, const std::string& text) override {
    within(kind.unsaved, [&] {
      reconnecting([&] {
        GError* error = nullptr;
        secret_password_store_sync(&schema, SECRET_COLLECTION_DEFAULT, "Kivo Desktop", text.c_str(),
                                   stopped_.get(), &error, "service", service(kind).c_str(), "account",
                                   reference.c_str(), nullptr);
        check(error);
      });
    });
  }

  void remove(const Kind& kind, const std::string& reference) override {
    if (!reconnecting([&] { return find(kind, reference); }))
      return;  // throws if it stays locked, where the next call does nothing
    GError* error = nullptr;
    secret_password_clear_sync(&schema, stopped_.get(), &error, "service", service(kind).c_str(), "account",
                               reference.c_str(), nullptr);
    check(error);
  }

 private:
  static std::string service(const Kind& kind) { return application + kind.service_suffix; }

  // The library's plain look-up can't tell a secret that stayed locked from none.
  std::optional<std::string> find(const Kind& kind, const std::string& reference) {
    GError* error = nullptr;
    GList* found =
        secret_password_search_sync(&schema, SECRET_SEARCH_UNLOCK, stopped_.get(), &error, "service",
                                    service(kind).c_str(), "account", reference.c_str(), nullptr);
    check(error);
    if (!found) return std::nullopt;
    SecretValue* value =
        secret_retrievable_retrieve_secret_sync(SECRET_RETRIEVABLE(found->data), stopped_.get(), &error);
    g_list_free_full(found, g_object_unref);
    check(error);
    if (!value) throw Error("the key ring stayed locked");
    gsize size;
    const char* text = secret_value_get(value, &size);
    std::string secret(text, size);
    secret_value_unref(value);
    return secret;
  }

  std::unique_ptr<GCancellable, decltype(&g_object_unref)> stopped_{g_cancellable_new(), g_object_unref};
  std::shared_ptr<void> stopping_;
};

}  // namespace

std::unique_ptr<Place> open_desktop_service(const Signal& stop) {
  // A service may answer and still have no place to keep anything: only trying tells.
  constexpr Kind trial = {"", "", ".trial", "", "", "", "", ""};
  auto service = std::make_unique<DesktopService>(stop);
  try {
    if (!service->has_key_ring()) return nullptr;
    const std::string reference = new_uuid();
    service->write(trial, reference, "trial");
    service->remove(trial, reference);
    return service;
  } catch (const Error&) {
    return nullptr;
  }
}

}  // namespace kivo::secrets
