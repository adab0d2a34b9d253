#include "runtime/run/ports.h"

#include <cerrno>

#include "common/error.h"
#include "common/files.h"
#include "runtime/run/desktop.h"
#include "runtime/services/say.h"

namespace kivo::run {

using services::say;

std::unique_ptr<proxy::Proxies> open_ports(proxy::Ports ports, std::optional<Fd> readiness) {
  const std::string http = ports.http.address().text();
  Json postgres;
  if (ports.sql) {
    http::Listener listener(std::move(ports.sql->listener));
    const std::string address = postgres = listener.address().text();
    ports.sql->listener = listener.release();
    say("postgres listening on " + address);  // programs that start this one wait for the line
    if (ports.sql->tls) say("postgres terminates TLS on that port");
    say("postgres serves the services and that port on 127.0.0.1:" + std::to_string(ports.sql->inner_port));
  }
  auto proxies = std::make_unique<proxy::Proxies>(std::move(ports));
  say("listening on http://" + http);
  if (readiness) {
    Json record = describe_desktop();
    record.update({{"event", "ready"}, {"http", http}, {"postgres", postgres}});
    files::write(*readiness, json::to_text(record) + "\n");
  }
  return proxies;
}

}  // namespace kivo::run
