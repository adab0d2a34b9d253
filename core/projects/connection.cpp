/*
 * Puts together what client programs need to reach a project. One helper fills in all that is no
 * secret and sets dots for the rest; only the overload that is given the secrets replaces them.
 * listed() uses the other one, so the JSON for the pages has dots in these places, and adds the
 * storage settings and the database ports.
 */
#include "core/projects/connection.h"

#include "common/error.h"
#include "common/text.h"
#include "core/records/storage_settings.h"

namespace kivo::projects {

using records::ConnectionDetails;

namespace {

constexpr const char* hidden = "••••••••••••";

// `password_in_url` goes into the address as it is, so the caller has to encode a real password
// first.
ConnectionDetails without_secrets(const records::Project& project, const std::string& api_url,
                                  const std::string& password_in_url) {
  return {
      .s3_access_key_id = "kivo-desktop-client",
      .s3_secret_access_key = hidden,
      .s3_endpoint = api_url + "/storage/v1/s3",
      .api_url = api_url,
      .anon_key = hidden,
      .service_role_key = hidden,
      .database_url = "postgresql://postgres:" + password_in_url +
                      "@127.0.0.1:" + std::to_string(project.sql_port) + "/postgres?sslmode=disable",
      .host = "127.0.0.1",
      .port = project.sql_port,
      .database = "postgres",
      .username = "postgres",
      .database_password = hidden,
  };
}

// Damaged settings keep the project from its start, which says so, and not the pages.
StorageSettings storage_of(const records::ProjectView& project) {
  try {
    return records::read_storage_settings(project.data_directory);
  } catch (const Error&) {
    // The page then shows the default settings instead of failing as a whole.
    return {};
  }
}

}  // namespace

ConnectionDetails connection_details(const records::Project& project, const std::string& api_url,
                                     const secrets::Secrets& secrets) {
  // In the address, a password such as "a@b" has to be "a%40b", or its @ would end the part with
  // the user's name and password. The separate field below keeps it as it is.
  ConnectionDetails details =
      without_secrets(project, api_url, percent_encode(secrets.password, "!$&'()*+,-._~"));
  details.s3_secret_access_key = secrets::s3_secret(secrets);
  details.anon_key = secrets.anon_key;
  details.service_role_key = secrets.service_key;
  details.database_password = secrets.password;
  return details;
}

// The dots stand in the address too, which is therefore for display and can't be used to connect.
ConnectionDetails connection_details(const records::ProjectView& project) {
  return without_secrets(project, project.api_url, hidden);
}

Json listed(const records::ProjectView& project) {
  Json shown = record::to_json(project);
  shown["connections"] = record::to_json(connection_details(project));
  shown["storage"] = record::to_json(storage_of(project));
  shown["databasePorts"] = Json::array();
  // A port of 0 isn't assigned yet and is left out, so the list may be empty but is always there.
  for (const auto& [number, title, hint, settings] : records::database_ports)
    if (const std::uint16_t port = project.*number)
      shown["databasePorts"].push_back({{"port", port}, {"title", title}, {"hint", hint}});
  return shown;
}

}  // namespace kivo::projects
