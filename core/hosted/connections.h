// The hosted projects that this installation knows how to reach.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/record.h"
#include "core/hosted/platform.h"
#include "core/secrets/store.h"

namespace kivo::hosted {

// As the platform described the project when it was last connected. `id` names the connection here.
struct Connection {
  std::string id, project_ref, name, organization_slug, region;
};
BOOST_DESCRIBE_STRUCT(Connection, (), (id, project_ref, name, organization_slug, region))

struct Connect {
  std::string project_ref, access_token;
  std::optional<std::string> oauth_account_id;  // in place of the token
  std::string
      database_url;  // with its password; empty where the project is connected and only its access is new

  static constexpr record::Rules rules = {.defaulted = {"access_token", "database_url"}};
};
BOOST_DESCRIBE_STRUCT(Connect, (), (project_ref, access_token, oauth_account_id, database_url))

// A project that was just made: the platform tells where its database is.
struct ConnectCreated {
  std::string access_token;
  std::optional<std::string> oauth_account_id;
  std::string project_ref, database_password;

  static constexpr record::Rules rules = {.defaulted = {"access_token"}};
};
BOOST_DESCRIBE_STRUCT(ConnectCreated, (), (access_token, oauth_account_id, project_ref, database_password))

Task<std::vector<Connection>> list_connections(std::shared_ptr<Installation> installation);

// Asks the platform about the project first. One that is connected already keeps its connection, with the new
// credentials.
Task<Connection> connect(std::shared_ptr<Installation> installation, Connect request);
Task<Connection> connect_created(std::shared_ptr<Installation> installation, ConnectCreated request);

Task<> remove_connection(std::shared_ptr<Installation> installation, std::string connection);

// A connection with what it takes to use it: the access token is always there, and fresh.
struct Reached {
  Connection connection;
  secrets::HostedCredentials credentials;
};
Task<Reached> reach(std::shared_ptr<Installation> installation, std::string connection);

// Deletes the credentials of a connection that was being made when the application ended.
Task<> recover_connections(std::shared_ptr<Installation> installation);

}  // namespace kivo::hosted
