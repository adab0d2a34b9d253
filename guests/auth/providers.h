// Those who vouch for people: where they are asked, and how their answers are read.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "common/sign_in_providers.h"
#include "guests/auth/settings.h"
#include "guests/lib/json.h"

namespace kivo::guests::auth {

using Provider = SignInProvider;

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
