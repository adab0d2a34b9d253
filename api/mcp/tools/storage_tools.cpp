// A project's file storage.
#include "api/mcp/tools/tool.h"
#include "common/error.h"
#include "common/http/client.h"
#include "common/record.h"

namespace kivo::mcp {
namespace {

using records::State;

// In bytes: 2 << 20 is 2,097,152, the 2 MiB that the error in list_storage_buckets() names. Change
// both together.
constexpr std::uint64_t largest_list = 2 << 20;

Task<Json> get_storage_config(Call& call) {
  // Kept in a variable though nothing reads it: it lives until the settings have been converted,
  // while a discarded result would be destroyed at the end of this statement.
  const auto reading = co_await call.services.manager->read(call.project);
  co_return record::to_json(call.services.manager->storage_settings(call.project));
}

// Replaces the settings as a whole. They are parsed before the turn is awaited, so a config that
// can't be read fails without waiting for the project.
Task<Json> update_storage_config(Call& call) {
  projects::Manager& manager = *call.services.manager;
  const auto settings = record::from_json<StorageSettings>(call.arguments.at("config"));
  const auto turn = co_await manager.turn(call.project);
  // Read only once the turn is had, since the state may change while this call waits for it. The
  // same turn is then handed to update().
  const State state = manager.installation()->registry.get(call.project).state;
  const bool is_settled =
      state == State::running || state == State::stopped || state == State::error;  // perhaps due to these
  if (!is_settled) throw Error("Project must be stable to update Storage");
  co_await manager.update(turn, {.storage = settings});
  co_return success;
}

// Asks the project's own storage API over loopback and passes on a fixed selection of what it says
// about each bucket.
Task<Json> list_storage_buckets(Call& call) {
  projects::Manager& manager = *call.services.manager;
  if ((co_await manager.read(call.project)).project.state != State::running) throw Error(stands_still);
  const auto connections = co_await manager.internal_connections(call.project);
  http::Request request = {.target = "/storage/v1/bucket"};
  request.headers.set("host", connections.api_url.substr(connections.api_url.find("//") + 2));
  // The service role key is used for this request only and is no part of the tool's result.
  request.headers.set("apikey", connections.service_role_key);
  request.headers.set("authorization", "Bearer " + connections.service_role_key);
  const http::Client client;
  http::Response response = co_await client.send({"127.0.0.1", manager.api_port()}, std::move(request));
  // Redirects count as failures too. The error carries just the status, as the body hasn't been
  // read yet.
  if (response.status < 200 || response.status > 299)
    throw Error("Storage is not ready: HTTP " + std::to_string(response.status) + " " +
                std::string(http::reason(response.status)));

  // Has to be set before text() reads the body, so that an oversized list fails instead of filling
  // memory.
  response.body.limit(largest_list);
  std::string text;
  try {
    text = co_await response.body.text();
  } catch (const Error& error) {
    // Only the size error gets a sentence of its own; any other is rethrown unchanged.
    if (error.code() == "body_too_large") throw Error("Bucket list exceeds 2 MiB");
    throw;
  }
  const Json answer = json::parse(text);
  // A successful status doesn't prove the shape, and the loop below relies on an array of buckets.
  if (!answer.is_array()) throw Error("Invalid Storage bucket list");
  Json buckets = Json::array();
  for (const Json& bucket : answer) {
    Json summary;
    // These six have to match the bucket schema in storage_tools(). Other members, such as
    // file_size_limit, are dropped.
    for (const char* member : {"id", "name", "owner", "created_at", "updated_at", "public"})
      summary[member] = json::member(bucket, member);
    buckets.push_back(std::move(summary));
  }
  co_return Json{{"buckets", std::move(buckets)}};
}

// Of switches and numbers.
Json schema_of(const Json& settings) {
  // Goes down through nested objects and takes the type from each value: {"limit": 5, "images":
  // {"on": false}} becomes an object with an integer and an inner object with a boolean. Whatever
  // is neither object nor boolean is described as an integer, so a setting that holds text would
  // need a case of its own.
  if (!settings.is_object()) return settings.is_boolean() ? schema::boolean() : schema::integer(0);
  Json schema = schema::object({});
  for (const auto& [name, setting] : settings.items()) schema::add(schema, name, schema_of(setting));
  return schema;
}

}  // namespace

std::vector<Tool> storage_tools() {
  // Derived from default settings, so a new member of StorageSettings appears here by itself. It
  // is both the output of get_storage_config and the input of update_storage_config, so what one
  // gives can be edited and sent to the other.
  const Json config = schema_of(record::to_json(StorageSettings()));
  const Json maybe_text = schema::nullable(schema::text());
  const Json bucket = schema::object({{"id", maybe_text},
                                      {"name", maybe_text},
                                      {"owner", maybe_text},
                                      {"created_at", maybe_text},
                                      {"updated_at", maybe_text},
                                      {"public", schema::nullable(schema::boolean())}});
  return {
      {.name = "get_storage_config",
       .title = "Get storage settings",
       .group = "storage",
       .scope = Scope::storage_read,
       .hints = reads,
       .description = "Read the largest size of a stored file, and which features of the project's file "
                      "storage are on.",
       .output = config,
       .run = get_storage_config},
      {.name = "update_storage_config",
       .title = "Change storage settings",
       .group = "storage",
       .scope = Scope::storage_write,
       .hints = {.destructive = true},
       .description = "Replace the settings of the project's file storage. Its fileSizeLimit is in bytes, "
                      "134217728 at most. Restarts a running project and briefly interrupts its "
                      "database/API connections.",
       .input = schema::object(
           {{"config", schema::described(config, "All settings, as get_storage_config gives them.")}}),
       .output = success_schema,
       .run = update_storage_config},
      {.name = "list_storage_buckets",
       .title = "List storage buckets",
       .group = "storage",
       .scope = Scope::storage_read,
       .hints = reads,
       .description =
           "List the buckets of the project's file storage. The project has to run. Each is a row of "
           "storage.buckets, whose columns file_size_limit and allowed_mime_types say what it takes; "
           "insert a row with an id and a name to make one.",
       .output = schema::object({{"buckets", schema::list(bucket)}}),
       .run = list_storage_buckets},
  };
}

}  // namespace kivo::mcp
