#include "runtime/proxy/sql_port.h"

#include <array>
#include <boost/asio/buffer.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <boost/endian/conversion.hpp>
#include <list>
#include <map>
#include <string>
#include <vector>

#include "common/async/loops.h"
#include "common/async/outcome.h"
#include "common/async/permits.h"
#include "common/error.h"
#include "common/http/message.h"
#include "common/http/owner.h"
#include "common/process.h"
#include "runtime/services/say.h"

namespace kivo::proxy {

namespace asio = boost::asio;
using asio::ip::tcp;
using namespace std::chrono_literals;
using namespace asio::experimental::awaitable_operators;

class DatabaseTls : public asio::ssl::context {
 public:
  DatabaseTls() : context(asio::ssl::context::tls_server) {
    set_options(default_workarounds | no_sslv2 | no_sslv3 | no_tlsv1 | no_tlsv1_1);
  }
};

namespace {

using TlsStream = asio::ssl::stream<tcp::socket&>;

// What a client may say first, in place of a protocol version.
enum Request : uint32_t { Cancel = 80877102, Tls = 80877103, Gss = 80877104 };

constexpr uint32_t longest_start = 10'000;  // bytes, as in PostgreSQL
constexpr auto start_limit = 60s, sign_in_wait = 5s;

// The client's first message that isn't about encryption, as it came.
struct Start {
  uint32_t request;
  std::vector<char> message;
};

template <class Stream>
Task<Start> read_start(Stream& client) {
  std::vector<char> message(8);
  co_await asio::async_read(client, asio::buffer(message), asio::use_awaitable);
  const auto* bytes = reinterpret_cast<const unsigned char*>(message.data());
  const uint32_t size = boost::endian::load_big_u32(bytes), request = boost::endian::load_big_u32(bytes + 4);
  if (size < 8 || size > longest_start) throw Error("not a PostgreSQL client");
  message.resize(size);
  co_await asio::async_read(client, asio::buffer(message) + 8, asio::use_awaitable);
  co_return Start{request, std::move(message)};
}

// Adds them behind the client's own, and so in place of these. Another zero byte ends the message.
void add(const SessionSettings& settings, std::vector<char>& start) {
  std::string fields;
  for (const auto& [name, value] : settings) fields += name + '\0' + value + '\0';
  start.insert(start.end() - 1, fields.begin(), fields.end());
  boost::endian::store_big_u32(reinterpret_cast<unsigned char*>(start.data()), start.size());
}

template <class Stream>
Task<> refuse(Stream& client, const std::string& code, const std::string& reason) {
  std::string fields = "SFATAL";
  fields += '\0';
  fields += "VFATAL";
  fields += '\0';
  fields += 'C' + code + '\0' + 'M' + reason + '\0' + '\0';
  std::string message = "E....";
  boost::endian::store_big_u32(reinterpret_cast<unsigned char*>(&message[1]), fields.size() + 4);
  message += fields;
  co_await asio::async_write(client, asio::buffer(message), asio::use_awaitable);
}

template <class Stream>
Task<> send(Stream& to, asio::const_buffer part, boost::system::error_code& error) {
  co_await asio::async_write(to, part, asio::redirect_error(asio::use_awaitable, error));
}

// What a socket takes at once doesn't have to wait for the event loop.
bool send_now(tcp::socket& to, asio::const_buffer& part, boost::system::error_code& error) {
  part += to.write_some(part, error);
  if (error == asio::error::would_block) error.clear();
  return part.size() == 0 || error;
}
template <class Stream>
bool send_now(Stream&, asio::const_buffer&, boost::system::error_code&) {
  return false;
}

// Passes on what comes, until the sender ends or either side fails.
template <class From, class To>
Task<> pass_on(From& from, To& to) {
  std::array<char, 16 * 1024> part;
  boost::system::error_code error;
  while (true) {
    const size_t size =
        co_await from.async_read_some(asio::buffer(part), asio::redirect_error(asio::use_awaitable, error));
    if (error) co_return;
    asio::const_buffer rest = asio::buffer(part, size);
    if (!send_now(to, rest, error)) co_await send(to, rest, error);
    if (error) co_return;
  }
}

// The same towards the server, which then ends the session. So this lasts until it is aborted.
template <class Stream>
Task<> pass_to_server(Stream& client, tcp::socket& server) {
  co_await pass_on(client, server);
  boost::system::error_code gone;
  server.shutdown(tcp::socket::shutdown_send, gone);
  asio::steady_timer never(server.get_executor(), asio::steady_timer::time_point::max());
  co_await never.async_wait(asio::use_awaitable);
}

// Whether the server has let a client in, by all that it said to him.
bool has_let_in(std::string_view said) {
  constexpr size_t head = 5, with_kind = 9;  // a letter and the size, then the kind of sign-in
  while (said.size() >= with_kind) {
    if (said[0] == 'R' && said.substr(head, 4) == std::string_view("\0\0\0\0", 4)) return true;
    const size_t size =
        1 + size_t(boost::endian::load_big_u32(reinterpret_cast<const unsigned char*>(said.data()) + 1));
    said.remove_prefix(std::min(size, said.size()));
  }
  return false;
}

// Passes on what the server says until it has let the client in. False if it doesn't.
template <class Stream>
Task<bool> pass_sign_in(tcp::socket& server, Stream& client) {
  std::array<char, 1024> part;
  std::string said;
  boost::system::error_code error;
  while (!has_let_in(said)) {
    const size_t size =
        co_await server.async_read_some(asio::buffer(part), asio::redirect_error(asio::use_awaitable, error));
    if (!error) co_await send(client, asio::buffer(part, size), error);
    if (error || said.append(part.data(), size).size() > longest_start) co_return false;
  }
  co_return true;
}

Task<tcp::socket> connect(unsigned short port) {
  tcp::socket server(co_await asio::this_coro::executor);
  co_await server.async_connect({asio::ip::address_v4::loopback(), port}, asio::use_awaitable);
  server.set_option(tcp::no_delay(true));
  server.non_blocking(true);
  co_return server;
}

// Clients that haven't told what they want yet, or wait to sign in, the oldest first.
class Silent {
 public:
  // The place of one of them, as long as that lasts.
  class Place {
   public:
    Place(Silent& all, tcp::socket& client) : all_(all.clients_), place_(all_.insert(all_.end(), &client)) {}
    ~Place() { all_.erase(place_); }

   private:
    std::list<tcp::socket*>& all_;
    const std::list<tcp::socket*>::iterator place_;
  };

  // Whether there is room for one more client, for which silent ones have to go.
  bool make_room() {
    boost::system::error_code ignored;
    for (tcp::socket* client : clients_) {
      if (!are_descriptors_scarce()) break;
      client->close(ignored);
    }
    return !are_descriptors_scarce();
  }

 private:
  std::list<tcp::socket*> clients_;
};

bool on_this_machine(const tcp::socket& client) {
  return http::Address{client.remote_endpoint().address().to_string()}.is_loopback();
}

// Whose process a client on this machine is.
std::optional<uid_t> user_of(const tcp::socket& client) {
  const auto address = [](const tcp::endpoint& end) {
    return http::Address{end.address().to_string(), end.port()};
  };
  return http::owner(address(client.remote_endpoint()), address(client.local_endpoint()));
}

// Whoever begins to sign in has one of the database's sessions, and anybody can leave it at that. So each has
// only some, and his others wait a little. On one machine they are told apart by its users.
class SignIns {
 public:
  struct Place {
    std::shared_ptr<Permits> all;
    Permits::Permit own;
  };
  Task<Place> take(const tcp::socket& client) {
    constexpr int most = 60;
    std::erase_if(clients_, [](const auto& one) { return one.second.use_count() == 1; });
    std::shared_ptr<Permits>& known = clients_[name_of(client)];
    if (!known) known = std::make_shared<Permits>(most);
    const std::shared_ptr<Permits> all = known;
    co_return Place{all, co_await all->take()};
  }

 private:
  static std::string name_of(const tcp::socket& client) {
    const auto user = user_of(client);
    return user ? "user " + std::to_string(*user)
                : http::client_address({.peer = {client.remote_endpoint().address().to_string()}});
  }

  std::map<std::string, std::shared_ptr<Permits>> clients_;
};

// `socket` is the client's, however that talks.
template <class Stream>
Task<> serve_session(Stream& client, const tcp::socket& socket, Start start, const SqlPort& port,
                     SignIns& sign_ins, std::optional<Silent::Place>& place) {
  std::optional<services::Hold> session;
  std::string refusal;
  try {
    session.emplace(co_await port.database->use());
  } catch (const Error& error) {
    refusal = error.message();
  }
  if (!session) {
    co_await refuse(client, "57P03", refusal);
    co_return;
  }
  std::optional<SignIns::Place> sign_in;
  if (co_await outcome(at_most(sign_in_wait, store(sign_ins.take(socket), sign_in)))) {
    co_await refuse(client, "53300", "sorry, too many clients already");
    co_return;
  }
  place.reset();
  add(port.access.settings, start.message);
  tcp::socket server = co_await connect(port.inner_port);
  co_await asio::async_write(server, asio::buffer(start.message), asio::use_awaitable);
  const auto pass_to_client = [&]() -> Task<> {
    if (!co_await pass_sign_in(server, client)) co_return;
    sign_in.reset();
    co_await pass_on(server, client);
  };
  co_await (pass_to_client() || pass_to_server(client, server));
}

// The one request that gets no answer. A database that sleeps has nothing to cancel.
Task<> cancel(Start start, const SqlPort& port) {
  const auto use = port.database->try_hold();
  if (!use) co_return;
  tcp::socket server = co_await connect(port.inner_port);
  co_await asio::async_write(server, asio::buffer(start.message), asio::use_awaitable);
  // The client may take the end of its connection for the end of the query.
  char nothing;
  boost::system::error_code end;
  co_await server.async_read_some(asio::buffer(&nothing, 1), asio::redirect_error(asio::use_awaitable, end));
}

// What the clients of all ports share.
struct Shared {
  Silent silent;
  SignIns sign_ins;
};

Task<> serve_client(tcp::socket client, const SqlPort& port, Shared& shared, Signal stop) {
  const auto& [tls, users, settings] = port.access;
  if (!users.empty() && !std::count(users.begin(), users.end(), user_of(client))) co_return;
  client.set_option(tcp::no_delay(true));
  client.set_option(tcp::socket::keep_alive(true));  // or a session outlives a client that lost its network
  client.non_blocking(true);
  auto read_within_limit = [&](auto& stream) {
    return at_most(start_limit, until(stop, read_start(stream)));
  };
  std::optional<Silent::Place> place(std::in_place, shared.silent, client);
  Start start = co_await read_within_limit(client);
  while (start.request == Gss || (start.request == Tls && !tls)) {
    co_await asio::async_write(client, asio::buffer("N", 1), asio::use_awaitable);
    start = co_await read_within_limit(client);
  }
  if (start.request == Tls) {
    co_await asio::async_write(client, asio::buffer("S", 1), asio::use_awaitable);
    TlsStream encrypted(client, *tls);
    co_await at_most(start_limit, encrypted.async_handshake(TlsStream::server, asio::use_awaitable));
    start = co_await read_within_limit(encrypted);
    if (start.request == Cancel)
      co_await cancel(std::move(start), port);
    else
      co_await serve_session(encrypted, client, std::move(start), port, shared.sign_ins, place);
    co_return;
  }
  if (start.request == Cancel)
    co_await cancel(std::move(start), port);
  else if (!on_this_machine(client))
    co_await refuse(client, "28000", "clients that are not on this machine must use TLS");
  else
    co_await serve_session(client, client, std::move(start), port, shared.sign_ins, place);
}

// A client that goes, or talks nonsense, is no concern of the others.
Task<> serve_quietly(tcp::socket client, std::shared_ptr<const SqlPort> port, std::shared_ptr<Shared> shared,
                     Signal stop) {
  try {
    co_await serve_client(std::move(client), *port, *shared, stop);
  } catch (const boost::system::system_error&) {
  } catch (const Error&) {
  }
}

Task<> serve_port(SqlPort settings, std::shared_ptr<Shared> shared, Signal stop) {
  const Executor loop = co_await asio::this_coro::executor;
  sockaddr_storage address = {};
  socklen_t size = sizeof address;
  getsockname(settings.listener.get(), reinterpret_cast<sockaddr*>(&address), &size);
  tcp::acceptor acceptor(loop, address.ss_family == AF_INET6 ? tcp::v6() : tcp::v4(),
                         settings.listener.release());
  const auto port = std::make_shared<const SqlPort>(std::move(settings));

  Tasks sessions;
  while (!stop.raised()) {
    std::string failure;
    try {
      tcp::socket client = co_await until(stop, acceptor.async_accept(asio::use_awaitable));
      if (shared->silent.make_room())
        sessions.start(loop, "database client", serve_quietly(std::move(client), port, shared, stop));
    } catch (const std::exception& error) {
      failure = error.what();
    }
    if (failure.empty() || stop.raised()) continue;
    services::say("postgres proxy accept: " + failure);
    co_await sleep_for(50ms);
  }
  co_await sessions.join();
}

}  // namespace

std::shared_ptr<DatabaseTls> load_db_tls(const std::filesystem::path& certificate,
                                         const std::filesystem::path& key) {
  auto tls = std::make_shared<DatabaseTls>();
  boost::system::error_code error;
  tls->use_certificate_chain_file(certificate, error);
  if (error) throw Error("--db-tls-cert " + certificate.string() + ": " + error.message());
  tls->use_private_key_file(key, asio::ssl::context::pem, error);
  if (error) throw Error("--db-tls-key " + key.string() + ": " + error.message());
  return tls;
}

void serve_sql_ports(std::vector<SqlPort> ports, Executor loop, Tasks& tasks, const Signal& stop) {
  const auto shared = std::make_shared<Shared>();
  for (SqlPort& port : ports) tasks.start(loop, "database port", serve_port(std::move(port), shared, stop));
}

}  // namespace kivo::proxy
