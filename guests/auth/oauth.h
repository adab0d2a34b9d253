// Talks with sign-in providers, in the way that each of them wants.
#pragma once

#include "guests/auth/providers.h"
#include "guests/lib/loop.h"
#include "guests/lib/text.h"

namespace kivo::guests::auth {

// One sign-in through a provider. `state` can't be guessed, and comes back with the answer.
struct Flow {
  const Provider& provider;
  const ProviderSettings& settings;
  std::string key;  // of the service, from which secrets of this flow are made
  std::string state;
  std::string token_secret = {};  // of signed requests, to be kept until the answer comes
};

// Where the browser goes, with further parameters. "" if the provider can't be reached.
Task<std::string> provider_page(Flow& flow, std::vector<Parameter> more);

// Who it is, by what the provider sent back. Without an `id` in it, `why` tells what went wrong.
struct Answer {
  Profile profile;
  std::string why;
};
Task<Answer> ask_provider(const Flow& flow, std::vector<Parameter> sent);

}  // namespace kivo::guests::auth
