// The services of a project, asked over HTTP as its clients do.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "common/async/loops.h"
#include "common/crypto.h"
#include "common/http/client.h"
#include "common/json.h"
#include "common/temporary.h"
#include "tests/program.h"

namespace kivo {
namespace {

using testing::AllOf, testing::HasSubstr, testing::IsEmpty, testing::Not, testing::StartsWith;

std::string key(const std::string& claims) {
  const std::string text = crypto::to_base64url(R"({"alg":"HS256"})") + "." + crypto::to_base64url(claims);
  return text + "." + crypto::to_base64url(crypto::hmac_sha256(secret, text));
}
const std::string
    service_key = key(R"({"role":"service_role"})"),
    anon_key = key(R"({"role":"anon"})"),
    user_key =
        key(R"({"role":"authenticated","sub":"00000000-0000-0000-0000-000000000001","exp":4102444800})");

class Services : public testing::Test {
 protected:
  ~Services() override { EXPECT_EQ(program.end(), 0); }

  struct Call {
    std::string method, target, body = "", key = service_key;
    std::vector<std::pair<std::string, std::string>> headers = {};
  };

  // "STATUS BODY"
  std::string ask(const Call& call) {
    http::Request request{.method = call.method, .target = call.target, .body = call.body};
    if (!call.key.empty()) request.headers.set("Authorization", "Bearer " + call.key);
    for (const auto& [name, value] : call.headers) request.headers.set(name, value);
    auto send = [](http::Client client, http::Address to, http::Request request) -> Task<std::string> {
      http::Response response = co_await client.send(to, std::move(request));
      co_return std::to_string(response.status) + " " + co_await response.body.text();
    };
    return loop.run(send(client, {.port = port}, std::move(request)));
  }

  struct Case {
    Call call;
    testing::Matcher<std::string> answer;
  };
  void expect(const std::vector<Case>& cases) {
    for (const Case& one : cases)
      EXPECT_THAT(ask(one.call), one.answer)
          << one.call.method << " " << one.call.target << " " << one.call.body;
  }

  Temporary folder;
  Program program{{"--data-dir", folder / "db", "--cache-dir", folder / "cache", "--storage-dir",
                   folder / "storage", "--listen", "127.0.0.1:0", "--db-listen", "127.0.0.1:0",
                   "--db-password", password}};
  const std::uint16_t database = port_in(program.wait_for("postgres listening on ")),
                      port = port_in(program.wait_for("listening on http://"));
  Loops loop{1};
  http::Client client;
};

// Where a process waits for connections of the machine's programs, or of web pages.
std::set<std::uint16_t> ports_of(pid_t process) {
  const std::filesystem::path place = "/proc/" + std::to_string(process);
  std::set<std::string> sockets;  // "socket:[123]"
  std::error_code closed_meanwhile;
  for (const auto& entry : std::filesystem::directory_iterator(place / "fd"))
    sockets.insert(std::filesystem::read_symlink(entry, closed_meanwhile));

  std::set<std::uint16_t> ports;
  std::ifstream table(place / "net/tcp");
  for (std::string line; std::getline(table, line);) {
    std::istringstream words(line);
    std::string number, here, there, state, other, inode;
    words >> number >> here >> there >> state;
    for (int i = 0; i < 5; ++i) words >> other;
    words >> inode;
    if (state == "0A" && sockets.contains("socket:[" + inode + "]"))
      ports.insert(std::uint16_t(std::stoi(here.substr(here.find(':') + 1), nullptr, 16)));
  }
  return ports;
}

// They take whoever comes for the front proxy, which has asked for tokens and keys.
TEST_F(Services, OnlyTheFrontProxyReachesThem) {
  EXPECT_THAT(ask({.method = "GET", .target = "/auth/v1/health"}), StartsWith("200"));
  std::set<std::uint16_t> others = ports_of(program.process().id());
  EXPECT_EQ(others.erase(port) + others.erase(database), 2u);
  ASSERT_EQ(others.size(), 1u);
  EXPECT_EQ(sql(*others.begin(), "select 1"), "1") << "the database asks for a password there, too";
}

TEST_F(Services, RestWorksOnTablesWithTheRightsOfTheKey) {
  EXPECT_EQ(sql(database, R"(
    create table people (id int primary key, name text not null, boss int references people);
    insert into people values (1, 'Fritz', null), (2, 'Thea', 1);
    create table films (id serial primary key, title text not null, "the ""year""" int, director int references people,
      seen timestamptz default '2020-01-01Z');
    create table roles (film int references films, actor int references people, part text, primary key (film, actor));
    create table notes (owner uuid default auth.uid(), text text);
    alter table notes enable row level security;
    create policy own on notes using (owner = auth.uid());
    create view own_notes as select * from notes where owner = auth.uid();
    create table shut (x int); revoke all on shut from anon;
    create view seen as select id as film, title, director as by from films;
    create function add(a int, b int default 1) returns int language sql as 'select a + b';
    create function twin(a int) returns int language sql as 'select 1';
    create function twin(a text) returns int language sql as 'select 2';
    create function twin(a int, b int) returns int language sql as 'select 3';
    create function films_of(who text) returns setof films language sql
      as 'select f.* from films f join people p on p.id = director where name = who';
    create function longest(variadic words text[]) returns text language sql
      as 'select w from unnest(words) w order by length(w) desc limit 1';
    create function note(text text) returns void language sql as 'insert into notes values (default, text)';
    create function shout(films) returns text language sql as $$ select $1.title || '!' $$;
    create function closed(master_key int) returns int language sql as 'select 1';
    revoke execute on function closed from public, anon;
    create table blank (id serial, x int);
    create table "a/b" (id int primary key, name text, e int not null default 5); create view ranked as select * from "a/b";
    create table secrets (film int references films, hint int references people); revoke all on secrets from anon;
    create schema api; create view api.titles as select title from films;
    grant usage on schema api to anon; grant select on api.titles to anon)"),
            "");
  using Header = std::pair<std::string, std::string>;
  const Header back = {"Prefer", "return=representation"},
               one = {"Accept", "application/vnd.pgrst.object+json"};
  const std::string films = "/rest/v1/films", people = "/rest/v1/people";
  expect({
      // Writing and reading back
      {{"POST", films, R"([{"title":"M","the \"year\"":1931,"director":1},{"title":"It's \"ü\\\n"}])"},
       "201 "},
      {{"POST",
        films + "?select=id,people(name)",
        R"({"title":"Metropolis","director":1})",
        service_key,
        {back}},
       R"(201 [{"id":3,"people":{"name":"Fritz"}}])"},
      {{"POST", films, R"({"id":1,"title":"x"})"}, AllOf(StartsWith("409 {"), HasSubstr("23505"))},
      {{"POST", "/rest/v1/blank?select=id", "[{},{}]", service_key, {back}},
       AllOf(HasSubstr(R"({"id":1})"), HasSubstr(R"({"id":2})"))},
      {{"POST", films, R"([{"title":"a"},{"id":7}])"}, StartsWith("400 ")},
      {{"POST", films, R"({"title":"a")"}, StartsWith("400 ")},
      {{"POST", films, "title=a", service_key, {{"Content-Type", "application/x-www-form-urlencoded"}}},
       StartsWith("415 ")},
      {{"POST",
        films + "?select=id,seen",
        R"([{"id":9,"title":"a"}])",
        service_key,
        {{"Prefer", "return=representation, missing=default"}}},
       R"(201 [{"id":9,"seen":"2020-01-01T00:00:00+00:00"}])"},
      {{"POST",
        people,
        R"([{"id":2,"name":"Thea H"},{"id":3,"name":"Peter","boss":2}])",
        service_key,
        {{"Prefer", "return=representation,resolution=merge-duplicates"}}},
       R"(201 [{"id":2,"name":"Thea H","boss":1},{"id":3,"name":"Peter","boss":2}])"},
      {{"POST", people, R"([{"id":4,"name":"a","id":5}])"}, AllOf(StartsWith("400 "), HasSubstr("twice"))},
      {{"POST", "/rest/v1/roles", R"([{"film":1,"actor":3,"part":"murderer"},{"film":3,"actor":2}])"},
       "201 "},
      {{"GET", films + "?id=eq.1&select=title,\"the%20\\\"year\\\"\""},
       R"(200 [{"title":"M","the \"year\"":1931}])"},
      {{"GET", films + "?title=eq.It%27s+%22%C3%BC%5C%0A&select=id", "", anon_key}, R"(200 [{"id":2}])"},
      {{"GET", films + "?select=title&title=like.M*&order=id.desc&limit=1"},
       R"(200 [{"title":"Metropolis"}])"},
      {{"GET",
        films + "?select=id&or=(id.eq.1,and(title.eq.a,id.gt.5))&order=id",
        "",
        anon_key,
        {{"Range", "1-1"}, {"Prefer", "count=exact"}}},
       R"(206 [{"id":9}])"},
      {{"GET", films + "?id=eq.3&select=id", "", "", {one}}, R"(200 {"id":3})"},
      {{"GET", films, "", "", {one}}, StartsWith("406 ")},

      {{"POST", "/rest/v1/a%2Fb", "\n {\"id\":1,\"name\":\"a\"}\n"}, "201 "},
      {{"POST",
        "/rest/v1/ranked?on_conflict=id",
        R"([{"id":1,"e":7},{"id":2,"name":"b"}])",
        service_key,
        {{"Prefer", "return=representation, resolution=merge-duplicates"}}},
       R"(201 [{"id":1,"name":"a","e":7},{"id":2,"name":"b","e":5}])"},
      {{"POST",
        "/rest/v1/a%2Fb",
        R"([{"id":1,"name":"x"},{"id":3,"e":1}])",
        service_key,
        {{"Prefer", "return=representation, resolution=ignore-duplicates"}}},
       R"(201 [{"id":3,"name":null,"e":1}])"},

      // Other tables
      {{"GET", films + "?select=id,director(name),actors:people!roles(name)&id=eq.1"},
       R"(200 [{"id":1,"director":{"name":"Fritz"},"actors":[{"name":"Peter"}]}])"},
      {{"GET", people + "?select=name,boss(name),films!inner(title)&films.title=eq.M"},
       R"(200 [{"name":"Fritz","boss":null,"films":[{"title":"M"}]}])"},
      {{"GET", "/rest/v1/seen?select=title,people(name),roles(part)&film=eq.1"},
       R"(200 [{"title":"M","people":{"name":"Fritz"},"roles":[{"part":"murderer"}]}])"},
      {{"GET", people + "?select=people(name)"}, AllOf(StartsWith("400 "), HasSubstr(".boss,"))},
      {{"GET", films + "?select=shut(x)"}, AllOf(StartsWith("400 "), HasSubstr("PGRST128"))},
      {{"GET", "/rest/v1/titles?title=eq.M", "", anon_key, {{"Accept-Profile", "api"}}}, StartsWith("406 ")},

      {{"POST", "/rest/v1/secrets", R"({"film":2})"}, "201 "},
      {{"DELETE", films + "?id=eq.2"}, AllOf(StartsWith("409 "), HasSubstr("secrets"))},
      {{"DELETE", films + "?id=eq.2", "", anon_key}, AllOf(StartsWith("409 "), Not(HasSubstr("secrets")))},

      // Functions
      {{"GET", "/rest/v1/rpc/add?a=5"}, "200 6"},
      {{"POST", "/rest/v1/rpc/add", "\r\n{\"a\":5,\"b\":7}", anon_key}, "200 12"},
      {{"POST", "/rest/v1/rpc/add", R"({"a":5,"c":7})"},
       AllOf(StartsWith("404 "), HasSubstr("PGRST129"), HasSubstr("There is add(a integer, b integer)"))},
      {{"POST", "/rest/v1/rpc/twin", R"({"a":5,"b":7})"}, "200 3"},
      {{"POST", "/rest/v1/rpc/twin", R"({"a":5})"}, "200 1"},
      {{"GET", "/rest/v1/rpc/twin?a=5"}, "200 2"},
      {{"POST", "/rest/v1/rpc/twin", R"({"a":[5]})"}, AllOf(StartsWith("404 "), HasSubstr("twin(a text)"))},
      {{"POST", "/rest/v1/rpc/closed", "{}"}, AllOf(StartsWith("404 "), HasSubstr("master_key"))},
      {{"POST", "/rest/v1/rpc/closed", "{}", anon_key}, AllOf(StartsWith("404 "), Not(HasSubstr("master")))},
      {{"POST", "/rest/v1/rpc/longest", R"({"words":["a","bcd"]})"}, R"(200 "bcd")"},
      {{"GET", "/rest/v1/rpc/films_of?who=Fritz&title=eq.M&select=title"}, R"(200 [{"title":"M"}])"},
      {{"POST",
        "/rest/v1/rpc/films_of?title=eq.M&select=title,shout",
        R"({"who":"Fritz"})",
        anon_key,
        {{"Prefer", "count=exact"}}},
       R"(200 [{"title":"M","shout":"M!"}])"},
      {{"GET", "/rest/v1/rpc/note?text=x"}, AllOf(StartsWith("405 "), HasSubstr("25006"))},
      {{"POST", "/rest/v1/rpc/note", R"({"text":"x"})"}, "204 "},

      // What isn't understood, and what would be more than was asked
      {{"GET", films + "?id=eq.1)%20or%20(true"}, StartsWith("400 ")},
      {{"GET", films + "?%22%20or%20true--=eq.1"}, AllOf(StartsWith("400 "), HasSubstr("not understood"))},
      {{"GET", films + "%22%20where%20true--"}, StartsWith("404 ")},
      {{"GET", films, "", service_key, {{"Prefer", "speed"}}}, AllOf(StartsWith("400 "), HasSubstr("speed"))},
      {{"PATCH", films + "?id=eq.3&select=title", "\n{\"title\":\"N\"}", service_key, {back}},
       R"(200 [{"title":"N"}])"},
      {{"PATCH", films + "?id=lt.9&select=id", R"({"title":"all"})", service_key, {back, one}},
       StartsWith("406 ")},
      {{"PATCH", films + "?id=lt.9", R"({"title":"all"})", service_key, {one}}, StartsWith("406 ")},
      {{"GET", films + "?title=eq.all"}, "200 []"},
      {{"PATCH", films + "?id=eq.3&columns=title,seen", R"({"title":"N"})"},
       AllOf(StartsWith("400 "), HasSubstr("seen"))},
      {{"GET", films + "?select=id,typo()"}, AllOf(StartsWith("400 "), HasSubstr("typo"))},
      {{"GET", films + "?id=5"}, AllOf(StartsWith("400 "), HasSubstr("id=eq.5"))},
      {{"GET", films + "?limit=1&limit=2"}, AllOf(StartsWith("400 "), HasSubstr("limit"))},
      {{"POST", films + "?select=id", R"({"title":"N"})"}, AllOf(StartsWith("400 "), HasSubstr("select"))},
      {{"POST", films, R"({"title":"N"})", service_key, {{"Accept-Profile", "api"}}}, StartsWith("400 ")},
      {{"PATCH", films, R"({"title":"N"})"}, StartsWith("400 ")},
      {{"DELETE", films}, StartsWith("400 ")},
      {{"DELETE", films + "?id=gt.0&apikey=eq.9"}, AllOf(StartsWith("400 "), HasSubstr("apikey"))},
      {{"DELETE", films + "?id=eq.9&apikey=" + service_key}, "204 "},

      // Rights
      {{"GET", "/rest/v1/"}, AllOf(HasSubstr("/films"), HasSubstr("/shut"), HasSubstr("/rpc/add"))},
      {{"GET", "/rest/v1/", "", anon_key}, AllOf(HasSubstr("/films"), Not(HasSubstr("/shut")))},
      {{"GET", "/rest/v1/shut", "", ""}, StartsWith("401 ")},
      {{"POST", "/rest/v1/notes", R"({"text":"mine"})", user_key}, "201 "},
      {{"GET", "/rest/v1/notes?select=text", "", user_key}, R"(200 [{"text":"mine"}])"},
      {{"GET", "/rest/v1/notes", "", anon_key}, "200 []"},
      // What makes no sense fails also where no row that a view hides is like it.
      {{"GET", "/rest/v1/own_notes?text=eq.none&text=match.(", "", anon_key}, StartsWith("400 ")},
      {{"GET", "/rest/v1/own_notes?text=eq.none&text=fts.a%20b", "", anon_key}, StartsWith("400 ")},
      {{"GET", "/rest/v1/notes", "", key(R"({"role":"service_role","exp":1000})")},
       AllOf(StartsWith("401 "), HasSubstr("expired"))},
      {{"GET", "/rest/v1/notes", "", service_key + "A"}, StartsWith("401 ")},
      {{"GET", "/rest/v1/notes", "", key(R"({"role":"postgres"})")}, StartsWith("403 ")},
  });

  // It learns of changes at once, also of those that make old answers wrong.
  EXPECT_EQ(sql(database, R"(alter table films add seller int references people;
    create function sub(a int) returns int language sql as 'select a - 1';
    alter table people alter name type varchar(50);
    alter database postgres set pgrst.db_schemas = 'public, api')"),
            "");
  expect({
      {{"GET", "/rest/v1/rpc/sub?a=5"}, "200 4"},
      {{"GET", films + "?select=id,seller(name)&id=eq.1"}, R"(200 [{"id":1,"seller":null}])"},
      {{"GET", films + "?select=title&title=like.M*&order=id.desc&limit=1"}, R"(200 [{"title":"M"}])"},
      {{"GET", "/rest/v1/titles?title=eq.M", "", anon_key, {{"Accept-Profile", "api"}}},
       R"(200 [{"title":"M"}])"},
  });

  // Whoever makes the schema anew is told how to open it.
  EXPECT_EQ(
      sql(database, R"(set client_min_messages = error; drop schema public cascade; create schema public;
    grant all on schema public to public; create table films (id int))"),
      "");
  const std::string closed = ask({"GET", films, "", anon_key});
  ASSERT_THAT(closed, AllOf(StartsWith("401 "), HasSubstr("grant select")));
  EXPECT_EQ(sql(database, json::parse(closed.substr(4))["hint"]), "");
  expect({{{"GET", films, "", anon_key}, "200 []"}});
}

// As a dump of another server's roles does. At its next start the database has the old one again.
TEST_F(Services, RestSaysThatSqlHasChangedItsPassword) {
  EXPECT_EQ(sql(database, "alter role authenticator password 'another'"), "");
  EXPECT_THAT(ask({"GET", "/rest/v1/"}),
              AllOf(StartsWith("503 "), HasSubstr("refuses the password of authenticator")));
}

// A project grows, and a page of it stays as quick.
TEST_F(Services, RestReadsWhatAPageTakesAndNotWholeTables) {
  EXPECT_EQ(sql(database, R"(
    create table people (id int primary key, name text);
    create table films (id int primary key, title text, words tsvector, status text);
    create table roles (film int references films, actor int references people, primary key (film, actor));
    insert into people select i, 'person ' || i from generate_series(1, 5000) i;
    insert into films select i, 'film ' || i, to_tsvector('english', 'film ' || i),
      case when i % 1000 = 999 then 'rare' else 'usual' end from generate_series(1, 5000) i;
    insert into roles select i, 1 + (i + k * 7) % 5000 from generate_series(1, 5000) i, generate_series(1, 3) k;
    create index on roles (actor); create index on films using gin (words); create index on films (status);
    create function since(first int) returns setof films language sql stable as 'select * from films where id >= first';
    create function counted() returns boolean language plpgsql stable cost 1 as $$ begin
      perform set_config('test.read', (coalesce(nullif(current_setting('test.read', true), ''), '0')::int + 1)::text, true);
      if current_setting('test.read')::int > 1000 then raise 'it reads all'; end if;
      return true;
    end $$;
    alter table films enable row level security; create policy counted on films using (counted());
    alter table people enable row level security; create policy counted on people using (counted());
    create view plans as select statement, generic_plans from pg_prepared_statements;
    analyze)"),
            "");
  const std::string films = "/rest/v1/films", people = "/rest/v1/people";
  const auto has = [](const char* text) { return AllOf(StartsWith("200 "), HasSubstr(text)); };
  expect({
      {{"GET", films, "", anon_key}, AllOf(StartsWith("400 "), HasSubstr("it reads all"))},
      {{"GET", people + "?select=id,films!inner(title)&order=id&limit=20", "", anon_key}, has("film 5")},
      {{"GET", films + "?select=id,people(name)&order=id&limit=20&offset=900", "", anon_key},
       has("person 9")},
      {{"POST", "/rest/v1/rpc/since?select=title&limit=20", R"({"first":9})", anon_key}, has("film 9")},
  });
  // One plan for all values would be the one for usual ones.
  for (int i = 0; i < 8; ++i)
    expect({{{"GET", films + "?status=eq.usual&order=id&limit=20", "", anon_key}, has("film 1")}});
  expect({{{"GET", "/rest/v1/plans?statement=like.*status*&select=generic_plans"},
           R"(200 [{"generic_plans":0}])"}});
}

TEST_F(Services, AuthKeepsUsers) {
  const std::string users = "/auth/v1/admin/users";
  const std::string made =
      ask({"POST", users, R"({"email":"Ada@example.org","password":"secret 1","email_confirm":true})"});
  ASSERT_THAT(made, StartsWith("200 "));
  const std::string id = json::parse(made.substr(4))["id"];
  EXPECT_EQ(
      sql(database,
          "select encrypted_password = extensions.crypt('secret 1', encrypted_password) from auth.users"),
      "t");
  expect({
      {{"GET", "/auth/v1/settings", "", ""}, StartsWith("200 ")},
      {{"GET", users}, AllOf(HasSubstr(id), HasSubstr("ada@example.org"), Not(HasSubstr("password")))},
      {{"GET", users, "", ""}, StartsWith("401 ")},
      {{"GET", users, "", anon_key}, StartsWith("403 ")},
      {{"POST", users, R"({"email":"ada@EXAMPLE.org"})"}, StartsWith("422 ")},
      {{"POST", users, R"({"email":null})"}, StartsWith("400 ")},
      {{"PUT", users + "/" + id, R"({"ban_duration":"24h"})"}, HasSubstr("banned_until")},
      {{"PUT", users + "/" + id, R"({"ban_duration":"none"})"}, Not(HasSubstr("banned_until"))},
      {{"DELETE", users + "/" + id}, "200 {}"},
      {{"DELETE", users + "/" + id}, StartsWith("404 ")},
      {{"GET", users + "/nobody"}, StartsWith("404 ")},
  });
}

TEST_F(Services, StorageKeepsFilesAsPoliciesAllow) {
  const std::string big(200'000, 'b'), objects = "/storage/v1/object/";
  const std::string form =
      "--x\r\nContent-Disposition: form-data; name=\"cacheControl\"\r\n\r\n60\r\n--x\r\nContent-Disposition: "
      "form-data; name=\"\"; filename=\"f\"\r\nContent-Type: image/png\r\n\r\n" +
      big + "\r\n--\r\n--x--\r\n";
  expect({
      {{"POST", "/storage/v1/bucket", R"({"id":"drop","public":true,"file_size_limit":"200KB"})"},
       R"(200 {"name":"drop"})"},
      {{"POST", "/storage/v1/bucket", R"({"id":"mine"})", anon_key}, StartsWith("403 ")},
      {{"POST", objects + "drop/a", "anyone's", anon_key}, StartsWith("403 ")},
  });
  EXPECT_EQ(sql(database,
                "create policy drops on storage.objects for insert to anon with check (bucket_id = 'drop')"),
            "");
  expect({
      {{"POST", objects + "drop/a/b%20c", "anyone's", anon_key}, StartsWith("200 ")},
      {{"POST", objects + "drop/a/b%20c", "again", anon_key}, StartsWith("409 ")},
      {{"POST", objects + "drop/a/b%20c", "again", anon_key, {{"x-upsert", "true"}}}, StartsWith("403 ")},
      {{"GET", objects + "drop/a/b%20c", "", anon_key}, StartsWith("404 ")},
      {{"GET", objects + "drop/a/b%20c"}, "200 anyone's"},
      {{"GET", objects + "public/drop/a/b%20c", "", "", {{"Range", "bytes=3-5"}}}, "206 one"},
      {{"POST",
        objects + "drop/form",
        form,
        service_key,
        {{"Content-Type", "multipart/form-data; boundary=x"}}},
       StartsWith("200 ")},
      {{"GET", objects + "drop/form"}, "200 " + big + "\r\n--"},
      {{"POST", objects + "drop/large", big + big}, StartsWith("413 ")},
      {{"POST", objects + "list/drop", R"({"prefix":""})"},
       AllOf(HasSubstr(R"("name":"a","id":null)"), HasSubstr(R"("name":"form")"))},
      {{"POST", objects + "move", R"({"bucketId":"drop","sourceKey":"form","destinationKey":"b/moved"})"},
       StartsWith("200 ")},
      {{"DELETE", "/storage/v1/bucket/drop"}, StartsWith("409 ")},
      {{"DELETE", objects + "drop", R"({"prefixes":["b/moved","none"]})"}, HasSubstr("moved")},
  });

  const std::string url =
      json::parse(ask({"POST", objects + "sign/drop/a/b%20c", R"({"expiresIn":60})"}).substr(4))["signedURL"];
  const std::string short_url =
      json::parse(ask({"POST", objects + "sign/drop/a/b%20c", R"({"expiresIn":1})"}).substr(4))["signedURL"];
  std::this_thread::sleep_for(std::chrono::seconds(2));
  expect({
      {{"GET", "/storage/v1" + url, "", ""}, "200 anyone's"},
      {{"GET", "/storage/v1" + url + "x", "", ""}, StartsWith("400 ")},
      {{"GET", "/storage/v1" + short_url, "", ""}, AllOf(StartsWith("400 "), HasSubstr("expired"))},
      {{"GET", "/storage/v1/bucket", "", short_url.substr(short_url.find('=') + 1)}, StartsWith("400 ")},
      {{"GET", objects + "sign/drop/a/b%20c?token=" + anon_key, "", ""}, StartsWith("400 ")},
      {{"POST", objects + "sign/drop/a/b%20c", R"({"expiresIn":60,"transform":{"width":9}})"},
       HasSubstr("/render/image/sign/drop/a/b%20c?token=")},
      {{"POST", "/storage/v1/bucket/drop/empty"}, StartsWith("200 ")},
      {{"DELETE", "/storage/v1/bucket/drop"}, StartsWith("200 ")},
  });
  std::vector<std::string> left;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder / "storage"))
    if (entry.is_regular_file()) left.push_back(entry.path());
  EXPECT_THAT(left, IsEmpty());
}

// A message of a client, in one short frame with a mask of zeros.
std::string frame(const std::string& text) {
  return "\x81" + std::string(1, char(0x80 | text.size())) + std::string(4, '\0') + text;
}

TEST_F(Services, RealtimeAnswersOverWebSocket) {
  auto talk = [](http::Client client, http::Address to, std::string target,
                 std::string said) -> Task<std::string> {
    http::Request request{.target = target};
    for (const auto& [name, value] : {std::pair{"Connection", "Upgrade"},
                                      {"Upgrade", "websocket"},
                                      {"Sec-WebSocket-Version", "13"},
                                      {"Sec-WebSocket-Key", "dGhlIHNhbXBsZSBub25jZQ=="}})
      request.headers.set(name, value);
    auto [response, stream] = co_await client.upgrade(to, std::move(request));
    if (!stream) co_return std::to_string(response.status);
    std::string heard(response.headers.get("Sec-WebSocket-Accept"));
    co_await stream.write(said);
    for (std::string_view more; !(more = co_await stream.read()).empty();) heard += more;
    co_return heard;
  };
  const std::string said =
      frame(R"(["1","1","realtime:a","phx_join",{"config":{"broadcast":{"self":true}}}])") +
      frame(R"(["1","2","realtime:a","broadcast",{"event":"e","payload":1}])") +
      frame(R"([null,"3","phoenix","heartbeat",{}])") + std::string("\x88\x80\0\0\0\0", 6);
  const std::string target = "/realtime/v1/websocket?vsn=2.0.0&apikey=";
  EXPECT_THAT(loop.run(talk(client, {.port = port}, target + anon_key, said)),
              AllOf(StartsWith("s3pPLMBiTxaQ9kYGzzhZRbK+xOo="),
                    HasSubstr(R"(["1","1","realtime:a","phx_reply",{"status":"ok")"),
                    HasSubstr(R"("broadcast",{"event":"e","payload":1}])"),
                    HasSubstr(R"([null,"3","phoenix","phx_reply",{"status":"ok","response":{}}])")));
  EXPECT_EQ(loop.run(talk(client, {.port = port}, target + "x", "")), "403");
}

}  // namespace
}  // namespace kivo
