// The hosted project that a move would go to, as its platform shows it.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "core/hosted/connections.h"
#include "core/hosted/management.h"
#include "core/migrations/database.h"
#include "core/migrations/plan.h"
#include "core/migrations/storage.h"

namespace kivo::migrations {

struct Destination {
  hosted::Connection connection;
  hosted::ManagementClient client;
  bool by_account = false;  // else by a token that the user has made
  Database database;
  Storage storage;  // without its keys
};

Task<Destination> reach_destination(std::shared_ptr<installation::Installation> installation,
                                    std::string connection);

// The destination with credentials that hold for a while.
using Reach = std::function<Task<Destination>()>;

// Its settings, as far as a move touches them.
struct HostedSettings {
  Json auth, functions;
  Json function_secrets = Json::array();      // of the selected ones, sorted by name
  std::optional<std::uint64_t> largest_file;  // accounts aren't told
};
Task<HostedSettings> read_settings(const Destination& destination, const Selection& selection);

// What a plan compares. Throws while the project isn't ready.
Task<Target> inspect(const Destination& destination, const HostedSettings& settings);

// With the keys that the platform gives out; to store files in the name of their owners takes one more.
Task<Storage> open_storage(const Destination& destination, bool for_owners);

// Whether the database holds nothing of anybody's yet.
Task<bool> is_empty(const Reader& reader);

}  // namespace kivo::migrations
