/*
 * Checks answer_dns() byte for byte on messages put together by hand, with known_names() in place
 * of the machine's resolver, and then the running server through a real UDP socket. The helpers
 * build the pieces of a message: header() comes first, then question() around a name(). They check
 * nothing, so broken messages can be built with them too.
 */
#include "runtime/host/dns.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>

#include "common/fd.h"

namespace kivo::host {
namespace {

using std::string;

string word(int number) { return {char(number >> 8), char(number)}; }
// Twelve bytes: an id of two characters, the flags, the question count, and zeros for the other
// three counts.
string header(const char* id, int flags, int questions = 1) {
  return id + word(flags) + word(questions) + string(6, '\0');
}
// {"six"} becomes a 3, the three letters and a zero; an empty list gives the zero alone, which is
// the root.
string name(std::initializer_list<string> labels) {
  string made;
  for (const string& label : labels) made += char(label.size()) + label;
  return made + '\0';
}
string question(const string& name, int type, int network = 1) { return name + word(type) + word(network); }

// `reply` combines the reply bit 0x8000 with 0x80 for available recursion; the cases add the
// result code in the low bits.
constexpr int a = 1, mx = 15, aaaa = 28, reply = 0x8080, wants_recursion = 0x100;

Lookup known_names(const string& name, int family) {
  if (name == "later") return {Lookup::try_again, {}};
  // Forty addresses are more than one reply can hold.
  if (name == "many.example" && family == AF_INET)
    return {Lookup::found, std::vector(40, *Address::parse_host("10.0.0.1"))};
  if (name == "mapped" && family == AF_INET6)
    return {Lookup::found, {*Address::parse_host("::ffff:10.0.0.1")}};
  if (name == "six" && family == AF_INET6) return {Lookup::found, {*Address::parse_host("fd00::6")}};
  return {Lookup::no_such_name, {}};
}

// What comes back for a question, after the header's first two bytes.
struct Case {
  const char* what;
  string query;
  int flags;
  // The three counts after the question count are part of this, then the question and the answers.
  string rest;
};

TEST(Dns, AnswersQueries) {
  const string six = question(name({"six"}), aaaa), long_label(64, 'x'), most(63, 'x');
  // Four labels of 63 make 4 * 64 + 1 = 257 bytes, over the limit of 255. With 61 in the last one
  // it is 3 * 64 + 62 + 1 = 255, which just passes.
  const string too_long = name({most, most, most, most}), longest = name({most, most, most, string(61, 'x')});
  // The four counts of a reply. `none` is for messages refused before their question was read,
  // `asked` for a question that comes back without answers.
  const string none = word(0) + word(0) + word(0) + word(0), asked = word(1) + word(0) + word(0) + word(0);
  const string one = word(1) + word(1) + word(0) + word(0);
  auto answer = [](int type, const string& data) {
    // The name is a pointer to offset 12, where the question starts; the two zero words are the
    // time to live.
    return "\xc0\x0c" + word(type) + word(1) + word(0) + word(0) + word(int(data.size())) + data;
  };
  // Bytes after the question, such as "ignored", neither disturb the answer nor come back. In
  // "another operation" 0x2800 sets only bits of the opcode, and "a cut label" promises nine bytes
  // but has three.
  const Case cases[] = {
      {"an address", header("ab", wants_recursion) + six + "ignored", reply | wants_recursion,
       one + six + answer(aaaa, string("\xfd", 1) + string(14, '\0') + '\6')},
      {"a literal", header("ab", 0) + question(name({"10", "0", "0", "9"}), a), reply,
       one + question(name({"10", "0", "0", "9"}), a) + answer(a, string("\x0a\0\0\x09", 4))},
      {"a literal of the other family", header("ab", 0) + question(name({"10", "0", "0", "9"}), aaaa),
       reply | 3, asked + question(name({"10", "0", "0", "9"}), aaaa)},
      {"mapped addresses only", header("ab", 0) + question(name({"mapped"}), aaaa), reply,
       asked + question(name({"mapped"}), aaaa)},
      {"an unknown name", header("ab", 0) + question(longest, a), reply | 3, asked + question(longest, a)},
      {"the root", header("ab", 0) + question(name({}), a), reply | 3, asked + question(name({}), a)},
      {"a resolver in trouble", header("ab", 0) + question(name({"later"}), a), reply | 2,
       asked + question(name({"later"}), a)},
      {"a mail server", header("ab", 0) + question(name({"six"}), mx), reply | 4,
       asked + question(name({"six"}), mx)},
      {"another network", header("ab", 0) + question(name({"six"}), a, 3), reply | 4,
       asked + question(name({"six"}), a, 3)},
      {"a name that is no text", header("ab", 0) + question(name({"\xff"}), a), reply | 1,
       asked + question(name({"\xff"}), a)},
      {"another operation", header("ab", 0x2800) + six, reply | 4, none},
      {"two questions", header("ab", 0, 2) + six + six, reply | 1, none},
      {"a pointer in the name", header("ab", 0) + "\xc0\x0c" + word(a) + word(1), reply | 1, none},
      {"a long label", header("ab", 0) + question(name({long_label}), a), reply | 1, none},
      {"a long name", header("ab", 0) + question(too_long, a), reply | 1, none},
      {"a cut label", header("ab", 0) + "\x09" + "abc", reply | 1, none},
      {"a cut question", header("ab", 0) + name({"six"}) + word(a), reply | 1, none},
  };
  for (const Case& one : cases)
    EXPECT_EQ(answer_dns(one.query, known_names), "ab" + word(one.flags) + one.rest) << one.what;

  EXPECT_FALSE(answer_dns(string(11, '\0'), known_names)) << "shorter than a header";
  EXPECT_FALSE(answer_dns(header("ab", 0x8000) + six, known_names)) << "a reply";

  // The question takes 14 bytes of name and 4 of type and network. A 31st answer of 16 bytes would
  // make 526, so 30 of the 40 go in.
  auto many = answer_dns(header("ab", 0) + question(name({"many", "example"}), a), known_names);
  EXPECT_EQ(many->size(), 12 + 18 + 16 * 30) << "as much as fits into 512 bytes";
  EXPECT_EQ(many->substr(6, 2), word(30));
}

TEST(Dns, ServesOnLoopback) {
  Fd client(socket(AF_INET, SOCK_DGRAM, 0));
  Address server = Address::loopback(dns_port());
  // A second call must give the same port, not start another server.
  ASSERT_EQ(dns_port(), server.port());
  ASSERT_EQ(connect(client.get(), &server.any, server.size()), 0);
  const string asked = question(name({"localhost"}), a);
  // "no query" has eight bytes, fewer than a header, and gets no reply. The first datagram
  // received must therefore answer "xy", which also shows that the server went on after the bad
  // one.
  for (const string& query : {string("no query"), header("xy", 0) + asked})
    ASSERT_EQ(send(client.get(), query.data(), query.size(), 0), ssize_t(query.size()));
  char reply[512];
  ssize_t size = recv(client.get(), reply, sizeof reply, 0);
  ASSERT_GT(size, 0);
  string got(reply, size_t(size));
  EXPECT_EQ(got.substr(0, 2), "xy");
  EXPECT_EQ(got.substr(got.size() - 4), string("\x7f\0\0\1", 4));
}

}  // namespace
}  // namespace kivo::host
