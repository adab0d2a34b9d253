// A project's edge functions: what they are, how they come and go, and how far a deployment is.
#include "api/mcp/tools/debugging_tools.h"
#include "api/mcp/tools/tool.h"
#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/clock.h"
#include "common/failures.h"
#include "core/projects/functions.h"

namespace kivo::mcp {
namespace {

using namespace nlohmann::literals;
using projects::Requester;

// The kind by which find_deployment knows a deployment in the journal. An operation recorded under
// another kind can be neither followed nor cancelled by the tools below.
constexpr const char* deployment_kind = "mcp:deploy_edge_function";

// Work goes on as long as the assistant may change functions, and nobody has cancelled it.
Requester requester_of(Call& call) {
  // The signal belongs to the operation of this very call. In cancel_edge_function_operation that
  // is the cancelling call, not the deployment that it names.
  const Signal cancelled = call.operation.runner->cancelled(call.operation.id);
  // The services are held by reference and must outlive the Requester; caller, project and signal
  // are copies. The lambda is a coroutine whose captures live in the lambda itself, so the
  // Requester has to stay alive until a check that it began has ended.
  const auto check = [&services = call.services, caller = call.caller, project = call.project,
                      cancelled]() -> Task<> {
    // Cancellation is looked at first, so a cancelled operation ends as operation_cancelled even
    // where the authorization has gone as well.
    if (cancelled.raised()) throw named_error("operation_cancelled");
    try {
      // Asked again at each check, because a grant that held when the call began may have been
      // withdrawn while the work went on.
      co_await caller.authorize(services, project, Scope::functions_write);
    } catch (const std::exception&) {
      // Whatever the reason for which authorize throws, the work ends with this one code.
      throw Error::because(sentence_of("mcp_authorization_expired"), "mcp_authorization_expired");
    }
  };
  return {check, call.operation.report};
}

Task<Json> list_edge_functions(Call& call) {
  const auto reading = co_await call.services.manager->read(call.project);
  // The lambda may hold call by reference, as this coroutine stays suspended, with its frame
  // alive, until the list is there.
  co_return Json{{"functions",
                  co_await blocking([&] { return call.services.manager->functions(call.project).list(); })}};
}

Task<http::Body> get_edge_function(Call& call) {
  const auto reading = co_await call.services.manager->read(call.project);
  // The text is handed on as read_function wrote it, not built here as Json. It has to fit
  // with_files in function_tools, hence the name source_hash for the hash.
  auto function =
      co_await projects::read_function(*call.services.manager, call.project, call.text("function_slug"),
                                       {.file = {}, .called = "source_hash", .result = clerk::ToolResult()});
  co_return std::move(function.text);
}

// The version that the assistant means to replace. Where it doesn't say, that is the current one: whoever
// changes it meanwhile keeps his.
Task<std::string> expected_version(const Call& call) {
  // Left out, the hash is read now, before the deployment starts, so that a change made during the
  // preparation can still be told from the version seen here.
  if (!call.arguments.contains("expected_source_hash"))
    co_return co_await projects::function_hash(*call.services.manager, call.project, call.text("name"));
  // The constant operator[] of nlohmann::json needs the key to be there, which the test above
  // ensures.
  const Json& hash = call.arguments["expected_source_hash"];
  // A given null stands for no_function: the assistant expects that the name isn't taken yet. So
  // null and a missing field differ: null asks for a new function, a missing field takes the
  // version that is there.
  co_return hash.is_string() ? hash.get<std::string>() : projects::no_function;
}

// Throws unless the runtime is ready. Both callers run it within blocking, and
// configure_edge_functions needs it only for switching on.
void require_addon(const Call& call) {
  if (!call.services.manager->addon().ready())
    throw named_error("addon_required",
                      ": the runtime of edge functions isn't installed; ask the user to switch them on in "
                      "the project's Studio, under Edge Functions");
}

// Checks that functions can run, settles which version may be replaced, makes the upload from the
// arguments and has it deployed. After a failure it looks for the cause in what the program
// printed, since the failure itself may say too little.
Task<Json> deploy_edge_function(Call& call) {
  co_await blocking([&] {
    // The runtime comes before the project's switch, because configure_edge_functions would refuse
    // to enable functions without it. Both failures have the code addon_required and differ in the
    // way out that they tell.
    require_addon(call);
    if (!call.services.manager->runs_functions(call.project))
      throw named_error("addon_required",
                        ": enable functions for this project first, by configure_edge_functions");
  });
  // Has to come before deploy_function, which gets it as the version that may be replaced.
  const std::string expected = co_await expected_version(call);
  // The order matters: the files are moved out first, so that the copy of the arguments doesn't
  // duplicate all the sources. From here on call.arguments has no files, and the code below reads
  // only its other fields.
  Json files = std::move(call.arguments["files"]), upload = call.arguments;
  upload["files"] = std::move(files);
  // These fields steer the call and don't describe the function. What stays is name, files, the
  // paths and verify_jwt; erasing a key that isn't there does nothing.
  for (const char* ours : {"project_id", "operation_id", "expected_source_hash"}) upload.erase(ours);
  // The same default that the tool's description promises and that the advice for
  // entrypoint_missing repeats.
  if (!upload.contains("entrypoint_path")) upload["entrypoint_path"] = "index.ts";
  // Taken before the deployment, in microseconds, so that last_words looks only at what was
  // printed since this attempt began and not at an earlier one.
  const auto start = std::int64_t(unix_microseconds());
  Requester requester = requester_of(call);
  // The room moves from the call to the requester, and with it into deploy_function; call.room
  // isn't to be used afterwards.
  requester.room = std::move(call.room);
  std::optional<Json> function;
  // The failure is kept as a value rather than caught, because C++ allows no co_await in a catch
  // handler and last_words has to be awaited below. Without a failure, store has put the result
  // into function.
  const auto failure =
      co_await outcome(store(projects::deploy_function(call.services.manager, call.project, std::move(upload),
                                                       expected, std::move(requester)),
                             function));
  if (failure) {
    // These two codes are thrown anew with words that fit this tool, and need no look at the logs.
    // To function_changed, run_with_advice then adds where the current hash is found.
    if (failure->code() == "function_changed")
      throw named_error("function_changed", "; its source_hash isn't the expected one");
    if (failure->code() == "function_paths")
      throw named_error(
          "function_paths",
          ": files that functions share lie beside the entrypoint, too, such as _shared/cors.ts");
    // A failure with a single link in its chain is taken to explain itself, except for
    // no_dependencies. So a chain of two leads to the logs, and so does no_dependencies alone,
    // while any other single failure goes out as it is.
    const bool says_all = failure->chain().size() == 1 && failure->code() != "no_dependencies";
    const std::string reason =
        says_all ? "" : co_await last_words(call.services, call.project, call.text("name"), start);
    // Nothing was printed, or nothing was asked for: the failure leaves unchanged.
    if (reason.empty()) throw *failure;
    // The hint about import maps is given only where the call named none and the program's words
    // have this phrase. With a map given, the advice to name one would mislead.
    const bool lacks_map =
        !call.arguments.contains("import_map_path") && reason.find("\" not a dependency") != reason.npos;
    // The first failure is thrown within the wider text, so that the assistant reads the message,
    // the program's last words and perhaps the hint together.
    within(failure->message() + "." + reason +
               (lacks_map ? "\nName a file with imports by import_map_path, or write npm: before the package."
                          : ""),
           [&] { throw *failure; });
  }
  (*function)["operation_id"] = call.operation.id;
  // The schema called deployed is the summary and operation_id, which is why the id is added to
  // what deploy_function gave. With it the assistant can ask get_edge_function_operation about
  // this deployment.
  co_return *function;
}

// Unlike a deployment, a deletion has no default for the hash: the input schema requires it, so
// nobody deletes a version that he hasn't named. The requester lets the work stop when it's
// cancelled or the grant is gone.
Task<Json> delete_edge_function(Call& call) {
  co_await projects::delete_function(call.services.manager, call.project, call.text("function_slug"),
                                     call.text("expected_source_hash"), requester_of(call));
  co_return Json{{"deleted", true}};
}

// Gathers what the assistant needs before it deploys or configures, all in one blocking step. It
// changes nothing and, unlike deploy_edge_function, doesn't fail where the runtime isn't ready,
// but says so.
Task<Json> get_edge_function_status(Call& call) {
  projects::Manager& manager = *call.services.manager;
  co_return co_await blocking([&]() -> Json {
    const bool supported = manager.can_run_functions();
    const Json addon = manager.addon().status(supported);
    const functions::Settings settings = manager.functions(call.project).settings();
    const auto project = manager.get(call.project);
    // There may be no route for the hostname, so runtime_active tests it first. It's true only for
    // a route with a runtime, with functions ready and without probes; a project can thus be
    // enabled and still not active.
    const auto route = manager.routes().find(project.hostname);
    // The two revisions aren't interchangeable: configure_edge_functions expects
    // settings_revision, while list_edge_function_secrets gives the configuration's revision for
    // deleting a secret.
    return {{"engine_supported", supported},
            {"addon_state", addon["state"]},
            {"runtime_ready", addon["ready"]},
            {"enabled", settings.enabled},
            {"runtime_active", route && route->runtime && route->functions_ready && !route->probes},
            {"settings_revision", settings.revision},
            {"configuration_revision", project.configuration_revision},
            {"project_state", record::to_json(project.state)},
            {"artifact_id", addon["artifactId"]},
            {"download_bytes", addon["downloadBytes"]},
            {"installation_instructions",
             "An administrator installs the optional runtime in Studio > Edge Functions or with the headless "
             "functions-runtime-import command. MCP project grants cannot install or remove "
             "installation-wide runtimes."}};
  });
}

Task<Json> configure_edge_functions(Call& call) {
  // Only switching on needs the runtime, so functions can be switched off where it isn't ready.
  if (call.flag("enabled")) co_await blocking([&] { require_addon(call); });
  // The revision that the assistant has read goes along, so that settings changed since then can
  // be told. The saved settings are the answer, with the new revision for a next call.
  co_return record::to_json(co_await projects::save_function_settings(
      call.services.manager, call.project, call.flag("enabled"),
      call.arguments.at("expected_revision").get<std::uint64_t>(), requester_of(call)));
}

Task<Json> list_edge_function_secrets(Call& call) {
  co_return co_await blocking([&]() -> Json {
    // The registry's entry gives both the revision and the reference under which the secrets are
    // kept, so one look at the project serves for both.
    const auto project = call.services.manager->installation()->registry.get(call.project);
    Json names = Json::array();
    // The values are at hand here, but only the names go into the answer. Keep it so: the tool
    // needs no more than functions_read and promises never to return a value.
    for (const auto& [name, value] :
         call.services.manager->installation()->secrets->get(project.credential_ref).functions)
      names.push_back(name);
    return {{"names", names}, {"revision", project.configuration_revision}};
  });
}

Task<Json> delete_edge_function_secret(Call& call) {
  // Deleting is saving with {} in place of a value. The expected revision is the one from
  // list_edge_function_secrets, not the settings_revision.
  co_await projects::save_function_secret(call.services.manager, call.project, call.text("name"), {},
                                          call.arguments.at("expected_revision").get<std::uint64_t>(),
                                          requester_of(call));
  co_return Json{{"deleted", true}};
}

// A deployment that an assistant has begun in this project, as the journal has it.
Json find_deployment(const Call& call) {
  // The only way by which the two operation tools reach the journal, so the test for project and
  // kind holds for both of them.
  const std::string id = call.text("operation_id");
  const Json operation = call.operation.journal->get(id);
  // A missing field reads as null, which equals neither text, so an incomplete entry is refused
  // too. Both cases give the same message, which doesn't tell whether the id exists in another
  // project.
  if (operation.value("projectId", Json()) != call.project ||
      operation.value("kind", Json()) != deployment_kind)
    throw Error("Function operation is outside this project or is not an MCP deployment");
  // Turns the journal's names into those of the tools, such as errorCode into error_code. What the
  // entry lacks becomes null, and the output schema allows that.
  return {{"operation_id", id},
          {"status", operation.value("status", Json())},
          {"phase", operation.value("phase", Json())},
          {"error_code", operation.value("errorCode", Json())},
          {"result", operation.value("result", Json())}};
}

Task<Json> get_edge_function_operation(Call& call) {
  co_return co_await blocking([&] { return find_deployment(call); });
}

Task<Json> cancel_edge_function_operation(Call& call) {
  // Comes before the cancelling, because cancel takes just an id: here it's made sure that the id
  // is a deployment of this project.
  const Json deployment = co_await blocking([&] { return find_deployment(call); });
  // Authorizes once more for functions_write right before the effect. The temporary Requester
  // lives until the end of this statement, and thus as long as the check that is awaited.
  co_await requester_of(call).check();
  call.operation.runner->cancel(call.text("operation_id"));
  // This is the state as read before the cancelling, so its status may still be that of a
  // deployment under way. How it ended is for get_edge_function_operation to tell.
  co_return deployment;
}

// With the way on where a call has failed for want of something that another tool tells.
template <class Result>
Task<Result> run_with_advice(std::function<Task<Result>(Call&)> run, Call& call) {
  // The coroutine owns its copy of run, so it doesn't matter when the wrapper that began it goes;
  // call is a reference and must outlive the task. Each entry pairs the code of a failure with the
  // words added to it.
  constexpr struct {
    FailureName failure;
    const char* way;
  } advice[] = {{"function_not_found", "list_edge_functions shows those that there are"},
                {"function_changed", "get_edge_function gives the current source_hash"},
                {"function_settings_changed", "get_edge_function_status gives the current settings_revision"},
                {"entrypoint_missing",
                 "entrypoint_path is the name of one of the files, and index.ts where it's left out"}};
  std::optional<Result> value;
  const auto failure = co_await outcome(store(run(call), value));
  if (!failure) co_return std::move(*value);
  // For instance, a function_not_found with the message "No such function" becomes "No such
  // function: list_edge_functions shows those that there are". The first failure is thrown inside
  // within, not replaced.
  for (const auto& [known, way] : advice)
    if (failure->code() == known->name) within(failure->message() + ": " + way, [&] { throw *failure; });
  // A failure without advice goes on as it came.
  throw *failure;
}

}  // namespace

// Builds the schemas that several tools share, then the list of tools, and last puts
// run_with_advice around each handler. A tool added to the list gets the advice without doing
// anything for it.
std::vector<Tool> function_tools() {
  // A hash is exactly 64 lowercase hexadecimal digits. Only deploy_edge_function also takes null,
  // by nullable around this schema.
  const Json text = schema::text(), hash = {{"type", "string"}, {"pattern", "^[a-f0-9]{64}$"}};
  // Reading and deploying share this shape, so the files that get_edge_function gives can be
  // changed and sent back as they are.
  const Json file = schema::object({{"name", text}, {"content", text}});
  // A question mark at the end of a name marks a field that may be missing, here import_map_path.
  const Json summary = schema::object({{"id", schema::anything()},
                                       {"slug", text},
                                       {"name", text},
                                       {"status", text},
                                       {"version", schema::integer(0)},
                                       {"created_at", schema::anything()},
                                       {"updated_at", schema::integer(0)},
                                       {"verify_jwt", schema::boolean()},
                                       {"entrypoint_path", text},
                                       {"import_map", schema::boolean()},
                                       {"import_map_path?", text}});
  // Copies, so that the fields added next don't show up in the summary that list_edge_functions
  // uses.
  Json with_files = summary, deployed = summary;
  schema::add(with_files, "files", schema::list(file));
  schema::add(with_files, "source_hash", hash);
  schema::add(deployed, "operation_id", schema::uuid());
  // Nullable, since find_deployment gives null for what the journal's entry lacks.
  const Json operation = schema::object({{"operation_id", schema::uuid()},
                                         {"status", schema::nullable(text)},
                                         {"phase", schema::nullable(text)},
                                         {"error_code", schema::nullable(text)},
                                         {"result", schema::anything()}});
  // The lower bound 0 matters for the inputs: expected_revision is read as an unsigned number. The
  // same schema serves for download_bytes.
  const Json revision = schema::integer(0), deleted = schema::object({{"deleted", schema::boolean()}});
  // Each tool sets either run, which gives Json, or hand_on, which gives a finished body; the loop
  // at the end relies on that. Only the deployment is tracked, and it alone takes an operation_id
  // of the caller's choice.
  std::vector<Tool> tools = {
      {.name = "list_edge_functions",
       .title = "List edge functions",
       .group = "functions",
       .scope = Scope::functions_read,
       .hints = reads,
       .description = "List the project's edge functions, without their source.",
       .output = schema::object({{"functions", schema::list(summary)}}),
       .run = list_edge_functions},
      {.name = "get_edge_function",
       .title = "Read an edge function",
       .group = "functions",
       .scope = Scope::functions_read,
       .hints = reads,
       .description = "Read an edge function with its files, and the source_hash by which this version is "
                      "known to later changes.",
       .input = schema::object({{"function_slug", text}}),
       .output = with_files,
       .hand_on = get_edge_function},
      {.name = "deploy_edge_function",
       .title = "Deploy an edge function",
       .group = "functions",
       .scope = Scope::functions_write,
       .hints = {.destructive = true},
       .description = "Create or replace a local TypeScript function using the installed Deno addon. Check "
                      "get_edge_function_status and enable the project first. Dependency preparation is "
                      "bounded and runs before activation; deployment restarts the affected project and "
                      "briefly interrupts its database/API connections. JWT defaults to true. "
                      "entrypoint_path defaults to index.ts. Supply import_map_path for import mappings; "
                      "arbitrary deno.json runtime options are not applied. Use operation_id for safe "
                      "retries, progress and cancellation. WebSockets and native npm addons are unsupported.",
       .input = schema::object(
           {{"name", text},
            {"files",
             schema::described(
                 schema::list(file),
                 "The entrypoint calls Deno.serve or exports a fetch handler by default. In Deno.env "
                 "it finds the project's secrets, VOVERAZE_URL, VOVERAZE_ANON_KEY, "
                 "VOVERAZE_SERVICE_ROLE_KEY and VOVERAZE_DB_URL. It's called at "
                 "/functions/v1/ and its name, behind the project's URL.")},
            {"entrypoint_path?", text},
            {"import_map_path?", text},
            {"verify_jwt?", schema::boolean()},
            {"expected_source_hash?",
             schema::described(
                 schema::nullable(hash),
                 "Source hash from get_edge_function; null requires a new name. If omitted, the current "
                 "source is captured before preparation to reject concurrent changes.")},
            {"operation_id?",
             schema::described(
                 schema::uuid(),
                 "Optional caller-generated UUID for retry, progress inspection and explicit cancellation. "
                 "Reuse only for the identical request with the same credential.")}}),
       .output = deployed,
       .run = deploy_edge_function,
       .tracked = true},
      {.name = "delete_edge_function",
       .title = "Delete an edge function",
       .group = "functions",
       .scope = Scope::functions_write,
       .hints = {.destructive = true},
       .description = "Delete a local Edge Function using source_hash from get_edge_function. Restarts the "
                      "affected running project. Preserves the previous deployment if cancelled or "
                      "authorization is revoked before commit.",
       .input = schema::object({{"function_slug", text}, {"expected_source_hash", hash}}),
       .output = deleted,
       .run = delete_edge_function},
      {.name = "get_edge_function_status",
       .title = "See whether edge functions run",
       .group = "functions",
       .scope = Scope::functions_read,
       .hints = reads,
       .description = "Inspect local runtime readiness, project enablement and revisions. Runtime "
                      "installation is an administrator action in Studio; MCP never downloads it implicitly.",
       .output = schema::object({{"engine_supported", schema::boolean()},
                                 {"addon_state", text},
                                 {"runtime_ready", schema::boolean()},
                                 {"enabled", schema::boolean()},
                                 {"runtime_active", schema::boolean()},
                                 {"settings_revision", revision},
                                 {"configuration_revision", revision},
                                 {"project_state", text},
                                 {"artifact_id", text},
                                 {"download_bytes", revision},
                                 {"installation_instructions", text}}),
       .run = get_edge_function_status},
      {.name = "configure_edge_functions",
       .title = "Switch edge functions on or off",
       .group = "functions",
       .scope = Scope::functions_write,
       .hints = {.destructive = true},
       .description = "Enable, disable, or activate the installed function runtime for this project. "
                      "Requires the current settings revision. Restarts a running project and briefly "
                      "interrupts its database/API connections.",
       .input = schema::object(
           {{"enabled", schema::boolean()},
            {"expected_revision",
             schema::described(revision, "The settings_revision from get_edge_function_status.")}}),
       .output = schema::object(
           {{"enabled", schema::boolean()}, {"revision", revision}, {"artifactId", schema::nullable(text)}}),
       .run = configure_edge_functions},
      {.name = "list_edge_function_secrets",
       .title = "List function secrets",
       .group = "functions",
       .scope = Scope::functions_read,
       .hints = reads,
       .description = "List function secret names and configuration revision. Never returns secret values.",
       .output = schema::object({{"names", schema::list(text)}, {"revision", revision}}),
       .run = list_edge_function_secrets},
      {.name = "delete_edge_function_secret",
       .title = "Delete a function secret",
       .group = "functions",
       .scope = Scope::functions_write,
       .hints = {.destructive = true},
       .description = "Delete a function secret using the current configuration revision. Restarts the "
                      "affected running project to discard stale environments and snapshots.",
       .input =
           schema::object({{"name", text},
                           {"expected_revision",
                            schema::described(revision, "The revision from list_edge_function_secrets.")}}),
       .output = deleted,
       .run = delete_edge_function_secret},
      {.name = "get_edge_function_operation",
       .title = "Follow a deployment",
       .group = "functions",
       .scope = Scope::functions_read,
       .hints = reads,
       .description = "Inspect an MCP function deployment by its operation_id, including durable progress "
                      "and completion. Only operations for this authorized project are accessible.",
       .input = schema::object({{"operation_id", schema::uuid()}}),
       .output = operation,
       .run = get_edge_function_operation},
      {.name = "cancel_edge_function_operation",
       .title = "Cancel a deployment",
       .group = "functions",
       .scope = Scope::functions_write,
       .hints = {.destructive = true, .idempotent = true},
       .description = "Request cancellation of an MCP function deployment by operation_id. Poll "
                      "get_edge_function_operation until it settles; cancellation before commit rolls back "
                      "to the prior deployment.",
       .input = schema::object({{"operation_id", schema::uuid()}}),
       .output = operation,
       .run = cancel_edge_function_operation},
  };
  // The old handler is copied into the lambda before the assignment replaces it. Captured by
  // reference, the wrapper would end up calling itself. A tool without run is taken to have
  // hand_on.
  for (Tool& tool : tools)
    if (tool.run)
      tool.run = [run = tool.run](Call& call) { return run_with_advice(run, call); };
    else
      tool.hand_on = [run = tool.hand_on](Call& call) { return run_with_advice(run, call); };
  return tools;
}

}  // namespace kivo::mcp
