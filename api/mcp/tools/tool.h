// A tool that assistants may call. Tools come in families, each in a file of its own:
//
//   std::vector<Tool> greeting_tools() {
//     return {{.name = "greet",
//              .title = "Greet somebody",
//              .group = "development",
//              .scope = Scope::database_read,
//              .hints = reads,
//              .description = "Say hello to a user of the project.",
//              .input = schema::object({{"name", schema::text()}}),
//              .output = schema::object({{"greeting", schema::text()}}),
//              .run = [](Call& call) -> Task<Json> {
//                co_return Json{{"greeting", "Hello, " + call.text("name")}};
//              }}};
//   }
//
// and FAMILY(greeting) in families.def. Who may see and call it follows from its scope and group.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "api/mcp/tools/caller.h"
#include "api/mcp/tools/schema.h"
#include "api/operations/runner.h"
#include "common/async/permits.h"
#include "common/async/signal.h"

namespace kivo::mcp {

using oauth::Scope;

// One call, whose arguments fit the tool's input.
struct Call {
  const Services& services;
  Caller caller;
  Json arguments;
  std::string project;       // that it is about; "" for one about the installation
  bool writes = false;       // may it change the database?
  Signal gone = {};          // the assistant has hung up
  Json more = {};            // what the protocol's request held besides: a person's answers
  bool opens_pages = false;  // the client can show a person a page

  // How the journal has this call, for tools that tell how far they are, or deal with other calls.
  struct Operation {
    std::string id;
    operations::Reporter report;
    operations::Runner* runner = nullptr;
    operations::Operations* journal = nullptr;
  };
  Operation operation = {};

  // Where the arguments are large, few others can be until they have gone (see release).
  Permits::Permit room = {};

  std::string text(const char* name) const { return arguments.at(name).get<std::string>(); }

  // The same for a text that is handed on, and not kept here while somebody works on it.
  std::string release(const char* name) {
    const auto given = std::exchange(room, nullptr);
    return std::move(arguments.at(name).get_ref<std::string&>());
  }
  bool flag(const char* name) const { return arguments.value(name, false); }
};

// What a client may tell its user before he allows a call.
struct Hints {
  bool read_only = false, destructive = false, idempotent = false, open_world = false;
};
inline constexpr Hints reads = {.read_only = true, .idempotent = true};

struct Tool {
  std::string name;
  std::string title;
  std::string group;  // one of oauth::feature_groups; "account" isn't for connections to single projects
  Scope scope;
  std::optional<Scope> write_scope = {};  // whoever has it may also change things by this tool
  Hints hints = {};
  std::string description;

  // The argument that names the project. It is left out where the connection is bound to one; with "?" it
  // may be absent, and "" is for tools about the installation.
  std::string project = "project_id";
  Json input = schema::object({});
  Json output;

  // A result that doesn't fit the output is an error.
  std::function<Task<Json>(Call&)> run = {};

  // In place of it, where others may have written any amount: the result as a clerk has finished it, which
  // nobody reads here (ToolResult in common/clerk_protocol.h).
  std::function<Task<http::Body>(Call&)> hand_on = {};

  // Runs to its end once it has begun, is never run twice under the same `operation_id`, and keeps its result
  // in the journal.
  bool tracked = false;

  // Answers at once, perhaps by asking a person: then its result has a `resultType` and is the protocol's
  // own.
  bool asks = false;
};

// In bytes. Programs of assistants refuse what would fill most of a model's memory, so longer lists are cut,
// and say how to see the rest.
inline constexpr size_t longest_list = 80'000;

// Of the JSON that assistants send, and of what they have saved: notebooks have the most.
inline constexpr size_t most_values = 50'000;

// A connection for a single project has no tool that starts it.
inline constexpr const char* stands_still =
    "A running project is required; start it by restore_project, or ask the user to start it in the app";

// The answer of tools that have nothing to tell.
inline const Json success = {{"success", true}};
inline const Json success_schema = schema::object({{"success", schema::boolean()}});

// All there are.
std::vector<Tool> all_tools();

}  // namespace kivo::mcp
