#include "guests/auth/providers.h"

#include <gtest/gtest.h>

namespace kivo::guests::auth {
namespace {

TEST(ProvidersTest, EachSaysInItsWayWhetherAnAddressIsProved) {
  auto is_proved = [](const char* provider, const std::string& answer) {
    return read_profile(*find_provider(provider), *Json::read(answer)).proved;
  };
  for (const char* yes : {"true", R"("true")", R"("True")", "1", R"("1")"})
    EXPECT_TRUE(is_proved("keycloak", std::string(R"({"email_verified":)") + yes + "}")) << yes;
  for (const char* no :
       {"false", R"("False")", R"("no")", R"("unverified")", "0", "0.0", "null", "[]", R"("")"})
    EXPECT_FALSE(is_proved("keycloak", std::string(R"({"email_verified":)") + no + "}")) << no;
  EXPECT_TRUE(is_proved("gitlab", R"({"confirmed_at":"2020-02-03T04:05:06Z"})"));
  EXPECT_FALSE(is_proved("gitlab", R"({"confirmed_at":"never"})"));
  EXPECT_FALSE(is_proved("kakao", R"({"kakao_account":{"is_email_valid":false,"is_email_verified":true}})"));
}

}  // namespace
}  // namespace kivo::guests::auth
