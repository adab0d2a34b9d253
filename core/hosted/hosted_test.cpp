#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/async/loops.h"
#include "common/async/signal.h"
#include "common/beside.h"
#include "common/clock.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/refusal.h"
#include "common/temporary.h"
#include "core/hosted/accounts.h"
#include "core/hosted/connections.h"
#include "core/hosted/creation.h"
#include "core/hosted/management.h"
#include "core/hosted/rules.h"
#include "core/hosted/stand_in.h"

namespace kivo::hosted {
namespace {

using testing::ElementsAre, testing::HasSubstr, testing::StartsWith;
using namespace std::chrono_literals;

const std::string ref = "abcdefghij0123456789";

TEST(Rules, KeepDatabaseAddressesToTheirProject) {
  const Platform platform = {"", "", "hosted.example", "example.com"};
  const std::string direct = "@db." + ref + ".hosted.example", pooler = "@eu-1.pooler.example.com",
                    foreign = "Database must belong to the selected hosted Voveraze project",
                    kind = "Use a direct or session-pooler connection",
                    database = "Use the hosted postgres database",
                    user = "Database username does not match the selected project",
                    password = "Provide a PostgreSQL URI including its database password";
  const std::pair<std::string, std::string> cases[] = {
      {"postgresql://postgres:secret" + direct + "/postgres?sslmode=disable",
       "postgresql://postgres:secret" + direct + ":5432/postgres"},
      {"postgres://postgres." + ref + ":secret" + pooler + ":6543/postgres",
       "postgres://postgres." + ref + ":secret" + pooler + ":5432/postgres"},
      {"postgresql://postgres:a@b^c%d%2b[e]" + direct + "/postgres",  // as people paste it
       "postgresql://postgres:a%40b%5ec%25d%2b%5be%5d" + direct + ":5432/postgres"},
      {"postgresql://postgres:a#b@c/d?e" + direct + "/postgres?application_name=ann@home",
       "postgresql://postgres:a%23b%40c%2fd%3fe" + direct + ":5432/postgres"},
      {"postgresql://postgres:secret" + direct + ":6543/postgres",
       "Direct database connections must use port 5432"},
      {"postgresql://postgres:secret" + direct + ":5433/postgres", kind},
      {"postgresql://postgres" + direct + "/postgres", password},
      {"postgresql://postgres:" + direct + "/postgres", password},
      {"mysql://postgres:secret" + direct + "/postgres", password},
      {"postgresql://postgres:secret" + direct + "/other", database},
      {"postgresql://postgres:secret" + direct + "/postgres#x", database},
      {"postgresql://admin:secret" + direct + "/postgres", user},
      {"postgresql://postgres:secret" + pooler + "/postgres", user},
      {"postgresql://postgres:secret@db.other.hosted.example/postgres", foreign},
      {"postgresql://postgres:secret@.pooler.example.com/postgres", foreign},
      {"postgresql://postgres." + ref + ":secret@evil.example,x.pooler.example.com/postgres", foreign},
      {"postgresql://postgres:secret" + direct + ".evil.example/postgres", foreign},
      {"postgresql://postgres:secret\n" + direct + "/postgres", "Invalid database connection URI"},
      {"postgres", "Invalid database connection URI"},
  };
  for (const auto& [url, result] : cases) {
    std::string given;
    const std::string refused = refusal([&] { given = validate_database_url(platform, ref, url); });
    EXPECT_EQ(given + refused, result) << url;
  }
  for (const char* wrong : {"abcdefghij012345678", "abcdefghij012345678A", "abcdefghij01234567/9"})
    EXPECT_EQ(refusal([&] { validate_project_ref(wrong); }), "Invalid hosted project reference");
}

class Hosted : public testing::Test {
 protected:
  Hosted() {
    files::atomic_write(folder / "key", crypto::random_bytes(32));
    installation = loop.run(Installation::open(folder / "data", beside("stand_in_runtime"),
                                               secrets::open_vault(folder / "vault", folder / "key")));
    platform.make_known_to(*installation);
  }

  template <class T>
  std::string refused(Task<T> task) {
    return refusal([&] { loop.run(std::move(task)); });
  }

  Temporary folder;
  Loops loop{2};
  StandInPlatform platform{loop};
  std::shared_ptr<Installation> installation;
};

TEST_F(Hosted, AsksAgainOnlyWhereNothingCanHappenTwice) {
  const ManagementClient client(platform.platform(), "token");
  platform.answer("GET /projects", {{503, ""}, {429, ""}, {200, Json::array({1})}});
  EXPECT_EQ(loop.run(client.get("/projects")), Json::array({1}));
  EXPECT_EQ(platform.asked().size(), 3);

  const std::string rejected = "Hosted request was rejected; inspect the selected project in Voveraze";
  const std::pair<StandInPlatform::Answer, std::string> cases[] = {
      {{200, ""}, ""},
      {{204, ""}, ""},
      {{200, "no JSON"}, "Invalid hosted response"},
      {{200, std::string(4 << 20, ' ') + "1"}, "Hosted response exceeds limit"},
      {{401, "secret"}, "Voveraze access token expired or invalid"},
      {{402, ""}, "This action requires a different hosted plan"},
      {{403, ""}, "Voveraze access token lacks permission for this action"},
      {{429, ""}, "Voveraze rate limit reached; retry later"},
      {{302, ""}, rejected},
      {{503, ""}, rejected},
  };
  for (const auto& [answer, message] : cases) {
    platform.answer("POST /projects", {answer});
    EXPECT_EQ(refused(client.post("/projects", nullptr)), message) << answer.status;
    EXPECT_EQ(platform.asked().size(), 1);
  }
  // Whoever gives up, as when the application ends, doesn't wait any longer.
  const http::Listener silent({"127.0.0.1", 0});
  const ManagementClient waiting({.management_url = "http://" + silent.address().text()}, "token");
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(refused(at_most(100ms, waiting.post("/projects", nullptr))), "Timed out after 100 ms");
  EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
  const ManagementClient nowhere({.management_url = "http://127.0.0.1:1"}, "token");
  EXPECT_EQ(refused(nowhere.post("/projects", nullptr)), "Hosted request failed; check network connectivity");
  for (const std::string& token : {std::string(" "), std::string(8193, 'x'), std::string("a\tb")})
    EXPECT_EQ(refusal([&] { ManagementClient(platform.platform(), token); }), "Invalid account access token");
}

TEST_F(Hosted, SignsInAndRenewsTokens) {
  const std::string flow = "{6F9619FF-8B86-D011-B42D-00CF4FC964FF}",
                    page = "https://127.0.0.1/v1/oauth/authorize";
  for (const std::string& wrong : {std::string("http://127.0.0.1/v1/oauth/authorize"), page + "/",
                                   std::string("https://127.0.0.1:443/v1/oauth/authorize"),
                                   std::string("https://a@127.0.0.1/v1/oauth/authorize"),
                                   std::string("https://evil.example/v1/oauth/authorize")}) {
    platform.answer("POST /connect/start", {{200, {{"id", flow}, {"authorizationUrl", wrong}}}});
    EXPECT_EQ(refused(start_sign_in(installation)), "Untrusted authorization URL") << wrong;
  }
  platform.answer("POST /connect/start", {{200, {{"id", "1"}, {"authorizationUrl", page}}}});
  EXPECT_EQ(refused(start_sign_in(installation)), "Invalid account flow ID");
  EXPECT_TRUE(loop.run(list_accounts(installation)).empty());

  platform.answer("POST /connect/start", {{200, {{"id", flow}, {"authorizationUrl", page + "?a=b"}}}});
  const SignIn started = loop.run(start_sign_in(installation));
  EXPECT_EQ(started.authorization_url, page + "?a=b");
  const std::string asked = platform.asked().back();
  const auto token = [&] { return access_token(installation, {.oauth_account_id = started.id}); };
  EXPECT_EQ(refused(token()), "Complete Voveraze account sign-in first");

  const auto tokens = [](const char* name, int time_left) {
    return Json{{"accessToken", name},
                {"refreshToken", std::string("renews ") + name},
                {"expiresAt", unix_seconds() + time_left},
                {"kind", "bearer"}};
  };
  platform.answer("POST /connect/poll", {{200, {{"status", "exchanging"}}},
                                         {200, {{"status", "ready"}, {"tokens", tokens("first", 60)}}}});
  EXPECT_FALSE(loop.run(poll_sign_in(installation, started.id)));
  // The proof is what the challenge was made of.
  const std::string poll = platform.asked().back();
  const Json proof = json::parse(poll.substr(poll.find('{')));
  EXPECT_EQ(proof["id"], flow);
  EXPECT_THAT(asked, HasSubstr(crypto::to_hex(crypto::sha256(proof["proof"].get<std::string>()))));
  EXPECT_TRUE(loop.run(poll_sign_in(installation, started.id)));
  EXPECT_EQ(loop.run(list_accounts(installation)).at(0).status, "connected");

  platform.answer("POST /connect/refresh", {{200, tokens("late", -1)}, {200, tokens("second", 600)}});
  EXPECT_EQ(refused(token()), "Invalid Voveraze account credentials");
  platform.asked();
  EXPECT_EQ(loop.run(token()), "second");
  EXPECT_THAT(platform.asked(), ElementsAre(R"(POST /connect/refresh {"refreshToken":"renews first"})"));
  EXPECT_EQ(loop.run(token()), "second");
  EXPECT_THAT(platform.asked(), ElementsAre());

  // The service may also wrap them.
  platform.answer("POST /connect/refresh",
                  {{200, {{"tokens", tokens("third", 60)}}}, {200, {{"tokens", tokens("fourth", 600)}}}});
  installation->secrets->put_text(started.id,
                                  json::to_text({{"state", "connected"}, {"tokens", tokens("second", 60)}}));
  EXPECT_EQ(loop.run(token()), "third");
  EXPECT_EQ(loop.run(token()), "fourth");
  platform.asked();

  installation->secrets->put_text(started.id,
                                  R"({"state":"pending","remote_id":"1","proof":"2","expires_at":3})");
  EXPECT_THAT(refused(poll_sign_in(installation, started.id)), StartsWith("Sign-in expired."));
  EXPECT_THAT(platform.asked(), ElementsAre());
  loop.run(disconnect_account(installation, started.id));
  EXPECT_EQ(refused(token()), "Voveraze account disconnected; connect it again");
  EXPECT_NE(refusal([&] { installation->secrets->get_text(started.id); }), "");
}

TEST_F(Hosted, ConnectsProjectsThatAreReady) {
  const auto project = [](const char* status) {
    return Json{
        {"id", ref}, {"name", "Shop"}, {"organization_slug", "team"}, {"region", "eu"}, {"status", status}};
  };
  const std::string call = "GET /projects/" + ref;
  const Connect request = {
      .project_ref = ref,
      .access_token = "token",
      .oauth_account_id = {},
      .database_url = "postgresql://postgres:secret@db." + ref + ".hosted.example/postgres"};
  Json endless = project("ACTIVE_HEALTHY");
  endless["name"] = std::string(2 << 20, 'x');
  platform.answer(call, {{200, project("COMING_UP")},
                         {200, {{"ref", "other"}}},
                         {200, endless},
                         {200, project("ACTIVE_HEALTHY")}});
  EXPECT_EQ(refused(connect(installation, request)), "Hosted project is not ready");
  EXPECT_EQ(refused(connect(installation, request)), "Hosted project identity mismatch");
  EXPECT_EQ(refused(connect(installation, request)), "Missing hosted project name");
  const Connection made = loop.run(connect(installation, request));
  EXPECT_EQ(made.name, "Shop");

  // Found by the platform's own word, with the password that was chosen; the connection stays the same.
  platform.answer(
      call + "/config/database/pooler",
      {{200,
        Json::array({{{"database_type", "READ_REPLICA"}},
                     {{"database_type", "PRIMARY"},
                      {"connection_string", "postgresql://postgres." + ref +
                                                ":[YOUR-PASSWORD]@eu.pooler.example.com:6543/postgres"}}})}});
  const Connection again = loop.run(connect_created(installation, {.access_token = "token",
                                                                   .oauth_account_id = {},
                                                                   .project_ref = ref,
                                                                   .database_password = "new:p@ss"}));
  EXPECT_EQ(again.id, made.id);
  const Reached reached = loop.run(reach(installation, made.id));
  EXPECT_EQ(reached.credentials.access_token, "token");
  EXPECT_EQ(reached.credentials.database_url,
            "postgresql://postgres." + ref + ":new:p%40ss@eu.pooler.example.com:5432/postgres");

  // Credentials whose connection never came to be go, those of others stay.
  for (const std::string& id : {std::string(32, 'a'), made.id}) {
    installation->secrets->put_hosted(id, reached.credentials);
    files::atomic_write(hosted::folder(*installation) / "pending.json", '"' + id + '"');
    loop.run(recover_connections(installation));
    EXPECT_EQ(refusal([&] { installation->secrets->get_hosted(id); }).empty(), id == made.id);
  }

  // Damaged files cost what can't be read of them.
  const std::filesystem::path list = hosted::folder(*installation) / "connections.json";
  const std::string damaged = R"([{"id":5},)" + record::to_text(made) + "]";
  files::atomic_write(list, damaged);
  files::atomic_write(hosted::folder(*installation) / "pending.json", std::string(200, '\0'));
  {
    const auto guard = loop.run(installation->hosted.write());  // as while the platform is slow to answer
    EXPECT_EQ(loop.run(at_most(10s, list_connections(installation))).size(), 1);
    EXPECT_EQ(loop.run(at_most(10s, list_accounts(installation))).size(), 0);
  }
  EXPECT_EQ(loop.run(connect(installation, request)).id, made.id);
  EXPECT_EQ(files::read_if_present(list.string() + ".damaged", 1000), damaged);
  EXPECT_EQ(files::read_if_present(list, 1000), "[" + record::to_text(made) + "]");

  loop.run(remove_connection(installation, made.id));
  EXPECT_TRUE(loop.run(list_connections(installation)).empty());
  EXPECT_EQ(refused(reach(installation, made.id)), "Hosted connection not found");
}

TEST_F(Hosted, CreatesProjectsOnceAndSaysSoWhenUnsure) {
  CreateProject request = {.free_instance_only = true,
                           .organization_slug = "team",
                           .name = " Shop ",
                           .region = "eu",
                           .database_password = "sixteen bytes ok",
                           .acknowledge_billing = true};
  const auto create = [&] { return create_project(platform.platform(), "token", request); };
  const std::string regions = "GET /projects/available-regions?organization_slug=team";
  platform.answer("GET /organizations", {{200, Json::array()}, {200, Json::array({{{"slug", "team"}}})}});
  const auto region = [](const Json& status) {
    return Json{{"all", {{"specific", Json::array({{{"code", "eu"}, {"status", status}}})}}}};
  };
  platform.answer(regions, {{200, region("capacity")}, {200, region(nullptr)}});
  platform.answer("POST /projects", {{500, ""}, {201, {{"id", ref}, {"name", "Shop"}}}});
  EXPECT_EQ(refused(create()), "Selected organization is unavailable");
  EXPECT_EQ(refused(create()), "Selected region is not available; refresh the region list");
  EXPECT_THAT(refused(create()), HasSubstr("a project may have been created"));
  platform.asked();
  EXPECT_EQ(loop.run(create()), Json({{"projectRef", ref}, {"name", "Shop"}, {"status", nullptr}}));
  EXPECT_EQ(
      platform.asked().back(),
      R"(POST /projects token {"db_pass":"sixteen bytes ok","desired_instance_size":"nano","name":"Shop",)"
      R"("organization_slug":"team","region_selection":{"code":"eu","type":"specific"}})");
  request.acknowledge_billing = false;
  EXPECT_THAT(refused(create()), StartsWith("Confirm the selected organization's plan"));
}

}  // namespace
}  // namespace kivo::hosted
