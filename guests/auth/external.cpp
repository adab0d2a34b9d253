// Signing in through others.
#include "guests/auth/calls.h"
#include "guests/auth/oauth.h"
#include "guests/auth/people.h"
#include "guests/auth/sessions.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

// The browser that began is the one that has to come back: else somebody could sign others in as himself.
std::string cookie_name(std::string_view state) {
  return "kivo-sign-in-" + to_hex(sha256(state)).substr(0, 12);
}
std::string cookie_value(const Service& service, std::string_view state) {
  return to_hex(hmac_sha256(service.settings.secret, "cookie " + std::string(state)));
}

bool has_cookie(const Call& call, std::string_view state) {
  const std::string wanted = cookie_name(state) + "=" + cookie_value(call.service, state),
                    all = call.request.headers.get("cookie");
  for (std::string_view rest = all; !rest.empty();)
    if (same_secret(trim(cut(rest, ';')), wanted)) return true;
  return false;
}

void lead_back(const Call& call, const std::string& page, std::string_view code, const std::string& why) {
  call.lead_to(page + "#error=" + (code == "bad_oauth_callback" ? "server_error" : "access_denied") +
               "&error_code=" + std::string(code) + "&error_description=" + percent_encoded(why));
}

// The account of a profile: its own, one that it joins, or a new one.
struct Owner {
  std::string id, code, why;
};

Task<Owner> find_owner(Service& service, std::string provider, Profile profile) {
  const std::string data = json::object({{"sub", profile.id},
                                         {"name", profile.name},
                                         {"picture", profile.picture},
                                         {"email", profile.email},
                                         {"email_verified", profile.proved}});
  const Owner broken{"", "unexpected_failure", "The database can't be reached"};
  const Rows known = co_await service.database.ask(
      "update auth.identities set identity_data = identity_data || $3::jsonb, last_sign_in_at = now(),"
      " updated_at = now() where provider = $1 and provider_id = $2 returning user_id",
      {provider, profile.id, data});
  if (known.failed()) co_return broken;
  if (known.count()) co_return Owner{known.text(0), "", ""};

  if (!profile.email.empty()) {
    // An account whose address nobody has proved may be somebody else's: it loses its password.
    const Rows joined = co_await service.database.ask(
        "with account as (update auth.users set updated_at = now(),"
        "    encrypted_password = case when email_confirmed_at is null then null else encrypted_password end,"
        "    email_confirmed_at = coalesce(email_confirmed_at, now()),"
        "    raw_app_meta_data = coalesce(raw_app_meta_data, '{}') || jsonb_build_object('providers',"
        "      coalesce(raw_app_meta_data -> 'providers', '[]') || to_jsonb($2::text))"
        "    where lower(email) = lower($1) and not is_sso_user and deleted_at is null and $5::bool returning id),"
        "  joined as (insert into auth.identities (user_id, provider, provider_id, identity_data,"
        "    last_sign_in_at) select id, $2, $3, $4::jsonb, now() from account)"
        " select id, true from account union all"
        " select id, false from auth.users where lower(email) = lower($1) and not $5::bool",
        {profile.email, provider, profile.id, data, profile.proved});
    if (joined.failed()) co_return broken;
    if (joined.count() && joined.text(0, 1) == "t") co_return Owner{joined.text(0), "", ""};
    if (joined.count())
      co_return Owner{"", "provider_email_needs_verification",
                      "There is an account with this address, and the provider hasn't proved it"};
  }
  if (!service.settings.sign_up) co_return Owner{"", "signup_disabled", "Nobody can sign up here"};
  // An address that isn't proved doesn't become the account's, unless any would do.
  const bool counts = profile.proved || service.settings.trusts_addresses;
  const std::string shown = json::object({{"name", profile.name},
                                          {"full_name", profile.name},
                                          {"avatar_url", profile.picture},
                                          {"email", profile.email}});
  const Rows made = co_await make_person(service, {.email = counts ? profile.email : "",
                                                   .confirmed = counts && !profile.email.empty(),
                                                   .data = shown,
                                                   .provider = provider,
                                                   .provider_id = profile.id,
                                                   .profile = data});
  if (made.failed()) co_return broken;
  const std::string json = made.text(0);
  co_return Owner{(*Json::read(json))["id"].text().value_or(""), "", ""};
}

}  // namespace

Task<> go_to_provider(Call& call) {
  const Settings& settings = call.service.settings;
  const std::string name = call.parameter("provider");
  const Provider* provider = find_provider(name);
  const auto chosen = settings.providers.find(name);
  if (!provider || chosen == settings.providers.end())
    co_return call.refuse("provider_disabled", "Signing in through \"" + name + "\" is switched off");
  Challenge challenge;
  if (!read_challenge(call, challenge)) co_return;

  Flow flow{*provider, chosen->second, settings.secret, random_name()};
  std::string scope(provider->scope);
  if (const std::string more = call.parameter("scopes"); !more.empty())
    scope += (scope.empty() ? "" : " ") + more;
  std::vector<Parameter> asked = {{"scope", scope}};
  if (name == "workos") {
    for (const char* which : {"connection", "organization"}) asked.push_back({which, call.parameter(which)});
    if (asked[1].value.empty() && asked[2].value.empty()) asked.push_back({"provider", "authkit"});
  }
  const std::string page = co_await provider_page(flow, std::move(asked));
  if (page.empty()) co_return call.refuse("unexpected_failure", "The provider can't be reached");

  const Rows kept = co_await call.service.database.ask(
      "with tidied as (delete from auth.flow_state where created_at < now() - interval '1 day')"
      " insert into auth.flow_state (state_hash, provider, provider_secret, redirect_to, code_challenge,"
      " code_challenge_method) values ($1, $2, $3, $4, $5, $6)",
      {to_hex(sha256(flow.state)), name, flow.token_secret, call.redirect(), challenge.text,
       challenge.method});
  if (kept.failed()) co_return call.refuse(kept);
  const bool secure = settings.address.starts_with("https:");
  call.response.headers.set(
      "Set-Cookie", cookie_name(flow.state) + "=" + cookie_value(call.service, flow.state) +
                        "; Path=/; Max-Age=600; HttpOnly; SameSite=" + (secure ? "None; Secure" : "Lax"));
  call.lead_to(page);
}

Task<> come_from_provider(Call& call) {
  std::vector<Parameter> sent = call.parameters;
  if (call.request.method == "POST")
    for (Parameter& one : read_parameters(call.source).value_or(std::vector<Parameter>()))
      sent.push_back(std::move(one));
  auto given = [&](const char* name) {
    const std::string* value = find(sent, name);
    return value ? *value : "";
  };
  const std::string state = given("state").empty() ? given("oauth_token") : given("state");
  const Rows row = co_await call.service.database.ask(
      "delete from auth.flow_state where state_hash = $1 and created_at > now() - interval '10 minutes'"
      " returning provider, provider_secret, redirect_to, code_challenge, code_challenge_method",
      {to_hex(sha256(state))});
  const std::string& site = call.service.settings.site;
  if (row.failed()) co_return lead_back(call, site, "unexpected_failure", "The database can't be reached");
  const Provider* provider = row.count() ? find_provider(row.text(0)) : nullptr;
  const auto chosen = call.service.settings.providers.find(row.count() ? row.text(0) : "");
  // Browsers send no cookie along with a form from elsewhere, unless the connection is encrypted.
  const bool excused = provider && (provider->traits & Provider::posts_back) &&
                       !call.service.settings.address.starts_with("https:");
  if (!provider || chosen == call.service.settings.providers.end() || (!excused && !has_cookie(call, state)))
    co_return lead_back(call, site, "bad_oauth_state", "This sign-in has ended, or began in another browser");

  const std::string page = row.text(0, 2);
  if (!given("error").empty() || !given("denied").empty())
    co_return lead_back(call, page, "bad_oauth_callback",
                        given("error_description").empty() ? given("error") : given("error_description"));
  Answer answer = co_await ask_provider(
      {*provider, chosen->second, call.service.settings.secret, state, row.text(0, 1)}, sent);
  if (!answer.why.empty()) {
    std::fprintf(stderr, "signing in through %s failed: %s\n", row.text(0).c_str(), answer.why.c_str());
    co_return lead_back(call, page, "bad_oauth_callback", answer.why);
  }
  if (const auto user = Json::read(given("user")); user && answer.profile.name.empty())
    answer.profile.name = pick(*user, "name.firstName+name.lastName");

  const Owner owner = co_await find_owner(call.service, row.text(0), answer.profile);
  if (owner.id.empty()) co_return lead_back(call, page, owner.code, owner.why);
  const Challenge challenge{row.text(0, 3), row.text(0, 4)};
  if (!challenge.text.empty()) {
    const std::string code = co_await make_code(call.service, owner.id, "oauth", challenge);
    co_return call.lead_to(page + (page.find('?') == page.npos ? "?" : "&") + "code=" + code);
  }
  const std::string session = co_await session_for_page(call, owner.id, "oauth", "");
  if (session.empty()) {
    const std::string refusal = call.response.body;
    const Json error = *Json::read(refusal);
    call.response.body.clear();
    co_return lead_back(call, page, error["error_code"].text().value_or(""),
                        error["msg"].text().value_or(""));
  }
  call.lead_to(page + "#" + session);
}

}  // namespace kivo::guests::auth
