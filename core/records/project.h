// A project, as the registry keeps it and as people see it.
#pragma once

#include <boost/describe.hpp>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/records/auth.h"

namespace kivo::records {

enum class State { creating, starting, running, stopping, stopped, updating, deleting, error };
BOOST_DESCRIBE_ENUM(State, creating, starting, running, stopping, stopped, updating, deleting, error)

struct Project {
  std::uint64_t configuration_revision = 0;   // counts accepted changes of settings
  std::optional<std::string> public_api_url;  // an HTTPS origin, of this project alone
  AuthConfig auth;
  std::string id;
  std::string name;
  std::string hostname;        // by which the gateway knows the project
  std::uint16_t sql_port = 0;  // its database's; 0: the next start chooses one
  std::string site_url;
  std::vector<std::string> allowed_origins;
  bool auto_start = false;
  std::uint64_t created_at = 0;  // seconds since 1970
  State state = State::stopped;
  std::optional<std::string> last_error;
  std::string credential_ref;  // where the secret store keeps the project's secrets
  std::string runtime_build;
  bool temporary = false;  // made for a while, or from a backup that isn't proven yet

  bool ran_before() const { return sql_port != 0; }
  bool operator==(const Project&) const = default;

  static constexpr record::Rules rules = {
      .unknown = record::Unknown::ignored,
      .defaulted = {"configuration_revision", "auth"},
      .left_out = {"credential_ref", "temporary"},
      .stored_as = {"temporary", "restoring"},
  };
};
BOOST_DESCRIBE_STRUCT(Project, (),
                      (configuration_revision, public_api_url, auth, id, name, hostname, sql_port, site_url,
                       allowed_origins, auto_start, created_at, state, last_error, credential_ref,
                       runtime_build, temporary))

// A port of a project's database. The rest follows from a row below: each start finds the port free, or takes
// another, the runtime lets clients in there, and the project's page shows it.
struct DatabasePort {
  std::uint16_t Project::*number;  // stored projects lack a new one, so it belongs to `defaulted`
  std::string title, hint;         // on the page
  // With which sessions begin, such as {{"default_transaction_read_only", "on"}}. Clients can change them.
  std::map<std::string, std::string> settings = {};
};
inline const DatabasePort database_ports[] = {
    {&Project::sql_port, "Database", "For PostgreSQL drivers and tools, past all access rules."},
};

// Projects belong to organizations. The first one is always there.
struct Organization {
  std::int64_t id = 0;
  std::string slug;
  std::string name;
  std::uint64_t created_at = 0;

  bool is_default() const { return id == default_id; }
  static constexpr std::int64_t default_id = 1;
};

// What a page or a program is told about a project: where it belongs, the project, and
// where it is found.
struct ProjectPlace {
  std::int64_t organization_id = 0;
  std::string local_api_url;
};
BOOST_DESCRIBE_STRUCT(ProjectPlace, (), (organization_id, local_api_url))

struct ProjectView : ProjectPlace, Project {
  std::string api_url;  // the public one, where there is one
  std::string data_directory;
  bool s3_enabled = false;  // when it last started

  static constexpr record::Rules rules = {
      .unknown = Project::rules.unknown,
      .defaulted = Project::rules.defaulted,
      .left_out = {"credential_ref", "temporary", "s3_enabled"},
      .stored_as = Project::rules.stored_as,
  };
};
BOOST_DESCRIBE_STRUCT(ProjectView, (ProjectPlace, Project), (api_url, data_directory, s3_enabled))

// All that a client program needs. A secret as a whole.
struct ConnectionDetails {
  std::string s3_access_key_id;
  std::string s3_secret_access_key;
  std::string s3_endpoint;
  std::string api_url;
  std::string anon_key;
  std::string service_role_key;
  std::string database_url;
  std::string host;
  std::uint16_t port = 0;
  std::string database;
  std::string username;
  std::string database_password;
};
BOOST_DESCRIBE_STRUCT(ConnectionDetails, (),
                      (s3_access_key_id, s3_secret_access_key, s3_endpoint, api_url, anon_key,
                       service_role_key, database_url, host, port, database, username, database_password))

}  // namespace kivo::records
