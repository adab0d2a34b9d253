// What somebody needs who writes a program for a project.
#include "api/mcp/tools/query.h"

namespace kivo::mcp {
namespace {

// The manager reads the project anew for each call, and only api_url of the reading goes out, as
// the output schema of the tool has it.
Task<Json> get_project_url(Call& call) {
  const auto reading = co_await call.services.manager->read(call.project);
  co_return Json{{"url", reading.project.api_url}};
}

// The project is read before its connections are asked for, so a failed reading ends the call
// before any key is fetched.
Task<Json> get_publishable_keys(Call& call) {
  const auto reading = co_await call.services.manager->read(call.project);
  const auto connections = co_await call.services.manager->connections(call.project);
  // Of the connections only anon_key is taken. These four fields are the ones that the key schema
  // in development_tools names, so change both together.
  const Json key = {{"api_key", connections.anon_key},
                    {"name", "anon"},
                    {"type", "legacy"},
                    {"description", "Local legacy public anon key"}};
  co_return Json{{"keys", Json::array({key})}};
}

// Not a coroutine: it passes on the task of result_of. As that gives an http::Body and not Json,
// the tool sets it as hand_on, where the other two set run.
Task<http::Body> generate_typescript_types(Call& call) {
  return result_of(call, "", clerk::Types{.result = {"/types"}});
}

}  // namespace

std::vector<Tool> development_tools() {
  // The shape of one entry of keys, which get_publishable_keys fills by hand.
  const Json key = schema::object({{"api_key", schema::text()},
                                   {"name", schema::text()},
                                   {"type", schema::text()},
                                   {"description", schema::text()}});
  return {
      {.name = "get_project_url",
       .title = "Get project URL",
       .group = "development",
       .scope = Scope::database_read,
       .hints = reads,
       .description = "Get the project's application API URL.",
       .output = schema::object({{"url", schema::text()}}),
       .run = get_project_url},
      {.name = "get_publishable_keys",
       .title = "Get publishable keys",
       .group = "development",
       .scope = Scope::database_read,
       .hints = reads,
       .description =
           "Get the project's public API keys, including legacy anon keys. No administrator secrets are "
           "returned.",
       .output = schema::object({{"keys", schema::list(key)}}),
       .run = get_publishable_keys},
      {.name = "generate_typescript_types",
       .title = "Generate TypeScript types",
       .group = "development",
       .scope = Scope::database_read,
       .hints = reads,
       .description =
           "Write the TypeScript type of the project's database: tables, views, functions and enums of "
           "the schema public. Save it as a file of the program that uses the project.",
       .output = schema::object({{"types", schema::text()}}),
       .hand_on = generate_typescript_types},
  };
}

}  // namespace kivo::mcp
