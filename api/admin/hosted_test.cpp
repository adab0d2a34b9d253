#include "api/admin/fixture.h"
#include "core/hosted/stand_in.h"

namespace kivo::admin {
namespace {

TEST_F(AdminTest, ReachesTheHostedPlatform) {
  const std::string hosted = "/api/admin/v1/hosted/", ref = "abcdefghij0123456789";
  sign_in();
  EXPECT_EQ(ask("GET", hosted + "accounts").text, "[]");
  EXPECT_NE(ask("POST", hosted + "oauth/start").error().find("addresses aren't set"), std::string::npos);

  hosted::StandInPlatform platform(loop);
  platform.make_known_to(*manager->installation());
  const std::string refusal = "Hosted request was rejected; inspect the selected project in Voveraze";
  EXPECT_EQ(ask("POST", hosted + "discover", R"({"accessToken":"token"})").error(), refusal);
  platform.answer("GET /organizations", {{200, Json::array({{{"slug", "team"}, {"name", "Team"}}, 5})}});
  platform.answer("GET /projects",
                  {{200, Json::array({{{"id", ref}, {"name", "Shop"}, {"status", "PAUSED"}}})}});
  platform.answer("GET /projects/available-regions?organization_slug=team",
                  {{200, {{"all", {{"specific", Json::array({{{"code", "eu"}}})}}}}}});
  platform.answer("POST /projects", {{200, {{"ref", ref}}}});
  EXPECT_EQ(ask("POST", hosted + "discover", R"({"accessToken":"token"})").text,
            R"({"organizations":[{"name":"Team","slug":"team"},{"name":null,"slug":null}],)"
            R"("projects":[{"name":"Shop","organizationSlug":null,"projectRef":"abcdefghij0123456789",)"
            R"("region":null,"status":"PAUSED"}]})");
  EXPECT_EQ(ask("POST", hosted + "regions", R"({"accessToken":"token","organizationSlug":"team"})").text,
            R"({"regions":[{"code":"eu"}]})");
  EXPECT_EQ(ask("POST", hosted + "regions", R"({"accessToken":"token","organizationSlug":"a.b"})").error(),
            "Invalid organization slug");

  Json body = {{"accessToken", "token"},
               {"project",
                {{"organizationSlug", "team"},
                 {"name", "Shop"},
                 {"region", "eu"},
                 {"databasePassword", "sixteen bytes ok"},
                 {"acknowledgeBilling", true}}}};
  EXPECT_EQ(follow(ask("POST", hosted + "projects", json::to_text(body)))["result"]["projectRef"], ref);
  body["project"]["size"] = "large";
  EXPECT_EQ(ask("POST", hosted + "projects", json::to_text(body)).error(),
            "Invalid project creation request");

  platform.answer("GET /projects/" + ref, {{200,
                                            {{"ref", ref},
                                             {"name", "Shop"},
                                             {"organization_slug", "team"},
                                             {"region", "eu"},
                                             {"status", "ACTIVE_HEALTHY"}}}});
  const Answer connected = ask("POST", hosted + "connections",
                               json::to_text({{"projectRef", ref},
                                              {"accessToken", "token"},
                                              {"databaseUrl", "postgresql://postgres:secret@db." + ref +
                                                                  ".hosted.example/postgres"}}));
  EXPECT_EQ(ask("GET", hosted + "connections").text, "[" + connected.text + "]");
  // Another token, with the database as it is known
  const std::string renewal = json::to_text({{"projectRef", ref}, {"accessToken", "newer"}});
  EXPECT_EQ(ask("POST", hosted + "connections", renewal).text, connected.text);
  const auto credentials = manager->installation()->secrets->get_hosted(connected.json().value("id", ""));
  EXPECT_EQ(credentials.access_token, "newer");
  EXPECT_NE(credentials.database_url.find("secret"), std::string::npos);
  EXPECT_EQ(ask("POST", hosted + "connections",
                json::to_text({{"projectRef", std::string(20, 'x')}, {"accessToken", "token"}}))
                .error(),
            "Invalid database connection URI");
  EXPECT_EQ(ask("DELETE", hosted + "connections/" + connected.json().value("id", "")).text,
            R"({"disconnected":true})");
}

}  // namespace
}  // namespace kivo::admin
