// What a review of a move finds in real projects: one plays the hosted one.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <sstream>

#include "common/async/signal.h"
#include "common/beside.h"
#include "common/ids.h"
#include "core/hosted/stand_in.h"
#include "core/moves/belongings/storage.h"
#include "core/moves/database/tools.h"
#include "core/moves/execution.h"
#include "core/moves/inspection/descriptions.h"
#include "core/moves/inspection/inventory.h"
#include "core/moves/review/review.h"
#include "tests/program.h"
#include "tests/studio.h"

namespace kivo::moves {
namespace {

namespace fs = std::filesystem;
using testing::AllOf, testing::Contains, testing::ElementsAre, testing::Field, testing::HasSubstr,
    testing::IsEmpty, testing::MatchesRegex, testing::Not, testing::Pair, testing::SizeIs,
    testing::StartsWith;

// As hosted databases are: reached over TLS, by servers that have to prove who they are.
TEST(HostedDatabases, ProveWhoTheyAre) {
  const Temporary folder;
  // Both certificates are self-signed and made out to the same name, localhost, so only their keys
  // tell them apart. The server below shows `own`; `other` plays a root that has nothing to do
  // with it.
  for (const std::string name : {"own", "other"}) {
    const std::string path = (folder / name).string();
    ASSERT_EQ(std::system(("openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=localhost -addext "
                           "subjectAltName=DNS:localhost -keyout " +
                           path + ".key -out " + path + ".crt 2>" + path + ".log")
                              .c_str()),
              0);
  }
  Program server({"--data-dir", folder / "db", "--cache-dir", folder / "cache", "--storage-dir",
                  folder / "storage", "--listen", "127.0.0.1:0", "--db-listen", "127.0.0.1:0",
                  "--db-password", password, "--db-tls-cert", folder / "own.crt", "--db-tls-key",
                  folder / "own.key"});
  const Database database = {.host = "localhost",
                             .user = "postgres",
                             .password = password,
                             .port = port_in(server.wait_for("postgres listening on ")),
                             .root_certificate = folder / "own.crt",
                             .clerks = std::make_shared<clerks::Clerks>()};
  Loops loop(2);
  const fs::path tools = find_tools(beside("kivo-wasm"));
  // Tries a reader's connection and then the psql tool, and gives the message of the first that
  // fails. Without an error it says "reached", so one comparison covers either outcome.
  const auto reached = [&](const Database& database) -> std::string {
    try {
      const Reader reader = loop.run(Reader::open(database));
      EXPECT_EQ(loop.run(reader.ask("SELECT to_json(5)")), 5);
      loop.run(run_tool(tools, folder, database, "psql", {"-c", "SELECT 1"}));
    } catch (const Error& error) {
      return error.message();
    }
    return "reached";
  };
  EXPECT_EQ(reached(database), "reached");
  Database changed = database;
  // The same server under another name: the certificate is made out to the DNS name localhost
  // alone, so the address doesn't match it.
  changed.host = "127.0.0.1";
  EXPECT_THAT(reached(changed), HasSubstr("connection or tool operation failed"));
  // The address stays, and no longer matters now that no root certificate is asked for. So the
  // wrong password is what is left to complain about.
  changed.root_certificate.clear();  // one on this computer
  changed.password = "another";
  EXPECT_THAT(reached(changed), HasSubstr("has another password"));
  changed = database;
  changed.root_certificate = folder / "other.crt";
  EXPECT_THAT(reached(changed), HasSubstr("connection or tool operation failed"));

  const Fd output = files::private_file(folder / "output");
  try {
    // SQLSTATE 42P01 stands for a table that doesn't exist. The exact comparison below shows that
    // neither the statement nor 'a secret' gets into the message.
    loop.run(run_tool(tools, folder, database, "psql", {"-c", "SELECT 'a secret' FROM nothing"}, &output));
    ADD_FAILURE() << "the error got lost";
  } catch (const Error& error) {
    EXPECT_EQ(error.message(),
              "Migration database operation failed (SQLSTATE 42P01); SQL and row contents were not logged");
  }
  // The password must not stay behind in the folder given to run_tool(), not even after a call
  // that failed.
  EXPECT_FALSE(fs::exists(folder / "password"));

  // Whoever compares two databases has to wait for the other one now and then.
  loop.run(change(database, "alter role postgres set idle_in_transaction_session_timeout = '100ms';"));
  // The new setting holds for sessions that begin after it, so the reader is opened only now. It
  // then rests for 300 ms, three times the 100 ms allowed, and still has to answer, which it can
  // only if its session isn't bound by the role's limit.
  const Reader patient = loop.run(Reader::open(database));
  loop.run(sleep_for(std::chrono::milliseconds(300)));
  EXPECT_EQ(loop.run(patient.ask("SELECT to_json(5)")), 5);
  try {
    loop.run(patient.ask("SELECT to_json(5) WHERE false"));
    ADD_FAILURE() << "the error got lost";
  } catch (const Error& error) {
    EXPECT_EQ(error.code(), "hosted_database_unclear");
  }

  // And however it answers, we neither drown nor wait for ever.
  const auto refusal = [&](const std::string& statements) -> std::string {
    try {
      loop.run(change(database, statements));
    } catch (const Error& error) {
      return error.message();
    }
    return "taken";
  };
  // A notice of 200,000,000 characters, which comes without any rows being asked for. The limit
  // has to hold for such messages too.
  EXPECT_EQ(refusal("do $$ begin raise notice '%', repeat('x', 200000000); end $$;"),
            "The database sends more than a move can take in");
  // COPY FROM STDIN makes the server wait for data that nobody sends. The call has to end with an
  // error instead of waiting along.
  EXPECT_THAT(refusal("create temporary table t (); copy t from stdin;"),
              HasSubstr("connection or tool operation failed"));
}

// A function as a deployment leaves it, without what it imports.
void lay_out_function(functions::Tree tree, const std::string& name, const Json& files) {
  // Each call writes a version folder of its own and only then lets the manifest point to it, so
  // the manifest doesn't name files that aren't there yet.
  const std::string version = new_uuid();
  files::private_dir(tree.version(version));
  files::atomic_write(tree.version(version) / "source.json", json::to_text(files));
  // Starts from the manifest as it is, so functions laid out before stay, while one of the same
  // name gets the new version. The first file becomes the entrypoint, so the list must not be
  // empty.
  Json functions = tree.manifest();
  functions[name] = {{"slug", name},
                     {"name", name},
                     {"verify_jwt", false},
                     {"entrypoint_path", files.at(0).at("name")},
                     {"generation", version}};
  tree.begin(functions::Tree::Part::functions, functions);
  tree.commit(functions::Tree::Part::functions);
}

// What can be read of a file. One of a process that ends just now gives nothing.
std::string content_of(const fs::path& path) {
  // If nothing can be read, inserting the buffer sets the failbit of `content` and leaves it
  // empty, so the result is an empty string and no error. Reading up to the end rather than by
  // size matters for /proc, whose files give their size as 0.
  std::ostringstream content;
  content << std::ifstream(path, std::ios::binary).rdbuf();
  return content.str();
}

// Whether it stands in one of the folder's files.
bool holds(const fs::path& folder, const std::string& secret) {
  // Goes on after a hit, so that one run names all the files concerned. It looks for the bytes as
  // they are: a packed or encoded copy wouldn't be found.
  bool found = false;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    if (content_of(entry.path()).find(secret) == std::string::npos) continue;
    ADD_FAILURE() << entry.path() << " holds a secret";
    found = true;
  }
  return found;
}

// Whether another user of the machine could read it off a running program.
bool is_in_arguments(const std::string& secret) {
  // /proc also has entries that are no processes; they have no such lists below them and give an
  // empty string, as do processes we may not read. Arguments are divided by zero bytes, so a
  // secret with spaces in it is found whole if it was passed as one argument.
  for (const fs::directory_entry& process : fs::directory_iterator("/proc"))
    for (const char* list : {"cmdline", "environ"})
      if (content_of(process.path() / list).find(secret) != std::string::npos) return true;
  return false;
}

// A review asks for its destination through a function that returns a task. This makes one from a
// value that is already there, taken by value so that the coroutine keeps its own copy.
Task<Destination> given(Destination destination) { co_return destination; }

// WholeMoves inherits the static members together with the set-up: each of the two suites starts
// an application of its own and drops it at its end, so they don't see each other's projects.
// Within a suite, what is written stays, and a test has to clean up what would disturb the next.
class Reviews : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    app = std::make_unique<studio::Application>();
    platform = std::make_unique<hosted::StandInPlatform>(app->loop);
    platform->make_known_to(*app->manager->installation());
    other =
        app->loop.run(app->manager->create({.name = "Hosted", .database_password = "another password"})).id;
    for (const std::string& id : {app->id, other}) wake_services(id);
  }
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
    return local_database(*app->manager->installation(),
                          app->loop.run(app->manager->internal_connections(id)));
  }
  static Reader reader(const std::string& id) { return app->loop.run(Reader::open(database(id))); }
  static void sql(const std::string& text) { app->write(app->id, text); }
  static Inventory inventory() {
    const Reader source = reader(app->id);
    return app->loop.run(take_inventory(source));
  }

  static inline std::unique_ptr<studio::Application> app;
  static inline std::unique_ptr<hosted::StandInPlatform> platform;
  static inline std::string other;
};

TEST_F(Reviews, NoticeEveryChange) {
  sql("create schema pgapp; create table pgapp.notes (id int primary key, text text, t text, author uuid "
      "references "
      "auth.users); "
      "insert into pgapp.notes values (1, 'one'), (2, 'two'); "
      "create schema \"x' \\! touch pwned #\"; create table \"x' \\! touch pwned #\".\"a\"\"b\" (c int)");
  const Inventory first = inventory();
  EXPECT_EQ(first.application_tables, 2);
  EXPECT_EQ(first.application_rows, 2);
  EXPECT_THAT(first.user_references, ElementsAre("pgapp.notes: notes_author_fkey"));
  EXPECT_EQ(inventory().fingerprint, first.fingerprint);

  std::set<std::string> fingerprints = {first.fingerprint};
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
    EXPECT_TRUE(fingerprints.insert(inventory().fingerprint).second) << change;
  }
  // Taking everything away from a table takes it from its columns, so their grants follow.
  const Reader source = reader(app->id);
  const auto permissions = app->loop.run(read_permissions(source));
  const auto revoke = std::ranges::find(
                 permissions, "REVOKE ALL ON TABLE pgapp.notes FROM PUBLIC,anon,authenticated,service_role;"),
             grant = std::ranges::find(permissions, "GRANT UPDATE (text) ON TABLE pgapp.notes TO anon;");
  EXPECT_LT(revoke, grant);
  EXPECT_NE(grant, permissions.end());
  // Exactly one: the table, the check and the function in pgapp belong to the application and must
  // not turn up as changes to a managed schema.
  EXPECT_THAT(
      app->loop.run(read_customizations(source)),
      ElementsAre("CREATE POLICY mine ON storage.objects AS PERMISSIVE FOR SELECT TO public USING (true);"));
  sql("drop schema pgapp cascade; drop schema \"x' \\! touch pwned #\" cascade; drop policy mine on "
      "storage.objects");
}

// Reviews the same move twice, first with nothing in the way, then with a long list of things that
// can't come along. After that each database in turn gives a false answer, and at the end the runs
// are read and removed over HTTP.
TEST_F(Reviews, SayWhatStandsInTheWay) {
  const std::string ref = "abcdefghij0123456789", project = "GET /projects/" + ref;
  platform->answer(project, {{200, {{"status", "ACTIVE_HEALTHY"}}}});
  platform->answer(project + "/config/auth", {{200, {{"mailer_autoconfirm", true}}}});
  platform->answer(project + "/functions", {{200, Json::array()}});
  platform->answer(project + "/config/storage", {{200, {{"fileSizeLimit", 5}}}});
  const Reader untouched = reader(other);
  files::atomic_write(hosted::folder(*app->manager->installation()) / "managed-schema.json",
                      json::to_text(app->loop.run(digest_managed_schemas(untouched))));
  Prepare request = {.connection_id = std::string(32, 'c'),
                     .selection = {.application_data = true, .users = true, .buckets = true, .files = true},
                     .auth_review = {},
                     .auth_replacements = {}};
  // Each call makes a destination anew and reads `request` as it is at that moment. The inner
  // function only refers to the local `destination`, which lives until loop.run() has returned.
  const auto review = [&] {
    const Destination destination = {.connection = {.project_ref = ref, .name = "Hosted"},
                                     .client = {platform->platform(), "token"},
                                     .database = database(other),
                                     .storage = {.address = "http://127.0.0.1:1", .upload_address = ""}};
    return app->loop.run(
        prepare_review(app->loop, app->manager, app->id, request, [&] { return given(destination); }));
  };
  const auto codes = [](const std::vector<Finding>& findings) {
    std::vector<std::string> codes;
    for (const Finding& finding : findings) codes.push_back(finding.code);
    return codes;
  };

  sql("create table shops (id int primary key); insert into shops values (1); "
      "create table parts (id int, shop int references shops) partition by list (id); "
      "create table part_1 partition of parts for values in (1); insert into parts values (1, 1)");
  const auto clean = review();
  EXPECT_THAT(codes(clean.plan.blockers), IsEmpty()) << record::to_pretty_text(clean.plan.blockers);
  EXPECT_THAT(codes(clean.plan.warnings), ElementsAre("fresh_login", "capture_space", "external_effects"));
  EXPECT_EQ(record::to_text(read_run(*app->manager->installation(), clean.id)), record::to_text(clean));

  // Some of it, into a project that isn't empty, with what nobody can take along
  request.selection.data_tables = std::vector<Table>{{"public", "parts"}};
  request.selection.users = false;
  // Besides examples for the objections expected below, this adds 1,100 files with an empty part
  // in their names, to overflow the list of objects. With 6, b/large is over the limit of 5, and
  // its owner isn't in auth.users; b/small just fits with 5 and has no owner.
  sql("insert into storage.buckets (id, name) values ('b', 'b'); "
      "insert into storage.objects (bucket_id, name, metadata, owner_id) values "
      "('b', 'odd//name', '{\"size\":1}', null), ('b', 'large', '{\"size\":6}', "
      "'6f9619ff-8b86-d011-b42d-00cf4fc964ff'), ('b', 'small', "
      "'{\"size\":5}', null); "
      "insert into storage.objects (bucket_id, name, metadata) select 'b', 'too//many/' || n, '{\"size\":1}' "
      "from generate_series(1, 1100) n; "
      "select lo_create(0); create type size as enum ('s'); create cast (text as size) with inout; "
      "revoke all on function pg_sleep from public; create foreign data wrapper far; "
      "create access method other type table handler heap_tableam_handler; "
      "create publication sold for table shops where (id > 1); create role clerk; grant select on shops to "
      "clerk; alter table auth.users add column shoe_size int; create table auth.own (id serial primary "
      "key); "
      "alter role anon set statement_timeout = '3s'; alter database postgres set app.secret = 'a secret'; "
      "create table lent (id serial); alter table lent owner to pg_database_owner; alter type size owner to "
      "anon");
  Json files = Json::array();
  // With its 129 files, `large` ends up among the blockers. `small` isn't selected, so it is the
  // one function that the checklist says has stayed here.
  for (int i = 0; i < 129; i++) files.push_back({{"name", std::to_string(i)}, {"content", ""}});
  lay_out_function(app->manager->functions(app->id), "large", files);
  lay_out_function(app->manager->functions(app->id), "small", Json::array({files.at(0)}));
  request.selection.functions = {"large"};
  const auto there = database(other);
  const Reader emptiness = reader(other);
  EXPECT_TRUE(app->loop.run(is_empty(emptiness)));
  app->write(other, "create table something ()");
  const auto blocked = review();
  EXPECT_THAT(codes(blocked.plan.blockers),
              ElementsAre("target_not_empty", "unsupported_objects", "storage_users_required",
                          "unsupported_function_large"));
  const auto settings = std::ranges::find(blocked.plan.warnings, "database_settings", &Finding::code);
  ASSERT_NE(settings, blocked.plan.warnings.end());
  // The settings are named without their values: 'a secret' must not get into a review. The right
  // taken from pg_sleep is listed here too, although it is no setting.
  EXPECT_THAT(settings->objects,
              ElementsAre("ALTER DATABASE postgres SET app.secret", "ALTER ROLE anon SET statement_timeout",
                          "Rights on function pg_sleep(double precision)"));
  const auto owners = std::ranges::find(blocked.plan.warnings, "other_owners", &Finding::code);
  ASSERT_NE(owners, blocked.plan.warnings.end());
  EXPECT_THAT(owners->objects, ElementsAre("ALTER TABLE public.lent OWNER TO pg_database_owner",
                                           "ALTER TYPE public.size OWNER TO anon"));
  EXPECT_THAT(blocked.checklist, Contains(HasSubstr("One edge function has stayed here")));
  EXPECT_EQ(blocked.plan.selection.data_tables,
            (std::vector<Table>{{"public", "part_1"}, {"public", "parts"}}));
  const std::vector<std::string>& objects = blocked.plan.blockers.at(1).objects;
  for (const char* expected :
       {"public.parts: its rows refer to those of public.shops", "column auth.users.shoe_size: it isn’t as",
        "write it anew with build/managed-schema", "Large object ", "Cast from text to public.size ",
        "Access method other: only a superuser", "Foreign-data wrapper far: only a superuser",
        "Publication sold doesn’t move", "Role clerk doesn’t move. Drop it",
        "File b/large: the hosted project doesn’t allow files that large", "File b/odd//name: ",
        "File b/large belongs to a user who no longer exists", "Files would lose their owners"})
    EXPECT_THAT(objects, Contains(HasSubstr(expected)));
  // The table auth.own brings a sequence and an index along, yet is to be reported once.
  EXPECT_THAT(objects, Contains(HasSubstr("auth.own")).Times(1));
  EXPECT_THAT(objects, Not(Contains(HasSubstr("b/small"))));
  // A thousand objects and one line for the rest. The 1,100 odd names alone leave 100 over, and
  // the other objections add some, so the rest lies between 100 and 199. What is looked for above
  // has to be among the first thousand.
  EXPECT_THAT(objects, SizeIs(1001));
  EXPECT_THAT(objects.back(), MatchesRegex("and 1[0-9][0-9] more"));
  EXPECT_NE(blocked.review_hash, clean.review_hash);

  // Where one of the two answers with something else than was asked for
  for (const std::string& side : {other, app->id}) {
    // A json_agg that takes json fits better than Postgres' own for any type, so it is chosen
    // where json is collected. It starts with [5], and keep() returns that state unchanged, so
    // whatever the rows are, the result is [5]: valid JSON, but not what was asked for.
    app->write(side,
               "create function keep(json, json) returns json language sql as 'select $1'; "
               "create aggregate pg_catalog.json_agg(json) (sfunc = keep, stype = json, initcond = '[5]')");
    try {
      review();
      ADD_FAILURE() << "the error got lost";
    } catch (const Error& error) {
      EXPECT_EQ(error.message(), "Invalid migration inventory response");
    }
    // With cascade the aggregate goes too, so in the second round only one side answers wrongly.
    app->write(side, "drop function keep cascade");
  }

  const std::string all = "/api/admin/v1/migrations";
  // Two, although four reviews were begun: those that ended in an error left no run.
  EXPECT_EQ(json::parse(app->ask("GET", "/api/admin/v1/projects/" + app->id + "/migrations").second).size(),
            2);
  EXPECT_EQ(json::parse(app->ask("GET", all + "/" + clean.id).second)["canResume"], false);
  EXPECT_EQ(app->ask("DELETE", all + "/" + clean.id).second, R"({"removed":true})");
  EXPECT_EQ(json::parse(app->ask("GET", all).second).size(), 1);
  const fs::path saved =
      app->manager->installation()->registry.project_directory(app->id) / "studio/content.json";
  const std::string snippet =
      R"({"content":{"sql":"select 1"},"id":"6f9619ff-8b86-4011-b42d-00cf4fc964ff","name":"One"})";
  // The file keeps snippets under their ids, while the answer has them as a list. They are
  // compared as text, so the keys of `snippet` have to stand in the order in which they come back.
  files::atomic_write(
      saved, R"({"snippets":{"6f9619ff-8b86-4011-b42d-00cf4fc964ff":)" + snippet + R"(},"folders":{}})");
  const std::string companion = "/api/admin/v1/projects/" + app->id + "/migrations/companion";
  EXPECT_THAT(app->ask("GET", companion).second, AllOf(HasSubstr("\"snippets\":[" + snippet + "]"),
                                                       HasSubstr("\"sourceProject\":\"" + app->id)));
  files::atomic_write(saved, "{");
  EXPECT_THAT(app->ask("GET", companion), Pair(400, HasSubstr("Invalid Studio content store")));
  const Json options =
      json::parse(app->ask("GET", "/api/admin/v1/projects/" + app->id + "/migrations/options").second);
  // These are shops, parts, part_1 and lent; auth.own isn't offered. `large` is offered as a
  // function all the same, though the review has refused it.
  EXPECT_EQ(options["tables"].size(), 4);
  EXPECT_EQ(options["buckets"].at(0)["id"], "b");
  EXPECT_EQ(options["functions"], Json({"large", "small"}));
}

// A project with all that can move, and another, whose owner is no superuser, as the hosted one.
class WholeMoves : public Reviews {
 protected:
  // The members below are initialised first, so both projects exist here. Services have to run
  // before their tables can be altered, and the digest is taken once the target has been made to
  // look like the platform, so that its peculiarities count as given. Only then is the source
  // filled.
  WholeMoves() {
    app->loop.run(app->manager->update(source, {.function_secrets = {{{"MAIL_KEY", secret}}}}));
    lay_out_function(app->manager->functions(source), "hello",
                     Json::array({{{"name", "it's \"ü\".ts"}, {"content", "--\r\nDeno.serve"}}}));
    lay_out_function(app->manager->functions(source), "later",
                     Json::array({{{"name", "index.ts"}, {"content", ""}}}));
    for (const std::string& id : {source, target}) {
      wake_services(id);
      run_sql(id, "alter table storage.objects alter path_tokens drop expression");
    }
    take_rights_from_owner();
    run_sql(target,
            "alter table storage.objects alter name type text collate \"und-x-icu\";"  // "Large" last
            "drop index storage.objects_by_folder, storage.objects_by_version");  // the platform has none
    const Reader untouched = reader(target);
    files::atomic_write(hosted::folder(*app->manager->installation()) / "managed-schema.json",
                        json::to_text(app->loop.run(digest_managed_schemas(untouched))));
    fill_database();
    fill_files();
    answer_as_platform();
  }

  static std::string create(const std::string& name, const std::string& password) {
    return app->loop.run(app->manager->create({.name = name, .database_password = password})).id;
  }
  static std::string run_sql(const std::string& id, const std::string& text) { return app->write(id, text); }

  // As on the platform, where the roles of its services are others' and let the owner do a few things.
  void take_rights_from_owner() const {
    run_sql(target, "create role platform superuser login password 'platform'");
    Database above = database(target);
    above.user = above.password = "platform";
    // Another superuser has to do this, as Postgres lets no role rename itself while it is
    // connected. The old role keeps what it owns under the name former. The new postgres takes
    // over its password hash, so the same password still works, but it is no superuser: it gets
    // back the database, the publication and the right to hand on the services' roles.
    app->loop.run(change(
        above,
        "alter role postgres rename to former; do $$ begin execute format('create role postgres login "
        "createdb createrole replication bypassrls password %L', (select rolpassword from pg_authid where "
        "rolname='former')); end $$; alter database postgres owner to postgres; "
        "alter publication voveraze_realtime owner to postgres; grant anon, authenticated, service_role, "
        "authenticator, voveraze_auth_admin, voveraze_storage_admin to postgres with admin option;"));
  }

  void fill_database() const {
    std::string statements = files::read(MOVED_PROJECT, 1 << 20);
    // Each search starts from the front again, so a text that contained its own word would be
    // replaced for ever. Capitals count: `owner` in an ordinary statement stays.
    for (const auto& [word, meant] : {std::pair("OWNER", owner), {"HOSTILE", hostile}})
      for (size_t at; (at = statements.find(word)) != statements.npos;)
        statements.replace(at, std::strlen(word), meant);
    run_sql(source, statements);
  }

  void fill_files() const {
    const Storage files = local_storage(app->loop.run(app->manager->internal_connections(source)));
    const Json bucket = {{"id", "pictures"}, {"public", true}, {"file_size_limit", 9'000'000}};
    app->loop.run(create_bucket(files, bucket));
    app->loop.run(publish_bucket(files, bucket));
    const auto put = [&](const std::string& path, const std::string& content,
                         const std::string& cache = "max-age=60") {
      http::Request request = {
          .method = "POST", .target = "/storage/v1/object/pictures/" + path, .body = content};
      request.headers = {
          {"host", files.host},           {"apikey", files.key},    {"authorization", "Bearer " + files.key},
          {"content-type", "text/plain"}, {"cache-control", cache}, {"x-metadata", "eyJhIjoxfQ=="}};
      const auto send = [](http::Client client, std::uint16_t port, http::Request request) -> Task<int> {
        co_return (co_await client.send({"127.0.0.1", port}, std::move(request))).status;
      };
      EXPECT_EQ(app->loop.run(send(app->client, app->manager->api_port(), std::move(request))), 200) << path;
    };
    // The path is decoded once: %20 is a space, %C3%BC an ü and %25 a percent sign, so the name is
    // "a b/ü%2F.txt". Its %2F belongs to the name and must not become a slash on the way.
    put("a%20b/%C3%BC%252F.txt", "small");
    put("empty", "");
    put("Large", std::string(7'000'000, 'x'), "max-age=31536000, immutable");
    run_sql(source, "update storage.objects set owner_id = '" + owner + "' where name <> 'empty'");
  }

  // Which is too busy for one of the functions at first, and whose keys can't always be read.
  void answer_as_platform() {
    const auto there = app->loop.run(app->manager->internal_connections(target));
    const std::string ref = "zzzzzzzzzz0123456789", project = "GET /projects/" + ref;
    platform->answer(project, {{200, {{"status", "ACTIVE_HEALTHY"}}}});
    platform->answer(project + "/config/auth",
                     {{200, {{"mailer_autoconfirm", false}, {"mailer_secure_email_change_enabled", true}}}});
    platform->answer("PATCH /projects/" + ref + "/config/auth", {{200, Json::object()}});
    platform->answer(project + "/functions", {{200, Json::array()}});
    platform->answer(project + "/secrets", {{200, Json::array()}});
    platform->answer("POST /projects/" + ref + "/secrets", {{201, nullptr}});
    const auto deployed = [](const char* name) {
      return Json{{"slug", name}, {"id", name}, {"version", 1}, {"status", "ACTIVE"}, {"verify_jwt", false}};
    };
    const std::string deploy = "POST /projects/" + ref + "/functions/deploy?slug=";
    platform->answer(deploy + "hello", {{201, deployed("hello")}});
    // These answers are given in turn: the first attempt to deploy `later` gets 429, the next one
    // 201. carry_out() counts on this.
    platform->answer(deploy + "later", {{429, nullptr}, {201, deployed("later")}});
    platform->answer(project + "/config/storage", {{200, {{"fileSizeLimit", 50'000'000}}}});
    const Json keys = Json::array({{{"name", "service_role"}, {"api_key", there.service_role_key}}});
    // Three failures in a row stand between answers that work, so whoever reads the keys in a move
    // has to cope with some that don't come.
    platform->answer(project + "/api-keys",
                     {{200, keys}, {200, keys}, {500, nullptr}, {500, nullptr}, {500, nullptr}, {200, keys}});
    const auto installation = app->manager->installation();
    const std::string credentials = installation->registry.get(target).credential_ref;
    platform->answer(project + "/postgrest",
                     {{200, {{"jwt_secret", installation->secrets->get(credentials).jwt_secret}}}});
    destination = Destination{.connection = {.project_ref = ref, .name = "Target"},
                              .client = {platform->platform(), "token"},
                              .database = local_database(*installation, there),
                              .storage = local_storage(there)};
  }

  // Copies the e-mail policy too. The platform has mailer_autoconfirm at false, so the true that
  // expect_arrival() looks for shows that the source's setting was sent.
  moves::Run review() const {
    const Prepare everything = {.connection_id = std::string(32, 'c'),
                                .selection = {.application_data = true,
                                              .users = true,
                                              .buckets = true,
                                              .files = true,
                                              .auth_settings = true,
                                              .functions = {"later", "hello"},
                                              .function_secrets = {"MAIL_KEY"}},
                                .auth_review = {.copy_email_policy = true},
                                .auth_replacements = {}};
    return app->loop.run(
        prepare_review(app->loop, app->manager, source, everything, [this] { return given(*destination); }));
  }

  // What only a superuser could make there is found before the import.
  void expect_refusals() const {
    // LEAKPROOF and log_statement are for superusers only, while anyone may set the time zone, as
    // traced() does too. The trigger is disabled because CREATE TRIGGER leaves one switched on, so
    // that state would get lost.
    run_sql(
        source,
        "create function sealed() returns int leakproof language sql as 'select 1'; create function traced() "
        "returns int language sql set log_statement = 'none' set timezone = 'UTC' as 'select 1'; create "
        "function rest() returns trigger language plpgsql as 'begin return new; end'; create trigger resting "
        "before update on auth.users for each row execute function rest(); alter table auth.users disable "
        "trigger resting; alter schema public rename to own; alter extension pgcrypto set schema own; create "
        "table extensions.lost "
        "(); alter default privileges for role authenticated in schema own grant select on tables to anon");
    const moves::Run refused = review();
    ASSERT_THAT(refused.plan.blockers, SizeIs(2));
    EXPECT_THAT(refused.plan.blockers.at(0).objects,
                ElementsAre("Extension pgcrypto: enable version 1.3 in the hosted project, in the schema own",
                            StartsWith("extensions.lost lies in a schema of the platform’s"),
                            StartsWith("Trigger resting on auth.users would arrive switched on"),
                            StartsWith("Schema public is missing")));
    EXPECT_THAT(refused.plan.blockers.at(1).objects,
                ElementsAre(StartsWith("Function own.sealed() takes rights that only a superuser has"),
                            StartsWith("Function own.traced() takes rights that only a superuser has")));
    // The review that is carried out later must find no blocker, so this undoes what was objected
    // to. The schema gets its old name first, as the functions are then found in public again;
    // cascade takes the trigger along with rest().
    run_sql(source,
            "alter schema own rename to public; drop function sealed, traced; drop table extensions.lost; "
            "drop function rest cascade; alter extension pgcrypto set schema extensions");
  }

  // Stopped by its owner, cancelled, killed and refused on the way.
  void carry_out(Move& move) const {
    installation::Installation& installation = *app->manager->installation();
    // Called while execute() runs, and kept for two attempts. Once there is a receipt, it cancels
    // by throwing. Before that, it marks the source as stopped during destination_revalidation, on
    // a loop of its own, since app->loop is busy with the move.
    move.check_stop = [&] {
      if (!read_receipts(installation, move.run.id).empty()) throw Error("Enough", "cancelled");
      if (read_run(installation, move.run.id).phase == "destination_revalidation")
        Loops(1).run(app->manager->installation()->registry.set_state(source, records::State::stopped));
    };
    move.run = app->loop.run(execute(app->loop, move));
    EXPECT_EQ(move.run.status, "failed");
    EXPECT_TRUE(move.run.can_resume()) << "nothing was written yet";
    // The move must not start a project again that its owner has stopped. The next attempt begins
    // in this state and gets further, up to the first receipt.
    EXPECT_EQ(app->manager->get(source).state, records::State::stopped);

    move.run = app->loop.run(execute(app->loop, move));
    ASSERT_EQ(move.run.status, "cancelled") << record::to_pretty_text(move.run);
    EXPECT_TRUE(move.run.can_resume());
    app->loop.run(app->manager->start(source));

    // Atomic, because the move may call check_stop on a thread of the loop while the test waits in
    // this one.
    std::atomic<bool> was_seen = false;  // a secret, by others on this machine
    move.check_stop = [&] {
      for (const std::string& hidden : {secret, password})
        if (is_in_arguments(hidden)) was_seen = true;
    };
    // As if we had been killed before we could note that files have arrived
    fs::remove(move.folder() / "uploaded.jsonl");
    // Gets as far as the 429 for `later`. The files are in the target already while the note of
    // them is gone, so finding them there must not stop the move.
    move.run = app->loop.run(execute(app->loop, move));
    EXPECT_EQ(move.run.error, "Voveraze rate limit reached; retry later");
    EXPECT_TRUE(move.run.can_resume()) << "the platform has refused the function";
    EXPECT_FALSE(was_seen);

    // The 201 for `later` is next in turn now. Four attempts still end with three receipts, so
    // taking a move up again doesn't add to them.
    move.check_stop = [] {};
    move.run = app->loop.run(execute(app->loop, move));
    EXPECT_EQ(move.run.status, "complete") << move.run.phase << ": " << move.run.error.value_or("");
    EXPECT_EQ(read_receipts(installation, move.run.id).size(), 3);
  }

  void expect_arrival(const Move& move) const {
    const std::vector<std::string> asked = platform->asked();
    EXPECT_THAT(asked, Contains(HasSubstr(R"(token {"mailer_autoconfirm":true)")));
    EXPECT_THAT(asked, Contains(HasSubstr("/secrets token [{\"name\":\"MAIL_KEY\",\"value\":\"" + secret)));
    // The same name is written in two ways: a quote becomes %22 in the header and gets a backslash
    // in the JSON. The content begins with "--", as a boundary does, and has to arrive as it is.
    // Of the four attempts only one may deploy hello.
    EXPECT_THAT(asked,
                Contains(AllOf(HasSubstr("filename=\"it's %22ü%22.ts\""), HasSubstr("\r\n\r\n--\r\nDeno"),
                               HasSubstr(R"({"entrypoint_path":"it's \"ü\".ts","name":"hello",)")))
                    .Times(1));
    // Asked of both, as the move has to leave the source as it was. There are 999 rows but the
    // highest id is 1000, so a gap in the numbers has to arrive as a gap.
    for (const std::string& id : {source, target}) {
      EXPECT_EQ(run_sql(id, "select count(*), max(id) from notes"), R"([{"count":999,"max":1000}])");
      EXPECT_EQ(run_sql(id, "select c from " + hostile + ".\"a\"\"b\""), R"([{"c":"\\! touch pwned\n$$"}])");
    }
    EXPECT_EQ(run_sql(target,
                      "select sum, has_column_privilege('anon', 'auth.users', 'email', 'select') as own, "
                      "has_table_privilege('anon', 'storage.buckets', 'select') as taken from sums"),
              R"([{"sum":"a","own":true,"taken":false}])");
    // In COPY's text format a tab divides columns and \. ends the data. This hash has both in it,
    // so it only arrives whole if they are kept apart from the format.
    EXPECT_EQ(run_sql(target, "select encrypted_password, recovery_token from auth.users"),
              R"([{"encrypted_password":"\\.\thash","recovery_token":""}])");
    EXPECT_EQ(app->manager->get(source).state, records::State::running);
    EXPECT_FALSE(holds(app->folder, secret));
    // The name in `hostile` holds a line that psql would run as a command if it were read outside
    // the quotes; this file would then exist.
    EXPECT_FALSE(fs::exists(trap));
    EXPECT_FALSE(fs::exists(move.stage()));
    EXPECT_TRUE(fs::is_empty(app->folder / "data/administration/migration-workers"));
  }

  void expect_recovery(const Move& move) const {
    installation::Installation& installation = *app->manager->installation();
    // A copy that was whole before a kill counts, though the record doesn't say so yet.
    moves::Run killed = move.run;
    // Makes the record look like that of a process that ended after the copy was complete but
    // before it could say so. recover() has to fill in captured_at again.
    killed.status = "running";
    killed.captured_at.reset();
    save_run(installation, killed);
    recover(*app->manager);
    EXPECT_TRUE(read_run(installation, killed.id).captured_at);

    // What a kill leaves goes, even beside a damaged record.
    const fs::path worker = installation.administration() / "migration-workers/worker-1";
    for (const fs::path& folder : {move.stage(), worker}) {
      files::private_dir(folder);
      files::atomic_write(folder / "password", "secret");
    }
    // With a lone brace in it the record can't be parsed, so it is no help in finding what belongs
    // to the run; the leftovers have to go all the same.
    files::atomic_write(move.folder() / "run.json", "{");
    app->loop.run(remove_leftovers(app->manager, recover(*app->manager)));
    EXPECT_FALSE(fs::exists(move.stage()));
    EXPECT_FALSE(fs::exists(worker));
    // The id can't come from the record any more, yet the run is still listed under it, so that
    // remove_run() can be told which one to take away.
    const auto is_damaged = AllOf(Field(&moves::Run::id, move.run.id), Field(&moves::Run::status, "damaged"));
    EXPECT_THAT(list_runs(installation), Contains(is_damaged));
    remove_run(installation, move.run.id);
    EXPECT_THAT(list_runs(installation), Not(Contains(is_damaged)));
    EXPECT_FALSE(fs::exists(move.folder()));
  }

  // The order counts, as some are made from earlier ones: target from password, hostile from trap.
  // Colons and backslashes have a meaning in a Postgres password file, so the passwords contain
  // both. `hostile` is one quoted name with a quote, $$, and line breaks around a psql command.
  const std::string password = "password: \\target " + new_uuid(), secret = "of a function: " + new_uuid(),
                    source = create("Source", "password: \\source"), target = create("Target", password),
                    owner = "6f9619ff-8b86-d011-b42d-00cf4fc964ff", trap = app->folder / "trap",
                    hostile = "\"x' $$\n\\! touch " + trap + "\n#\"";
  std::optional<Destination> destination;
};

// The order is fixed: expect_refusals() clears its objects away before the review that is carried
// out, and expect_recovery() comes last because it damages the record and removes the run.
TEST_F(WholeMoves, CarryEverythingAndGoOnWhereTheyStopped) {
  expect_refusals();
  Move move = {.manager = app->manager, .run = review(), .reach = [this] { return given(*destination); }};
  ASSERT_THAT(move.run.plan.blockers, IsEmpty()) << record::to_pretty_text(move.run.plan.blockers);
  carry_out(move);
  expect_arrival(move);
  expect_recovery(move);
}

}  // namespace
}  // namespace kivo::moves
