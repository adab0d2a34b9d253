// The hosted project that a move would go to, as its platform shows it.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "common/https/client.h"
#include "core/hosted/connections.h"
#include "core/hosted/management.h"
#include "core/moves/inspection/plan.h"
#include "core/moves/inspection/reader.h"

namespace kivo::moves {

// How the files of a project are reached, as its service key may use them.
struct Storage {
  std::string address;         // of the project's API
  std::string upload_address;  // where large files go
  std::string host = {};       // by which the gateway of this machine knows the project
  std::string key = {};
  std::string owner_secret = {};  // to store files in the name of their owners
  https::Line line = {};          // for many files, one after another
};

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

// Whether the database holds nothing of anybody's yet.
Task<bool> is_empty(const Reader& reader);

}  // namespace kivo::moves
