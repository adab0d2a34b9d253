// What a review of a move finds in real projects: one plays the hosted one.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/hosted/stand_in.h"
#include "core/migrations/captures.h"
#include "core/migrations/inventory.h"
#include "core/migrations/review.h"
#include "tests/studio.h"

namespace kivo::migrations {
namespace {

using testing::Contains, testing::ElementsAre, testing::Field, testing::HasSubstr, testing::IsEmpty,
    testing::Not;

class Migrations : public testing::Test {
 protected:
  // The order counts: the platform is built on the application's loop, the manager has to know it,
  // and services can only be woken in projects that exist.
  static void SetUpTestSuite() {
    app = std::make_unique<studio::Application>();
    platform = std::make_unique<hosted::StandInPlatform>(app->loop);
    platform->make_known_to(*app->manager);
    other =
        app->loop.run(app->manager->create({.name = "Hosted", .database_password = "another password"})).id;
    for (const std::string& id : {app->id, other}) wake_services(id);
  }
  // The platform goes first, as it was built on the loop that ends with the application.
  static void TearDownTestSuite() {
    platform.reset();
    app.reset();
  }

  // Accounts and files have their tables once their services have run.
  static void wake_services(const std::string& id) {
    const auto details = app->loop.run(app->manager->internal_connections(id));
    for (const char* path : {"/auth/v1/admin/users", "/storage/v1/bucket"})
      app->loop.run([](http::Client client, std::string url, std::string key, std::string path) -> Task<> {
        const std::string host = url.substr(url.find("://") + 3);
        http::Request request = {.target = path};
        request.headers = {{"host", host}, {"apikey", key}, {"authorization", "Bearer " + key}};
        const auto port = std::uint16_t(std::stoi(host.substr(host.find(':') + 1)));
        http::Response response = co_await client.send({"127.0.0.1", port}, std::move(request));
        EXPECT_EQ(response.status, 200) << path << co_await response.body.text();
      }(app->client, details.api_url, details.service_role_key, path));
  }

  static Database database(const std::string& id) {
    return local_database(app->loop.run(app->manager->internal_connections(id)));
  }
  static Reader reader(const std::string& id) { return app->loop.run(Reader::open(database(id))); }
  static void sql(const std::string& text) {
    app->loop.run(app->queries->run(app->id, text, studio::Access::write));
  }
  static Inventory inventory() {
    const Reader source = reader(app->id);
    return app->loop.run(take_inventory(source));
  }

  static inline std::unique_ptr<studio::Application> app;
  static inline std::unique_ptr<hosted::StandInPlatform> platform;
  static inline std::string other;
};

TEST_F(Migrations, InventoriesNoticeEveryChange) {
  // The second schema and its table have a quote, a backslash, a # and a double quote in their
  // names, so the inventory has to quote what it finds. That table stays empty: two tables in all,
  // but only the two rows of notes.
  sql("create schema pgapp; create table pgapp.notes (id int primary key, text text, author uuid references "
      "auth.users); "
      "insert into pgapp.notes values (1, 'one'), (2, 'two'); "
      "create schema \"x' \\! touch pwned #\"; create table \"x' \\! touch pwned #\".\"a\"\"b\" (c int)");
  const Inventory first = inventory();
  EXPECT_EQ(first.application_tables, 2);
  EXPECT_EQ(first.application_rows, 2);
  EXPECT_THAT(first.user_references, ElementsAre("pgapp.notes: notes_author_fkey"));
  // Without a change the fingerprint has to stay the same, or the loop below would pass even with
  // a random one.
  EXPECT_EQ(inventory().fingerprint, first.fingerprint);

  std::set<std::string> fingerprints = {first.fingerprint};
  // Each change touches something else. The update leaves the number of rows at 2, so a
  // fingerprint made of counts would miss it.
  const std::string changes[] = {
      "update pgapp.notes set text = 'three' where id = 2",
      "grant select on pgapp.notes to anon",
      "grant update (text) on pgapp.notes to anon",
      "create policy mine on storage.objects for select using (true)",
      "alter table pgapp.notes add check (id > 0)",
      "create function pgapp.one() returns int language sql as 'select 1'",
      "alter default privileges grant select on tables to anon",
  };
  for (const std::string& change : changes) {
    sql(change);
    // insert() says false for a fingerprint that is already there. As the changes add up, the
    // seven have to give seven new ones, and none may lead back to an earlier state.
    EXPECT_TRUE(fingerprints.insert(inventory().fingerprint).second) << change;
  }
  // Taking everything away from a table takes it from its columns, so their grants follow.
  const Reader source = reader(app->id);
  const auto permissions = app->loop.run(read_permissions(source));
  const auto revoke = std::ranges::find(
                 permissions, "REVOKE ALL ON TABLE pgapp.notes FROM PUBLIC,anon,authenticated,service_role;"),
             grant = std::ranges::find(permissions, "GRANT UPDATE (text) ON TABLE pgapp.notes TO anon;");
  // If the REVOKE is missing, `revoke` is the end and nothing lies behind it, so this fails. A
  // missing GRANT would pass here, which is why the next line asks for it.
  EXPECT_LT(revoke, grant);
  EXPECT_NE(grant, permissions.end());
  EXPECT_THAT(
      app->loop.run(read_customizations(source)),
      ElementsAre("CREATE POLICY mine ON storage.objects AS PERMISSIVE FOR SELECT TO public USING (true);"));
  // The other test counts the tables of this same project and expects a review without blockers,
  // so these have to go.
  sql("drop schema pgapp cascade; drop schema \"x' \\! touch pwned #\" cascade; drop policy mine on "
      "storage.objects");
}

TEST_F(Migrations, ReviewsSayWhatStandsInTheWay) {
  const std::string ref = "abcdefghij0123456789", project = "GET /projects/" + ref;
  platform->answer(project, {{200, {{"status", "ACTIVE_HEALTHY"}}}});
  platform->answer(project + "/config/auth", {{200, {{"mailer_autoconfirm", true}}}});
  platform->answer(project + "/functions", {{200, Json::array()}});
  platform->answer(project + "/config/storage", {{200, {{"fileSizeLimit", 5}}}});
  const Reader untouched = reader(other);
  files::atomic_write(hosted::folder(*app->manager) / "managed-schema.json",
                      json::to_text(app->loop.run(digest_managed_schemas(untouched))));
  Prepare request = {.connection_id = std::string(32, 'c'),
                     .selection = {.application_data = true, .users = true, .buckets = true, .files = true},
                     .auth_review = {},
                     .auth_replacements = {}};
  // Takes `request` by reference, so that what is changed in it between two calls goes into the
  // next review.
  const auto review = [&] {
    const Destination destination = {.connection = {.project_ref = ref, .name = "Hosted"},
                                     .client = {platform->platform(), "token"},
                                     .database = database(other),
                                     .storage_url = "http://127.0.0.1:1/storage/v1"};
    return app->loop.run(prepare_review(app->manager, app->id, request, destination));
  };
  const auto codes = [](const std::vector<Finding>& findings) {
    std::vector<std::string> codes;
    for (const Finding& finding : findings) codes.push_back(finding.code);
    return codes;
  };

  // part_1 is a partition of parts, and the one row of parts refers to the one in shops. As long
  // as no tables are picked out, both ends of the reference move.
  sql("create table shops (id int primary key); insert into shops values (1); "
      "create table parts (id int, shop int references shops) partition by list (id); "
      "create table part_1 partition of parts for values in (1); insert into parts values (1, 1)");
  const auto clean = review();
  EXPECT_THAT(codes(clean.plan.blockers), IsEmpty()) << record::to_pretty_text(clean.plan.blockers);
  EXPECT_THAT(codes(clean.plan.warnings), ElementsAre("fresh_login", "capture_space", "external_effects"));
  EXPECT_EQ(record::to_text(read_run(*app->manager, clean.id)), record::to_text(clean));

  // Some of it, into a project that isn't empty, with what nobody can take along
  request.selection.data_tables = std::vector<Table>{{"public", "parts"}};
  // Without users, the owner of a file has nobody to refer to in the other project, hence
  // storage_users_required.
  request.selection.users = false;
  // The limit answered above is 5: a file of 6 is too large, one of exactly 5 still fits. The
  // owner given to b/large is no user of this project.
  sql("insert into storage.buckets (id, name) values ('b', 'b'); "
      "insert into storage.objects (bucket_id, name, metadata, owner_id) values "
      "('b', 'large', '{\"size\":6}', '6f9619ff-8b86-d011-b42d-00cf4fc964ff'), ('b', 'small', "
      "'{\"size\":5}', null); "
      "select lo_create(0); create role clerk; alter table auth.users add column shoe_size int");
  const auto there = database(other);
  const Reader emptiness = reader(other);
  EXPECT_TRUE(app->loop.run(is_empty(emptiness)));
  // A table without columns or rows is enough to make the project count as not empty.
  app->loop.run(app->queries->run(other, "create table something ()", studio::Access::write));
  const auto blocked = review();
  EXPECT_THAT(codes(blocked.plan.blockers),
              ElementsAre("target_not_empty", "unsupported_objects", "storage_users_required"));
  // Whoever picks a partitioned table gets its partitions too: parts alone becomes part_1 and
  // parts.
  EXPECT_EQ(blocked.plan.selection.data_tables,
            (std::vector<Table>{{"public", "part_1"}, {"public", "parts"}}));
  const std::vector<std::string>& objects = blocked.plan.blockers.at(1).objects;
  for (const char* expected :
       {R"("public"."parts": parts_shop_fkey depends on "public"."shops". Include its rows)",
        "Unqualified managed-schema customization: column auth.users.shoe_size", "largeObjects: requires",
        "Database role clerk needs", "Storage object b/large exceeds destination transfer limit",
        "Some selected files belong to users missing", "File owners cannot be preserved"})
    EXPECT_THAT(objects, Contains(HasSubstr(expected)));
  EXPECT_THAT(objects, Not(Contains(HasSubstr("b/small"))));
  EXPECT_NE(blocked.review_hash, clean.review_hash);

  const std::string all = "/api/admin/v1/migrations";
  // One run for each of the two reviews; removing the clean one leaves one.
  EXPECT_EQ(json::parse(app->ask("GET", "/api/admin/v1/projects/" + app->id + "/migrations").second).size(),
            2);
  EXPECT_EQ(json::parse(app->ask("GET", all + "/" + clean.id).second)["canResume"], false);
  EXPECT_EQ(app->ask("DELETE", all + "/" + clean.id).second, R"({"removed":true})");
  EXPECT_EQ(json::parse(app->ask("GET", all).second).size(), 1);
  const Json options =
      json::parse(app->ask("GET", "/api/admin/v1/projects/" + app->id + "/migrations/options").second);
  EXPECT_EQ(options["tables"].size(), 3);
  EXPECT_EQ(options["buckets"].at(0)["id"], "b");
}

}  // namespace
}  // namespace kivo::migrations
