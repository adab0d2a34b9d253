#include "api/mcp/calls.h"

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/error.h"
#include "common/ids.h"
#include "common/tool_result.h"
#include "core/records/rules.h"

namespace kivo::mcp {
namespace {

using operations::Reporter;

Calls::Result failed(const Json& value) { return {tool_failure(value)}; }

std::optional<std::string> text_member(const Json& object, const char* name) {
  const auto member = object.find(name);
  if (member == object.end() || !member->is_string()) return std::nullopt;
  return member->get<std::string>();
}

}  // namespace

// A call that its request waits for, as long as the client does.
struct Calls::Running {
  Connection connection;
  const Toolbox::Entry* entry;
  Json arguments, more;
  Signal gone;
  Signal stop = {}, ended = {};
  Permits::Permit place = {};
  std::optional<Json> value = {};
  std::optional<http::Body> finished = {};  // in place of the value
  std::optional<Error> failure = {};
  Call::Operation operation = {};

  const Tool& tool() const { return entry->tool; }

  // Whether the credential lets the tool change things, as far as the request has told.
  bool writes() const {
    return !connection.caller.read_only && tool().write_scope &&
           connection.caller.credential.grant.allows(*tool().write_scope);
  }
  bool only_reads() const { return tool().hints.read_only || (tool().write_scope && !writes()); }
};

Task<Calls::Result> Calls::call(Connection connection, std::string name, Json arguments, Json more,
                                Signal gone) {
  const Toolbox::Entry* entry = toolbox_.find(connection, name);
  if (!entry) throw Refusal(Refusal::invalid_params, "Tool is unavailable for this connection");
  const auto running = std::make_shared<Running>(
      Running{std::move(connection), entry, std::move(arguments), std::move(more), gone});
  const auto wrong =
      schema::violation(entry->description(running->connection)["inputSchema"], running->arguments);
  if (entry->tool.asks) {
    if (wrong) throw Refusal(Refusal::invalid_params, "Invalid tool arguments: " + *wrong);
    co_return co_await ask(*running);
  }
  const auto branch = text_member(running->arguments, "branch_id");
  auto project = running->connection.project;
  if (!project) project = text_member(running->arguments, "project_id");
  if (project && !records::is_id(*project)) project.reset();
  running->place = places_.try_take(project ? *project : branch.value_or(""));
  if (!running->place) throw Refusal(Refusal::internal_error, "MCP operation capacity reached");
  if (wrong) co_return failed({{"error", "Invalid tool arguments: " + *wrong}});

  const bool tracked = entry->tool.tracked;
  std::string id = new_uuid();
  if (tracked) id = text_member(running->arguments, "operation_id").value_or(id);
  Json request;  // by which the journal knows it again
  if (tracked)
    request = {{"principal", running->connection.caller.credential.id}, {"input", running->arguments}};

  const auto action = [this, running, tracked, id](Reporter report) -> Task<Json> {
    running->operation = {id, report, &runner_, &journal_};
    const auto failure = co_await outcome(store(perform(running), running->value));
    running->failure = failure;
    running->place.reset();
    running->ended.raise();
    if (failure && tracked) throw *failure;
    if (failure && running->stop.raised()) throw Error("Read operation cancelled");
    if (failure) throw Error("MCP tool failed; details were returned only to its caller");
    co_return tracked ? *running->value : success;
  };
  bool started = false;
  try {
    // Who may not deploy learns nothing of former deployments, and leaves no record.
    if (tracked) co_await running->connection.caller.authorize(services_, project, entry->tool.scope);
    started = co_await runner_.start(id, "mcp:" + name, project, std::move(request), action);
  } catch (const std::exception&) {
    std::string reason = Error::current().message();
    if (const std::string_view key = "Idempotency-Key"; reason.starts_with(key))
      reason.replace(0, key.size(), "operation_id");  // as assistants know it
    throw Refusal(Refusal::invalid_params, reason);
  }
  if (!started) co_return co_await repeat(id);

  if (co_await outcome(until(gone, running->ended.wait()))) {
    if (!tracked && running->only_reads()) running->stop.raise();
    if (!tracked)
      co_return failed({{"operation_id", id},
                        {"error",
                         "Request cancelled; operation may still complete. Inspect project state "
                         "before retrying a mutation"}});
    co_await running->ended.wait();
  }
  if (running->finished) co_return Result{Json::object(), std::move(running->finished)};
  if (!running->failure)
    co_return co_await blocking(
        [&]() -> Result {  // of a tracked one, the action itself still needs its value
          return {tool_result(tracked ? Json(*running->value) : std::move(*running->value))};
        });
  Json error = {{"operation_id", id}, {"error", running->failure->message()}};
  if (entry->tool.group == "functions") error["error_code"] = operations::error_code(*running->failure);
  co_return failed(error);
}

// Of a tracked call that was made before.
Task<Calls::Result> Calls::repeat(const std::string& id) const {
  Json receipt;
  try {
    receipt = co_await blocking([&] { return journal_.get(id); });
  } catch (const std::exception&) {
    throw Refusal(Refusal::internal_error, "Cannot read deployment receipt");
  }
  if (receipt.value("status", "") == "complete") co_return Result{tool_result(receipt.at("result"))};
  co_return failed({{"error", "Deployment already accepted; inspect its operation before retrying"},
                    {"operation_id", id},
                    {"status", receipt.value("status", "")},
                    {"error_code", receipt.value("errorCode", Json())}});
}

Task<Json> Calls::perform(std::shared_ptr<Running> running) const {
  const auto start = std::chrono::steady_clock::now();
  std::optional<Json> value;
  const auto failure = co_await outcome(store(until(running->stop, authorize_and_run(*running)), value));
  services_.manager->installation()->telemetry->request(
      "mcp", failure ? 500 : 200,
      std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  if (failure) throw *failure;
  co_await outcome(blocking([&] {  // only a note
    services_.credentials.transaction(
        [&](auto& database) { oauth::record_success(database, running->connection.caller.credential.id); });
  }));
  co_return std::move(*value);
}

// The credential counts as it is now, not as it was when the request came.
Task<Json> Calls::authorize_and_run(Running& running) const {
  const Tool& tool = running.tool();
  const std::optional<std::string>& bound = running.connection.project;
  Call call = {.services = services_,
               .caller = running.connection.caller,
               .arguments = std::move(running.arguments),
               .project = "",
               .writes = running.writes(),
               .gone = running.gone,
               .more = running.more,
               .opens_pages = running.connection.opens_pages,
               .operation = running.operation,
               .room = std::move(running.connection.room)};
  const std::string member = tool.project.substr(0, tool.project.find('?'));
  auto project = bound ? bound : text_member(call.arguments, member.c_str());
  if (project && member == "project_id") call.arguments[member] = *project;

  // A branch is reached through the project that it was branched from.
  const auto branch = text_member(call.arguments, "branch_id");
  if (branch) {
    const auto parent = co_await blocking([&] { return services_.branches.parent(*branch); });
    if (!parent) throw Error("Branch not found; its branch_id is the id that list_branches gives");
    if (bound && parent != bound) throw Error("Branch is outside this connection project");
    project = parent;
  }
  const oauth::Scope scope = call.writes ? *tool.write_scope : tool.scope;
  if (branch &&
      services_.manager->installation()->registry.has(*branch))  // else only what is known of it can go
    co_await call.caller.authorize(services_, branch, scope);
  call.caller.credential = co_await call.caller.authorize(services_, project, scope);
  call.project = project.value_or("");

  if (tool.hand_on) {
    running.finished = co_await tool.hand_on(call);
    co_return success;
  }
  Json value = co_await tool.run(call);
  if (!tool.asks && schema::violation(tool.output, value))
    throw Error(
        "Operation completed but its MCP result failed contract validation; inspect project state before "
        "retrying");
  co_return value;
}

Task<Calls::Result> Calls::ask(Running& running) const {
  Json value;
  try {
    value = co_await authorize_and_run(running);
  } catch (const std::exception&) {
    throw Refusal(Refusal::invalid_params, Error::current().message());
  }
  co_return Result{value.contains("resultType") ? value : tool_result(value)};
}

}  // namespace kivo::mcp
