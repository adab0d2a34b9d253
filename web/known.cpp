// Writes what the pages know by the same names as the application: failures, and who vouches for people that
// sign in.
#include <iostream>
#include <nlohmann/json.hpp>

#include "common/failures.h"
#include "common/sign_in_providers.h"

int main() {
  nlohmann::json known;
  for (const auto& [name, sentence] : kivo::failures) known["failures"][std::string(name)] = sentence;
  for (const kivo::SignInProvider& provider : kivo::sign_in_providers)
    known["providers"][std::string(provider.name)] = {{"title", provider.title},
                                                      {"ownUrl", provider.own_url}};
  std::cout << known.dump(2) << '\n';
}
