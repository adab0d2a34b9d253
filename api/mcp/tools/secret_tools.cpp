// Secrets of functions, which assistants can ask for but never see.
#include "api/mcp/tools/secret_tools.h"

#include <algorithm>

#include "api/mcp/tools/tool.h"
#include "common/async/blocking.h"
#include "common/clock.h"
#include "common/error.h"
#include "core/records/rules.h"

namespace kivo::mcp {
namespace {

// The completed time of a request says only that a value was stored once. This looks whether the
// project's secrets hold that name now, since the secret may have been removed since.
bool is_kept(projects::Manager& manager, const SecretRequest& request) {
  const std::string reference = manager.installation()->registry.get(request.project).credential_ref;
  return manager.installation()->secrets->get(reference).functions.contains(request.name);
}

// The request that this call goes on with, or a new one.
SecretRequest find_request(const Call& call, const std::string& name) {
  SecretRequests& requests = call.services.secret_requests;
  const std::string& principal = call.caller.credential.id;
  // The state is the request id that ask_for() gave out as requestState. Without one, open() finds
  // the request by project, name and credential, or makes it.
  const Json state = call.more.value("requestState", Json());
  const SecretRequest request = state.is_string()
                                    ? requests.get(state)
                                    : requests.open(call.project, name, principal, call.flag("replace"));
  // The id came back from the client, so it may belong to another project, secret or credential.
  if (request.project != call.project || request.name != name || request.principal != principal)
    throw Error("Secret continuation does not match this request");
  // This comes before any result, so an expired request throws here even if its value was stored.
  authorize(call.services, request);
  if (!request.completed || is_kept(*call.services.manager, request)) return request;
  // A client that continues a certain request is told that its secret has gone. A call without
  // state goes on to a new request instead.
  if (state.is_string()) throw Error("Secret was removed; start a new secret request");
  // Must come before open(), which would otherwise give the same completed request again.
  requests.reported(request.id);
  return requests.open(call.project, name, principal, true);
}

// What the person answered, if he was asked: "accept", "decline" or "cancel".
std::string read_answer(const Call& call) {
  // No responses means a first call, or a repeated one from a client that was only given an
  // address.
  const Json answers = call.more.value("inputResponses", Json());
  if (answers.is_null()) return "";
  const Json answer = json::member(answers, "secret");
  const Json action = json::member(answer, "action");
  if (action != "accept" && action != "decline" && action != "cancel")
    throw Error("Invalid secret continuation response");
  return action;
}

Json ask_for(const SecretRequest& request, const std::string& address, bool opens_pages) {
  if (!opens_pages)
    return {{"name", request.name},
            {"stored", false},
            {"status", "Open " + address +
                           " to enter the secret, then call this tool again. Never ask the user to enter the "
                           "value in the agent conversation."}};
  // The next call brings both parts back: find_request() reads requestState, and read_answer()
  // looks for the answer under the same key "secret".
  return {{"resultType", "input_required"},
          {"requestState", request.id},
          {"inputRequests",
           {{"secret",
             {{"method", "elicitation/create"},
              {"params",
               {{"mode", "url"},
                {"url", address},
                {"elicitationId", request.id},
                {"message", "Enter the value for " + request.name +
                                " in Kivo Desktop App. The value never passes through the agent."}}}}}}}};
}

// Doesn't wait for the person. Each call finds the request, reports how it stands and returns; the
// value is stored elsewhere in the meantime, and a later call sees it as completed.
Task<Json> create_edge_function_secret(Call& call) {
  const std::string name = call.text("name");
  records::validate_new_function_secret(name, "any");
  SecretRequests& requests = call.services.secret_requests;
  // Read first, so that a malformed answer throws before a request is opened.
  const std::string answer = read_answer(call);
  co_return co_await blocking([&]() -> Json {
    const SecretRequest request = find_request(call, name);
    // Tested before the answer: if the value was stored, a late "cancel" still reports it as
    // stored.
    if (request.completed) {
      requests.reported(request.id);
      // The age is never negative: if the clock was set back from 1000 to 990 after completion, it
      // gives 0, not -10.
      return {{"name", name},
              {"stored", true},
              {"updated_seconds_ago",
               std::max<std::int64_t>(0, std::int64_t(unix_seconds()) - request.completed)}};
    }
    // "accept" isn't proof of a stored value. Like no answer, it falls through and asks again with
    // the same request.
    if (answer == "decline" || answer == "cancel") {
      requests.cancel(request.id);
      return {{"name", name}, {"stored", false}, {"status", "Secret entry cancelled"}};
    }
    return ask_for(request, call.services.pages + "/recovery?mcpSecret=" + request.id, call.opens_pages);
  });
}

}  // namespace

// Reads the credentials afresh each time, so a credential that was revoked, has expired or has
// lost its scope since the request was opened fails here. A request whose expiry equals the
// current second has already expired.
void authorize(const Services& services, const SecretRequest& request) {
  if (request.expires <= std::int64_t(unix_seconds())) throw Error("Secret request expired");
  const auto known = services.credentials.transaction(oauth::list_credentials);
  const auto credential =
      std::ranges::find_if(known, [&](const auto& each) { return each.id == request.principal; });
  if (credential == known.end()) throw Error("Agent credential no longer exists");
  if (credential->revoked || credential->expires_at <= unix_seconds() ||
      !credential->grant.allows(Scope::functions_write))
    throw Error("Agent no longer has access to this project");
  reached_project(services, credential->grant, request.project);
}

// All members of the output are optional because the results differ: a stored secret has
// updated_seconds_ago, the others have a status. The input_required result fits none of this,
// which is why the tool sets asks.
std::vector<Tool> secret_tools() {
  return {
      {.name = "create_edge_function_secret",
       .title = "Ask for a function secret",
       .group = "functions",
       .scope = Scope::functions_write,
       .hints = {.idempotent = true},
       .description =
           "Ask the user for a secret that the project's functions get under this name. The user types it "
           "into a page of Kivo Desktop App, and it never passes through the conversation. Set replace to "
           "get a new value for a secret that is there.",
       .input = schema::object({{"name", schema::text()}, {"replace?", schema::boolean()}}),
       .output = schema::object({{"name?", schema::text()},
                                 {"stored?", schema::boolean()},
                                 {"updated_seconds_ago?", schema::integer(0)},
                                 {"status?", schema::text()}}),
       .run = create_edge_function_secret,
       .asks = true}};
}

}  // namespace kivo::mcp
