// The records as they are stored and sent, and what changes of Auth settings do.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "common/error.h"
#include "common/record.h"
#include "common/temporary.h"
#include "core/records/project.h"
#include "core/records/requests.h"
#include "core/records/storage_settings.h"

namespace kivo::records {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view old_document =
    R"({"id":"0123456789abcdef0123456789abcdef","name":"Shop","hostname":"p-x.localhost","sqlPort":5432,)"
    R"("siteUrl":"http://localhost:3000","allowedOrigins":[],"autoStart":true,"createdAt":7,)"
    R"("state":"stopped","runtimeBuild":"b","fromTheFuture":1})";

TEST(Records, ProjectDocument) {
  auto project = record::from_text<Project>(old_document);
  EXPECT_EQ(project.auth, AuthConfig());
  EXPECT_TRUE(project.auth.secure_email_change);
  EXPECT_EQ(project.auth.smtp.port, 587);
  EXPECT_EQ(
      record::to_text(project),
      R"({"configurationRevision":0,"publicApiUrl":null,"auth":{"smtp":{"enabled":false,"host":"","port":587,)"
      R"("username":"","senderEmail":"","senderName":"","hasPassword":false},"confirmEmail":false,)"
      R"("secureEmailChange":true,"redirectUrls":[],"providers":{}},"id":"0123456789abcdef0123456789abcdef",)"
      R"("name":"Shop","hostname":"p-x.localhost","sqlPort":5432,"siteUrl":"http://localhost:3000",)"
      R"("allowedOrigins":[],"autoStart":true,"createdAt":7,"state":"stopped","lastError":null,)"
      R"("runtimeBuild":"b"})");
  project.temporary = true;
  project.credential_ref = "ref";
  EXPECT_TRUE(
      record::to_text(project).ends_with(R"("credentialRef":"ref","runtimeBuild":"b","restoring":true})"));
  EXPECT_EQ(record::from_text<Project>(record::to_text(project)), project);
}

TEST(Records, ViewHoldsTheProjectInItsMiddle) {
  ProjectView view;
  std::string text = record::to_text(view);
  EXPECT_TRUE(text.starts_with(R"({"organizationId":0,"localApiUrl":"","configurationRevision":0,)")) << text;
  EXPECT_TRUE(text.ends_with(R"("runtimeBuild":"","apiUrl":"","dataDirectory":""})")) << text;
}

TEST(Records, RequestsToCreateAndUpdate) {
  auto create = record::from_text<CreateProject>(R"({"name":"Shop","databasePassword":"secret"})");
  EXPECT_EQ(create.site_url, "http://localhost:3000");
  EXPECT_EQ(create.allowed_origins.size(), 4u);
  EXPECT_TRUE(create.start);
  EXPECT_FALSE(create.auto_start);

  auto update = record::from_text<UpdateProject>(R"({"name":null,"auth":{"smtp":{"port":null}}})");
  EXPECT_FALSE(update.name);
  EXPECT_FALSE(update.auth->smtp->port);

  for (const char* bad : {R"({"name":"Shop"})", R"({"name":"a","databasePassword":"b","auth":null})",
                          R"({"name":"a","databasePassword":"b","organizationId":1.5})",
                          R"({"name":"a","databasePassword":"b","color":1})", R"({"name":"a","name":"a"})"})
    EXPECT_THROW(record::from_text<CreateProject>(bad), Error) << bad;
  for (const char* bad :
       {R"({"expectedRevision":-1})", R"({"functionSecrets":{"A":1}})", R"({"auth":{"x":1}})"})
    EXPECT_THROW(record::from_text<UpdateProject>(bad), Error) << bad;
}

TEST(Auth, UpdatesChangeSettingsAndSecretsTogether) {
  AuthConfig config;
  secrets::Secrets secrets;
  apply({.smtp = SmtpUpdate{.enabled = true,
                            .host = "mail.example.com",
                            .username = "me",
                            .sender_email = "me@example.com",
                            .sender_name = "Me",
                            .password = "smtp secret"},
         .redirect_urls = {{"https://b.example/x?a=1", "http://a.example", "http://a.example"}},
         .providers = {{"google", {.enabled = true, .client_id = "id", .secret = "google secret"}}}},
        config, secrets);
  EXPECT_EQ(config.redirect_urls, (std::vector<std::string>{"http://a.example", "https://b.example/x?a=1"}));
  EXPECT_TRUE(config.smtp.has_password && config.providers.at("google").has_secret);
  auto variables = environment(config, secrets, "http://api.example");
  EXPECT_EQ(variables["AUTHD_SMTP_PASS"], "smtp secret");
  EXPECT_EQ(variables["AUTHD_EXTERNAL_GOOGLE_SECRET"], "google secret");
  EXPECT_EQ(variables["AUTHD_MAILER_AUTOCONFIRM"], "true");
  EXPECT_EQ(variables["AUTHD_URI_ALLOW_LIST"], R"(http://a.example,https://b.example/x\?a=1)");

  const AuthConfig before = config;
  const secrets::Secrets secrets_before = secrets;
  for (const auto& [update, message] : std::vector<std::pair<AuthUpdate, std::string>>{
           {{.providers = {{"Google", {}}}}, "Unsupported OAuth provider"},
           {{.providers = {{"google", {.enabled = true, .client_id = "id", .clear_secret = true}}}},
            "An enabled OAuth provider needs a client ID and secret"},
           {{.providers = {{"google", {.secret = "a", .clear_secret = true}}}},
            "Choose either a new secret or clear secret"},
           {{.providers = {{"github", {.url = "https://x.example"}}}},
            "This provider uses its standard service URL"},
           {{.providers = {{"keycloak", {.enabled = true, .client_id = "id", .secret = "s"}}}},
            "Keycloak requires a realm URL"},
           {{.smtp = SmtpUpdate{.clear_password = true}},
            "Enabled SMTP requires host, port, sender email and sender name, and username and password or "
            "neither"},
           {{.smtp = SmtpUpdate{.host = "smtp://mail"}},
            "SMTP host must be a hostname or IP address, without a URL scheme or path"},
           {{.smtp = SmtpUpdate{.sender_email = "a@x.example, b@x.example"}},
            "Enter a single sender email address"},
           {{.smtp = SmtpUpdate{.port = 0}}, "SMTP port must be between 1 and 65535"},
           {{.smtp = SmtpUpdate{.password = "new"}, .redirect_urls = std::vector<std::string>(33, "no")},
            "Invalid HTTP(S) URL"},
       }) {
    try {
      apply(update, config, secrets);
      ADD_FAILURE() << message;
    } catch (const Error& error) {
      EXPECT_EQ(error.message(), message);
    }
    EXPECT_TRUE(config == before && secrets == secrets_before) << message;
  }

  apply({.smtp = SmtpUpdate{.username = "", .clear_password = true}}, config, secrets);
  EXPECT_EQ(environment(config, secrets, "http://api.example")["AUTHD_SMTP_USER"], "");
}

TEST(StorageSettings, OnlyAMissingFileGivesDefaults) {
  Temporary folder;
  const fs::path& project = folder.path();
  fs::path file = project / "studio" / "storage-settings.json";
  EXPECT_EQ(read_storage_settings(project), StorageSettings());

  StorageSettings settings{.file_size_limit = 1,
                           .features = {.image_transformation = {true}, .s3_protocol = {}}};
  write_storage_settings(project, settings);
  EXPECT_EQ(read_storage_settings(project), settings);
  settings.file_size_limit = (128 << 20) + 1;
  EXPECT_THROW(write_storage_settings(project, settings), Error);

  auto fill = [&](std::string text, size_t size) {
    std::ofstream(file) << text << std::string(size - text.size(), ' ');
  };
  const std::string valid = R"([1,[[true],[false]]])";
  fill(valid, 4095);
  EXPECT_EQ(read_storage_settings(project).file_size_limit, 1u);
  fill(valid, 4096);
  EXPECT_THROW(read_storage_settings(project), Error);
  fill("{}", 2);
  try {
    read_storage_settings(project);
    FAIL();
  } catch (const Error& error) {  // the project doesn't start with it, so people have to mend it
    EXPECT_EQ(error.message(),
              "Invalid storage settings in studio/storage-settings.json: missing field `fileSizeLimit`");
  }

  fs::rename(file, project / "elsewhere");
  fs::create_symlink(project / "elsewhere", file);
  EXPECT_THROW(read_storage_settings(project), Error);
  fs::remove(project / "elsewhere");
  EXPECT_EQ(read_storage_settings(project), StorageSettings());
}

}  // namespace
}  // namespace kivo::records
