/*
 * Relays connections between the host and the app in a container, in coroutines on one loop that
 * share clients_, names_ and places_ without locks. Inward, serve() connects to the app, then
 * accepts a client, and serve_one() joins the two. Outward, the app asks for a name and know()
 * gives it an address from a reserved range. The connection to that address arrives at a door,
 * where let_out() has destination() turn it back into the name and find a way for it before it
 * connects for real.
 */
#include "runtime/compute/container/network.h"

#include <arpa/inet.h>

#include <algorithm>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <cstring>
#include <optional>
#include <utility>

#include "common/async/blocking.h"
#include "common/async/signal.h"
#include "common/error.h"
#include "runtime/compute/container/names.h"

namespace kivo::compute {
namespace {

namespace asio = boost::asio;
using asio::ip::udp;
using boost::system::error_code;
using std::chrono::milliseconds;

constexpr std::uint32_t first_name = 0xC6120000;  // 198.18.0.0/15, which no network uses
constexpr size_t most_names = 1 << 17;
constexpr int most_lookups = 256;
constexpr size_t most_clients = 600;  // at a time: apps that run out of descriptors may not recover

auto into(error_code& error) { return asio::redirect_error(asio::use_awaitable, error); }

host::Address to_address(const Tcp::endpoint& endpoint) {
  host::Address address;
  std::memcpy(&address.any, endpoint.data(), endpoint.size());
  return address;
}

Tcp::endpoint to_endpoint(const host::Address& address) {
  Tcp::endpoint endpoint;
  std::memcpy(endpoint.data(), &address.any, address.size());
  endpoint.resize(address.size());
  return endpoint;
}

// An IPv4 address that came in IPv6's clothes.
host::Address plain(const Tcp::endpoint& wanted) {
  const auto address = wanted.address();
  if (!address.is_v6() || !address.to_v6().is_v4_mapped()) return to_address(wanted);
  return to_address({asio::ip::make_address_v4(asio::ip::v4_mapped, address.to_v6()), wanted.port()});
}

// "127.0.0.1" of "127.0.0.1:80"
std::string host_text(const host::Address& address) {
  std::string text = address.text();
  text.resize(text.rfind(':'));
  return text.starts_with('[') ? text.substr(1, text.size() - 2) : text;
}

// Some programs never ask for the address of such a name.
bool is_local_name(const std::string& name) { return ("." + name).ends_with(".localhost"); }

}  // namespace

Network::Network(asio::io_context& loop, Container& container, const GuestPlan& plan, std::uint16_t port)
    : loop_(loop),
      container_(container),
      ways_(plan.ways),
      port_(port),
      questions_(loop, udp::v4(), container.names.release()) {
  asio::co_spawn(loop, answer_names(), asio::detached);
  for (Fd& door : container.doors)
    asio::co_spawn(loop, watch_door(Tcp::acceptor(loop, Tcp::v6(), door.release())), asio::detached);
}

bool Network::quiet() const {
  return std::all_of(clients_.begin(), clients_.end(), [](const Traffic& client) { return client.quiet(); });
}

// ------------------------------------------------------------------- To the app

Task<Tcp::socket> Network::connect_inside() {
  if (spare_.empty()) spare_ = sockets_inside(container_);
  if (spare_.empty()) throw Error("the container has ended");
  Tcp::socket app(loop_, Tcp::v4(), spare_.back().release());
  // Taken off before the wait, during which other coroutines may take from spare_ too.
  spare_.pop_back();
  co_await app.async_connect({asio::ip::address_v4::loopback(), port_}, asio::use_awaitable);
  co_return app;
}

Task<> Network::ready() {
  while (true) {
    try {
      co_await connect_inside();
      co_return;
    } catch (const boost::system::system_error&) {  // not yet
    }
    co_await sleep_for(milliseconds(5));
  }
}

Task<> Network::serve(Tcp::acceptor& listener) {
  // Another process with the same queue may take the client between the wait and accept(), which
  // must then fail rather than block.
  listener.non_blocking(true);
  std::optional<Tcp::socket> app;
  while (true) {
    error_code error;
    co_await listener.async_wait(Tcp::acceptor::wait_read, into(error));
    if (!listener.is_open()) co_return;
    if (clients_.size() >= most_clients) {
      co_await sleep_for(milliseconds(5));
      continue;
    }
    // The app's side comes first, because a client can't go back to the queue once it is accepted.
    // If accept() fails after that, app keeps its connection for the next client.
    if (!app) try {
        app = co_await connect_inside();
      } catch (const std::exception&) {  // it ends, so whoever comes now stays in the queue for the next one
      }
    Tcp::socket client(loop_);
    if (app) listener.accept(client, error);
    if (!app || error)
      co_await sleep_for(milliseconds(5));  // or the client has given up, or descriptors are short
    else
      asio::co_spawn(loop_, serve_one(std::move(client), *std::exchange(app, std::nullopt)), asio::detached);
  }
}

Task<> Network::serve_one(Tcp::socket client, Tcp::socket app) {
  // Held across waits in which other clients come and go, so clients_ must be a container that
  // keeps iterators valid. The entry counts for quiet() and for most_clients.
  const auto traffic = clients_.emplace(clients_.end());
  try {
    co_await join(client, app, *traffic);
  } catch (const std::exception&) {
    reset(client);
  }
  clients_.erase(traffic);
}

// ------------------------------------------------------------------- From the app

Task<> Network::watch_door(Tcp::acceptor door) {
  while (true) {
    error_code error;
    Tcp::socket app = co_await door.async_accept(into(error));
    // Without a pause, a lasting error such as a shortage of descriptors would keep the loop busy.
    if (error)
      co_await sleep_for(milliseconds(50));
    else
      asio::co_spawn(loop_, let_out(std::move(app)), asio::detached);
  }
}

// The app believes that it has reached `wanted`.
Task<> Network::let_out(Tcp::socket app) {
  error_code error;
  // The local end of an accepted connection has the address that the app dialled.
  const Tcp::endpoint wanted = app.local_endpoint(error);
  if (!error) {
    if (const auto way = co_await destination(wanted)) {
      Fd socket = socket_for(*way, way->address);
      if (!socket) co_return reset(app);
      const Tcp::endpoint to = to_endpoint(way->address);
      Tcp::socket outside(loop_, to.protocol(), socket.release());
      co_await outside.async_connect(to, into(error));
      Traffic traffic;
      if (!error) co_return co_await join(app, outside, traffic);
    }
  }
  // The app's connect() has already succeeded, so a refusal can only show as a broken connection.
  reset(app);
}

// The way there, with the address that it really has.
Task<std::optional<Outbound>> Network::destination(Tcp::endpoint wanted) {
  const host::Address address = plain(wanted);
  Name name{host_text(address), address};
  const std::uint32_t place = address.is_v4() ? ntohl(address.v4.sin_addr.s_addr) - first_name : UINT32_MAX;
  // A copy, because names_ may grow during the wait below. An address that was never handed out
  // stands for itself, with its own text as the name.
  if (place < names_.size()) name = names_[place];

  if (address.is_v4() && ntohl(address.v4.sin_addr.s_addr) >> 24 == 127)
    for (const Outbound& way : ways_)
      if (way.port == wanted.port() && is_local_name(way.name)) co_return way;
  const Outbound* way = find_way(ways_, name.name, wanted.port());
  if (!way) co_return std::nullopt;
  if (way->name != any_public) co_return *way;
  // Empty for a name that has a way of its own on another port, as know() looks up no address for
  // those.
  if (!name.found) name.found = co_await blocking([&] { return find_public(name.name, 0); });
  if (!name.found || !is_public(*name.found)) co_return std::nullopt;
  co_return Outbound{name.name, wanted.port(), name.found->with_port(wanted.port())};
}

Task<> Network::answer_names() {
  while (true) {
    std::string query(512, '\0');
    udp::endpoint from;
    error_code error;
    query.resize(co_await questions_.async_receive_from(asio::buffer(query), from, into(error)));
    if (error)
      co_await sleep_for(milliseconds(50));
    else
      asio::co_spawn(loop_, answer(std::move(query), from), asio::detached);
  }
}

// Each name gets an address of its own, by which destination() knows it again.
Task<> Network::answer(std::string query, udp::endpoint from) {
  const auto question = parse_question(query);
  if (!question) co_return;
  std::optional<std::uint32_t> address;
  if (co_await know(question->name))
    address = first_name + std::uint32_t(places_.at(question->name));
  else if (looking_ == most_lookups)
    co_return;  // the app will ask again
  const std::string text = answer_question(std::move(query), *question, address);
  error_code ignored;
  co_await questions_.async_send_to(asio::buffer(text), from, into(ignored));
}

// Whether the name exists for the app. One that leads nowhere it may go doesn't.
Task<bool> Network::know(const std::string& name) {
  const bool listed = std::any_of(ways_.begin(), ways_.end(), [&](const Outbound& way) {
    const Outbound* found = find_way(ways_, name, way.port);
    return found && found->name != any_public;
  });
  std::optional<host::Address> found;
  if (!listed) {
    const bool may_look =
        std::any_of(ways_.begin(), ways_.end(), [](const Outbound& way) { return way.name == any_public; });
    if (!may_look || looking_ == most_lookups) co_return false;
    ++looking_;
    found = co_await blocking([&] { return find_public(name, 0); });
    --looking_;
    if (!found) co_return false;
  }
  // Searched only after the wait, during which another question may have added the same name.
  auto place = places_.find(name);
  if (place == places_.end()) {
    if (names_.size() == most_names) co_return false;
    // The index is the size before push_back(), and no wait lies between the two, so places_ and
    // names_ stay in step.
    place = places_.emplace(name, names_.size()).first;
    names_.push_back({name, {}});
  }
  // Each successful question replaces it, so later connections go to the address found last.
  names_[place->second].found = found;
  co_return true;
}

}  // namespace kivo::compute
