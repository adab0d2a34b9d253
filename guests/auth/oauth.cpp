/*
 * Carries a sign-in through a provider in two halves: provider_page() builds the address that the
 * browser goes to, and ask_provider() trades what came back for a profile. Both split by the
 * provider's `way`, into signed requests or a code that is exchanged for tokens, and the latter
 * get their addresses from find_places(). The nonce and the proof key are never stored but made
 * again from the flow's key and state, so both halves need the same two. Signed requests change
 * the flow in the first half, and it has to be kept as it is afterwards. Failures come back as an
 * empty address or in Answer::why.
 */
#include "guests/auth/oauth.h"

#include <algorithm>
#include <ctime>
#include <map>

#include "guests/lib/crypto.h"
#include "guests/lib/http_client.h"

namespace kivo::guests::auth {
namespace {

// Parameters with an empty value are left out, so callers may pass optional ones as they are. An
// address that has a query already, as `x?a=1`, goes on with `&b=2`.
std::string with_parameters(std::string url, const std::vector<Parameter>& parameters) {
  char sign = url.find('?') == url.npos ? '?' : '&';
  for (const auto& [name, value] : parameters) {
    if (value.empty()) continue;
    url += sign + percent_encode(name) + "=" + percent_encode(value);
    sign = '&';
  }
  return url;
}

std::string form(const std::vector<Parameter>& parameters) {
  const std::string text = with_parameters("", parameters);
  // Without an address the text starts with `?`, as in `?a=1&b=2`, which is cut off. The test is
  // needed because substr(1) of an empty string throws.
  return text.empty() ? text : text.substr(1);
}

std::string parameter(const std::vector<Parameter>& parameters, std::string_view name) {
  const std::string* value = find(parameters, name);
  return value ? *value : "";
}

// Secrets that only this flow has, the same whenever they are needed.
std::string secret_for(const Flow& flow, std::string_view what) {
  // `what` keeps the secrets apart. The nonce passes through the browser while the proof key must
  // not be seen before the exchange, so a new use needs a word of its own.
  return to_base64(hmac_sha256(flow.key, std::string(what) + " " + flow.state), Base64::url);
}

// Where the parts of a provider are.
struct Places {
  // `issuer` is only filled by discovery. An empty `authorize` or `token` tells the callers that
  // the provider can't be reached; an empty `person` is allowed.
  std::string issuer, authorize, token, person;
  bool takes_proof = false;  // PKCE, which some servers ask for as soon as they know it
};

Task<Places> find_places(const Flow& flow) {
  const Provider& provider = flow.provider;
  if (provider.way != Provider::discovery)
    co_return Places{"", place(provider, flow.settings, provider.authorize),
                     place(provider, flow.settings, provider.token),
                     place(provider, flow.settings, provider.person),
                     bool(provider.traits & Provider::proof_key)};
  // Shared by all flows and kept by issuer for an hour. Nothing is locked during the fetch, so
  // several sign-ins may ask at once and the last one's answer stays.
  static std::map<std::string, std::pair<Time, Places>> known;
  const std::string issuer = place(provider, flow.settings, provider.authorize);
  if (const auto found = known.find(issuer);
      found != known.end() && found->second.first > now() - 60 * minute)
    co_return found->second.second;
  const Fetched answer = co_await fetch({.url = issuer + "/.well-known/openid-configuration"});
  const auto read = Json::read(answer.body);
  // A failure isn't remembered, so the next sign-in asks again.
  if (answer.status != 200 || !read) {
    std::fprintf(stderr, "%s can't be reached: %d %s\n", std::string(provider.name).c_str(), answer.status,
                 answer.failure.c_str());
    co_return Places{};
  }
  auto text = [&](const char* name) { return (*read)[name].text().value_or(""); };
  Places places{text("issuer"), text("authorization_endpoint"), text("token_endpoint"),
                text("userinfo_endpoint")};
  // Only S256 counts, as provider_page() sends no other kind of challenge.
  for (Json method : (*read)["code_challenge_methods_supported"])
    places.takes_proof |= method.text() == "S256";
  known[issuer] = {now(), places};
  co_return places;
}

// Signed requests (OAuth 1.0a): the header for one.
std::string signature(const Flow& flow, const std::string& method, const std::string& url,
                      const std::string& token, std::vector<Parameter> own) {
  // `own` is what the header will carry. `all` further down has the parameters of the address's
  // query too, which are signed but not repeated in the header.
  own.insert(own.end(), {{"oauth_consumer_key", flow.settings.client},
                         {"oauth_nonce", random_name()},
                         {"oauth_signature_method", "HMAC-SHA1"},
                         {"oauth_timestamp", std::to_string(time(nullptr))},
                         {"oauth_version", "1.0"}});
  if (!token.empty()) own.push_back({"oauth_token", token});
  std::vector<Parameter> all = own;
  const size_t query = url.find('?');
  if (query != url.npos)
    for (Parameter& one : read_parameters(std::string_view(url).substr(query + 1)).value_or(all))
      all.push_back(std::move(one));
  // The provider builds the same text to compare signatures, so the order has to be fixed: by
  // name, then by value.
  std::ranges::sort(all, {}, [](const Parameter& one) { return std::pair(one.name, one.value); });
  // The parameters are encoded twice, first each by form() and then as a whole: `a=1&b=2` becomes
  // `a%3D1%26b%3D2`. The key keeps its `&` even while there is no token secret yet, as in the
  // first request.
  const std::string text =
                        method + "&" + percent_encode(url.substr(0, query)) + "&" + percent_encode(form(all)),
                    key = percent_encode(flow.settings.secret) + "&" + percent_encode(flow.token_secret);
  // Added after the text was made, since a signature can't cover itself.
  own.push_back({"oauth_signature", to_base64(hmac(HashKind::sha1, key, text))});
  std::string header = "OAuth ";
  for (const auto& [name, value] : own)
    header += (header.size() > 6 ? ", " : "") + name + "=\"" + percent_encode(value) + "\"";
  return header;
}

Headers authorized(std::string value) {
  Headers headers;
  headers.add("Authorization", std::move(value));
  return headers;
}

Task<std::string> page_for_signed(Flow& flow) {
  const std::string url = place(flow.provider, flow.settings, "https://api.twitter.com/oauth/request_token");
  const Fetched answer =
      co_await fetch({.method = "POST",
                      .url = url,
                      .headers = authorized(
                          signature(flow, "POST", url, "", {{"oauth_callback", flow.settings.redirect}}))});
  const auto given = read_parameters(answer.body);
  if (answer.status != 200 || !given || parameter(*given, "oauth_token").empty()) co_return "";
  // The provider's own token takes the place of the state, as it is what comes back with the
  // browser. ask_signed() needs it and the token secret, so the flow has to be stored after this
  // call, not before.
  flow.state = parameter(*given, "oauth_token");
  flow.token_secret = parameter(*given, "oauth_token_secret");
  co_return with_parameters(place(flow.provider, flow.settings, flow.provider.authorize),
                            {{"oauth_token", flow.state}});
}

Answer failed(std::string why) { return {.profile = {}, .why = std::move(why)}; }

// Also reads the answer of the token exchange, for providers that put the profile there. A profile
// without an id always gets a `why`, which is how callers know a failure.
Answer read_person(const Flow& flow, const Fetched& answer) {
  const auto read = Json::read(answer.body);
  if (answer.status != 200 || !read)
    return failed("The provider didn't tell who it is: " + std::to_string(answer.status) + " " +
                  answer.failure);
  Answer person{read_profile(flow.provider, *read), ""};
  if (person.profile.id.empty()) person.why = "The provider didn't tell who it is";
  return person;
}

// The token came straight from the provider over TLS, so its signature tells nothing more. Whom it is for
// does.
Answer read_identity(const Flow& flow, const Places& places, std::string_view token) {
  // The token is `header.claims.signature`: this drops the header, and the next cut takes the
  // claims.
  cut(token, '.');
  const auto text = from_base64(cut(token, '.'), Base64::url);
  const auto claims = text ? Json::read(*text) : std::nullopt;
  if (!claims) return failed("The provider's identity token makes no sense");
  // An issuer for many tenants has a gap, which is ten characters long. With `tid` = `abc`,
  // `x/{tenantid}/v2.0` becomes `x/abc/v2.0`, and is then compared with `iss`.
  std::string issuer = places.issuer;
  if (const size_t gap = issuer.find("{tenantid}"); gap != issuer.npos)
    issuer.replace(gap, 10, (*claims)["tid"].text().value_or(""));
  // The audience may be one text or a list of them, and either way has to name this client.
  bool ours = (*claims)["aud"].text() == flow.settings.client;
  for (Json audience : (*claims)["aud"]) ours |= audience.text() == flow.settings.client;
  const Json end = (*claims)["exp"];
  // Absent claims fail as well: no `exp` counts as 0, long past, and no `nonce` equals nothing.
  // The nonce ties the token to this very flow, so one from another sign-in is refused.
  if (!ours || (*claims)["iss"].text() != issuer || end.number().value_or(0) < time(nullptr) ||
      (*claims)["nonce"].text() != secret_for(flow, "nonce"))
    return failed("The provider's identity token is for somebody else");
  Answer answer{read_profile(flow.provider, *claims), ""};
  // Anybody can own a tenant, and write any address there. A chosen one is trusted.
  if (flow.provider.name == "azure" && !flow.settings.url.empty()) answer.profile.proved = true;
  return answer;
}

// A provider that keeps mail addresses apart: the main one that is proved.
Task<> add_address(const Flow& flow, const Headers& headers, Profile& profile) {
  const Fetched answer = co_await fetch(
      {.url = place(flow.provider, flow.settings, flow.provider.addresses), .headers = headers});
  const auto read = Json::read(answer.body);
  // No failure of the sign-in: the profile just stays as it was.
  if (answer.status != 200 || !read) co_return;
  // The list stands alone or under `values`, and its members go by either of two names. An address
  // that is main but not proved is passed over; if several fit, the last one stays.
  for (Json one : read->is_array() ? *read : (*read)["values"])
    if ((one["primary"].is_true() || one["is_primary"].is_true()) &&
        (one["verified"].is_true() || one["is_confirmed"].is_true())) {
      profile.email = lower_ascii(one["email"].text().value_or(""));
      profile.proved = true;
    }
}

Task<Answer> ask_signed(const Flow& flow, std::vector<Parameter> sent) {
  const std::string url = place(flow.provider, flow.settings, flow.provider.token);
  const Fetched exchanged = co_await fetch(
      {.method = "POST",
       .url = url,
       .headers = authorized(signature(flow, "POST", url, flow.state,
                                       {{"oauth_verifier", parameter(sent, "oauth_verifier")}}))});
  const auto given = read_parameters(exchanged.body);
  if (exchanged.status != 200 || !given) co_return failed("The provider refused the code");
  // The exchange above was signed with the secret from page_for_signed(). The token it gave has a
  // secret of its own, which has to sign the last request, so a copy of the flow carries it.
  Flow next = flow;
  next.token_secret = parameter(*given, "oauth_token_secret");
  const std::string person = place(flow.provider, flow.settings, flow.provider.person);
  co_return read_person(
      flow, co_await fetch({.url = person,
                            .headers = authorized(
                                signature(next, "GET", person, parameter(*given, "oauth_token"), {}))}));
}

// `redirect_uri` has to be the one that provider_page() sent, or the provider refuses the code.
Task<Fetched> exchange(const Flow& flow, const Places& places, std::string code) {
  std::vector<Parameter> asked = {
      {"grant_type", "authorization_code"}, {"code", code}, {"redirect_uri", flow.settings.redirect}};
  if (places.takes_proof) asked.push_back({"code_verifier", secret_for(flow, "key")});
  Headers headers;
  headers.add("Accept", "application/json");
  // The client proves itself either in the body or by the header. In the header both parts are
  // encoded first, so that a colon within them can't be taken for the one between them.
  if (flow.provider.traits & Provider::secret_in_body) {
    asked.push_back({"client_id", flow.settings.client});
    asked.push_back({"client_secret", flow.settings.secret});
  } else {
    headers.add("Authorization", "Basic " + to_base64(percent_encode(flow.settings.client) + ":" +
                                                      percent_encode(flow.settings.secret)));
  }
  const bool as_json = flow.provider.traits & Provider::json_body;
  headers.add("Content-Type", as_json ? "application/json" : "application/x-www-form-urlencoded");
  std::string body = form(asked);
  // Made apart from `asked`, so what is added there reaches form bodies only.
  if (as_json)
    body = json::object(
        {{"grant_type", "authorization_code"}, {"code", code}, {"redirect_uri", flow.settings.redirect}});
  co_return co_await fetch(
      {.method = "POST", .url = places.token, .headers = headers, .body = std::move(body)});
}

}  // namespace

Task<std::string> provider_page(Flow& flow, std::vector<Parameter> more) {
  if (flow.provider.way == Provider::signed_requests) co_return co_await page_for_signed(flow);
  const Places places = co_await find_places(flow);
  if (places.authorize.empty()) co_return "";
  std::vector<Parameter> asked = {{"client_id", flow.settings.client},
                                  {"redirect_uri", flow.settings.redirect},
                                  {"response_type", "code"},
                                  {"state", flow.state}};
  // Only read_identity() compares it, and that runs for discovery alone.
  if (flow.provider.way == Provider::discovery) asked.push_back({"nonce", secret_for(flow, "nonce")});
  if (places.takes_proof) {
    // Just the hash goes through the browser. exchange() sends the key itself later, made again
    // from the same state, and the provider hashes it to compare.
    asked.push_back({"code_challenge", to_base64(sha256(secret_for(flow, "key")), Base64::url)});
    asked.push_back({"code_challenge_method", "S256"});
  }
  // The provider's fixed parameters come first, then the caller's. Names that occur twice aren't
  // merged, and empty values drop out in with_parameters().
  for (auto list : {read_parameters(flow.provider.more).value_or(std::vector<Parameter>()), more})
    asked.insert(asked.end(), list.begin(), list.end());
  co_return with_parameters(places.authorize, asked);
}

Task<Answer> ask_provider(const Flow& flow, std::vector<Parameter> sent) {
  if (flow.provider.way == Provider::signed_requests) co_return co_await ask_signed(flow, std::move(sent));
  const Places places = co_await find_places(flow);
  if (places.token.empty()) co_return failed("The provider can't be reached");
  const Fetched exchanged = co_await exchange(flow, places, parameter(sent, "code"));
  const auto given = Json::read(exchanged.body);
  const std::string token = given ? (*given)["access_token"].text().value_or("") : "";
  // Some failures come with status 200, so a token has to be there too. An identity token alone is
  // enough at this point.
  if (exchanged.status != 200 || !given || (token.empty() && !(*given)["id_token"]))
    co_return failed("The provider refused the code: " + std::to_string(exchanged.status) + " " +
                     exchanged.failure);

  if (flow.provider.traits & Provider::profile_with_token) co_return read_person(flow, exchanged);
  Headers headers = authorized("Bearer " + token);
  if (flow.provider.way == Provider::discovery) {
    Answer answer = read_identity(flow, places, (*given)["id_token"].text().value_or(""));
    // The person's page is asked only if the identity holds but has no address.
    if (!answer.why.empty() || !answer.profile.email.empty() || places.person.empty()) co_return answer;
    const Answer more = read_person(flow, co_await fetch({.url = places.person, .headers = headers}));
    // The page counts only if it tells of the same id. Otherwise, or if it failed, the identity
    // stands without an address.
    co_return more.profile.id == answer.profile.id ? more : answer;
  }
  std::string url = place(flow.provider, flow.settings, flow.provider.person);
  // Shows that whoever holds the token knows the client's secret as well: the token's HMAC under
  // that secret, in hex.
  if (flow.provider.traits & Provider::asks_with_proof)
    url = with_parameters(url, {{"appsecret_proof", to_hex(hmac_sha256(flow.settings.secret, token))}});
  if (flow.provider.traits & Provider::asks_with_client) headers.add("Client-Id", flow.settings.client);
  if (flow.provider.name == "notion") headers.add("Notion-Version", "2022-06-28");
  Answer answer = read_person(flow, co_await fetch({.url = url, .headers = headers}));
  // Needs a profile that was read well. `headers` is passed on with all that was added above, as
  // the addresses are asked for with the same token.
  if (answer.why.empty() && !flow.provider.addresses.empty())
    co_await add_address(flow, headers, answer.profile);
  co_return answer;
}

}  // namespace kivo::guests::auth
