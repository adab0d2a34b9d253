/*
 * Signs in to PostgreSQL and speaks its wire protocol over a socket, as coroutines.
 * Session::open() connects, either to the loopback address or by reach() to a named host under
 * TLS, and sign_in() then answers what the server asks for until it is ready. Afterwards begin()
 * or begin_single() sends statements, and the answers are taken by calling arrived() and, whenever
 * it has nothing, read(). These two share one buffer, where begin_ and end_ enclose what has come
 * in but isn't used yet. What the server refuses becomes a DatabaseError with the fields it sent.
 */
#include "clerk/database.h"

#include <netinet/tcp.h>

#include <algorithm>
#include <boost/asio/read.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <boost/endian/conversion.hpp>
#include <cstring>

#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/crypto.h"
#include "common/numbers.h"
#include "common/scram.h"
#include "common/text.h"

namespace kivo::clerk {
namespace asio = boost::asio;
using namespace std::string_view_literals;
namespace {

// The head is one byte for the type and four for the length. The other is the limit, 1 MiB, where
// no large answers are expected.
constexpr std::size_t head = 5, largest_notice = 1 << 20;

// Reads four bytes, most significant first; the caller makes sure that they are there.
std::uint32_t number_at(const char* place) {
  return boost::endian::load_big_u32(reinterpret_cast<const unsigned char*>(place));
}

std::string number(std::size_t value) {
  std::string bytes(4, '\0');
  boost::endian::store_big_u32(reinterpret_cast<unsigned char*>(bytes.data()), std::uint32_t(value));
  return bytes;
}

// One message of the protocol: its type, its length, its content.
std::string message(char type, std::initializer_list<std::string_view> parts) {
  // The length counts its own four bytes but not the type: message('S', {}) is five bytes long and
  // says 4.
  std::size_t size = 4;
  for (const std::string_view part : parts) size += part.size();
  std::string text = type + number(size);
  text.reserve(1 + size);
  for (const std::string_view part : parts) text += part;
  return text;
}

// Slow on purpose, and the same for each session.
const std::string& stretched(const std::string& password, const std::string& salt, int rounds) {
  static std::map<std::string, std::string> keys;
  // Cleared before the new key goes in, so the returned reference holds until a later call clears
  // the map.
  if (keys.size() > 16) keys.clear();
  // All that the result depends on. Neither the number nor the hex digits contain a space, so two
  // different sets can't give the same key.
  std::string& key = keys[std::to_string(rounds) + ' ' + crypto::to_hex(salt) + ' ' + password];
  if (key.empty()) key = scram::stretch(password, salt, rounds);
  return key;
}

std::string md5(std::string_view text) {
  std::string digest(16, '\0');
  ::EVP_Digest(text.data(), text.size(), reinterpret_cast<unsigned char*>(digest.data()), nullptr,
               ::EVP_md5(), nullptr);
  return crypto::to_hex(digest);
}

// The first bytes, as far as they are whole characters.
std::string_view beginning(std::string_view text, std::size_t size) {
  // Goes back from the limit to where a character starts: of "aé", which has three bytes, a limit
  // of 2 leaves "a".
  if (text.size() <= size) return text;
  while (size > 0 && !starts_character(text, size)) size--;
  return text.substr(0, size);
}

// Some of our own codes mean something to those who are told: no database may speak for us.
std::string code_in(const DatabaseError::Fields& fields) {
  // Only five digits or capitals pass, as in 42P01. A code like our own "too_large" would come out
  // as XX000 if a database sent it.
  const auto code = fields.find('C');
  const bool is_code = code != fields.end() && code->second.size() == 5 &&
                       std::all_of(code->second.begin(), code->second.end(),
                                   [](char c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z'); });
  return is_code ? code->second : "XX000";
}

}  // namespace

DatabaseError::DatabaseError(Fields fields)
    : Error(fields.contains('M') ? fields['M'] : "The database refused the statement", code_in(fields)),
      fields_(std::move(fields)) {}

std::string DatabaseError::field(char letter) const {
  const auto found = fields_.find(letter);
  return found == fields_.end() ? "" : found->second;
}

// After anything graver than ERROR the server closes the connection, and no further message is to
// be waited for. Without the field, the session counts as going on.
bool DatabaseError::ends_session() const {
  return fields_.contains('V') && field('V') != "ERROR";  // which is never translated
}

// ------------------------------------------------------------------------------------------ Signing in

struct Session::Tls {
  Tls(asio::ip::tcp::socket& socket, const Account& account) : stream(socket, context) {
    context.load_verify_file(account.root_certificate);
    // The handshake fails unless the certificate leads to the account's root and is made out for
    // its host. The name is also sent along, for servers that choose their certificate by it.
    stream.set_verify_mode(asio::ssl::verify_peer);
    stream.set_verify_callback(asio::ssl::host_name_verification(account.host));
    SSL_set_tlsext_host_name(stream.native_handle(), account.host.c_str());
  }

  // Must stay above the stream, which is built from it: members are set up in this order, whatever
  // the constructor lists.
  asio::ssl::context context{asio::ssl::context::tls_client};
  asio::ssl::stream<asio::ip::tcp::socket&> stream;
};

Session::Session(const Executor& executor) : socket_(executor) {}
// Defined here, where Tls is complete, as destroying tls_ needs its definition.
Session::~Session() = default;

// Each of the server's addresses has its turn, and a network that has gone is noticed.
Task<> Session::reach(const Account& account) {
  using namespace std::chrono_literals;
  asio::ip::tcp::resolver resolver(socket_.get_executor());
  std::optional<Error> failure;
  for (const auto& found :
       co_await resolver.async_resolve(account.host, std::to_string(account.port), asio::use_awaitable)) {
    // A new socket for each address, since the last one may be left half connected. Each attempt
    // has 20 seconds of its own, and if all fail, the last failure is reported.
    socket_ = asio::ip::tcp::socket(socket_.get_executor());
    const auto connect = [&]() -> Task<> { co_await socket_.async_connect(found, asio::use_awaitable); };
    failure = co_await outcome(at_most(20s, connect()));
    if (!failure) break;
  }
  if (failure) throw *failure;
  socket_.set_option(asio::socket_base::keep_alive(true));
  // After 10 seconds of silence the system asks the other side every 5 seconds. The last value is
  // in milliseconds: data that was sent and stays unacknowledged for 20 seconds ends the
  // connection.
  for (const auto& [option, value] :
       {std::pair(TCP_KEEPIDLE, 10), {TCP_KEEPINTVL, 5}, {TCP_KEEPCNT, 3}, {TCP_USER_TIMEOUT, 20'000}})
    ::setsockopt(socket_.native_handle(), IPPROTO_TCP, option, &value, sizeof value);

  constexpr std::size_t wants_tls = 80'877'103;
  // Has no type, just its length of eight bytes and the number. It goes first, so that user and
  // password are sent only under TLS.
  co_await write(number(8) + number(wants_tls));
  char answer = 0;
  // Reads exactly one byte and not into buffer_, so nothing that came unencrypted can later be
  // taken for a message.
  co_await asio::async_read(socket_, asio::buffer(&answer, 1), asio::use_awaitable);
  if (answer != 'S') throw Error("The database doesn't speak TLS");
  auto tls = std::make_unique<Tls>(socket_, account);
  co_await tls->stream.async_handshake(asio::ssl::stream_base::client, asio::use_awaitable);
  // Set only after the handshake, as write() and read() go by it.
  tls_ = std::move(tls);
}

Task<std::unique_ptr<Session>> Session::open(Account account) {
  std::optional<std::unique_ptr<Session>> session;
  if (account.user == "postgres" && account.host.empty()) {
    // A trigger that fails or takes its time at each sign-in, or a library that isn't there, must not shut
    // the owner out.
    Account owner = account;
    // A server that doesn't know one of these settings refuses the sign-in; the attempt without
    // them follows then.
    owner.settings += " -c event_triggers=off -c session_preload_libraries=";
    co_await outcome(store(connect(std::move(owner)), session));
  }
  // For everybody else, and for the owner if the first attempt failed, whose error is dropped in
  // favour of this one's.
  if (!session) co_return co_await connect(std::move(account));
  co_await (*session)->execute("set event_triggers = on");  // for what it does, they count
  co_return std::move(*session);
}

// Takes the account by value: it lives in this coroutine while reach() and sign_in() refer to it.
Task<std::unique_ptr<Session>> Session::connect(Account account) {
  std::unique_ptr<Session> session(new Session(co_await asio::this_coro::executor));
  if (account.host.empty())
    co_await session->socket_.async_connect({asio::ip::address_v4::loopback(), account.port},
                                            asio::use_awaitable);
  else
    co_await session->reach(account);
  // Messages are small and wait for an answer, so they shouldn't be held back to be sent together.
  session->socket_.set_option(asio::ip::tcp::no_delay(true));
  co_await session->sign_in(account);
  co_return session;
}

Task<> Session::sign_in(const Account& account) {
  // 3 << 16 puts the major version into the upper two bytes, the minor version 0 into the lower.
  std::string wishes = number(3 << 16);  // the protocol's version
  for (const auto& [name, value] :
       std::initializer_list<std::pair<const char*, std::string>>{{"user", account.user},
                                                                  {"database", "postgres"},
                                                                  {"application_name", account.program},
                                                                  {"client_encoding", "UTF8"},
                                                                  {"options", account.settings}})
    if (!value.empty()) wishes.append(name).append(1, '\0').append(value).append(1, '\0');
  // An empty name ends the list. This first message has no type either, so message() can't build
  // it.
  wishes += '\0';
  co_await write(number(4 + wishes.size()) + wishes);
  while (true) {
    const Message message = co_await next();
    // Asked before the length, because the content of this one is a single byte. Shorter ones are
    // skipped below, as number_at() needs four.
    if (message.type == 'Z') co_return;
    if (message.content.size() < 4) continue;
    if (message.type == 'K') process_id_ = int(number_at(message.content.data()));
    if (message.type != 'R') continue;
    constexpr std::uint32_t accepted = 0, plain = 3, hashed = 5, scram = 10;
    const std::uint32_t wish = number_at(message.content.data());
    if (wish == scram)
      co_await prove(account.password);
    else if (wish == plain && tls_)
      co_await write(kivo::clerk::message('p', {account.password, "\0"sv}));
    else if (wish == hashed && tls_)
      co_await write(kivo::clerk::message(
          'p', {"md5", md5(md5(account.password + account.user) + std::string(message.content.substr(4))),
                "\0"sv}));
    else if (wish != accepted)
      throw Error("The database asks for another way to sign in than scram-sha-256");
  }
}

Task<> Session::prove(const std::string& password) {
  // Takes the next message, which must be the given step of the exchange, and gives its content
  // without the step's number.
  const auto answer = [this](std::uint32_t kind) -> Task<std::string> {
    const Message message = co_await next();
    if (message.type != 'R' || message.content.size() < 4 || number_at(message.content.data()) != kind)
      throw Error("The database's way to sign in makes no sense");
    co_return std::string(message.content.substr(4));
  };
  // 18 bytes make 24 characters without padding. Base64 has no comma, which separates the
  // attributes here.
  const std::string nonce = crypto::to_base64(crypto::random_bytes(18)), first = "n=,r=" + nonce,
                    hello = "n,," + first;
  co_await write(message('p', {"SCRAM-SHA-256\0"sv, number(hello.size()), hello}));

  constexpr int most_rounds = 1'000'000;  // usual are 4096
  const std::string challenge = co_await answer(11), both(scram::attribute(challenge, 'r'));
  const auto salt = crypto::from_base64(scram::attribute(challenge, 's'));
  const auto rounds = read_number<int>(scram::attribute(challenge, 'i'));
  // The server must continue our nonce with something of its own; a repeated or foreign one would
  // make the proof worthless.
  if (!both.starts_with(nonce) || both.size() == nonce.size() || !salt || !rounds || *rounds < 1)
    throw Error("The database's way to sign in makes no sense");
  // The server picks this number and we do the work, so it is limited before stretched() begins.
  if (*rounds > most_rounds)
    throw Error("The database wants the password to be hashed " + std::to_string(*rounds) +
                " times, which takes too long");

  const std::string last = "c=biws,r=" + both;
  // Both sides sign the same text: our first message, the server's challenge and our last one
  // without the proof.
  const auto proofs = scram::prove(stretched(password, *salt, *rounds), first + ',' + challenge + ',' + last);
  co_await write(message('p', {last, ",p=", crypto::to_base64(proofs.client)}));
  const std::string proof = co_await answer(12);
  // The server has to show that it knows the password's keys, too; otherwise the session isn't
  // used.
  if (!crypto::equal_secrets(scram::attribute(proof, 'v'), crypto::to_base64(proofs.server)))
    throw Error("The database doesn't know the password");
}

// While signing in, where the database refuses by an error and nothing is long.
Task<Session::Message> Session::next() {
  while (true) {
    const auto message = arrived();
    if (!message) {
      co_await read(largest_notice);
      continue;
    }
    if (message->type == 'E') throw error(*message);
    co_return *message;
  }
}

// Opens a session of its own for this, and the server waits up to 2000 milliseconds for the
// process to end.
Task<> Session::end_process(Account owner, int process_id) {
  const auto session = co_await open(std::move(owner));
  co_await session->execute("select pg_catalog.pg_terminate_backend(" + std::to_string(process_id) +
                            ", 2000)");
}

// ---------------------------------------------------------------------------------- Texts and messages

Task<> Session::write(std::string bytes) {
  if (tls_)
    co_await asio::async_write(tls_->stream, asio::buffer(bytes), asio::use_awaitable);
  else
    co_await asio::async_write(socket_, asio::buffer(bytes), asio::use_awaitable);
}

// May hold several statements, divided by semicolons.
Task<> Session::begin(std::string_view text) { co_await write(message('Q', {text, "\0"sv})); }

// This way the server accepts one statement only. All five messages go out in one write, and the
// last makes it report that it is ready, even after an error. In the second, two zeros are empty
// names and the other six are three counts of 0.
Task<> Session::begin_single(std::string_view statement) {
  co_await write(message('P', {"\0"sv, statement, "\0\0\0"sv}) +  // parse, without parameters
                 message('B', {"\0\0\0\0\0\0\0\0"sv}) +           // bind; all results as texts
                 message('D', {"P\0"sv}) + message('E', {"\0\0\0\0\0"sv}) + message('S', {}));
}

// Of the message that has begun to arrive, head included; 0 while even that isn't there.
std::size_t Session::next_size() const {
  return end_ - begin_ < head ? 0 : 1 + std::size_t(number_at(&buffer_[begin_ + 1]));
}

// The content points into buffer_ and is valid only until the next read(), which moves what is
// there.
std::optional<Session::Message> Session::arrived() {
  const std::size_t size = next_size();
  if (size == 0 || end_ - begin_ < size) return std::nullopt;
  // A length below 4 wouldn't even cover itself.
  if (size < head) throw Error("The database's answer makes no sense");
  const char* start = &buffer_[begin_];
  begin_ += size;
  return Message{*start, {start + head, size - head}};
}

// Waits for some more bytes, not for a whole message. To be called after arrived() had nothing, or
// the buffer may have no room left. The limit counts the content without the head and is checked
// before the buffer grows.
Task<> Session::read(std::size_t limit) {
  const std::size_t size = next_size();
  if (size > limit + head) throw Error("The database's answer is too large", "too_large");
  // Moves the unused rest to the front: with begin_ at 100 and end_ at 130, they are 0 and 30
  // afterwards.
  std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
  end_ -= std::exchange(begin_, 0);
  if (buffer_.size() < size) buffer_.resize(size);
  const auto room = asio::buffer(&buffer_[end_], buffer_.size() - end_);
  try {
    end_ += tls_ ? co_await tls_->stream.async_read_some(room, asio::use_awaitable)
                 : co_await socket_.async_read_some(room, asio::use_awaitable);
  } catch (const boost::system::system_error& error) {
    // Our own side has cancelled the reading, so the database isn't to blame.
    if (error.code() == asio::error::operation_aborted) throw;
    throw Error::because("The database closed the connection; the project may have stopped");
  }
}

DatabaseError Session::error(const Message& message) {
  constexpr std::size_t longest = 10'000;
  DatabaseError::Fields fields;
  // Each field is a letter, its text and a zero, and one more zero ends the list: "C42P01" gives
  // 42P01 under C. A text without its zero reaches to the end of the message.
  for (std::string_view rest = message.content; !rest.empty() && rest.front() != '\0';) {
    const std::size_t end = std::min(rest.find('\0'), rest.size());
    fields[rest.front()] = beginning(rest.substr(1, end - 1), longest);
    rest.remove_prefix(std::min(rest.size(), end + 1));
  }
  return DatabaseError(std::move(fields));
}

// Runs the text and drops whatever rows come back. An error is kept until the server is ready
// again, so that the next statement doesn't meet leftovers of this one; only if it ends the
// session is it thrown at once.
Task<> Session::execute(std::string text) {
  co_await begin(text);
  for (std::optional<DatabaseError> refusal;;) {
    const auto answer = arrived();
    if (!answer) {
      co_await read(largest_notice);
      continue;
    }
    if (answer->type == 'E') refusal = error(*answer);
    if (refusal && (answer->type == 'Z' || refusal->ends_session())) throw *refusal;
    if (answer->type == 'Z') co_return;
  }
}

}  // namespace kivo::clerk
