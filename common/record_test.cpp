/*
 * Checks how described structs are read from JSON and written back, with small types that each
 * stand for one set of rules. `Project` nests `Smtp`, `Provider` and `State`, so one text
 * exercises defaults, ordering and error paths together, and `View` adds base classes. The order
 * of members in the BOOST_DESCRIBE macros matters: it is the order of writing and the positions in
 * the array form. Refusals are compared word for word through `failure`.
 */
#include "common/record.h"

#include <gtest/gtest.h>

#include "common/error.h"

namespace kivo {
namespace {

// `delete` is a C++ keyword, hence the underscore; the texts below read and write this value as
// "delete".
enum class State { stopped, running, delete_ };
BOOST_DESCRIBE_ENUM(State, stopped, running, delete_)

struct Provider {
  bool enabled = false;
  std::string client_id;
  std::string url;
  std::optional<std::string> secret;
  bool clear_secret = false;

  // `client_id` is not listed, so an object without it is refused. `secret` isn't listed either,
  // yet an object may leave it out and gets null, as it is an optional.
  static constexpr record::Rules rules = {.defaulted = {"url", "clear_secret"}};
};
BOOST_DESCRIBE_STRUCT(Provider, (), (enabled, client_id, url, secret, clear_secret))

struct Smtp {
  std::string host;
  uint16_t port = 587;

  // With a default for each member, even "[]" is a whole Smtp: host "" and port 587.
  static constexpr record::Rules rules = {.defaulted = record::all};
};
BOOST_DESCRIBE_STRUCT(Smtp, (), (host, port))

struct Project {
  std::string name;
  uint64_t revision = 0;
  std::optional<std::string> public_url;
  Smtp smtp;
  std::map<std::string, Provider> providers;
  State state = State::stopped;
  std::set<int64_t> organizations;
  Json metadata;
  bool restoring = false;

  // `public_url` and `restoring` may be missing from an object though `defaulted` doesn't name
  // them. `restoring` is written only once it is true.
  static constexpr record::Rules rules = {
      .unknown = record::Unknown::ignored,
      .defaulted = {"revision", "smtp", "providers", "organizations", "metadata"},
      .left_out = {"restoring"},
  };
};
BOOST_DESCRIBE_STRUCT(Project, (),
                      (name, revision, public_url, smtp, providers, state, organizations, metadata,
                       restoring))

struct View : Smtp, Provider {
  int64_t added = 0;

  // Both bases have a `rules`, so the name would be ambiguous here if View didn't declare its own.
  // Names as written give "client_id" where Provider alone gives "clientId".
  static constexpr record::Rules rules = {.names = record::Names::as_written, .left_out = {"url"}};
};
BOOST_DESCRIBE_STRUCT(View, (Smtp, Provider), (added))

template <class T>
std::string failure(std::string_view text) {
  try {
    record::from_text<T>(text);
    // Stands for success, so a text that is wrongly accepted fails the comparison with its
    // expected message.
    return "";
  } catch (const Error& error) {
    EXPECT_FALSE(error.code().empty());
    return error.what();
  }
}

TEST(Record, ReadsWithDefaultsAndWritesInDeclaredOrder) {
  // The texts are out of order on purpose: the set turns [7,-2,7] into [-2,7], the map puts
  // "apple" before "x", and "apple" comes as an array. In the metadata 5.0 and 5 must stay
  // different.
  Project project = record::from_text<Project>(
      R"({"state":"delete","unknown":[1],"organizations":[7,-2,7],"metadata":{"b":5.0,"a":5},"name":"R&D \u0001\"é",
          "providers":{"x":{"clientId":"i","enabled":true},"apple":[false,"j","u",null]}})");
  EXPECT_EQ(project.smtp.port, 587);
  EXPECT_EQ(
      record::to_text(project),
      R"({"name":"R&D \u0001\"é","revision":0,"publicUrl":null,"smtp":{"host":"","port":587},"providers":{)"
      R"("apple":{"enabled":false,"clientId":"j","url":"u","secret":null,"clearSecret":false},)"
      R"("x":{"enabled":true,"clientId":"i","url":"","secret":null,"clearSecret":false}},)"
      R"("state":"delete","organizations":[-2,7],"metadata":{"a":5,"b":5.0}})");
  project.restoring = true;
  EXPECT_TRUE(record::to_text(project).ends_with(R"("restoring":true})"));
  // A Json object sorts its keys, so "metadata" comes first here, while `to_text` on the struct
  // keeps the declared order.
  EXPECT_TRUE(json::to_text(record::to_json(project)).starts_with(R"({"metadata":{"a":5,"b":5.0},"name":)"));
  EXPECT_EQ(record::to_text(record::from_json<Project>(record::to_json(project))), record::to_text(project));
  EXPECT_EQ(record::to_pretty_text(Smtp{"h"}), "{\n  \"host\": \"h\",\n  \"port\": 587\n}");
}

TEST(Record, TakesTheMembersOfItsBasesFirst) {
  // Eight values: two for Smtp, five for Provider, one for `added`. The empty url has its place in
  // the array, but is left out of the written object.
  View view = record::from_text<View>(R"(["h",25,true,"i","",null,false,-1])");
  EXPECT_EQ(
      record::to_text(view),
      R"({"host":"h","port":25,"enabled":true,"client_id":"i","secret":null,"clear_secret":false,"added":-1})");
}

TEST(Record, TakesArraysOfValues) {
  EXPECT_EQ(record::to_text(record::from_text<Smtp>("[]")), R"({"host":"","port":587})");
  EXPECT_EQ(failure<Provider>("[]"), "invalid length 0, expected struct Provider with 5 elements");
  // The 3 is not the number of values given. After two values `url` takes its default, then
  // `secret` at index 3 has none: in an array an optional can't be missing.
  EXPECT_EQ(failure<Provider>(R"([true,"i"])"), "invalid length 3, expected struct Provider with 5 elements");
  EXPECT_EQ(failure<Smtp>(R"(["",1,2])"), "invalid length 3, expected fewer elements in array");
}

TEST(Record, ErrorsNameTheMember) {
  // The numbers lie just outside their types: 65536 is one above the largest uint16_t,
  // 9223372036854775808 one above the largest int64_t. A wrong string is named by its type,
  // without its content. Several texts lack `name` too, but the error inside the member is the one
  // reported.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"smtp":{"port":65536}})", "smtp.port: invalid value: integer `65536`, expected u16"},
      {R"({"smtp":{"port":-1}})", "smtp.port: invalid value: integer `-1`, expected u16"},
      {R"({"smtp":{"port":5.0}})", "smtp.port: invalid type: floating point, expected u16"},
      {R"({"smtp":{"port":"secret"}})", "smtp.port: invalid type: string, expected u16"},
      {R"({"smtp":{"Port":1}})", "smtp: unknown field `Port`, expected `host` or `port`"},
      {R"({"smtp":null})", "smtp: invalid type: null, expected struct Smtp"},
      {R"({"providers":{"apple":{"enabled":true}}})", "providers.apple: missing field `clientId`"},
      {R"({"organizations":[1,9223372036854775808]})",
       "organizations[1]: invalid value: integer `9223372036854775808`, expected i64"},
      {R"({"state":"gone"})",
       "state: unknown variant `gone`, expected one of `stopped`, `running`, `delete`"},
      {R"({"name":"a","name":"b"})", "Invalid JSON: duplicate field `name`"},
      {R"({"state":"running"})", "missing field `name`"},
      {"7", "invalid type: integer, expected struct Project"},
  };
  for (auto [text, message] : cases) EXPECT_EQ(failure<Project>(text), message) << text;
}

}  // namespace
}  // namespace kivo
