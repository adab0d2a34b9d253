// What a container's app reaches, and how it is reached. For this room.
#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>
#include <list>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "common/async/task.h"
#include "runtime/compute/app/guest_plan.h"
#include "runtime/compute/container/bridge.h"
#include "runtime/compute/container/container.h"

namespace kivo::compute {

class Network {
 public:
  // Serves the container's doors from now on. `port` is the app's own.
  Network(boost::asio::io_context& loop, Container& container, const GuestPlan& plan, std::uint16_t port);

  // Returns when the app accepts connections.
  Task<> ready();

  // Hands each connection at `listener` to the app, until that is closed.
  Task<> serve(Tcp::acceptor& listener);

  // Whether no client waits for anything.
  bool quiet() const;

 private:
  struct Name {
    std::string name;
    std::optional<host::Address> found;  // a public address
  };
  Task<Tcp::socket> connect_inside();
  Task<> serve_one(Tcp::socket client, Tcp::socket app);
  Task<> watch_door(Tcp::acceptor door);
  Task<> let_out(Tcp::socket app);
  Task<std::optional<Outbound>> destination(Tcp::endpoint wanted);
  Task<> answer_names();
  Task<> answer(std::string query, boost::asio::ip::udp::endpoint from);
  Task<bool> know(const std::string& name);

  boost::asio::io_context& loop_;
  Container& container_;
  const std::vector<Outbound> ways_;
  const std::uint16_t port_;
  std::vector<Fd> spare_;  // sockets for connect_inside()
  std::list<Traffic> clients_;
  boost::asio::ip::udp::socket questions_;
  std::vector<Name> names_;  // each has an address of its own, by its place here
  std::map<std::string, size_t> places_;
  int looking_ = 0;  // questions that wait for the machine's resolver
};

}  // namespace kivo::compute
