// Signing in through others.
#include <map>

#include "guests/auth/calls.h"
#include "guests/auth/links.h"
#include "guests/auth/oauth.h"
#include "guests/auth/owners.h"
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
    if (same_secret(trim_blanks(cut(rest, ';')), wanted)) return true;
  return false;
}

// What others say becomes a part of addresses and access tokens, which can't have any length.
void shorten(std::string& text, size_t most) {
  while (!starts_character(text, most)) --most;
  if (most < text.size()) text.resize(most);
}

void lead_back(const Call& call, const std::string& page, std::string_view code, std::string why) {
  shorten(why, 1000);
  call.lead_to(page + "#error=" + (code == "bad_oauth_callback" ? "server_error" : "access_denied") +
               "&error_code=" + std::string(code) + "&error_description=" + percent_encode(why));
}

// The account of a profile: its own, one that it joins, or a new one. Nothing after a refusal.
Task<std::optional<std::string>> find_owner(Call& call, Transaction& change, std::string provider,
                                            Profile profile) {
  const std::string data = json::object({{"sub", profile.id},
                                         {"name", profile.name},
                                         {"picture", profile.picture},
                                         {"email", profile.email},
                                         {"email_verified", profile.proved}});
  Batch batch;
  // Comes first, as with all that lets in: the account's owner may be putting this identity out.
  batch.add(
      "select from auth.users where id = (select user_id from auth.identities"
      "   where provider = $1 and provider_id = $2) for no key update",
      {provider, profile.id});
  batch.add(
      "update auth.identities set identity_data = identity_data || $3::jsonb, last_sign_in_at = now(),"
      " updated_at = now() where provider = $1 and provider_id = $2 returning user_id",
      {provider, profile.id, data});
  const Rows known = co_await change.run(std::move(batch));
  if (!known.failed() && known.count()) co_return known.text(0);

  // An address that isn't proved doesn't become the account's, unless any would do.
  const Settings& settings = call.service.settings;
  const bool counts = profile.proved || settings.trusts_addresses;
  const std::string email = lower_ascii(profile.email);
  auto owner = email.empty() ? Known() : co_await find_person(call, change, email);
  if (!owner) co_return std::nullopt;
  if (!counts) {
    // Only who has used that account here learns that there is one.
    const Rows home = co_await change.ask(
        "select from auth.known_places where user_id = nullif($1, '')::uuid and place = $2",
        {owner->id, place_of(call)});
    if (!home.count()) owner = Known();
  }
  batch = Batch();
  if (!owner->id.empty()) {
    if (!profile.proved) {
      call.refuse("provider_email_needs_verification",
                  "There is an account with this address, and the provider hasn't proved it");
      co_return std::nullopt;
    }
    prove_person(batch, owner->id);
    batch.add(
        "update auth.users set updated_at = now(), raw_app_meta_data = coalesce(raw_app_meta_data, '{}') ||"
        "   jsonb_build_object('providers', coalesce(raw_app_meta_data -> 'providers', '[]') || to_jsonb($2::text))"
        " where id = $1",
        {owner->id, provider});
    batch.add(
        "insert into auth.identities (user_id, provider, provider_id, identity_data, last_sign_in_at)"
        " values ($1, $2, $3, $4, now()) returning user_id",
        {owner->id, provider, profile.id, data});
  } else if (!settings.sign_up) {
    call.refuse("signup_disabled", "Nobody can sign up here");
    co_return std::nullopt;
  } else if (!may_sign_up(call)) {
    co_return std::nullopt;
  } else {
    const std::string shown = json::object({{"name", profile.name},
                                            {"full_name", profile.name},
                                            {"avatar_url", profile.picture},
                                            {"email", profile.email}});
    NewPerson person{.email = counts ? email : "",
                     .confirmed = counts && !email.empty(),
                     .trusted = counts && !profile.proved && !email.empty(),
                     .data = shown,
                     .provider = provider,
                     .provider_id = profile.id,
                     .profile = data};
    add_person(batch, person);
    batch.add("select $1::text", {person.id});
  }
  const Rows done = co_await change.run(std::move(batch));
  if (!done.failed()) co_return done.text(0);
  call.refuse(done);
  co_return std::nullopt;
}

// Providers tell of a person only once. Where the database then refuses, this is for the next try.
struct Told {
  Time until;
  Profile profile;
};
std::map<std::string, Told> told;  // by the state of a sign-in

// Uses the state up and signs in whom the provider has told of. Gives where that leads, or "" after a
// refusal.
Task<std::string> end_flow(Call& call, Transaction& change, std::string state, Profile profile,
                           const Rows& flow) {
  const Rows ended =
      co_await change.ask("delete from auth.flow_state where state_hash = $1", {to_hex(sha256(state))});
  if (ended.failed() || !ended.affected) {
    ended.failed() ? call.refuse(ended) : call.refuse("bad_oauth_state", "This sign-in has ended");
    co_return "";
  }
  const Challenge challenge{flow.text(0, 3), flow.text(0, 4)};
  const std::string email = profile.proved ? lower_ascii(profile.email) : "";
  if (const Rows open = co_await find_unproved(change, email, flow.text(0), profile.id); open.count()) {
    // The page of a link asks whether the account is his.
    call.parameters = {{"redirect_to", flow.text(0, 2)}};
    Batch batch;
    const MadeLink made = add_link(call, batch,
                                   {.type = "magiclink",
                                    .account = open.text(0),
                                    .email = email,
                                    .challenge = challenge,
                                    .place = place_of(call)});
    co_await change.run(std::move(batch));
    const Rows done = co_await change.commit();
    if (done.failed()) call.refuse(done);
    co_return done.failed() ? "" : made.address;
  }
  const auto owner = co_await find_owner(call, change, flow.text(0), std::move(profile));
  if (!owner) co_return "";
  co_return co_await lead_in(call, change, *owner, "oauth", "", challenge, flow.text(0, 2));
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
  const Limit limit{"sign-ins through others from " + call.request.client(), 100, minute};
  if (const Time wait = call.service.limits.wait(limit))
    co_return call.put_off("over_request_rate_limit", "You have begun to sign in many times", wait);
  call.service.limits.count(limit);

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
      call.caller,
      "with tidied as (delete from auth.flow_state where created_at < now() - interval '10 minutes')"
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
      call.caller,
      "select provider, provider_secret, redirect_to, code_challenge, code_challenge_method from auth.flow_state"
      " where state_hash = $1 and created_at > now() - interval '10 minutes'",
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
  std::erase_if(told, [](const auto& one) { return one.second.until < now(); });
  if (!told.contains(state)) {
    Answer answer = co_await ask_provider(
        {*provider, chosen->second, call.service.settings.secret, state, row.text(0, 1)}, sent);
    if (!answer.why.empty()) {
      std::fprintf(stderr, "signing in through %s failed: %s\n", row.text(0).c_str(), answer.why.c_str());
      co_return lead_back(call, page, "bad_oauth_callback", answer.why);
    }
    if (const auto user = Json::read(given("user")); user && answer.profile.name.empty())
      answer.profile.name = pick(*user, "name.firstName+name.lastName");
    shorten(answer.profile.name, 255);
    if (answer.profile.picture.size() > 2000) answer.profile.picture.clear();
    told[state] = {now() + 10 * minute, std::move(answer.profile)};
  }

  Transaction change(call.service.database, call.caller);
  const std::string address = co_await end_flow(call, change, state, told[state].profile, row);
  if (!address.empty()) {
    told.erase(state);
    co_return call.lead_to(address);
  }
  const std::string refusal = call.response.body;
  const Json error = *Json::read(refusal);
  call.response.body.clear();
  lead_back(call, page, error["error_code"].text().value_or(""), error["msg"].text().value_or(""));
}

}  // namespace kivo::guests::auth
