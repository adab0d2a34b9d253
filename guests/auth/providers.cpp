#include "guests/auth/providers.h"

#include "guests/lib/text.h"

namespace kivo::guests::auth {
namespace {

std::string text_of(Json value) {
  if (const auto text = value.text()) return *text;
  return value.is_number() ? std::string(value.source()) : "";
}

Json follow(Json value, std::string_view path) {
  while (value && !path.empty()) {
    const std::string_view step = cut(path, '.');
    if (const auto number = whole_number(step); number && value.is_array()) {
      std::int64_t at = 0;
      Json found;
      for (Json item : value)
        if (at++ == *number) found = item;
      value = found;
    } else {
      value = value[step];
    }
  }
  return value;
}

// Each provider has a way of his own to say no.
bool is_yes(std::string_view name, Json value) {
  const std::string text = lower_ascii(text_of(value));
  if (name.ends_with("_at")) return !text.empty() && text[0] >= '1' && text[0] <= '9';  // when it was proved
  return value.is_true() || text == "true" || text == "1";
}

bool is_proved(Json answer, std::string_view proof) {
  if (proof.empty() || proof == "*") return !proof.empty();
  while (!proof.empty())
    if (const std::string_view name = cut(proof, '+'); !is_yes(name, follow(answer, name))) return false;
  return true;
}

}  // namespace

std::span<const Provider> all_providers() { return sign_in_providers; }

const Provider* find_provider(std::string_view name) {
  for (const Provider& provider : sign_in_providers)
    if (provider.name == name) return &provider;
  return nullptr;
}

std::string place(const Provider& provider, const ProviderSettings& settings, std::string_view address) {
  std::string_view own = settings.url;
  while (own.ends_with('/')) own.remove_suffix(1);
  if (own.empty()) return std::string(address);
  if (provider.name == "keycloak") return std::string(own);
  if (provider.name == "azure") return std::string(own) + (own.ends_with("/v2.0") ? "" : "/v2.0");
  const size_t path = address.find('/', address.find("://") + 3);
  return std::string(own) + std::string(path == address.npos ? "" : address.substr(path));
}

std::string pick(Json answer, std::string_view path) {
  while (!path.empty()) {
    std::string_view all = cut(path, '|');
    std::string text;
    while (!all.empty()) {
      const std::string part = text_of(follow(answer, cut(all, '+')));
      if (!part.empty()) text += (text.empty() ? "" : " ") + part;
    }
    if (!text.empty()) return text;
  }
  return "";
}

Profile read_profile(const Provider& provider, Json answer) {
  const bool standard = provider.way == Provider::discovery;
  Profile profile{.id = pick(answer, standard ? "sub" : provider.id),
                  .email = lower_ascii(pick(answer, standard ? "email" : provider.email)),
                  .name = pick(answer, standard ? "name" : provider.full_name),
                  .picture = pick(answer, standard ? "picture" : provider.picture),
                  .proved = is_proved(answer, provider.proof)};
  if (!is_mail_address(profile.email)) profile.email.clear();
  if (!profile.picture.starts_with("http")) profile.picture.clear();
  return profile;
}

}  // namespace kivo::guests::auth
