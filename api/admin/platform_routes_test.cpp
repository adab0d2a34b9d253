/*
 * Takes one project and one organization through their whole life over HTTP, from creation to
 * deletion, and then expects an empty list. The steps build on each other through the project's
 * ref and the organization's slug, so their order matters.
 */
#include "api/admin/fixture.h"

namespace kivo::admin {
namespace {

TEST_F(AdminTest, ChangesProjectsAsTheStudioAsksForIt) {
  sign_in();
  const std::string platform = "/api/platform/", organizations = platform + "organizations";
  // Follows the operation that the request began to its end, and gives its result instead of the
  // 202 answer.
  auto change = [&](const char* method, const std::string& path, const Json& body = Json::object()) {
    const Json done = follow(ask(method, path, json::to_text(body)));
    EXPECT_EQ(done["status"], "complete") << path << done;
    return done["result"];
  };
  const Json made =
      change("POST", platform + "projects",
             {{"organization_slug", "default"}, {"name", "Shop"}, {"db_pass", "a long password"}});
  EXPECT_EQ(made["status"], "ACTIVE_HEALTHY");
  const std::string id = made["ref"], project = platform + "projects/" + id;
  EXPECT_EQ(change("POST", project + "/pause")["status"], "INACTIVE");
  EXPECT_EQ(change("POST", project + "/restore")["status"], "ACTIVE_HEALTHY");
  EXPECT_EQ(change("POST", project + "/restart")["status"], "ACTIVE_HEALTHY");
  EXPECT_EQ(change("PATCH", project, {{"name", "Blog"}})["name"], "Blog");
  EXPECT_EQ(change("PATCH", platform + "auth/" + id + "/config",
                   {{"SITE_URL", "http://localhost:4000"}})["SITE_URL"],
            "http://localhost:4000");

  const std::string slug = change("POST", organizations, {{"name", "Library"}})["slug"];
  EXPECT_EQ(change("POST", project + "/transfer", {{"target_organization_slug", slug}})["organization_slug"],
            slug);
  EXPECT_EQ(ask("GET", organizations + "/" + slug + "/projects").json()["pagination"]["count"], 1);
  EXPECT_EQ(change("PATCH", organizations + "/" + slug, {{"name", "Books"}})["name"], "Books");

  // The header names a project other than the path's, so nothing is deleted and the steps below
  // still find it.
  EXPECT_EQ(ask("DELETE", project, "", {{"x-kivo-project", std::string(32, 'a')}}).error(),
            "Project context does not match this request");
  // One byte over the limit of 65,536.
  EXPECT_EQ(ask("PATCH", project, std::string(65'537, ' ')).status, 413);
  // Neither path has a handler of its own, yet the refusal depends on the method: 405 for the
  // POST, 404 for the GET.
  EXPECT_EQ(ask("POST", project + "/resume").status, 405);
  EXPECT_EQ(ask("GET", project + "/invoices").status, 404);
  change("DELETE", project);
  change("DELETE", organizations + "/" + slug);
  EXPECT_EQ(ask("GET", platform + "projects").text, "[]");
}

}  // namespace
}  // namespace kivo::admin
