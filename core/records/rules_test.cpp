#include "core/records/rules.h"

#include <gmock/gmock.h>

#include "common/error.h"
#include "common/refusal.h"

namespace kivo::records {
namespace {

using testing::ElementsAre;

TEST(Rules, Addresses) {
  struct Case {
    std::string given, origin, public_api, url;
  };
  const std::string no_https = "The public API must use an exact HTTPS origin";
  for (const auto& [given, origin, public_api, url] : std::vector<Case>{
           {"HTTPS://App.Example.com:443/", "https://app.example.com", "https://app.example.com",
            "https://app.example.com/"},
           {"http://localhost:3000", "http://localhost:3000", no_https, "http://localhost:3000"},
           {"http://[::1]:80", "http://[::1]", no_https, "http://[::1]"},
           {"https://a.example/back?to=1", "Use an origin without a path, credentials, query, or fragment",
            no_https, "https://a.example/back?to=1"},
           {"https://me@a.example", "Use an origin without a path, credentials, query, or fragment", no_https,
            "Use an HTTP(S) URL without credentials or a fragment"},
           {"ftp://a.example", "An HTTP or HTTPS origin is required", no_https, "Invalid HTTP(S) URL"},
           {"localhost:3000", "An HTTP or HTTPS origin is required", no_https, "Invalid HTTP(S) URL"},
           {"http://a:70000", "Enter a valid HTTP or HTTPS origin", no_https, "Invalid HTTP(S) URL"},
           {"http://", "Enter a valid HTTP or HTTPS origin", no_https, "Invalid HTTP(S) URL"},
           {"https://a b", "Enter a valid HTTP or HTTPS origin", no_https, "Invalid HTTP(S) URL"},
           {"https://*.example.com/", "https://*.example.com", "https://*.example.com",
            "Enter an exact HTTP(S) URL without wildcards, commas, or control characters; %2C stands for a "
            "comma"},
           {"https://a.example/zurück zu%2Cuns", "Enter a valid HTTP or HTTPS origin", no_https,
            "https://a.example/zur%C3%BCck%20zu%2Cuns"},
       }) {
    auto result = [&](auto check) {
      std::string value;
      std::string message = refusal([&] { value = check(given); });
      return message.empty() ? value : message;
    };
    EXPECT_EQ(result(validate_origin), origin) << given;
    EXPECT_EQ(result([](auto text) { return validate_public_api(text).value_or("none"); }), public_api)
        << given;
    EXPECT_EQ(result(validate_url), url) << given;
  }
  EXPECT_EQ(validate_public_api(" "), std::nullopt);
  EXPECT_THAT(validate_origins({"http://A.example", "http://a.example:80/"}),
              ElementsAre("http://a.example"));
}

TEST(Rules, NamesAndPasswords) {
  EXPECT_EQ(validate_name(" \u00a0Bücher & Söhne "), "Bücher & Söhne");
  std::string eighty;
  for (int i = 0; i < 80; i++) eighty += "ü";
  EXPECT_EQ(validate_name(eighty), eighty);
  EXPECT_EQ(refusal([&] { validate_name(eighty + "x"); }), "Use a project name between 1 and 80 characters");
  EXPECT_EQ(refusal([] { validate_name(" \u3000"); }), "Use a project name between 1 and 80 characters");
  EXPECT_EQ(refusal([] { validate_name("a\u0085b"); }), "Project names cannot contain control characters");

  for (const auto& good : {std::string("éééééé"), std::string(256, 'x'), std::string("twelve\u00a0char")})
    EXPECT_EQ(refusal([&] { validate_password(good); }), "") << good;
  EXPECT_EQ(validate_password("m² ﬁlm cafe\u0301"), "m2 film caf\u00e9");  // in the form that databases keep
  for (const char* kept : {"m² with \uFFFD", "m² ends in \u05D0", "m² with \u0340 it"})
    EXPECT_EQ(validate_password(kept), kept);
  for (const auto& bad : {std::string(11, 'x'), std::string(257, 'x')})
    EXPECT_EQ(refusal([&] { validate_password(bad); }), "Use a database password between 12 and 256 bytes");
  for (const auto& bad : {"tab\tinside it", "delete\x7finside", "next line\u0085inside"})
    EXPECT_EQ(refusal([&] { validate_password(bad); }),
              "Database passwords cannot contain control characters");
}

TEST(Rules, IdentifiersAndFunctionSecrets) {
  EXPECT_TRUE(is_id(new_id()));
  EXPECT_NE(new_id(), new_id());
  for (const char* bad : {"", "0123456789abcdef0123456789abcde", "0123456789ABCDEF0123456789abcdef",
                          "../../6789abcdef0123456789abcdef"})
    EXPECT_FALSE(is_id(bad)) << bad;

  validate_function_secret("1_Key", std::string(4096, 'x'));
  EXPECT_EQ(refusal([] { validate_new_function_secret("1_Key", "x"); }),
            "The name of a function secret can't begin with a digit");
  for (const char* name : {"", "with-dash", "PATH", "DENO_DIR", "é"})
    EXPECT_THAT(refusal([&] { validate_function_secret(name, "x"); }),
                testing::StartsWith("Invalid or reserved function secret name: "));
  for (const auto& value : {std::string(), std::string(4097, 'x'), std::string("a\0b", 3)})
    EXPECT_EQ(refusal([&] { validate_function_secret("KEY", value); }),
              "Secret value must contain 1–4096 bytes");
}

}  // namespace
}  // namespace kivo::records
