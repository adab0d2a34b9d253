// Everybody who vouches for people that sign in to a project: one list for the service that asks them, for
// the settings and for the pages. What is special about one stands in his row.
#pragma once

#include <string_view>

namespace kivo {

// Describes one sign-in provider as constant data: the protocol it speaks, the addresses to ask,
// and where in its answers the facts about a person stand. `way` decides which fields a row fills,
// and `traits` holds the smaller differences between requests. In the paths a number picks an
// element of an array, so "images.0.url" is the url of the first image. The table sets members by
// name, which C++20 allows only in the order of declaration; whoever moves a member here must
// reorder the rows as well.
struct SignInProvider {
  enum Way {
    // Such a row leaves `token`, `person` and the paths empty, except for `proof`. OpenID Connect
    // fixes the names of the usual claims, but providers differ in what marks an address as
    // proved: "email_verified" for Google, "xms_edov" for Azure.
    discovery,        // `authorize` is the issuer, which tells the rest
    // Nothing is looked up here, so the row itself has to name the addresses and the place of each
    // fact.
    plain,            // OAuth 2
    // Twitter is the one row of this kind. Requests are signed with secrets instead of carrying a
    // bearer token, and the protocol knows no scope, so that field stays empty.
    signed_requests,  // OAuth 1.0a
  };
  // Bits, to be joined with "|": Apple has secret_in_body | posts_back, which is 1 + 8 = 9. A new
  // trait needs the next free power of two, 128, or it would read as a mix of the others.
  enum Trait {
    secret_in_body = 1,  // when a code is exchanged; else in the Authorization header
    // Concerns the format of the exchange, not the place of the secret: Notion has this bit
    // without secret_in_body, so its secret still belongs in the header. OAuth 2 itself prescribes
    // a form.
    json_body = 2,
    // PKCE sends a hash of a random text with the first request and the text itself with the code,
    // so the text has to be kept between the two steps. Set for X.
    proof_key = 4,   // PKCE is needed
    // Goes together with "response_mode=form_post" in `more`, as in Apple's row: that parameter
    // asks for the form, and this bit says to expect it. Change both or neither.
    posts_back = 8,  // its answer comes as a form
    // The answer that brings the token already describes the person. That is why WorkOS has no
    // `person` address and its paths begin with "profile.".
    profile_with_token = 16,
    // Set for Facebook, in addition to secret_in_body: one concerns asking for the person, the
    // other the exchange of the code.
    asks_with_proof = 32,   // a signature of the access token
    asks_with_client = 64,  // the header Client-Id
  };

  // `name` is the key of a row and has to stay unique; `title` is for people to read. Twitter and
  // X are separate rows because they differ in protocol, addresses and paths.
  std::string_view name, title;
  // GitLab and Azure call it optional and have an `authorize` to fall back on. Keycloak has none,
  // so its issuer can come only from the address entered.
  std::string_view own_url = "";  // what an address of one's own is called, where he has some
  // Has no initializer, so a row that forgets it compiles and gets the value 0, which is
  // `discovery`.
  Way way;
  // Some `person` addresses already hold a query, such as Facebook's
  // "?fields=id,name,email,picture", so a further parameter must be joined with "&". `scope` is
  // empty for Notion, Twitter and WorkOS.
  std::string_view authorize, token, person, scope;
  // Where an answer has what: "a.b" lies deeper, "a|b" is the first that is there, "a+b" both with a space.
  // An address counts as proved if all of `proof` is true or there, always with "*", and never with "".
  std::string_view id, email, proof, full_name, picture;
  // An int rather than a Trait, because "|" on two of the values gives an int, which doesn't
  // convert back without a cast. 0 means the plain case: secret in the header, a form as body, no
  // PKCE.
  int traits = 0;
  // Written like a query, "owner=user" for Notion, but without a leading "?" or "&".
  std::string_view more = "";       // parameters of `authorize`
  // Set for GitHub and Bitbucket. GitHub's own `email` has the proof "", so it never counts as
  // proved by itself, and Bitbucket's row has no `email` path at all.
  std::string_view addresses = "";  // a list of mail addresses, asked for apart
};

// clang-format off
inline constexpr SignInProvider sign_in_providers[] = {
    {.name = "google", .title = "Google",
     .way = SignInProvider::discovery, .authorize = "https://accounts.google.com",
     .scope = "openid email profile", .proof = "email_verified"},
    {.name = "github", .title = "GitHub",
     .way = SignInProvider::plain, .authorize = "https://github.com/login/oauth/authorize",
     .token = "https://github.com/login/oauth/access_token", .person = "https://api.github.com/user",
     .scope = "read:user user:email", .id = "id", .email = "email", .proof = "",
     .full_name = "name|login", .picture = "avatar_url", .traits = SignInProvider::secret_in_body,
     .addresses = "https://api.github.com/user/emails"},
    {.name = "gitlab", .title = "GitLab", .own_url = "URL of your own GitLab (optional)",
     .way = SignInProvider::plain, .authorize = "https://gitlab.com/oauth/authorize",
     .token = "https://gitlab.com/oauth/token", .person = "https://gitlab.com/api/v4/user",
     .scope = "read_user", .id = "id", .email = "email", .proof = "confirmed_at", .full_name = "name",
     .picture = "avatar_url", .traits = SignInProvider::secret_in_body},
    {.name = "apple", .title = "Apple",
     .way = SignInProvider::discovery, .authorize = "https://appleid.apple.com", .scope = "name email",
     .proof = "email_verified", .traits = SignInProvider::secret_in_body | SignInProvider::posts_back, .more = "response_mode=form_post"},
    {.name = "azure", .title = "Azure", .own_url = "Tenant URL (optional)",
     .way = SignInProvider::discovery, .authorize = "https://login.microsoftonline.com/common/v2.0",
     .scope = "openid profile email", .proof = "xms_edov"},
    {.name = "bitbucket", .title = "Bitbucket",
     .way = SignInProvider::plain, .authorize = "https://bitbucket.org/site/oauth2/authorize",
     .token = "https://bitbucket.org/site/oauth2/access_token", .person = "https://api.bitbucket.org/2.0/user",
     .scope = "account email", .id = "account_id|uuid", .full_name = "display_name",
     .picture = "links.avatar.href", .addresses = "https://api.bitbucket.org/2.0/user/emails"},
    {.name = "discord", .title = "Discord",
     .way = SignInProvider::plain, .authorize = "https://discord.com/api/oauth2/authorize",
     .token = "https://discord.com/api/oauth2/token", .person = "https://discord.com/api/users/@me",
     .scope = "identify email", .id = "id", .email = "email", .proof = "verified",
     .full_name = "global_name|username", .traits = SignInProvider::secret_in_body},
    {.name = "facebook", .title = "Facebook",
     .way = SignInProvider::plain, .authorize = "https://www.facebook.com/v19.0/dialog/oauth",
     .token = "https://graph.facebook.com/oauth/access_token",
     .person = "https://graph.facebook.com/me?fields=id,name,email,picture", .scope = "email", .id = "id",
     .email = "email", .proof = "*", .full_name = "name", .picture = "picture.data.url",
     .traits = SignInProvider::secret_in_body | SignInProvider::asks_with_proof},
    {.name = "figma", .title = "Figma",
     .way = SignInProvider::plain, .authorize = "https://www.figma.com/oauth",
     .token = "https://api.figma.com/v1/oauth/token", .person = "https://api.figma.com/v1/me",
     .scope = "current_user:read", .id = "id", .email = "email", .proof = "*", .full_name = "handle",
     .picture = "img_url"},
    {.name = "fly", .title = "Fly.io",
     .way = SignInProvider::plain, .authorize = "https://api.fly.io/oauth/authorize",
     .token = "https://api.fly.io/oauth/token", .person = "https://api.fly.io/oauth/token/info", .scope = "read",
     .id = "user_id", .email = "email", .proof = "*", .full_name = "user_name", .traits = SignInProvider::secret_in_body},
    {.name = "kakao", .title = "Kakao",
     .way = SignInProvider::plain, .authorize = "https://kauth.kakao.com/oauth/authorize",
     .token = "https://kauth.kakao.com/oauth/token", .person = "https://kapi.kakao.com/v2/user/me",
     .scope = "account_email profile_nickname profile_image", .id = "id", .email = "kakao_account.email",
     .proof = "kakao_account.is_email_valid+kakao_account.is_email_verified",
     .full_name = "kakao_account.profile.nickname", .picture = "kakao_account.profile.profile_image_url",
     .traits = SignInProvider::secret_in_body},
    {.name = "keycloak", .title = "Keycloak", .own_url = "Realm URL",
     .way = SignInProvider::discovery, .scope = "openid email profile", .proof = "email_verified"},
    {.name = "linkedin_oidc", .title = "LinkedIn",
     .way = SignInProvider::discovery, .authorize = "https://www.linkedin.com/oauth",
     .scope = "openid email profile", .proof = "email_verified", .traits = SignInProvider::secret_in_body},
    {.name = "notion", .title = "Notion",
     .way = SignInProvider::plain, .authorize = "https://api.notion.com/v1/oauth/authorize",
     .token = "https://api.notion.com/v1/oauth/token", .person = "https://api.notion.com/v1/users/me",
     .id = "bot.owner.user.id", .email = "bot.owner.user.person.email", .proof = "*",
     .full_name = "bot.owner.user.name", .picture = "bot.owner.user.avatar_url", .traits = SignInProvider::json_body,
     .more = "owner=user"},
    {.name = "slack_oidc", .title = "Slack",
     .way = SignInProvider::discovery, .authorize = "https://slack.com",
     .scope = "openid email profile", .proof = "email_verified"},
    {.name = "spotify", .title = "Spotify",
     .way = SignInProvider::plain, .authorize = "https://accounts.spotify.com/authorize",
     .token = "https://accounts.spotify.com/api/token", .person = "https://api.spotify.com/v1/me",
     .scope = "user-read-email", .id = "id", .email = "email", .proof = "", .full_name = "display_name",
     .picture = "images.0.url"},
    {.name = "twitch", .title = "Twitch",
     .way = SignInProvider::plain, .authorize = "https://id.twitch.tv/oauth2/authorize",
     .token = "https://id.twitch.tv/oauth2/token", .person = "https://api.twitch.tv/helix/users",
     .scope = "user:read:email", .id = "data.0.id", .email = "data.0.email", .proof = "*",
     .full_name = "data.0.display_name", .picture = "data.0.profile_image_url",
     .traits = SignInProvider::secret_in_body | SignInProvider::asks_with_client},
    {.name = "twitter", .title = "Twitter",
     .way = SignInProvider::signed_requests, .authorize = "https://api.twitter.com/oauth/authenticate",
     .token = "https://api.twitter.com/oauth/access_token",
     .person = "https://api.twitter.com/1.1/account/verify_credentials.json?include_email=true", .id = "id_str",
     .email = "email", .proof = "*", .full_name = "name", .picture = "profile_image_url_https"},
    {.name = "workos", .title = "WorkOS",
     .way = SignInProvider::plain, .authorize = "https://api.workos.com/sso/authorize",
     .token = "https://api.workos.com/sso/token", .id = "profile.id", .email = "profile.email", .proof = "*",
     .full_name = "profile.first_name+profile.last_name", .picture = "profile.raw_attributes.picture",
     .traits = SignInProvider::secret_in_body | SignInProvider::profile_with_token},
    {.name = "x", .title = "X",
     .way = SignInProvider::plain, .authorize = "https://x.com/i/oauth2/authorize",
     .token = "https://api.x.com/2/oauth2/token",
     .person = "https://api.x.com/2/users/me?user.fields=profile_image_url,confirmed_email",
     .scope = "users.read tweet.read users.email offline.access", .id = "data.id",
     .email = "data.confirmed_email", .proof = "*", .full_name = "data.name",
     .picture = "data.profile_image_url", .traits = SignInProvider::proof_key},
    {.name = "zoom", .title = "Zoom",
     .way = SignInProvider::plain, .authorize = "https://zoom.us/oauth/authorize",
     .token = "https://zoom.us/oauth/token", .person = "https://api.zoom.us/v2/users/me",
     .scope = "user:read:user", .id = "id", .email = "email", .proof = "verified",
     .full_name = "first_name+last_name", .picture = "pic_url"},
};
// clang-format on

}  // namespace kivo
