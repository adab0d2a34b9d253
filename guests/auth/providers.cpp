#include "guests/auth/providers.h"

#include "guests/lib/text.h"

namespace kivo::guests::auth {
namespace {

using P = Provider;

// clang-format off
constexpr Provider table[] = {
    {.name = "google", .way = P::discovery, .authorize = "https://accounts.google.com",
     .scope = "openid email profile", .proof = "email_verified"},
    {.name = "github", .way = P::plain, .authorize = "https://github.com/login/oauth/authorize",
     .token = "https://github.com/login/oauth/access_token", .person = "https://api.github.com/user",
     .scope = "read:user user:email", .id = "id", .email = "email", .proof = "",
     .full_name = "name|login", .picture = "avatar_url", .traits = P::secret_in_body,
     .addresses = "https://api.github.com/user/emails"},
    {.name = "gitlab", .way = P::plain, .authorize = "https://gitlab.com/oauth/authorize",
     .token = "https://gitlab.com/oauth/token", .person = "https://gitlab.com/api/v4/user",
     .scope = "read_user", .id = "id", .email = "email", .proof = "confirmed_at", .full_name = "name",
     .picture = "avatar_url", .traits = P::secret_in_body},
    {.name = "apple", .way = P::discovery, .authorize = "https://appleid.apple.com", .scope = "name email",
     .proof = "email_verified", .traits = P::secret_in_body | P::posts_back, .more = "response_mode=form_post"},
    {.name = "azure", .way = P::discovery, .authorize = "https://login.microsoftonline.com/common/v2.0",
     .scope = "openid profile email", .proof = "xms_edov"},
    {.name = "bitbucket", .way = P::plain, .authorize = "https://bitbucket.org/site/oauth2/authorize",
     .token = "https://bitbucket.org/site/oauth2/access_token", .person = "https://api.bitbucket.org/2.0/user",
     .scope = "account email", .id = "account_id|uuid", .full_name = "display_name",
     .picture = "links.avatar.href", .addresses = "https://api.bitbucket.org/2.0/user/emails"},
    {.name = "discord", .way = P::plain, .authorize = "https://discord.com/api/oauth2/authorize",
     .token = "https://discord.com/api/oauth2/token", .person = "https://discord.com/api/users/@me",
     .scope = "identify email", .id = "id", .email = "email", .proof = "verified",
     .full_name = "global_name|username", .traits = P::secret_in_body},
    {.name = "facebook", .way = P::plain, .authorize = "https://www.facebook.com/v19.0/dialog/oauth",
     .token = "https://graph.facebook.com/oauth/access_token",
     .person = "https://graph.facebook.com/me?fields=id,name,email,picture", .scope = "email", .id = "id",
     .email = "email", .proof = "*", .full_name = "name", .picture = "picture.data.url",
     .traits = P::secret_in_body | P::asks_with_proof},
    {.name = "figma", .way = P::plain, .authorize = "https://www.figma.com/oauth",
     .token = "https://api.figma.com/v1/oauth/token", .person = "https://api.figma.com/v1/me",
     .scope = "current_user:read", .id = "id", .email = "email", .proof = "*", .full_name = "handle",
     .picture = "img_url"},
    {.name = "fly", .way = P::plain, .authorize = "https://api.fly.io/oauth/authorize",
     .token = "https://api.fly.io/oauth/token", .person = "https://api.fly.io/oauth/token/info", .scope = "read",
     .id = "user_id", .email = "email", .proof = "*", .full_name = "user_name", .traits = P::secret_in_body},
    {.name = "kakao", .way = P::plain, .authorize = "https://kauth.kakao.com/oauth/authorize",
     .token = "https://kauth.kakao.com/oauth/token", .person = "https://kapi.kakao.com/v2/user/me",
     .scope = "account_email profile_nickname profile_image", .id = "id", .email = "kakao_account.email",
     .proof = "kakao_account.is_email_valid+kakao_account.is_email_verified",
     .full_name = "kakao_account.profile.nickname", .picture = "kakao_account.profile.profile_image_url",
     .traits = P::secret_in_body},
    {.name = "keycloak", .way = P::discovery, .scope = "openid email profile", .proof = "email_verified"},
    {.name = "linkedin_oidc", .way = P::discovery, .authorize = "https://www.linkedin.com/oauth",
     .scope = "openid email profile", .proof = "email_verified", .traits = P::secret_in_body},
    {.name = "notion", .way = P::plain, .authorize = "https://api.notion.com/v1/oauth/authorize",
     .token = "https://api.notion.com/v1/oauth/token", .person = "https://api.notion.com/v1/users/me",
     .id = "bot.owner.user.id", .email = "bot.owner.user.person.email", .proof = "*",
     .full_name = "bot.owner.user.name", .picture = "bot.owner.user.avatar_url", .traits = P::json_body,
     .more = "owner=user"},
    {.name = "slack_oidc", .way = P::discovery, .authorize = "https://slack.com",
     .scope = "openid email profile", .proof = "email_verified"},
    {.name = "spotify", .way = P::plain, .authorize = "https://accounts.spotify.com/authorize",
     .token = "https://accounts.spotify.com/api/token", .person = "https://api.spotify.com/v1/me",
     .scope = "user-read-email", .id = "id", .email = "email", .proof = "", .full_name = "display_name",
     .picture = "images.0.url"},
    {.name = "twitch", .way = P::plain, .authorize = "https://id.twitch.tv/oauth2/authorize",
     .token = "https://id.twitch.tv/oauth2/token", .person = "https://api.twitch.tv/helix/users",
     .scope = "user:read:email", .id = "data.0.id", .email = "data.0.email", .proof = "*",
     .full_name = "data.0.display_name", .picture = "data.0.profile_image_url",
     .traits = P::secret_in_body | P::asks_with_client},
    {.name = "twitter", .way = P::signed_requests, .authorize = "https://api.twitter.com/oauth/authenticate",
     .token = "https://api.twitter.com/oauth/access_token",
     .person = "https://api.twitter.com/1.1/account/verify_credentials.json?include_email=true", .id = "id_str",
     .email = "email", .proof = "*", .full_name = "name", .picture = "profile_image_url_https"},
    {.name = "workos", .way = P::plain, .authorize = "https://api.workos.com/sso/authorize",
     .token = "https://api.workos.com/sso/token", .id = "profile.id", .email = "profile.email", .proof = "*",
     .full_name = "profile.first_name+profile.last_name", .picture = "profile.raw_attributes.picture",
     .traits = P::secret_in_body | P::profile_with_token},
    {.name = "x", .way = P::plain, .authorize = "https://x.com/i/oauth2/authorize",
     .token = "https://api.x.com/2/oauth2/token",
     .person = "https://api.x.com/2/users/me?user.fields=profile_image_url,confirmed_email",
     .scope = "users.read tweet.read users.email offline.access", .id = "data.id",
     .email = "data.confirmed_email", .proof = "*", .full_name = "data.name",
     .picture = "data.profile_image_url", .traits = P::proof_key},
    {.name = "zoom", .way = P::plain, .authorize = "https://zoom.us/oauth/authorize",
     .token = "https://zoom.us/oauth/token", .person = "https://api.zoom.us/v2/users/me",
     .scope = "user:read:user", .id = "id", .email = "email", .proof = "verified",
     .full_name = "first_name+last_name", .picture = "pic_url"},
};
// clang-format on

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

bool is_proved(Json answer, std::string_view proof) {
  if (proof.empty() || proof == "*") return !proof.empty();
  while (!proof.empty()) {
    const Json value = follow(answer, cut(proof, '+'));
    const std::string text = text_of(value);
    if (!value.is_true() && (text.empty() || text == "false" || text == "0")) return false;
  }
  return true;
}

}  // namespace

std::span<const Provider> all_providers() { return table; }

const Provider* find_provider(std::string_view name) {
  for (const Provider& provider : table)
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
                  .email = lower_case(pick(answer, standard ? "email" : provider.email)),
                  .name = pick(answer, standard ? "name" : provider.full_name),
                  .picture = pick(answer, standard ? "picture" : provider.picture),
                  .proved = is_proved(answer, provider.proof)};
  if (!is_mail_address(profile.email)) profile.email.clear();
  if (!profile.picture.starts_with("http")) profile.picture.clear();
  return profile;
}

}  // namespace kivo::guests::auth
