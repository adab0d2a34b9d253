// Accounts: who people are, and how they prove it.
#include "common/text_file.h"
#include "guests/auth/calls.h"
#include "guests/auth/links.h"
#include "guests/auth/post.h"
#include "guests/auth/providers.h"
#include "guests/auth/sessions.h"
#include "guests/lib/system.h"

// The tables of accounts, made where they are missing. Older ones and their rows stay as they are.
KIVO_TEXT_FILE(schema_sql, "guests/auth/schema.sql");

namespace kivo::guests::auth {
namespace {

// What a call has to show before its body is read: nothing, the token of a signed-in account
// (identify_account()), or one whose role is `service_role` (is_service()). handle() has a test
// for each of the latter two only, so a new value here lets everybody in until it gets its own.
enum class Who { anybody, account, service };

// A call, the members that its body may have, and its parameters.
struct Route {
  std::string_view method, path;
  Who who;
  // Names parted by spaces; `*` takes whatever comes. A `{` or `*` in `members` also raises the
  // limit of the body in read_body(). With "" for `parameters`, only `apikey` may come.
  std::string_view members, parameters;
  Task<> (*answer)(Call&);
};

Task<> tell_health(Call& call) {
  call.answer(json::object({{"name", "auth"}, {"version", "1"}, {"description", "Accounts of a project"}}));
  co_return;
}

Task<> tell_settings(Call& call) {
  const Settings& settings = call.service.settings;
  // This object stays open: the loop adds a member for each provider that is known, `false` for
  // those without settings, and the brace comes at the end.
  std::string external = R"({"email":true,"phone":false)";
  for (const Provider& provider : all_providers())
    external += "," + json::quoted(provider.name) + ":" +
                (settings.providers.contains(std::string(provider.name)) ? "true" : "false");
  call.answer(json::object({{"external", json::Source(external + "}")},
                            {"disable_signup", !settings.sign_up},
                            {"mailer_autoconfirm", settings.trusts_addresses},
                            {"phone_autoconfirm", false}}));
  co_return;
}

// Joined to the literals next to it, so the space before it matters: without it, `data{ ` and
// `code_challenge` would become one name.
#define CHALLENGE "code_challenge code_challenge_method"
#define PERSON "email password email_confirm? user_metadata{ app_metadata{ role ban_duration"
// handle() takes the first row that fits both path and method. HEAD needs a row of its own, since
// methods are compared as they are.
constexpr Route routes[] = {
    {"GET", "/health", Who::anybody, "", "", tell_health},
    {"GET", "/settings", Who::anybody, "", "", tell_settings},
    {"POST", "/signup", Who::anybody, "email password data{ " CHALLENGE, "redirect_to", sign_up},
    {"POST", "/token", Who::anybody, "email password refresh_token auth_code code_verifier", "grant_type",
     sign_in},
    {"POST", "/otp", Who::anybody, "email create_user? data{ " CHALLENGE, "redirect_to", send_sign_in},
    {"POST", "/magiclink", Who::anybody, "email data{ " CHALLENGE, "redirect_to", send_sign_in},
    {"POST", "/recover", Who::anybody, "email " CHALLENGE, "redirect_to", send_recovery},
    {"POST", "/resend", Who::anybody, "type email", "redirect_to", send_again},
    {"GET", "/verify", Who::anybody, "", "token type redirect_to opened own", verify_by_link},
    {"HEAD", "/verify", Who::anybody, "", "token type redirect_to opened own", verify_by_link},
    {"POST", "/verify", Who::anybody, "type email token token_hash", "redirect_to", verify_by_code},
    {"GET", "/authorize", Who::anybody, "", "provider redirect_to scopes connection organization " CHALLENGE,
     go_to_provider},
    {"GET", "/callback", Who::anybody, "", "*", come_from_provider},
    {"POST", "/callback", Who::anybody, "*", "*", come_from_provider},
    {"GET", "/user", Who::account, "", "", show_account},
    {"PUT", "/user", Who::account, "email password data{", "redirect_to", change_account},
    {"POST", "/logout", Who::account, "", "scope", sign_out},
    {"POST", "/factors", Who::account, "factor_type friendly_name issuer", "", add_factor},
    {"POST", "/factors/*/challenge", Who::account, "", "", challenge_factor},
    {"POST", "/factors/*/verify", Who::account, "challenge_id code", "", verify_factor},
    {"DELETE", "/factors/*", Who::account, "", "", remove_factor},
    {"GET", "/admin/users", Who::service, "", "page per_page", list_people},
    {"POST", "/admin/users", Who::service, PERSON " id", "", create_person},
    {"GET", "/admin/users/*", Who::service, "", "", get_person},
    {"PUT", "/admin/users/*", Who::service, PERSON, "", change_person},
    {"DELETE", "/admin/users/*", Who::service, "should_soft_delete?", "", delete_person},
    {"POST", "/invite", Who::service, "email data{", "redirect_to", invite_person},
    {"POST", "/admin/generate_link", Who::service, "type email password data{ new_email redirect_to",
     "redirect_to", generate_link},
    {"GET", "/admin/users/*/factors", Who::service, "", "", list_factors},
    {"DELETE", "/admin/users/*/factors/*", Who::service, "", "", delete_factor},
};
#undef CHALLENGE
#undef PERSON

// Whether the path fits, and what stands in its gaps.
bool fits_path(std::string_view pattern, std::string_view path, std::vector<std::string>& places) {
  places.clear();
  while (!pattern.empty() && !path.empty()) {
    const std::string_view wanted = cut(pattern, '/'), part = cut(path, '/');
    if (const auto id = wanted == "*" ? read_id(part) : std::nullopt)
      places.push_back(*id);
    else if (wanted != part)
      return false;
  }
  return pattern.empty() && path.empty();
}

// Refuses by the first name that the route doesn't list, and has then answered already: the caller
// just stops. `apikey` may come with any call.
bool knows_parameters(const Call& call, std::string_view known) {
  for (const auto& [name, value] : call.parameters)
    if (known != "*" && name != "apikey" && !is_among(name, known)) {
      call.refuse("validation_failed", "Unknown parameter: " + name);
      return false;
    }
  return true;
}

// As with the other checks, false means that the refusal is written. A missing header is told
// apart from a bad token, and the role counts only once identify() has nothing against the token.
bool is_service(const Call& call) {
  if (!call.request.headers.find("authorization")) {
    call.refuse("no_authorization", "This needs the service key");
    return false;
  }
  const Identity identity = identify(call.request, call.service.settings.secret);
  if (!identity.refusal.empty())
    call.refuse("bad_jwt", identity.refusal);
  else if (identity.caller.role != "service_role")
    call.refuse("not_admin", "This needs the service key");
  else
    return true;
  return false;
}

// Many people may wait for their turn at a time, and each keeps his body. Only objects in it can be long.
Task<bool> read_body(Call& call, std::string_view members) {
  // `email code_challenge code_challenge_method` has neither sign, so 8 << 10 = 8192 bytes are the
  // most; `email data{` may have 64 << 10 = 65536.
  auto text = co_await call.request.text(members.find_first_of("{*") == members.npos ? 8 << 10 : 64 << 10);
  if (!text) {
    call.refuse("bad_json", "The body didn't arrive, or is too long", call.request.trouble());
    co_return false;
  }
  // Moved before it is parsed, so that what is read comes from text that lasts as long as the
  // call, not from a local that ends here.
  call.source = std::move(*text);
  // With `*` the body stays as raw text in call.source, for the answer to read by itself. An empty
  // body passes without a look at its members, so answers have to cope with absent ones.
  if (members == "*" || call.source.empty()) co_return true;
  std::string trouble;
  const auto read = Json::read(call.source, &trouble);
  if (!read || !read->is_object()) {
    call.refuse("bad_json", trouble.empty() ? "The body has to be a JSON object" : "The body " + trouble);
    co_return false;
  }
  call.body = *read;
  co_return knows_members(call, members);
}

// Goes from cheap to costly: path and method, parameters, caller, body, and then the answer. Every
// step that fails has answered already, so nothing may be written after it.
Task<> handle(Service& service, Request& request, Response& response) {
  Call call{service, request, response};
  const Route* route = nullptr;
  bool known = false;
  // `known` parts the two failures. DELETE on `/health` fits a path but no row, and gets
  // method_not_allowed; an unheard-of path gets not_found. The loop has to stop at its match, as
  // another fits_path() would empty call.places.
  for (const Route& one : routes) {
    if (!fits_path(one.path, request.path, call.places)) continue;
    known = true;
    if (one.method != request.method) continue;
    route = &one;
    break;
  }
  if (!known) co_return call.refuse("not_found", "There is no such address");
  if (!route) co_return call.refuse("method_not_allowed", "This address has no such method");
  auto parameters = read_parameters(request.query);
  if (!parameters) co_return call.refuse("validation_failed", "The parameters aren't well formed");
  call.parameters = std::move(*parameters);
  if (!knows_parameters(call, route->parameters)) co_return;
  // Comes before read_body(), so that nobody without the right key or token has a body read and
  // kept for him.
  if (route->who == Who::service && !is_service(call)) co_return;
  if (route->who == Who::account && !co_await identify_account(call)) co_return;
  if (!co_await read_body(call, route->members)) co_return;
  co_await route->answer(call);
  // A call that ends in a failure uses up none of the limits named in call.counted. A limit that
  // shall count failures too must not be noted there.
  if (response.status >= 400)
    for (const std::string& name : call.counted) service.limits.give_back(name);
}

Task<int> serve_accounts(Service& service) {
  // Has to be done before the two below, which may need the tables. keep_promises() is started and
  // not awaited, so it runs beside the serving.
  co_await service.database.make_missing(schema_sql);
  start(keep_promises(service));
  co_return co_await serve({sys::given_listener(0)}, [&](Request& request, Response& response) {
    return handle(service, request, response);
  });
}

}  // namespace
}  // namespace kivo::guests::auth

int main(int count, char** arguments) {
  using namespace kivo::guests;
  // Static, since the calls and keep_promises() hold it by reference for as long as the process
  // runs. The settings are read for `migrate` too, which takes its login from them and ends
  // without serving.
  static auth::Service service{auth::read_settings()};
  if (count > 1 && std::string_view(arguments[1]) == "migrate")
    return run(migrate(service.settings.login, schema_sql), 1);
  return run(auth::serve_accounts(service));
}
