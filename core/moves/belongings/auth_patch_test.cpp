/*
 * Checks make_auth_patch with one full set of settings, first for the exact patch and then for its
 * refusals. The cases share config and review and change them as they go, so their order matters.
 */
#include "core/moves/belongings/auth_patch.h"

#include <gtest/gtest.h>

#include "common/error.h"

namespace kivo::moves {
namespace {

TEST(AuthPatch, CarriesWhatThePlatformCanUse) {
  records::AuthConfig config;
  config.confirm_email = true;
  // Capital letters in the host show that the patch carries it in lower case.
  config.smtp = {.enabled = true, .host = "Mail.Example.com", .port = 25};
  config.providers["github"] = {.enabled = true, .client_id = "client", .url = ""};
  secrets::Secrets secrets;
  secrets.smtp_password = "secret";
  secrets.oauth["github"] = "hidden";
  AuthReview review = {.site_url = "https://shop.example.com",
                       .redirect_urls = {"https://a.example.com/x", "https://b.example.com/y"},
                       .copy_email_policy = true,
                       .copy_smtp = true,
                       .providers = {"github"}};
  // Serves as the destination's settings too, as it has each key that the patch needs.
  const Json expected = {{"site_url", "https://shop.example.com"},
                         {"uri_allow_list", "https://a.example.com/x,https://b.example.com/y"},
                         {"mailer_autoconfirm", false},
                         {"mailer_secure_email_change_enabled", true},
                         {"smtp_host", "mail.example.com"},
                         {"smtp_port", "25"},
                         {"smtp_user", ""},
                         {"smtp_pass", "secret"},
                         {"smtp_admin_email", ""},
                         {"smtp_sender_name", ""},
                         {"external_github_client_id", "client"},
                         {"external_github_secret", "hidden"},
                         {"external_github_enabled", true}};
  // Gives an empty text where nothing is thrown.
  const auto refusal = [&](const Json& destination) -> std::string {
    try {
      make_auth_patch(config, secrets, review, destination);
    } catch (const Error& error) {
      return error.message();
    }
    return "";
  };
  EXPECT_EQ(make_auth_patch(config, secrets, review, expected), expected);
  EXPECT_EQ(refusal({{"site_url", ""}}),
            "The hosted project doesn’t know all of the sign-in settings that were chosen. Leave some out.");
  // Names without a dot, local endings, and addresses from the private ranges. The last one is
  // public as IPv4 but refused in its IPv6 form.
  for (const char* host : {"", "mail", "localhost", "a.localhost", "nas.local", "nas.local.", "127.0.0.1",
                           "10.1.2.3", "172.31.0.1", "192.168.1.1", "169.254.1.1", "0.0.0.0", "::1",
                           "fe80::1", "fd00::1", "::ffff:8.8.8.8"}) {
    config.smtp.host = host;
    EXPECT_EQ(
        refusal(expected),
        "The mail server is on your own network, where the hosted project can’t reach it. Enter another one.")
        << host;
  }
  for (const char* host : {"8.8.8.8", "172.32.0.1", "2001:db8::1"}) {
    config.smtp.host = host;
    EXPECT_EQ(refusal(expected), "") << host;
  }
  // The host left by the loop above is accepted, so the SMTP check passes and the missing provider
  // is what gets refused.
  review.providers = {"google"};
  EXPECT_EQ(refusal(expected), "Google isn’t set up here. Enter its credentials, or leave it out.");
}

}  // namespace
}  // namespace kivo::moves
