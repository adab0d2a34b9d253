/*
 * Answers DNS queries over UDP on loopback. The first dns_port() binds a socket and leaves a
 * detached thread receiving on it; each query accepted gets a further thread, where answer_dns()
 * checks the message, has the name looked up and builds the reply. These threads share the socket,
 * and its reference count also limits how many queries are handled at once.
 */
#include "runtime/host/dns.h"

#include <sys/socket.h>

#include <array>
#include <cerrno>
#include <memory>

#include "common/error.h"
#include "common/fd.h"
#include "common/text.h"
#include "common/thread.h"

namespace kivo::host {
namespace {

// The format of messages is RFC 1035's: numbers of two bytes, the higher one first.
constexpr size_t header_size = 12, most_query = 1500, most_reply = 512, most_name = 255, most_label = 63;
constexpr uint16_t is_reply = 0x8000, opcode = 0x7800, recursion_desired = 0x0100,
                   recursion_available = 0x0080;
constexpr uint16_t ipv4_type = 1, ipv6_type = 28, internet = 1;
enum Code : uint16_t {
  no_error = 0,
  malformed = 1,
  server_failure = 2,
  no_such_name = 3,
  not_implemented = 4
};

// The casts keep bytes of 0x80 and more from being extended with sign bits. Callers make sure that
// `at` + 1 lies inside the message.
uint16_t number(std::string_view message, size_t at) {
  return uint16_t(uint8_t(message[at]) << 8 | uint8_t(message[at + 1]));
}
std::string bytes(uint16_t number) { return {char(number >> 8), char(number)}; }

struct Question {
  std::string name;
  uint16_t type, network;
  // A view into the message, which must outlive the question.
  std::string_view text;  // as it came
};

std::optional<Question> read_question(std::string_view message) {
  Question question;
  size_t at = header_size;
  // A first label of three bytes moves `at` from 12 to 16. A zero length ends the loop; so does a
  // message that stops early, which then fails the size check after it.
  for (size_t label; at < message.size() && (label = uint8_t(message[at])); at += 1 + label) {
    // Compression pointers begin with a byte of 0xc0 or more, so the limit of 63 refuses them as
    // well.
    if (label > most_label || at + 1 + label > message.size()) return {};
    if (at != header_size) question.name += '.';
    question.name += message.substr(at + 1, label);
  }
  ++at;  // past the empty label
  // The limit of 255 includes the length bytes and the final zero. Type and network need four
  // bytes more.
  if (at - header_size > most_name || at + 4 > message.size()) return {};
  question.type = number(message, at);
  question.network = number(message, at + 2);
  question.text = message.substr(header_size, at + 4 - header_size);
  return question;
}

// Those of the question's type. A name that is an address itself needs no lookup.
Lookup find_addresses(const Question& question,
                      const std::function<Lookup(const std::string&, int)>& look_up) {
  const bool ipv4 = question.type == ipv4_type;
  auto literal = Address::parse_host(question.name);
  if (!literal) return look_up(question.name, ipv4 ? AF_INET : AF_INET6);
  if (literal->is_v4() != ipv4) return {Lookup::no_such_name, {}};
  return {Lookup::found, {*literal}};
}

std::string_view address_bytes(const Address& address) {
  if (address.is_v4())
    return {reinterpret_cast<const char*>(&address.v4.sin_addr), sizeof address.v4.sin_addr};
  return {reinterpret_cast<const char*>(&address.v6.sin6_addr), sizeof address.v6.sin6_addr};
}

}  // namespace

std::optional<std::string> answer_dns(std::string_view message,
                                      const std::function<Lookup(const std::string&, int)>& look_up) {
  if (message.size() < header_size) return {};
  const uint16_t flags = number(message, 2);
  if (flags & is_reply) return {};

  auto reply = [&](Code code, std::string_view question = {}, uint16_t count = 0,
                   std::string_view answers = {}) {
    // The query's id and recursion bit come back to the client. Errors found before the question
    // is read pass none, which makes the question count 0.
    std::string made(message.substr(0, 2));
    made += bytes(is_reply | (flags & recursion_desired) | recursion_available | code);
    made += bytes(!question.empty()) + bytes(count) + bytes(0) + bytes(0);
    return made.append(question).append(answers);
  };

  if (flags & opcode) return reply(not_implemented);
  if (number(message, 4) != 1) return reply(malformed);
  auto question = read_question(message);
  if (!question) return reply(malformed);
  const auto& [name, type, network, text] = *question;
  if (network != internet || (type != ipv4_type && type != ipv6_type)) return reply(not_implemented, text);
  if (!is_utf8(name) || name.find('\0') != name.npos) return reply(malformed, text);
  if (name.empty()) return reply(no_such_name, text);

  const Lookup found = find_addresses(*question, look_up);
  if (found.result == Lookup::no_such_name) return reply(no_such_name, text);
  if (found.result != Lookup::found) return reply(server_failure, text);
  std::string answers;
  uint16_t count = 0;
  for (const Address& address : found.addresses) {
    if (address.is_v4() != (type == ipv4_type)) continue;
    // IPv4 addresses in IPv6 form are left out. If nothing else was found, the reply is a success
    // without answers.
    if (address.is_v6() && IN6_IS_ADDR_V4MAPPED(&address.v6.sin6_addr)) continue;
    std::string_view data = address_bytes(address);
    // The two top bits mark a pointer, the others give offset 12, where the question's name
    // begins: 0xc00c.
    constexpr uint16_t name_of_question = 0xc000 | header_size;
    std::string answer = bytes(name_of_question) + bytes(type) + bytes(internet) + bytes(0) +
                         bytes(0) +  // no caching
                         bytes(uint16_t(data.size()));
    // Only whole answers go in. With 18 bytes of question and 16 for each IPv4 answer, 30 fit: 12
    // + 18 + 480 = 510.
    if (header_size + text.size() + answers.size() + answer.size() + data.size() > most_reply) break;
    answers.append(answer).append(data);
    ++count;
  }
  return reply(no_error, text, count, answers);
}

namespace {

// Receives queries until the socket fails, and answers each on a thread of its own.
void serve(const std::shared_ptr<const Fd>& socket) {
  constexpr size_t stack = 256 << 10;
  constexpr long most_at_once = 100;  // any program of the machine may ask
  std::array<char, most_query> buffer;
  for (;;) {
    Address sender;
    socklen_t length = sizeof sender.v6;
    ssize_t size = recvfrom(socket->get(), buffer.data(), buffer.size(), 0, &sender.any, &length);
    if (size < 0 && (errno == EINTR || errno == ECONNRESET)) continue;
    if (size < 0) return;
    // The receiving thread's own reference counts too. Beyond the limit a query is dropped without
    // a reply.
    if (socket.use_count() > most_at_once) continue;  // each answer in progress holds it
    try {
      // Query and sender are copied, since the buffer is reused for the next query; the captured
      // socket stays open until the reply is sent.
      Thread(
          "kivo-dns-query",
          [socket, sender, query = std::string(buffer.data(), size_t(size))] {
            if (auto reply = answer_dns(query, look_up))
              sendto(socket->get(), reply->data(), reply->size(), MSG_NOSIGNAL, &sender.any, sender.size());
          },
          stack)
          .detach();
    } catch (const Error&) {  // the client asks again
    }
  }
}

uint16_t start() {
  auto socket = std::make_shared<const Fd>(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  Address address = Address::loopback(0);
  socklen_t length = sizeof address.v6;
  // The socket is checked before it is used; getsockname() then puts the port the system chose
  // into `address`.
  if (!*socket || bind(socket->get(), &address.any, address.size()) ||
      getsockname(socket->get(), &address.any, &length))
    throw Error::system("cannot start the name server of guests");
  Thread("kivo-dns", [socket] { serve(socket); }).detach();
  return address.port();
}

}  // namespace

uint16_t dns_port() {
  // Initialized once, while other callers wait. The error is kept rather than thrown from the
  // constructor, as a throw there would leave the object uninitialized and make the next call try
  // again.
  static const struct Started {
    uint16_t port = 0;
    std::optional<Error> failure;
    Started() {
      try {
        port = start();
      } catch (const Error& error) {
        failure = error;
      }
    }
  } started;
  if (started.failure) throw *started.failure;
  return started.port;
}

}  // namespace kivo::host
