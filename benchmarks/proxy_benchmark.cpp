// Requests to a service guest through the front proxy, against nginx with one worker before the same guest.
// Needs Debian's nginx-light and wrk.
//
//   build/proxy_benchmark [seconds]
#include <boost/asio/io_context.hpp>
#include <filesystem>
#include <iostream>
#include <string>
#include <vector>

#include "benchmarks/nginx.h"
#include "common/http/server.h"
#include "runtime/proxy/proxies.h"
#include "runtime/services/artifacts.h"
#include "runtime/services/guest_thread.h"

namespace kivo {
namespace {

// The child: the Auth guest on descriptor 3, and the front proxy before it on descriptor 4.
void serve() {
  // Both sockets were opened by the parent, which passes them on under these fixed numbers.
  boost::asio::io_context loop;
  services::GuestProgram auth{
      .name = "auth",
      .program = services::load_module(*services::find_artifact("auth.wasm"), engine::with_all, {}),
      .arguments = {"auth"},
      .environment = {{"AUTHD_JWT_SECRET", std::string(40, 's')},
                      {"AUTHD_DB_DATABASE_URL", "postgres://nobody:x@127.0.0.1:1/none"}},
      .listeners = {3}};
  const auto guest = services::on_thread(
      loop.get_executor(), auth)([](services::End end) { throw Error("the guest " + end.text()); });
  // The listener closes its descriptor when this statement ends, so it gets a duplicate; the guest
  // still needs 3 itself.
  const std::uint16_t port = http::Listener(Fd(::dup(3))).address().port;
  // The prefix is replaced by nothing, so /rest/v1/health reaches the guest as /health, just as
  // through nginx.
  const proxy::Proxies proxies(
      {.http = http::Listener(Fd(4)),
       .routes = {{.prefix = "/rest/v1", .replacement = "", .service = {.port = port}}},
       .desktop_token = "",
       .sql = {}});
  // Nothing is ever written to this pipe, so the read blocks until the parent's write end closes,
  // which happens even if the parent is killed.
  files::read(Fd(0), 1);
  // Ends at once and runs no destructors, while the guest's thread is still at work.
  std::_Exit(0);  // the guest runs on until then
}

void compare(const std::string& self, int seconds) {
  const Temporary folder;
  // The parent opens both sockets itself, so it knows the ports before the child has started.
  http::Listener guest({"127.0.0.1", 0}), proxy({"127.0.0.1", 0});
  const int guest_port = guest.address().port, proxy_port = proxy.address().port;
  // The ports had to be read first; from here on only the descriptors are held, until the child
  // has its own.
  const Fd guest_socket = guest.release(), proxy_socket = proxy.release();
  Pipe life = make_pipe();
  // The child's descriptor 0 is the pipe that tells it when to end, and 3 and 4 are what serve()
  // expects.
  const Child server = start(
      {.program = self,
       .arguments = {"serve"},
       .descriptors = {{0, life.read.get()}, {2, 2}, {3, guest_socket.get()}, {4, proxy_socket.get()}}});
  const int nginx_port = http::Listener({"127.0.0.1", 0}).address().port;  // free as soon as this ends
  const Child nginx = start_nginx(folder, nginx_port, guest_port);

  auto url = [](int port, const char* path) { return "http://127.0.0.1:" + std::to_string(port) + path; };
  // The direct address has no /rest/v1, because both proxies take it away; all three ways end at
  // the same handler.
  const Comparison result = compare_with_nginx({.through_us = url(proxy_port, "/rest/v1/health"),
                                                .through_nginx = url(nginx_port, "/rest/v1/health"),
                                                .straight = url(guest_port, "/health")},
                                               5, seconds);
  // The limits are only printed: missing them doesn't change the exit status.
  std::cout << "median ratio " << result.ratio << " (at least 0.5 is asked), added to the median "
            << result.added_milliseconds << " ms (under 0.2 is asked)" << std::endl;
}

}  // namespace
}  // namespace kivo

// One program plays both parts: with the single word "serve" it is the child, otherwise it
// measures, for 3 seconds a round unless told otherwise.
int main(int count, char** arguments) {
  using namespace kivo;
  const std::vector<std::string> words(arguments + 1, arguments + count);
  try {
    if (words.size() == 1 && words[0] == "serve") return serve(), 0;
    // The child is started from this path, so it has to be the real file and not the name by which
    // we were called.
    compare(std::filesystem::canonical("/proc/self/exe"), words.empty() ? 3 : std::stoi(words[0]));
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
