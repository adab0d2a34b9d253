// How an assistant's program gets its credential by itself:
//
//   1. A person makes a profile: what this one connection may do (profiles.h).
//   2. The program registers, and sends the person's browser to the authorization endpoint.
//   3. That parks the request, and the person allows or refuses it (consent.h).
//   4. The program exchanges the code it got for an access token, and renews that every 15 minutes.
//
// All errors are for the log of a developer: programs are told the same sentence whatever went wrong.
#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "api/oauth/store.h"
#include "common/mutex.h"
#include "common/record.h"

namespace kivo::oauth {

// The addresses under which the authorization server is known at the moment.
struct Origins {
  std::string local;                  // "http://127.0.0.1:54332"
  std::optional<std::string> remote;  // "https://assistants.example.com"

  // The one that a request with this Host header has reached. Throws for any other host.
  const std::string& reached_by(std::string_view host) const;
  bool contains(std::string_view origin) const { return origin == local || origin == remote; }
};

// The host of an origin with its port, where that isn't the usual one: "127.0.0.1:54332".
std::string_view authority(std::string_view origin);

// ------------------------------------------------------------------------------------ Registration

struct Registration {
  std::optional<std::string> client_name;
  std::vector<std::string> redirect_uris;
  std::optional<std::string> token_endpoint_auth_method;

  static constexpr record::Rules rules = {.names = record::Names::as_written,
                                          .unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(Registration, (), (client_name, redirect_uris, token_endpoint_auth_method))

struct Client {
  std::string client_id;
  std::string client_name;
  std::vector<std::string> redirect_uris;
  std::string token_endpoint_auth_method = "none";
  std::vector<std::string> grant_types = {"authorization_code", "refresh_token"};
  std::vector<std::string> response_types = {"code"};
  std::uint64_t client_id_issued_at = 0;

  static constexpr record::Rules rules = {.names = record::Names::as_written};
};
BOOST_DESCRIBE_STRUCT(Client, (),
                      (client_id, client_name, redirect_uris, token_endpoint_auth_method, grant_types,
                       response_types, client_id_issued_at))

// Anybody may register. Answers go to HTTPS addresses and to this machine only.
Client register_client(SQLite::Database& database, const Registration& asked);

// ----------------------------------------------------------------------------------- Authorization

struct AuthorizationRequest {
  std::string client_id;
  std::string redirect_uri;
  std::string response_type;
  std::string code_challenge;
  std::string code_challenge_method;
  std::string resource;
  std::optional<std::string> state;
  std::optional<std::string> scope;

  static constexpr record::Rules rules = {.names = record::Names::as_written,
                                          .unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(AuthorizationRequest, (),
                      (client_id, redirect_uri, response_type, code_challenge, code_challenge_method,
                       resource, state, scope))

// A request that waits ten minutes for a person's answer.
struct Pending {
  Client client;
  std::string redirect_uri;
  std::string challenge;
  std::string resource;
  std::optional<std::string> state;
  std::string profile;
};
BOOST_DESCRIBE_STRUCT(Pending, (), (client, redirect_uri, challenge, resource, state, profile))

// What a code stands for, once a person has allowed the request.
struct Allowed : Pending {
  std::string credential;
};
BOOST_DESCRIBE_STRUCT(Allowed, (Pending), (credential))

// Parks the request, which reached the server under `issuer`, and gives the identifier under which a person
// answers it.
std::string park(SQLite::Database& database, const AuthorizationRequest& asked, const Origins& origins,
                 const std::string& issuer);

// ------------------------------------------------------------------------------------------ Tokens

struct TokenRequest {
  std::string grant_type;
  std::string client_id;
  std::string resource;
  std::optional<std::string> code;
  std::optional<std::string> redirect_uri;
  std::optional<std::string> code_verifier;
  std::optional<std::string> refresh_token;

  static constexpr record::Rules rules = {.names = record::Names::as_written,
                                          .unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(TokenRequest, (),
                      (grant_type, client_id, resource, code, redirect_uri, code_verifier, refresh_token))

struct Tokens {
  std::string access_token;
  std::string token_type = "Bearer";
  std::uint64_t expires_in = 0;
  std::string refresh_token;
  std::string scope = "voveraze";

  static constexpr record::Rules rules = {.names = record::Names::as_written};
};
BOOST_DESCRIBE_STRUCT(Tokens, (), (access_token, token_type, expires_in, refresh_token, scope))

// What renewals were answered in the last seconds. A program that calls tools side by side renews for each of
// the calls, with the old refresh token or already with the new one. All of them get the same answer, since
// each other one would end the access that the calls before have just got.
class Renewals {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::seconds life{20};

  void add(TokenRequest asked, const Tokens& tokens) REQUIRES(mutex);
  std::optional<Tokens> find(const TokenRequest& asked) const REQUIRES(mutex);

  Mutex mutex;  // held by exchange()

 private:
  struct Answer {
    Tokens tokens;
    Clock::time_point end;
  };
  std::map<std::string, Answer> answers_ GUARDED_BY(mutex);  // by the digest of the request
};

// A refresh token that comes again later was stolen, from the program or by it: that ends the connection.
Tokens exchange(Store& store, Renewals& renewals, const TokenRequest& asked, const std::string& issuer);

// What a program got by itself, until it asks for new tokens no more. None for a credential made by hand.
struct Session {
  std::string resource;
  std::int64_t expires = 0;
};
std::optional<Session> find_session(SQLite::Database& database, const std::string& credential);

struct Revocation {
  std::string token;
  std::string client_id;

  static constexpr record::Rules rules = {.names = record::Names::as_written,
                                          .unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(Revocation, (), (token, client_id))

// Ends the connection whose current token that is. Any other token changes nothing.
void revoke_connection(SQLite::Database& database, const Revocation& asked);

}  // namespace kivo::oauth
