// Stands in for a project's runtime in tests: speaks the desktop protocol, holds the
// project's lock, and answers on one port to HTTP, and as a database to whoever has the password. A file
// `misbehave` in the project's folder names what goes wrong: "refuse" ends it before it is
// ready, "never ready" leaves it at that, "password" has the database refuse everybody, "full" does so for
// want of room on the disk, "unclean" ends it with status 1.
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <iostream>
#include <thread>

#include "common/crypto.h"
#include "common/desktop_protocol.h"
#include "common/error.h"
#include "common/files.h"
#include "common/scram.h"

namespace {

using namespace kivo;
using namespace std::string_literals;

Json identity() {
  Json services;
  for (std::string_view name : desktop::required_services) services[std::string(name)] = true;
  return {{"protocol", desktop::protocol},
          {"upstream", desktop::build},
          {"patch", desktop::protocol_tag},
          {"services", services}};
}

std::string message(char type, std::string_view content) {
  const auto size = content.size() + 4;
  return type + std::string{char(size >> 24), char(size >> 16), char(size >> 8), char(size)} +
         std::string(content);
}

// One message of the database protocol; the first of a connection has no type.
std::string receive(int socket, bool typed) {
  auto exactly = [&](size_t size) {
    std::string bytes(size, '\0');
    if (::recv(socket, bytes.data(), size, MSG_WAITALL) != ssize_t(size)) throw Error("closed");
    return bytes;
  };
  const std::string type = typed ? exactly(1) : "";
  size_t size = 0;
  for (unsigned char byte : exactly(4)) size = size << 8 | byte;
  return type + exactly(size - 4);
}

void serve(Fd client, const std::string& password) try {
  auto send = [&](const std::string& bytes) { files::write(client, bytes); };
  if (char first = 0; ::recv(client.get(), &first, 1, MSG_PEEK) == 1 && first != 0)
    return send("HTTP/1.1 200 OK\r\ncontent-length: 0\r\nconnection: close\r\n\r\n");
  receive(client.get(), false);
  send(message('R', "\0\0\0\12SCRAM-SHA-256\0\0"s));
  const std::string hello = receive(client.get(), true), first = hello.substr(hello.find("n=,r=")),
                    salt = "a stand-in's salt",
                    challenge = "r=" + std::string(scram::attribute(first, 'r')) +
                                "and more,s=" + crypto::to_base64(salt) + ",i=4096";
  send(message('R', "\0\0\0\13"s + challenge));
  const std::string last = receive(client.get(), true).substr(1), said = last.substr(0, last.find(",p="));
  const auto proofs =
      scram::prove(scram::stretch(password, salt, 4096), first + ',' + challenge + ',' + said);
  if (scram::attribute(last, 'p') != crypto::to_base64(proofs.client)) {
    send(message('E', "SFATAL\0C28P01\0Mpassword authentication failed\0\0"s));
    return;
  }
  send(message('R', "\0\0\0\14v="s + crypto::to_base64(proofs.server)) + message('R', "\0\0\0\0"s) +
       message('Z', "I"));
  while (receive(client.get(), true).front() == 'Q') send(message('C', "SELECT 1\0"s) + message('Z', "I"));
} catch (const Error&) {
}

std::pair<Fd, std::string> listen(std::uint16_t port) {
  Fd socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_in address = {
      .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  socklen_t size = sizeof address;
  auto* any = reinterpret_cast<sockaddr*>(&address);
  const int on = 1;
  ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (::bind(socket.get(), any, size) || ::listen(socket.get(), 16) ||
      ::getsockname(socket.get(), any, &size))
    throw Error::system("cannot listen");
  return {std::move(socket), "127.0.0.1:" + std::to_string(ntohs(address.sin_port))};
}

int run_desktop(const std::string& database_address) {
  const std::string misbehave = files::read_if_present("misbehave", 99).value_or("");
  std::string line;
  if (!std::getline(std::cin, line)) return 1;
  const auto configuration = record::from_text<desktop::Configuration>(line);
  const Fd lock = files::private_file("postgres.lock");
  if (misbehave == "refuse") return 1;
  files::lock(lock);  // which a process that the application starts beside it may still have for a moment
  files::private_dir("postgres");
  files::private_file("postgres/PG_VERSION");
  if (misbehave == "never ready") std::getline(std::cin, line);
  if (misbehave == "full") std::cerr << "kivo-wasm: No space left on device" << std::endl;

  auto [listener, address] = listen(std::stoi(database_address.substr(database_address.find(':') + 1)));
  const bool refuses = misbehave == "password" || misbehave == "full";
  std::thread([&listener = listener, password = refuses ? "none" : configuration.db_password] {
    while (true) serve(Fd(::accept(listener.get(), nullptr, nullptr)), password);
  }).detach();

  Json ready = identity();
  ready.update({{"event", "ready"}, {"http", address}, {"postgres", address}});
  files::write(Fd(3), json::to_text(ready) + "\n");
  std::getline(std::cin, line);  // until the application lets go
  ::_exit(misbehave == "unclean" ? 1 : 0);
}

}  // namespace

int main(int count, char** arguments) {
  for (int i = 2; i < count; ++i)
    if (arguments[i - 1] == "--db-listen"s) return run_desktop(arguments[i]);
  Json about = identity();
  about.update({{"smtp", true}, {"capabilities", {{"compute", false}}}});
  std::cout << json::to_text(about) << std::endl;
}
