// An HTTP/1.1 client for services on this machine.
//
//   http::Client client;
//   http::Response response = co_await client.send({"127.0.0.1", port}, {.target = "/health"});
//   std::string text = co_await response.body.text();
#pragma once

#include <memory>

#include "common/http/message.h"

namespace kivo::http {

struct ClientOptions {
  Duration connect_time = std::chrono::seconds(3);
  Duration head_time = std::chrono::seconds(120);  // for the response's head, from the last piece sent
  Duration idle_time = std::chrono::seconds(90);   // how long an unused connection is kept
};

// Copies share their connections; any thread may use it.
class Client {
 public:
  explicit Client(ClientOptions options = {});

  // Sends the request as it stands, its body while it is read; `Host` is added where it is missing. Returns
  // with the head of the response, whose body is then read from the connection: dropping it unread closes
  // that. Errors have the codes "unreachable", "timed_out", "bad_response", "closed", or come from the
  // request's body.
  Task<Response> send(Address to, Request request) const;

  // Sends a request that asks for an upgrade, on a connection of its own. After a 101 `stream` holds it:
  //
  //   auto [response, upstream] = co_await client.upgrade(to, request);
  //   if (upstream) response.take_over = [upstream](Stream client) { return tunnel(client, upstream); };
  //   co_return response;
  struct Upgrade {
    Response response;
    Stream stream;
  };
  Task<Upgrade> upgrade(Address to, Request request) const;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace kivo::http
