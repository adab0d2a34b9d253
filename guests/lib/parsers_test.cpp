// What reads bytes from outside.
#include <gmock/gmock.h>

#include "guests/lib/crypto.h"
#include "guests/lib/http_parse.h"
#include "guests/lib/json.h"
#include "guests/lib/mail.h"
#include "guests/lib/postgres.h"
#include "guests/lib/text.h"
#include "guests/lib/token.h"
#include "guests/lib/websocket.h"

namespace kivo::guests {
namespace {

using testing::HasSubstr, testing::StartsWith;

TEST(Text, DecodesOnlyWhatIsWellFormed) {
  const std::pair<const char*, std::optional<std::string>> cases[] = {
      {"a%20b+c", "a b c"}, {"%C3%BC", "ü"}, {"%", {}},   {"%2", {}},
      {"%zz", {}},          {"%00", {}},     {"%ff", {}}, {"%ED%A0%80", {}},  // half a pair
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(decoded_text(text, true), expected) << text;
  EXPECT_EQ(percent_encode("ü/a b", "/-._~"), "%C3%BC/a%20b");
  EXPECT_EQ(whole_number("9223372036854775807"), INT64_MAX);
  for (const char* text : {"", "-1", "+1", "1x", "9223372036854775808"})
    EXPECT_FALSE(whole_number(text)) << text;

  const auto parameters = read_parameters("a=1&&b=x%3Dy=z&c");
  ASSERT_TRUE(parameters);
  EXPECT_EQ(*find(*parameters, "b"), "x=y=z");
  EXPECT_EQ(*find(*parameters, "c"), "");
  EXPECT_FALSE(read_parameters("a=1&b=%"));

  const auto url = read_url("postgres://me:a%40b@[::1]:5433/db?x");
  ASSERT_TRUE(url);
  EXPECT_EQ(url->password + url->host + std::to_string(url->port) + url->target, "a@b::15433/db?x");
  for (const char* text : {"a", "http://", "http:///x", "http://a b/", "http://a:0/", "http://a:x/", "://a"})
    EXPECT_FALSE(read_url(text)) << text;
}

TEST(JsonText, IsReadWhereItLies) {
  const auto value =
      Json::read(R"( {"a":[1,{"b":null},"\u00fc\ud83d\ude00\n"],"n":-5,"\u0061b":true,"x":[]} )");
  ASSERT_TRUE(value);
  std::string seen;
  for (Json item : (*value)["a"]) seen += std::string(item.source()) + "|";
  EXPECT_EQ(seen, "1|{\"b\":null}|\"\\u00fc\\ud83d\\ude00\\n\"|");
  seen.clear();
  for (const auto& [name, member] : value->members()) seen += name + "=" + std::string(member.source()) + "|";
  EXPECT_THAT(seen, HasSubstr("|n=-5|ab=true|x=[]|"));
  EXPECT_EQ((*value)["n"].number(), -5);
  EXPECT_TRUE((*value)["ab"].is_true());
  EXPECT_FALSE((*value)["none"]);
  Json text;
  for (Json item : (*value)["a"]) text = item;
  EXPECT_EQ(text.text(), "ü😀\n");
  for (Json item : (*value)["x"]) FAIL() << item.source();

  const std::string deep(101, '['), fine(100, '[');
  for (const std::string& bad :
       {std::string("{"), std::string("[1,]"), std::string("{\"a\":1,}"),
        std::string("{\"a\":1,\"\\u0061\":2}"), std::string("01"), std::string("1 2"),
        std::string("\"\x01\""), std::string("\"\xff\""), std::string("[1}"), std::string("{a:1}"),
        std::string("\"\\x\""), std::string("1."), std::string("1e99999"), std::string(""),
        deep + std::string(101, ']')})
    EXPECT_FALSE(Json::read(bad)) << bad;
  EXPECT_TRUE(Json::read(fine + std::string(100, ']')));
  EXPECT_EQ(
      json::object({{"a", "\"\n\xff"}, {"b", nullptr}, {"c", std::optional(5)}, {"d", json::Source("[]")}}),
      "{\"a\":\"\\\"\\n\xef\xbf\xbd\",\"b\":null,\"c\":5,\"d\":[]}");
}

TEST(JsonText, MayBeLong) {
  std::string members = "{";
  for (int i = 0; i < 40'000; ++i) members += "\"a" + std::to_string(i) + "\":[\"ü\"],";
  std::string numbers = "\"b\":[0";  // which would be longer yet
  for (int i = 0; i < 20'000; ++i) numbers += ",1e-999";
  const std::tuple<std::string, bool, std::string> ends[] = {
      {R"("b":1})", true, ""},
      {R"("a5":1})", false, "names a member twice"},
      {R"("\u006130000":1})", false, "names a member twice"},
      {"\"b\":\"\xc3\"}", false, ""},
      {numbers + "]}", false, "has numbers that are too long"}};
  for (const auto& [end, fine, why] : ends) {
    const std::string text = members + end;
    EXPECT_EQ(Json::read(text).has_value(), fine) << end;
    std::string trouble;
    auto read = [&trouble](const std::string& text) -> Task<int> {
      const auto value = co_await Json::read_long(text, &trouble);
      co_return value && value->source() == text;
    };
    EXPECT_EQ(run(read(text)), fine) << end;
    EXPECT_THAT(trouble, StartsWith(why));
  }
}

TEST(Http, FindsTheEndOfBodiesOrRefusesThem) {
  struct Case {
    std::string headers, body, expected;  // "status" or what the body holds
  };
  const Case cases[] = {
      {"Content-Length: 3\r\n", "abcdef", "abc"},
      {"Transfer-Encoding: chunked\r\n", "3\r\nabc\r\n1;x=y\r\nd\r\n0\r\n\r\nGET", "abcd"},
      {"Transfer-Encoding: chunked\r\n", "3\r\nabcX\r\n0\r\n\r\n", "400"},
      {"Transfer-Encoding: chunked\r\n", "g\r\n", "400"},
      {"Transfer-Encoding: chunked\r\n", "2;\n[]\r\n0\r\n\r\n", "400"},
      {"Transfer-Encoding: chunked\r\nContent-Length: 3\r\n", "", "400"},
      {"Content-Length: 3\r\nContent-Length: 3\r\n", "", "400"},
      {"Transfer-Encoding: xchunked\r\n", "", "501"},
      {"Content-Length: -1\r\n", "", "400"},
      {"X : y\r\n", "", "400"},
      {"X: y\r\n z\r\n", "", "400"},
      {"X: y\nZ: a\r\n", "", "400"},
  };
  for (const auto& [headers, body, expected] : cases) {
    const std::string text = "POST /a?b=c HTTP/1.1\r\n" + headers + "\r\n";
    ASSERT_EQ(head_size(text + body), text.size());
    RequestHead request;
    BodyReader reader;
    int status = read_head(text, request);
    if (!status) status = reader.begin(request.headers);
    // It may come byte by byte.
    std::string received, found;
    for (size_t at = 0; !status && !reader.complete() && at < body.size();) {
      received += body[at++];
      std::string_view part;
      for (long used; (used = reader.next(received, part)) != 0; received.erase(0, size_t(used))) {
        found += part;
        if (used < 0) status = 400;
        if (used < 0 || reader.complete()) break;
      }
    }
    EXPECT_EQ(status ? std::to_string(status) : found, expected) << headers << body;
  }
}

TEST(Crypto, HashesAsOthersDo) {
  const std::string fox = "The quick brown fox jumps over the lazy dog";
  EXPECT_EQ(to_hex(hash(HashKind::md5, fox)), "9e107d9d372bb6826bd81d3542a419d6");
  EXPECT_EQ(to_hex(hash(HashKind::sha1, fox)), "2fd4e1c67a2d28fced849ee1bb76e7391b93eb12");
  EXPECT_EQ(to_hex(hmac_sha256("key", fox)),
            "f7bc83f430538424b13298e6aa6fb143ef4d59a14946175997479dbc2d1a3cd8");
  EXPECT_EQ(to_hex(stretch("password", "salt", 2)),
            "ae4d0c95af6b46d32d0adff928f06dd02a303f8ef3c251dfd6e2d85a95474c43");
  for (size_t size : {55, 56, 63, 64, 65, 200}) {  // whole, or in pieces
    const std::string text(size, 'x');
    Hash pieces(HashKind::sha256);
    pieces.add(text.substr(0, size / 3));
    pieces.add(text.substr(size / 3));
    EXPECT_EQ(pieces.end(), sha256(text)) << size;
  }
  EXPECT_EQ(from_base64("_-8", Base64::url), "\xff\xef");
  EXPECT_EQ(from_base64("/+8="), "\xff\xef");
  EXPECT_FALSE(from_base64("/+8"));
  EXPECT_FALSE(from_base64("a"));
}

TEST(Tokens, CountOnlyWithTheirSignatureAndInTheirTime) {
  const std::string secret(32, 's');
  const std::pair<std::string, std::string> cases[] = {
      {R"({"role":"a"})", ""},
      {R"({"role":"a","exp":4102444800.5})", ""},
      {R"({"role":"a","exp":1000})", "JWT expired"},
      {R"({"role":"a","exp":"x"})", "Invalid token"},
      {R"({"role":"a","nbf":4102444800})", "JWT not yet valid"},
      {R"([])", "Invalid token"},
  };
  for (const auto& [claims, refusal] : cases)
    EXPECT_EQ(read_token(make_token(claims, secret), secret).refusal, refusal) << claims;
  const std::string token = make_token("{}", secret);
  EXPECT_EQ(read_token(token, secret + "x").refusal, "Invalid token");
  const std::string none =
      to_base64(R"({"alg":"none"})", Base64::url) + "." + to_base64("{}", Base64::url) + ".";
  for (const std::string& bad : {token + "A", token.substr(1), none, std::string("a"), std::string("..")})
    EXPECT_EQ(read_token(bad, secret).refusal, "Invalid token") << bad;
}

TEST(Frames, AreTakenWholeOrNotAtAll) {
  const std::string frame = std::string("\x81\x83\x01\x02\x03\x04", 6) + std::string("`aa");
  frames::Frame found;
  for (size_t size = 0; size < frame.size(); ++size) EXPECT_EQ(frames::read(frame.substr(0, size), found), 0);
  EXPECT_EQ(frames::read(frame + "x", found), long(frame.size()));
  EXPECT_EQ(found.bytes, "acb");
  for (const char* bad : {"\x81\x03", "\xc1\x83", "\x83\x83", "\x09\x83", "\x89\xfe",
                          "\x81\xff\x7f\x7f\x7f\x7f\x7f\x7f\x7f\x7f"})
    EXPECT_LT(frames::read(bad, found), 0);
}

TEST(Mail, HoldsNoCommandsOfOthers) {
  EXPECT_TRUE(is_mail_address("a.b+c@shop.example"));
  for (const char* bad : {"a", "@b", "a@", "a@b\r\nRCPT TO:<c@d>", "a b@c", "a@b@c", "<a@b>", "a@b..c"})
    EXPECT_FALSE(is_mail_address(bad)) << bad;
  const std::string text = write_mail({.sender = "no@shop.example", .sender_name = "Shop\r\nBcc: x@y"},
                                      {.to = "a@b.c", .subject = "Grüße", .text = ".\r\nQUIT"});
  EXPECT_THAT(text, testing::Not(HasSubstr("\nBcc")));
  EXPECT_THAT(text, HasSubstr("Subject: =?UTF-8?B?" + to_base64("Grüße") + "?="));
  EXPECT_THAT(text, testing::Not(HasSubstr("QUIT")));
}

}  // namespace
}  // namespace kivo::guests
