// Those who vouch for people: where they are asked, and how their answers are read.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "guests/auth/settings.h"
#include "guests/lib/json.h"

namespace kivo::guests::auth {

struct Provider {
  enum Way {
    discovery,        // `authorize` is the issuer, which tells the rest
    plain,            // OAuth 2
    signed_requests,  // OAuth 1.0a
  };
  enum Trait {
    secret_in_body = 1,  // when a code is exchanged; else in the Authorization header
    json_body = 2,
    proof_key = 4,   // PKCE is needed
    posts_back = 8,  // its answer comes as a form
    profile_with_token = 16,
    asks_with_proof = 32,   // a signature of the access token
    asks_with_client = 64,  // the header Client-Id
  };

  std::string_view name;
  Way way;
  std::string_view authorize, token, person, scope;
  // Where an answer has what: "a.b" lies deeper, "a|b" is the first that is there, "a+b" both with a space.
  // An address counts as proved if all of `proof` is true or there, always with "*", and never with "".
  std::string_view id, email, proof, full_name, picture;
  int traits = 0;
  std::string_view more = "";       // parameters of `authorize`
  std::string_view addresses = "";  // a list of mail addresses, asked for apart
};

std::span<const Provider> all_providers();
const Provider* find_provider(std::string_view name);

// An address of the provider, or the same place at the one that the settings name.
std::string place(const Provider& provider, const ProviderSettings& settings, std::string_view address);

struct Profile {
  std::string id, email, name, picture;
  bool proved = false;
};
Profile read_profile(const Provider& provider, Json answer);

// One value out of an answer, by the notation above.
std::string pick(Json answer, std::string_view path);

}  // namespace kivo::guests::auth
