/*
 * Keeps the list of hosted projects in connections.json and their credentials in the secret store,
 * both under the connection's id. connect gets a token, asks the platform about the project and
 * only then takes the write lock to save; connect_created finds the database's address first and
 * goes on through connect. The list and the store can't be written in one step, so a note in
 * pending.json names the id meanwhile, and recover clears up after an interruption. No function
 * may hold the hosted lock when it asks for an access token, which may take that lock itself.
 */
#include "core/hosted/connections.h"

#include <algorithm>

#include "common/async/blocking.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/print.h"
#include "core/hosted/accounts.h"
#include "core/hosted/lists.h"
#include "core/hosted/management.h"
#include "core/hosted/rules.h"
#include "core/records/rules.h"

namespace kivo::hosted {
namespace {

constexpr std::size_t most_connections = 32;

std::vector<Connection> read_connections(Installation& installation) {
  return read_list<Connection>(folder(installation) / "connections.json", 1 << 20,
                               "Hosted connection registry exceeds limit");
}

void save_connections(Installation& installation, const std::vector<Connection>& connections) {
  write_list(folder(installation) / "connections.json", connections);
}

std::vector<Connection>::iterator find(std::vector<Connection>& connections, const std::string& id) {
  const auto found = std::ranges::find(connections, id, &Connection::id);
  if (found == connections.end()) throw named_error("connection_forgotten");
  return found;
}

// Names the connection whose credentials are being stored: until it stands in the list, nothing else would.
std::filesystem::path note(Installation& installation) { return folder(installation) / "pending.json"; }

// Takes no lock itself; both callers run it under the hosted write lock.
void recover(Installation& installation) {
  if (!std::filesystem::exists(note(installation))) return;
  std::string id;
  try {
    id = record::from_text<std::string>(files::read_if_present(note(installation), 128).value_or(""));
    records::validate_id(id);
  } catch (const Error& error) {  // a damaged note mustn't keep anybody from connecting
    print_line("Credentials of a hosted project may stay in the secret store: " + std::string(error.what()));
    // Without an id no credentials are deleted, but the note still goes, or it would be reported
    // each time.
    id.clear();
  }
  const std::vector<Connection> connections = read_connections(installation);
  // An id that stands in the list belongs to a finished save or to a project connected before, so
  // its credentials stay. Only those that no entry names are removed.
  if (!id.empty() && std::ranges::find(connections, id, &Connection::id) == connections.end())
    installation.secrets->remove_hosted(id);
  // Last, so that the note is still there for another try if the list can't be read or the removal
  // fails.
  std::filesystem::remove(note(installation));
}

Connection save(Installation& installation, Connection connection,
                const secrets::HostedCredentials& credentials) {
  // An older note has to be dealt with before a new one overwrites it, as nothing else knows its
  // id.
  recover(installation);
  std::vector<Connection> connections = read_connections(installation);
  const auto known = std::ranges::find(connections, connection.project_ref, &Connection::project_ref);
  if (known != connections.end()) {
    // A project that is connected already keeps its id, so what refers to it still holds and the
    // new credentials replace the old ones. The id made in described is dropped.
    connection.id = known->id;
    *known = connection;
  } else if (connections.size() < most_connections) {
    connections.push_back(connection);
  } else {
    throw named_error("too_many_connections", " before adding another");
  }
  files::private_dir(folder(installation));
  // The order matters: note, credentials, list, then the note goes. If the application ends after
  // the credentials are stored but before the list is written, recover finds a new id in the note
  // but not in the list, and deletes them.
  files::atomic_write(note(installation), record::to_text(connection.id));
  installation.secrets->put_hosted(connection.id, credentials);
  save_connections(installation, connections);
  std::filesystem::remove(note(installation));
  return connection;
}

// Empty where the project isn't connected.
std::string known_database(Installation& installation, const std::string& project_ref) {
  const std::vector<Connection> connections = read_connections(installation);
  const auto known = std::ranges::find(connections, project_ref, &Connection::project_ref);
  return known == connections.end() ? "" : installation.secrets->get_hosted(known->id).database_url;
}

std::string required(const Json& project, const char* member, const char* refusal) {
  const auto text = text_of(project, member);
  // With 32 connections of three such texts each, that makes 32 * 3 * 1024 = 98,304 bytes before
  // escaping, well below the 1 MiB that read_connections accepts.
  if (!text || text->size() > 1024) throw Error(refusal);  // a full list of long ones couldn't be read again
  return *text;
}

// What the platform says of the project, which has to be the one that was asked for, and ready.
Connection described(const std::string& project_ref, const Json& project) {
  // Either member may carry the reference. A missing one equals no text, so an answer without both
  // is refused.
  if (text_of(project, "ref") != project_ref && text_of(project, "id") != project_ref)
    throw named_error("other_hosted_project");
  if (text_of(project, "status") != "ACTIVE_HEALTHY") throw named_error("hosted_project_stopped");
  return {.id = records::new_id(),
          .project_ref = project_ref,
          .name = required(project, "name", "Missing hosted project name"),
          .organization_slug = required(project, "organization_slug", "Missing hosted organization"),
          .region = required(project, "region", "Missing hosted region")};
}

std::string primary_database(const Json& pools) {
  if (!pools.is_array()) throw Error("Pooler configuration unavailable");
  // The first primary pool wins; pools of other types are passed over.
  for (const Json& pool : pools)
    if (text_of(pool, "database_type") == "PRIMARY")
      return required(pool, "connection_string", "Pooler URI unavailable");
  throw named_error("pooler_not_ready", "; wait and try connecting again");
}

}  // namespace

Task<std::vector<Connection>> list_connections(std::shared_ptr<Installation> installation) {
  co_return co_await blocking([&] { return read_connections(*installation); });
}

Task<Connection> connect(std::shared_ptr<Installation> installation, Connect request) {
  const Platform platform = co_await blocking([&] { return read_platform(*installation); });
  if (request.database_url.empty()) {
    // Held for this block only: access_token below may need the write lock.
    const auto guard = co_await installation->hosted.read();
    request.database_url =
        co_await blocking([&] { return known_database(*installation, request.project_ref); });
  }
  const std::string token =
      co_await access_token(installation, Access{request.access_token, request.oauth_account_id});
  // With an account, a token that came along is not stored, since reach gets a fresh one from the
  // account each time.
  const secrets::HostedCredentials credentials = {
      .oauth_account_id = request.oauth_account_id,
      .access_token = request.oauth_account_id ? "" : request.access_token,
      .database_url = validate_database_url(platform, request.project_ref, request.database_url)};
  const ManagementClient client(platform, token);
  const Json project = co_await client.get("/projects/" + request.project_ref);
  const Connection connection = described(request.project_ref, project);
  // Taken only after the platform has answered, so slow requests hold nobody up. save reads the
  // list anew and thus sees what changed meanwhile.
  const auto guard = co_await installation->hosted.write();
  co_return co_await blocking([&] { return save(*installation, connection, credentials); });
}

Task<Connection> connect_created(std::shared_ptr<Installation> installation, ConnectCreated request) {
  const Platform platform = co_await blocking([&] { return read_platform(*installation); });
  const std::string token =
      co_await access_token(installation, Access{request.access_token, request.oauth_account_id});
  const ManagementClient client(platform, token);
  // Has to come before the reference becomes part of a path.
  validate_project_ref(request.project_ref);
  const Json pools = co_await client.get("/projects/" + request.project_ref + "/config/database/pooler");
  Connect found = {.project_ref = request.project_ref,
                   .access_token = request.access_token,
                   .oauth_account_id = request.oauth_account_id,
                   .database_url = with_password(primary_database(pools), request.database_password)};
  co_return co_await connect(std::move(installation), std::move(found));
}

Task<> remove_connection(std::shared_ptr<Installation> installation, std::string id) {
  const auto guard = co_await installation->hosted.write();
  co_await blocking([&] {
    std::vector<Connection> connections = read_connections(*installation);
    const auto connection = find(connections, id);
    // The credentials go first, so a failure to save the list leaves an entry that can be removed
    // again, not credentials without one.
    installation->secrets->remove_hosted(id);
    connections.erase(connection);
    save_connections(*installation, connections);
  });
}

Task<Reached> reach(std::shared_ptr<Installation> installation, std::string id) {
  auto guard = co_await installation->hosted.read();
  // Entry and credentials are read under one lock, so they belong together even if the project is
  // being connected anew.
  Reached reached = co_await blocking([&] {
    std::vector<Connection> connections = read_connections(*installation);
    const auto connection = find(connections, id);
    return Reached{*connection, installation->secrets->get_hosted(id)};
  });
  guard.release();  // a token may have to be renewed, which takes the lock
  secrets::HostedCredentials& credentials = reached.credentials;
  // Fills in the copy that is returned; the stored credentials of an account keep their empty
  // token.
  credentials.access_token =
      co_await access_token(installation, Access{credentials.access_token, credentials.oauth_account_id});
  co_return reached;
}

Task<> recover_connections(std::shared_ptr<Installation> installation) {
  const auto guard = co_await installation->hosted.write();
  co_await blocking([&] { recover(*installation); });
}

}  // namespace kivo::hosted
