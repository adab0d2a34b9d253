/*
 * Checks the translation between projects and the Studio's shapes without a server: first how
 * lists are filtered, sorted and cut into pages, then how the flat list of sign-in settings is
 * shown and read back. The projects are built in memory, so the expected texts follow from the few
 * fields set here.
 */
#include "api/admin/platform.h"

#include <gmock/gmock.h>

#include "common/error.h"

namespace kivo::admin::platform {
namespace {

// `created` is also the id's last character: 31 fixed digits and one more make 32, so it has to
// stay between 0 and 9.
records::ProjectView example(const std::string& name, records::State state, std::uint64_t created) {
  records::ProjectView project;
  project.organization_id = 1;
  project.id = "0123456789abcdef0123456789abcde" + std::to_string(created);
  project.name = name;
  project.state = state;
  project.created_at = created;
  return project;
}

TEST(Platform, ListsProjects) {
  const std::vector<records::ProjectView> all = {example("Shop", records::State::running, 3),
                                                 example("blog", records::State::stopped, 1),
                                                 example("shop", records::State::error, 2)};
  // Joins the names in the order of the answer, so one comparison checks both which projects came
  // and how they were sorted.
  auto names = [&](const std::string& parameters, std::optional<std::int64_t> organization = {}) {
    std::string names;
    for (const Json& each : projects(all, {{.id = 1}}, {organization, parameters}))
      names += each["name"].get<std::string>() + " ";
    return names;
  };
  // By bytes "Shop" would come first, as capitals precede small letters. Of the two shops, the one
  // created at 2 precedes the one created at 3, although `all` has them the other way round.
  EXPECT_EQ(names(""), "blog shop Shop ");
  EXPECT_EQ(names("sort=name_desc"), "Shop shop blog ");
  EXPECT_EQ(names("sort=created_desc"), "Shop shop blog ");
  EXPECT_EQ(names("search=HOP"), "shop Shop ");
  // Leaves out the "shop" whose state is error.
  EXPECT_EQ(names("statuses=ACTIVE_HEALTHY,INACTIVE"), "blog Shop ");
  // An empty list of statuses matches nothing, while a missing one, as in the first case, lets all
  // through.
  EXPECT_EQ(names("statuses="), "");
  EXPECT_EQ(names("", 2), "");
  // "%2B2" decodes to "+2" and counts as 2, and a limit of 0 is raised to 1. The count stays 3, as
  // it is taken before the page is cut.
  const Json page = projects(all, {{.id = 1}}, {{}, "offset=%2B2&limit=0", true});
  EXPECT_EQ(page["pagination"], Json({{"count", 3}, {"offset", 2}, {"limit", 1}}));
  // 1250999896491 is 0x0123456789ab, the first twelve digits of the ref. The examples share these
  // digits, so this doesn't tell which of them came.
  EXPECT_EQ(page["projects"][0]["id"], 1250999896491);
  EXPECT_THROW(projects(all, {{.id = 2}}, {}), Error);
}

TEST(Platform, ChangesOnlySettingsThatItKnows) {
  records::ProjectView project;
  project.configuration_revision = 4;
  project.auth.providers["gitlab"] = {
      .enabled = true, .client_id = "shop", .url = "https://a", .has_secret = true};
  project.auth.smtp.has_password = true;
  const Json shown = auth_settings(project);
  EXPECT_EQ(shown["EXTERNAL_GITLAB_SECRET"], "********");
  EXPECT_EQ(shown["SMTP_PASS"], "********");

  // The asterisks are what the page was shown. Sent back, they mean that the secret stays: it is
  // neither set nor cleared.
  const auto update = auth_update({{"URI_ALLOW_LIST", "a, b,,c"},
                                   {"MAILER_AUTOCONFIRM", true},
                                   {"SMTP_PORT", "+587"},
                                   {"SMTP_PASS", "********"},
                                   {"EXTERNAL_GITLAB_SECRET", "********"},
                                   {"EXTERNAL_GITLAB_URL", "https://b"},
                                   {"EXTERNAL_SLACK_OIDC_SECRET", "new"}},
                                  project);
  EXPECT_EQ(update.expected_revision, 4u);
  // Spaces around the entries and the empty entry between two commas are dropped.
  EXPECT_EQ(update.auth->redirect_urls, (std::vector<std::string>{"a", "b", "c"}));
  // The two settings are opposites: confirming automatically means that no mail has to be
  // confirmed.
  EXPECT_EQ(update.auth->confirm_email, false);
  EXPECT_EQ(update.auth->smtp->port, 587);
  EXPECT_FALSE(update.auth->smtp->password || update.auth->smtp->clear_password);
  const auto& gitlab = update.auth->providers.at("gitlab");
  // Only the URL was sent, so the client id has to come from the project's present settings.
  EXPECT_EQ(gitlab.client_id + gitlab.url, "shophttps://b");
  EXPECT_FALSE(gitlab.secret || gitlab.clear_secret);
  // The project had no such provider before. Its name has an underscore itself, so the setting
  // can't simply be split at the first one.
  EXPECT_EQ(update.auth->providers.at("slack_oidc").secret, "new");

  const std::string unknown = "This Auth setting is not supported by the local runtime: ";
  // A URL is fine for GitLab above but not for GitHub, so the known settings differ by provider.
  const std::pair<Json, std::string> refused[] = {
      {Json::array(), "Auth configuration must be an object"},
      {{{"SITE_URL", 5}}, "Site URL must be a URL"},
      {{{"SMTP_PORT", 70000}}, "Invalid SMTP port"},
      {{{"SMTP_PORT", ""}}, "Invalid SMTP port"},
      {{{"SMTP_MAX_FREQUENCY", 60}}, "Unsupported SMTP setting"},
      {{{"EXTERNAL_GITHUB_URL", "x"}}, unknown + "EXTERNAL_GITHUB_URL"},
      {{{"EXTERNAL_EMAIL_ENABLED", true}}, unknown + "EXTERNAL_EMAIL_ENABLED"}};
  for (const auto& [changes, message] : refused)
    EXPECT_THAT([&] { auth_update(changes, project); }, testing::ThrowsMessage<Error>(message));
}

}  // namespace
}  // namespace kivo::admin::platform
