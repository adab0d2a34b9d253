#include "runtime/run/desktop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "common/desktop_protocol.h"
#include "common/error.h"
#include "common/files.h"
#include "common/process.h"
#include "common/temporary.h"

namespace kivo::run {
namespace {

DesktopSettings read(const std::string& line, Options& options) {
  Pipe pipe = make_pipe();
  std::jthread writer([&line, end = std::move(pipe.write)] {
    try {
      files::write(end, line);
    } catch (const Error&) {
      // it was too long to be read whole
    }
  });
  const Fd input = std::move(pipe.read);
  return read_desktop_configuration(input, options);
}

struct DesktopTest : testing::Test {
  DesktopTest() { std::signal(SIGPIPE, SIG_IGN); }

  std::string refusal(const std::string& line) {
    try {
      read(line, options);
      return "";
    } catch (const Error& error) {
      return error.what();
    }
  }

  Options options;
  Json configuration = {
      {"jwt_secret", "s"},
      {"db_password", "p"},
      {"gateway_token", std::string(32, 't')},
      {"auth_env", {{"AUTHD_SMTP_HOST", "mail"}, {"AUTHD_EXTERNAL_APPLE_ENABLED", "true"}}}};
};

TEST_F(DesktopTest, TakesSecretsAndSettings) {
  configuration.update({{"s3_enabled", true},
                        {"image_enabled", "true"},
                        {"storage_limit", 1048576},
                        {"db_ports", {{"127.0.0.1:5432", {{"work_mem", "1MB"}}}}}});
  const DesktopSettings settings = read(json::to_text(configuration) + " \r\n", options);
  EXPECT_EQ(options.jwt_secret, "s");
  EXPECT_EQ(options.db_password, "p");
  EXPECT_EQ(settings.auth_env.front().first, "AUTHD_EXTERNAL_APPLE_ENABLED");
  EXPECT_EQ(settings.db_ports.at("127.0.0.1:5432").at("work_mem"), "1MB");
  EXPECT_THAT(settings.storage_env, testing::ElementsAre(testing::Pair("FILE_SIZE_LIMIT", "1048576"),
                                                         testing::Pair("S3_PROTOCOL_ENABLED", "true")));
}

TEST_F(DesktopTest, RefusesWithoutTellingTheContent) {
  const std::string valid = json::to_text(configuration);
  const std::string longest = valid + std::string(desktop::largest_configuration - valid.size() - 1, ' ');
  EXPECT_EQ(refusal(longest + "\n"), "");
  EXPECT_EQ(refusal(longest + " \n"), "invalid desktop configuration size");
  EXPECT_EQ(refusal(valid), "invalid desktop configuration size");
  EXPECT_EQ(refusal(""), "invalid desktop configuration size");
  EXPECT_EQ(refusal("\xff\n"), "cannot read desktop configuration");
  EXPECT_EQ(refusal("{\n"), "invalid desktop configuration");
  EXPECT_EQ(refusal("[]\n"), "missing desktop credential");

  const std::pair<Json, const char*> changes[] = {
      {{{"jwt_secret", ""}}, "missing desktop credential"},
      {{{"db_password", 1}}, "missing desktop credential"},
      {{{"gateway_token", std::string(31, 't')}}, "invalid gateway credential"},
      {{{"auth_env", nullptr}}, "missing Auth configuration"},
      {{{"auth_env", {{"AUTHD_SITE_URL", "x"}}}}, "invalid Auth configuration key"},
      {{{"auth_env", {{"AUTHD_SMTP_HOST", 1}}}}, "invalid Auth configuration value"},
      {{{"storage_limit", -1}}, ""},
      {{{"functions", Json::array()}}, ""},
      {{{"functions", {{{"path", "/x"}}}}}, "missing function name"},
      {{{"functions", {{{"name", "a"}}}}}, "missing function path"},
      {{{"functions", {{{"name", "a=image:/x"}, {"path", "/x"}}}}}, "invalid function configuration"},
      {{{"functions", {{{"name", "a"}, {"path", "/x"}}}}}, "missing function runtime addon"},
      {{{"functions", {{{"name", "a"}, {"path", "/x"}}}}, {"function_runtime", "x"}},
       "invalid function runtime addon"},
  };
  for (const auto& [change, failure] : changes) {
    Json changed = configuration;
    changed.update(change);
    EXPECT_EQ(refusal(json::to_text(changed) + "\n"), failure) << change;
  }
}

TEST_F(DesktopTest, GivesTheSecretsToEveryFunction) {
  const Temporary runtime;
  std::filesystem::create_directory(runtime / "deno");
  files::atomic_write(runtime / "deno/fs.json", "{}");
  configuration.update({{"functions", {{{"name", "a"}, {"path", "/x"}}, {{"name", "b"}, {"path", "/y"}}}},
                        {"function_env", {{"KEY", "value"}}},
                        {"function_runtime", runtime.path()}});
  read(json::to_text(configuration) + "\n", options);
  std::vector<std::string> variables;
  for (const ComputeVariable& each : options.compute_env)
    variables.push_back(each.app + ":" + each.name + "=" + each.value);
  EXPECT_THAT(variables, testing::ElementsAre("a:DENO_DIR=/app/.kivo-deps", "a:KEY=value",
                                              "b:DENO_DIR=/app/.kivo-deps", "b:KEY=value"));
  EXPECT_EQ(options.compute_apps.size(), 2u);
  EXPECT_EQ(options.compute_memory_mb, 512u);
}

}  // namespace
}  // namespace kivo::run
