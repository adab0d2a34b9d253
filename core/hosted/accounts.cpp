/*
 * Signs users in to the hosted platform by way of a connecting service, and keeps their tokens
 * fresh. start_sign_in stores a pending credential with a random proof, poll_sign_in shows that
 * proof to the service until it gets tokens, and access_token hands them out and renews them when
 * little time is left. The list of accounts lies in accounts.json and the credentials in the
 * secret store, under the same id. What changes either of them holds the hosted write lock from
 * its first read to its last write, even while it waits for the service.
 */
#include "core/hosted/accounts.h"

#include <algorithm>
#include <boost/url.hpp>

#include "common/async/blocking.h"
#include "common/clock.h"
#include "common/crypto.h"
#include "common/failures.h"
#include "common/https/client.h"
#include "common/ids.h"
#include "common/utf8.h"
#include "core/hosted/lists.h"
#include "core/hosted/management.h"
#include "core/records/rules.h"

namespace kivo::hosted {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t most_accounts = 32;
// A sign-in may be polled for the first span; a token with no more than the second left is renewed
// before it is handed out.
constexpr std::uint64_t time_to_sign_in = 600, least_time_left = 90;  // seconds

struct Tokens {
  std::string access_token, refresh_token;
  std::uint64_t expires_at = 0;

  bool operator==(const Tokens&) const = default;
  static constexpr record::Rules rules = {.unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(Tokens, (), (access_token, refresh_token, expires_at))

// What the secret store keeps of an account: until the sign-in is complete, how to ask for its tokens.
struct Credential {
  std::string state;  // "pending" or "connected"
  std::string remote_id, proof;
  std::uint64_t expires_at = 0;
  std::optional<Tokens> tokens;

  static constexpr record::Rules rules = {.names = record::Names::as_written,
                                          .unknown = record::Unknown::ignored,
                                          .left_out = {"remote_id", "proof", "expires_at", "tokens"}};
};
BOOST_DESCRIBE_STRUCT(Credential, (), (state, remote_id, proof, expires_at, tokens))

// ------------------------------------------------------------------------------------- What is kept

std::vector<Account> read_accounts(Installation& installation) {
  return read_list<Account>(folder(installation) / "accounts.json", 65'536, "Account registry exceeds limit");
}

void save_accounts(Installation& installation, const std::vector<Account>& accounts) {
  write_list(folder(installation) / "accounts.json", accounts);
}

// The iterator points into the caller's vector, so that has to outlive it and mustn't grow before
// it is used.
std::vector<Account>::iterator find(std::vector<Account>& accounts, const std::string& id,
                                    const std::string& refusal) {
  const auto found = std::ranges::find(accounts, id, &Account::id);
  if (found == accounts.end()) throw Error(refusal);
  return found;
}

Credential read_credential(Installation& installation, const std::string& account) {
  records::validate_id(account);
  const std::string text = installation.secrets->get_text(account);
  return within(sentence_of("account_unreadable") + "; reconnect the account", [&] {
    auto credential = record::from_text<Credential>(text);
    // State and contents have to agree: tokens go with "connected", and a proof that isn't empty
    // goes with "pending". Other code may then look at the tokens alone to tell which of the two
    // it has.
    const bool fits = credential.tokens ? credential.state == "connected"
                                        : credential.state == "pending" && !credential.proof.empty();
    if (!fits) throw Error("Neither state fits");
    return credential;
  });
}

void save_credential(Installation& installation, const std::string& account, const Credential& credential) {
  installation.secrets->put_text(account, record::to_text(credential));
}

Tokens read_tokens(const Json& answer, const std::string& refusal) {
  const auto tokens = within(refusal, [&] { return record::from_json<Tokens>(answer); });
  // Both tokens are checked before they can reach the store, so an empty or oversized one never
  // replaces a credential that works.
  for (const std::string& token : {tokens.access_token, tokens.refresh_token})
    if (token.empty() || token.size() > 8192 || records::has_control_characters(token))
      throw named_error("account_unusable");
  // Goes by the local clock, in seconds; a token that expires in this very second is refused as
  // well.
  if (tokens.expires_at <= unix_seconds()) throw named_error("account_unusable");
  return tokens;
}

// ------------------------------------------------------------------------------- The sign-in service

Task<Json> ask_service(std::string address, std::string operation, Json body) {
  https::Request request = {.method = "POST",
                            .url = address + "/" + operation,
                            .body = json::to_text(body),
                            .limits = {.connect_time = 45s, .total_time = 45s, .answer = 65'536}};
  request.headers.set("content-type", "application/json");
  https::Answer answer;
  try {
    answer = co_await https::send(std::move(request));
  } catch (const Error& error) {
    // Only these two failures are told apart; whatever else keeps the answer from coming counts as
    // unreachable.
    if (error.code() == "too_large") throw Error("Sign-in response exceeds limit");
    if (error.code() == "interrupted") throw named_error("sign_in_interrupted");
    throw named_error("sign_in_unreachable");
  }
  // Checked before the body is parsed, as an error page needn't be JSON. A redirect such as 302 is
  // a failure here too.
  if (answer.status < 200 || answer.status > 299)
    throw named_error("sign_in_failed", " the request. Try signing in again.");
  co_return within("Invalid Voveraze sign-in response", [&] { return json::parse(answer.body); });
}

// A UUID, in any of its usual forms.
bool is_flow_id(std::string_view text) {
  // The prefix has 9 characters, and braces around 36 make 38. As the prefix goes first, a text
  // with both is accepted.
  if (text.starts_with("urn:uuid:")) text.remove_prefix(9);
  if (text.size() == 38 && text.starts_with('{') && text.ends_with('}')) text = text.substr(1, 36);
  std::string plain = lower_case(text);
  // The hyphens go in from left to right, so each position already counts those before it: 8, 13,
  // 18 and 23 are their places in the finished text of 36 characters.
  if (plain.size() == 32)
    for (const std::size_t hyphen : {8, 13, 18, 23}) plain.insert(hyphen, "-");
  return is_uuid(plain);
}

std::string flow_id(const Json& answer) {
  const auto id = text_of(answer, "id");
  if (!id) throw Error("Missing account flow ID");
  if (!is_flow_id(*id)) throw Error("Invalid account flow ID");
  // Returned as the service wrote it, not in the plain form used for the check, because the poll
  // has to send it back.
  return *id;
}

// The page where the user signs in has to be the platform's own.
std::string authorization_url(const Platform& platform, const Json& answer) {
  const auto text = text_of(answer, "authorizationUrl");
  if (!text) throw Error("Missing authorization URL");
  const auto url = boost::urls::parse_uri(*text);
  if (url.has_error()) throw Error("Invalid authorization URL");
  const auto platform_url = boost::urls::parse_uri(platform.management_url);
  // A port is refused even if it is 443, and the path has to match as a whole. The query is left
  // unchecked.
  if (std::string(url->scheme()) != "https" || url->has_port() || url->has_userinfo() ||
      std::string(url->encoded_host()) != std::string(platform_url->encoded_host()) ||
      std::string(url->encoded_path()) != "/v1/oauth/authorize")
    throw Error("Untrusted authorization URL");
  return *text;
}

// The tokens once the user has signed in.
Task<std::optional<Tokens>> collect_tokens(std::string address, Credential pending) {
  // Tested before the service is asked. It throws instead of returning nothing, so that a loop
  // that polls comes to an end.
  if (unix_seconds() >= pending.expires_at)
    throw named_error("sign_in_expired", ". Disconnect this pending account and start again.");
  const Json proof = {{"id", pending.remote_id}, {"proof", pending.proof}};
  const Json answer = co_await ask_service(address, "poll", proof);
  const std::string status = text_of(answer, "status").value_or("");
  // Nothing means "ask again later". Any other status but "ready" ends the sign-in, and so does a
  // missing one, which has become an empty text.
  if (status == "pending" || status == "exchanging") co_return std::nullopt;
  if (status != "ready")
    throw named_error("sign_in_expired",
                      " or was declined. Disconnect this pending account and start again.");
  co_return read_tokens(answer.value("tokens", Json()), sentence_of("sign_in_unusable"));
}

// ---------------------------------------------------------------------------------------------------

Task<std::string> account_token(std::shared_ptr<Installation> installation, std::string id) {
  // Held until the new tokens are saved, so two callers can't spend the same refresh token: the
  // second waits, then reads what the first has stored. Whoever calls this must have let go of the
  // hosted lock.
  const auto guard = co_await installation->hosted.write();
  const Credential known = co_await blocking([&] {
    std::vector<Account> accounts = read_accounts(*installation);
    if (find(accounts, id, sentence_of("account_disconnected") + "; connect it again")->status != "connected")
      throw named_error("account_not_connected");
    return read_credential(*installation, id);
  });
  if (!known.tokens) throw named_error("account_not_connected");
  // At second 1000, a token that expires at 1091 is handed out as it is, and one that expires at
  // 1090 is renewed.
  if (known.tokens->expires_at > unix_seconds() + least_time_left) co_return known.tokens->access_token;

  const Platform platform = co_await blocking([&] { return read_platform(*installation); });
  const Json request = {{"refreshToken", known.tokens->refresh_token}};
  const Json answer = co_await ask_service(platform.connect_url, "refresh", request);
  const bool has_member = answer.is_object() && answer.contains("tokens");  // as when a sign-in is polled
  const Tokens tokens = read_tokens(has_member ? answer.at("tokens") : answer,
                                    sentence_of("account_not_renewed") + "; sign in again");
  // Saves the new refresh token along with the access token, before anyone gets to use either. If
  // the renewal fails earlier, the stored credential stays as it was.
  co_await blocking([&] { save_credential(*installation, id, {.state = "connected", .tokens = tokens}); });
  co_return tokens.access_token;
}

}  // namespace

Task<std::vector<Account>> list_accounts(std::shared_ptr<Installation> installation) {
  co_return co_await blocking([&] { return read_accounts(*installation); });
}

Task<SignIn> start_sign_in(std::shared_ptr<Installation> installation) {
  const auto guard = co_await installation->hosted.write();
  const Platform platform = co_await blocking([&] { return read_platform(*installation); });
  std::vector<Account> accounts = co_await blocking([&] { return read_accounts(*installation); });
  // Pending accounts count too, so abandoned sign-ins take up places until they are disconnected.
  if (accounts.size() >= most_accounts) throw named_error("too_many_accounts", " before adding another");
  // The service first sees only a hash, taken over the base64url text and not over the 32 raw
  // bytes. The proof itself is sent when polling, which shows that both requests come from the
  // same place.
  const std::string proof = crypto::to_base64url(crypto::random_bytes(32));
  const Json challenge = {{"challenge", crypto::to_hex(crypto::sha256(proof))}};
  const Json answer = co_await ask_service(platform.connect_url, "start", challenge);

  // The flow id and the page's address are both checked before anything is stored, so a bad answer
  // leaves no trace. Begun at second 1000, the sign-in can be polled up to 1599.
  const Credential credential = {.state = "pending",
                                 .remote_id = flow_id(answer),
                                 .proof = proof,
                                 .expires_at = unix_seconds() + time_to_sign_in,
                                 .tokens = {}};
  const SignIn started = {records::new_id(), authorization_url(platform, answer)};
  accounts.push_back({started.id, unix_seconds(), "pending"});
  co_await blocking([&] {
    // The credential comes first, so the list never names an account without one. If the list
    // can't be written, the credential is taken back, as no entry would lead to it.
    save_credential(*installation, started.id, credential);
    try {
      save_accounts(*installation, accounts);
    } catch (...) {
      const auto failure = std::current_exception();
      try {
        installation->secrets->remove_text(started.id);
      } catch (...) {  // the first failure is the one to tell
      }
      std::rethrow_exception(failure);
    }
  });
  co_return started;
}

Task<bool> poll_sign_in(std::shared_ptr<Installation> installation, std::string id) {
  const auto guard = co_await installation->hosted.write();
  std::vector<Account> accounts = co_await blocking([&] { return read_accounts(*installation); });
  const auto account = find(accounts, id, sentence_of("sign_in_gone"));
  const Credential credential = co_await blocking([&] { return read_credential(*installation, id); });
  // Tokens may be here already, when an earlier poll stored them but failed to save the list. The
  // service isn't asked again then; only the list is completed.
  if (!credential.tokens) {
    const Platform platform = co_await blocking([&] { return read_platform(*installation); });
    const std::optional<Tokens> tokens = co_await collect_tokens(platform.connect_url, credential);
    if (!tokens) co_return false;
    // Replaces the whole credential, so the remote id and the proof, which have done their work,
    // are gone from the store.
    co_await blocking([&] { save_credential(*installation, id, {.state = "connected", .tokens = tokens}); });
  }
  account->status = "connected";
  co_await blocking([&] { save_accounts(*installation, accounts); });
  co_return true;
}

Task<> disconnect_account(std::shared_ptr<Installation> installation, std::string id) {
  records::validate_id(id);
  const auto guard = co_await installation->hosted.write();
  co_await blocking([&] {
    std::vector<Account> accounts = read_accounts(*installation);
    const auto account = find(accounts, id, "Voveraze account not found");
    // Before the list: a failure in between leaves an entry that can still be found, not a secret
    // that no entry names.
    installation->secrets->remove_text(id);
    accounts.erase(account);
    save_accounts(*installation, accounts);
  });
}

Task<std::string> access_token(std::shared_ptr<Installation> installation, Access access) {
  // A token that the user made goes back as it is, without the lock or a look at its age.
  if (!access.oauth_account_id) co_return access.access_token;
  co_return co_await account_token(std::move(installation), *access.oauth_account_id);
}

}  // namespace kivo::hosted
