#include "guests/auth/settings.h"

#include <gtest/gtest.h>

#include "guests/auth/one_time_code.h"

namespace kivo::guests::auth {
namespace {

TEST(Accounts, PeopleAreLedOnlyWhereTheOwnerAllows) {
  const Settings settings{.site = "http://app.test:3000/shop",
                          .allowed =
                              R"(my-app://back,https://*.x.test/in\?a,https://y.test/**,,https://a\,b.test/,)"
                              "https://?????.q.test/**,"
                              "http://localhost:*/**,https://**.z.test/**,https://b.test/zur%C3%BCck%2Ca"};
  const std::pair<const char*, bool> cases[] = {
      {"http://app.test:3000/shop", true},
      {"http://app.test:3000/shop/cart?x=1#y", true},
      {"http://APP.test:3000/shop?x", true},
      {"http://app.test:3000/shopping", false},
      {"http://app.test:3000/shop/../admin", false},
      {"http://app.test:3000/shop/%2E%2e/admin", false},
      {"http://app.test/shop", false},
      {"https://app.test:3000/shop", false},
      {"http://app.test:3000@evil.test/shop", false},
      {"http://evil.test\\@app.test:3000/shop", false},
      {"http://app.test:3000/shop\r\nSet-Cookie: x", false},
      {"//evil.test/shop", false},
      {"javascript:alert(1)", false},
      {"", false},
      {"my-app://back", true},
      {"my-app://back/x", false},
      {"https://w.x.test/in?a", true},
      {"https://w.x.test/inXa", false},
      {"https://evil.test/.x.test/in?a", false},
      {"https://y.test/a/b.c", true},
      {"https://y.test.evil.test/", false},
      {"https://y.test/a/../storage/.//%761/object/public/a/b.html", false},  // a user's own
      {"https://a,b.test/", true},
      {"https://b.test/zurück,a", true},
      {"https://b.test/zur%C3%BCck%2Ca", true},
      {"http://localhost:5173/a/b?c#d", true},
      {"https://a.b.z.test/a/b", true},
      // Browsers take a number for an address.
      {"https://3221226219#.x.test/in?a", false},
      {"https://3221226219?.x.test/in?a", false},
      {"https://1234#.q.test/", false},
      {"http://localhost:x@3221226219/", false},
      {"https://evil.test/.z.test/", false},
      {"https://evil.test#.z.test/", false},
  };
  for (const auto& [page, allowed] : cases) EXPECT_EQ(may_lead_to(settings, page), allowed) << page;
  EXPECT_FALSE(fits("**a**a**a**a**a**b", std::string(2000, 'a')));  // and soon
}

TEST(Accounts, CodesAreThoseOfAuthenticatorApps) {
  // The published example, cut to six digits.
  const std::string secret = to_base32("12345678901234567890");
  EXPECT_EQ(secret, "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ");
  EXPECT_EQ(code_at(secret, 59 / 30), "287082");
  EXPECT_EQ(code_at(secret, 1111111109 / 30), "081804");
  EXPECT_EQ(find_step(secret, "287082", 89, 0), 1);
  EXPECT_EQ(find_step(secret, "287082", 89, 1), 0);
  EXPECT_EQ(find_step(secret, "287082", 120, 0), 0);
}

}  // namespace
}  // namespace kivo::guests::auth
