/*
 * Turns bound listeners into running proxies and tells of them in two ways: lines for people and
 * scripts, and one JSON record for the application that asked for it. Addresses are collected
 * first, since the ports are moved into the proxies, and the record is written only once these
 * exist.
 */
#include "runtime/run/ports.h"

#include <cerrno>

#include "common/error.h"
#include "common/files.h"
#include "runtime/run/desktop.h"
#include "runtime/services/say.h"

namespace kivo::run {

using services::say;

namespace {

// Gives the port's address.
std::string announce(proxy::SqlPort& port) {
  // The descriptor is lent to a Listener just to learn the address, and has to be back in the port
  // before the proxies take it.
  http::Listener listener(std::move(port.listener));
  const std::string address = listener.address().text();
  port.listener = listener.release();
  say(port.name + " listening on " + address);  // programs that start this one wait for the line
  if (port.access.tls) say(port.name + " terminates TLS on that port");
  say(port.name + " serves the services and that port on 127.0.0.1:" + std::to_string(port.inner_port));
  return address;
}

}  // namespace

std::unique_ptr<proxy::Proxies> open_ports(proxy::Ports ports, std::optional<Fd> readiness,
                                           const std::map<std::string, std::string>& troubles) {
  const std::string http = ports.http.address().text();
  // "postgres" stays null in the record unless a port of that name is announced. A port without a
  // name is served but neither printed nor recorded.
  Json databases = {{"postgres", nullptr}};
  for (proxy::SqlPort& port : ports.sql)
    if (!port.name.empty()) databases[port.name] = announce(port);
  auto proxies = std::make_unique<proxy::Proxies>(std::move(ports));
  say("listening on http://" + http);
  if (readiness) {
    Json record = describe_desktop();
    record.update({{"event", "ready"}, {"http", http}, {"troubles", troubles}});
    record.update(databases);
    files::write(*readiness, json::to_text(record) + "\n");
  }
  return proxies;
}

}  // namespace kivo::run
