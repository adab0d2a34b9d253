// What people and programs ask to be done with projects, and with the application.
#pragma once

#include <boost/describe.hpp>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "common/storage_settings.h"
#include "core/records/auth.h"
#include "core/records/rules.h"

namespace kivo::records {

struct CreateProject {
  std::optional<std::int64_t> organization_id;
  std::optional<std::string> public_api_url;
  AuthUpdate auth;
  std::string name;
  std::string database_password;
  std::string site_url = default_site();
  std::vector<std::string> allowed_origins = default_origins();
  bool auto_start = false;
  bool start = true;

  static constexpr record::Rules rules = {
      .defaulted = {"auth", "site_url", "allowed_origins", "auto_start", "start"}};
};
BOOST_DESCRIBE_STRUCT(CreateProject, (),
                      (organization_id, public_api_url, auth, name, database_password, site_url,
                       allowed_origins, auto_start, start))

// An absent member leaves its setting as it is.
struct UpdateProject {
  std::optional<std::map<std::string, std::string>> function_secrets;  // to set or replace
  std::optional<std::vector<std::string>> function_secrets_remove;
  std::optional<std::uint64_t> expected_revision;  // refuses the update when another came first
  std::optional<std::string> public_api_url;       // empty: none any more
  std::optional<AuthUpdate> auth;
  std::optional<std::string> name;
  std::optional<std::string> database_password;
  std::optional<bool> replace_lost_secrets;  // by new ones around the database password
  std::optional<std::string> site_url;
  std::optional<std::vector<std::string>> allowed_origins;
  std::optional<bool> auto_start;
  std::optional<StorageSettings> storage;
};
BOOST_DESCRIBE_STRUCT(UpdateProject, (),
                      (function_secrets, function_secrets_remove, expected_revision, public_api_url, auth,
                       name, database_password, replace_lost_secrets, site_url, allowed_origins, auto_start,
                       storage))

}  // namespace kivo::records
