// Assistants: the server that they connect to, their connections and credentials, and the questions that they
// have for a person.
#include "api/admin/answers.h"
#include "api/admin/app.h"
#include "api/mcp/server.h"
#include "api/mcp/tools/notebooks.h"
#include "api/mcp/tools/secret_tools.h"
#include "api/oauth/consent.h"
#include "common/async/blocking.h"
#include "common/failures.h"
#include "core/records/rules.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;

// Handlers use this store inside blocking() and inside one transaction, so that what they read and
// what they write belong together.
oauth::Store& store(App& app) { return app.assistants.services().credentials; }

// -------------------------------------------------------------------------------------- The server

// The groups of tools that each right opens.
Json rights(const mcp::Server& server) {
  // Keyed by the JSON spelling of the scope, the same one that grants use.
  Json rights = Json::object();
  for (const auto& [scope, groups] : server.toolbox().groups())
    rights[record::to_json(scope).get<std::string>()] = groups;
  return rights;
}

Response show(const mcp::Server& server) {
  // Taken once, so that the settings, the address and the error in one answer describe the same
  // moment. A server that is off has a null address.
  const mcp::Server::Status status = server.status();
  return answer({{"managedByConfig", false},
                 {"settings", record::to_json(status.settings)},
                 {"url", status.url ? Json(*status.url) : Json()},
                 {"error", status.error ? Json(*status.error) : Json()},
                 {"rights", rights(server)}});
}

Task<Response> show_server(App& app, Request&) { co_return show(app.assistants); }

Task<Response> change_server(App& app, Request& request) {
  // A record that doesn't fit is answered with 422 before apply() is called. If apply() throws,
  // api() answers with its error and the status below isn't sent.
  co_await app.assistants.apply(co_await read_record<mcp::Settings>(request));
  co_return show(app.assistants);
}

// ------------------------------------------------------------------------------------- Connections

struct Setup {
  std::string label;
  oauth::Grant grant;
  std::set<std::string> features;
  // May be left out of the request and is then false, which means the local address.
  bool remote = false;

  static constexpr record::Rules rules = {.defaulted = {"remote"}};
};
BOOST_DESCRIBE_STRUCT(Setup, (), (label, grant, features, remote))

Task<Response> set_up_connection(App& app, Request& request) {
  const auto setup = co_await read_record<Setup>(request);
  oauth::Profile profile = {
      .label = setup.label, .grant = setup.grant, .features = setup.features, .origin = ""};
  // Checked while the origin is still empty, since the origin is known only after the server runs.
  // A bad label, grant or feature is refused before anything has been switched on.
  oauth::validate(profile);
  // A first look without the lock, so that a grant for something that doesn't exist fails before
  // the server is started for it.
  co_await blocking([&] { oauth::require_resources(setup.grant, *app.manager); });

  // Starts from the settings in force and changes only whether the server is on; the port and the
  // other choices stay. If apply() throws, no profile has been stored yet.
  mcp::Settings settings = app.assistants.status().settings;
  if (!app.assistants.status().url) {  // switched off, or its port was taken
    settings.enabled = true;
    co_await app.assistants.apply(settings);
  }
  // Read only after the server may have been switched on, because the profile is tied to the
  // origin at which the server is reached now.
  const oauth::Origins origins = app.assistants.origins();
  if (setup.remote && !origins.remote) throw Error("Configure a Tailscale HTTPS origin first");
  profile.origin = setup.remote ? *origins.remote : origins.local;
  // Held until the profile is stored. Whoever changes organizations has to wait, so what the
  // second check finds is still there when add_profile() writes the grant.
  const auto organizations = co_await app.manager->organizations_lock().read();
  const std::string id = co_await blocking([&] {
    oauth::require_resources(setup.grant, *app.manager);  // one may have gone meanwhile
    return store(app).transaction([&](auto& database) { return oauth::add_profile(database, profile); });
  });
  co_return answer({{"id", id}, {"url", oauth::address(profile.origin, id)}});
}

Task<Response> cancel_setup(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  // Runs in a transaction like every change to the store. The answer is the same document for
  // every setup that cancel_profile() accepts.
  co_await blocking(
      [&] { store(app).transaction([&](auto& database) { oauth::cancel_profile(database, id); }); });
  co_return answer({{"ok", true}});
}

Task<Response> show_question(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  co_return answer(record::to_json(co_await blocking([&] {
    // The question is put together from the store and from the manager, which knows the projects
    // that the grant is about.
    return store(app).transaction([&](auto& database) { return oauth::ask(database, *app.manager, id); });
  })));
}

struct Consent {
  bool approve = false;
};
BOOST_DESCRIBE_STRUCT(Consent, (), (approve))

Task<Response> answer_question(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  const auto consent = co_await read_record<Consent>(request);
  // Keeps the organizations as they are while the answer is worked out, for the same reason as in
  // the setup.
  const auto organizations = co_await app.manager->organizations_lock().read();
  const std::string redirect = co_await blocking([&] {
    return store(app).transaction([&](auto& database) {
      // The current origins are passed along so that a request made for an earlier address can be
      // refused: after a change of port the person has to connect the assistant anew.
      return oauth::answer(database, *app.manager, app.assistants.origins(), id, consent.approve);
    });
  });
  // The address goes back as data with status 200, not as an HTTP redirect, so whoever sent the
  // consent has to go there by itself.
  co_return answer({{"redirect", redirect}});
}

// ------------------------------------------------------------------------------------- Credentials

Task<Response> list_credentials(App& app, Request&) {
  Json list = Json::array();
  // The lambda fills the list while this coroutine waits for it, so the two never touch the list
  // at the same time.
  co_await blocking([&] {
    store(app).transaction([&](auto& database) {
      for (const oauth::Credential& credential : oauth::list_credentials(database)) {
        Json shown = record::to_json(credential);
        // A credential with a session came from a program's sign-in, and only such a one shows its
        // resource and the end of its refresh token. One without a session was issued by hand.
        const auto session = oauth::find_session(database, credential.id);
        shown["authentication"] = session ? "OAuth" : "Manual credential";
        if (session) shown.update({{"resource", session->resource}, {"refreshExpiresAt", session->expires}});
        list.push_back(std::move(shown));
      }
    });
  });
  co_return answer({{"credentials", std::move(list)}});
}

struct Issue {
  std::string label;
  oauth::Grant grant;
  // In seconds of Unix time, expiresAt in JSON.
  std::uint64_t expires_at = 0;
};
BOOST_DESCRIBE_STRUCT(Issue, (), (label, grant, expires_at))

Task<Response> issue_credential(App& app, Request& request) {
  const auto asked = co_await read_record<Issue>(request);
  const auto organizations = co_await app.manager->organizations_lock().read();
  const oauth::Issued issued = co_await blocking([&] {
    // The lock taken above spans this check and the issue, so a credential isn't written for a
    // resource that went away in between.
    oauth::require_resources(asked.grant, *app.manager);
    return store(app).transaction(
        [&](auto& database) { return oauth::issue(database, asked.label, asked.grant, asked.expires_at); });
  });
  // The token stands beside the credential's record, not inside it. The person has to copy it from
  // this answer.
  co_return answer({{"credential", record::to_json(issued.credential)}, {"token", issued.token}});
}

struct Rename {
  std::string label;
};
BOOST_DESCRIBE_STRUCT(Rename, (), (label))

Task<Response> rename_credential(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  const auto asked = co_await read_record<Rename>(request);
  // An error from the store, for an unknown identifier for instance, leaves the transaction and is
  // answered by api(). Success has no body.
  co_await blocking(
      [&] { store(app).transaction([&](auto& database) { oauth::rename(database, id, asked.label); }); });
  co_return http::reply(204);
}

Task<Response> revoke_credential(App& app, Request& request) {
  const std::string& id = request.parameter("id");
  co_await blocking([&] { store(app).transaction([&](auto& database) { oauth::revoke(database, id); }); });
  co_return http::reply(204);
}

// ----------------------------------------------------------------------------------------- Secrets

Task<Response> show_secret_request(App& app, Request& request) {
  const mcp::Services& services = app.assistants.services();
  const std::string& id = request.parameter("id");
  co_return answer(co_await blocking([&]() -> Json {
    const mcp::SecretRequest asked = services.secret_requests.get(id);
    // The request alone isn't enough: the credential that asked must still have access to the
    // project, or not even the secret's name is shown.
    mcp::authorize(services, asked);
    return {{"name", asked.name},
            {"projectName", app.manager->get(asked.project).name},
            {"completed", asked.completed > 0}};
  }));
}

struct Input {
  std::string value;
  static constexpr record::Rules rules = {.unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(Input, (), (value))

// The request is looked at again once nothing else can change the project: two answers at a time, or one that
// comes after the assistant has lost its access, would be stored otherwise.
Task<Response> answer_secret_request(App& app, Request& request) {
  const mcp::Services& services = app.assistants.services();
  // Both are copied before the first wait. The cookie is kept because the session is looked at
  // once more after the wait for the project's turn.
  const std::string id = request.parameter("id"),
                    session = cookie(request.headers, "kivo_admin").value_or("");
  const auto input = co_await read_record<Input>(request);
  // Throws unless the request exists, its credential still has access and no value has been stored
  // for it. It is called once before the wait and once after it.
  const auto open_request = [&] {
    const mcp::SecretRequest asked = services.secret_requests.get(id);
    mcp::authorize(services, asked);
    if (asked.completed) throw Error("Secret request already completed");
    return asked;
  };
  // The first call supplies the secret's name, which validation needs, and the project whose turn
  // is awaited.
  const mcp::SecretRequest asked = co_await blocking(open_request);
  // Done before waiting, so that an empty or overlong value is refused at once.
  records::validate_function_secret(asked.name, input.value);

  // May wait for long while another change to the project runs. The turn is held until the handler
  // returns, so the checks below still hold when the value is stored.
  const auto turn = co_await app.manager->turn(asked.project);
  // The person may have signed out during the wait. A session that has ended has no request token,
  // and nothing is stored for it.
  if (!app.auth.csrf(session)) throw named_error("administration_session_expired");
  // Only its exceptions matter here; the name and the project are those of the first call.
  co_await blocking(open_request);
  records::UpdateProject update;
  // emplace() first makes the optional hold an empty map, which then gets this one secret. Fields
  // of the update that stay unset ask for no change.
  update.function_secrets.emplace()[asked.name] = input.value;
  co_await app.manager->update(turn, std::move(update));
  // Comes after the update. If storing fails, the request stays open and the person can send the
  // value again.
  co_await blocking([&] { services.secret_requests.complete(id); });
  co_return answer({{"stored", true}});
}

// --------------------------------------------------------------------------------------- Notebooks

std::string escaped(const std::string& text) {
  std::string html;
  // Goes through the text once, character by character, so an ampersand that it writes isn't
  // escaped again: "<b>&" becomes "&lt;b&gt;&amp;". Quotes stay as they are, which is enough
  // between tags but not inside an attribute.
  for (char c : text) html += c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : std::string(1, c);
  return html;
}

Task<Response> show_notebook(App& app, Request& request) {
  // The reading is kept for the whole request, so the project that it names stays valid while the
  // notebook is fetched.
  const auto reading = co_await app.manager->read(request.parameter("project"));
  const Json notebook =
      co_await mcp::ask_notebooks(*app.manager->installation(), reading.project,
                                  {.wish = clerk::Wish::get, .id = request.parameter("id")});
  // The notebook is shown as its indented JSON and has to pass through escaped(), because its text
  // comes from an assistant and could contain tags.
  co_return http::reply(
      200,
      "<!doctype html><meta charset=utf-8><title>Kivo Desktop App notebook</title><main><h1>Saved "
      "notebook</h1><pre>" +
          escaped(json::to_pretty_text(notebook)) + "</pre></main>",
      "text/html; charset=utf-8");
}

}  // namespace

void add_assistant_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  // Binds a handler to the App by reference and wraps it in api(), which turns whatever the
  // handlers above throw into answers. The empty pattern stands for the prefix itself.
  const auto on = [&](const char* method, const std::string& pattern, auto handler) {
    router.on(method, "/api/admin/v1/mcp" + pattern, api(std::bind(handler, std::ref(app), _1)));
  };
  on("GET", "", show_server);
  on("PUT", "", change_server);
  on("POST", "/setup", set_up_connection);
  on("DELETE", "/setup/{id}", cancel_setup);
  on("GET", "/consent/{id}", show_question);
  on("POST", "/consent/{id}", answer_question);
  on("GET", "/credentials", list_credentials);
  on("POST", "/credentials", issue_credential);
  on("PATCH", "/credentials/{id}", rename_credential);
  on("DELETE", "/credentials/{id}", revoke_credential);
  on("GET", "/secrets/{id}", show_secret_request);
  on("POST", "/secrets/{id}", answer_secret_request);
  on("GET", "/notebooks/{project}/{id}", show_notebook);
}

}  // namespace kivo::admin
