// Small requests a second, against nginx with as many workers as we have threads, while both hold
// 10,000 idle connections. Needs Debian's nginx-light and wrk.
//
//   build/http_benchmark [threads [seconds]]
#include <sys/resource.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <string>
#include <thread>
#include <vector>

#include "benchmarks/median.h"
#include "benchmarks/wrk.h"
#include "common/async/loops.h"
#include "common/error.h"
#include "common/files.h"
#include "common/http/server.h"
#include "common/process.h"

namespace kivo {
namespace {

using namespace std::chrono_literals;

// Starts itself again in two roles: "serve" is the server under test, and "hold" keeps idle
// connections open, once to that server and once to nginx. The parent loads the two servers in
// turn only after both holders have reported that they are ready. The children wait on a pipe from
// the parent and end when it closes.
constexpr int idle_connections = 10'000;

// The child: serves on descriptor 3 until descriptor 0 ends.
void serve(unsigned threads) {
  // As many threads as nginx gets workers, and the same answer as in nginx_settings(), so that
  // both do equal work.
  Loops loops(threads);
  http::Router router;
  router.on("GET", "/",
            [](http::Request&) -> Task<http::Response> { co_return http::reply(200, "hello, world\n"); });
  http::Server server(loops, router);
  server.serve(http::Listener(Fd(3)));
  files::read(Fd(0), 1);
  loops.run(server.stop(0s));
}

std::string nginx_settings(unsigned workers, int port) {
  // Without a daemon the started process stays nginx itself. The relative paths lie in the folder
  // given with -p. A worker may hold 16,384 connections, since a single one must be able to carry
  // the 10,000 idle ones and the load. Idle connections live for 120 seconds, longer than the five
  // rounds of twice three seconds that are the default.
  return "daemon off; pid pid; error_log stderr crit; worker_processes " + std::to_string(workers) + R"(;
      worker_rlimit_nofile 20000;
      events { worker_connections 16384; }
      http {
        client_body_temp_path body; proxy_temp_path proxy; fastcgi_temp_path fastcgi; uwsgi_temp_path uwsgi;
        scgi_temp_path scgi; access_log off; keepalive_timeout 120; keepalive_requests 1000000000;
        server {
          listen 127.0.0.1:)" +
         std::to_string(port) + R"( backlog=4096;
          location / { default_type text/plain; return 200 "hello, world\n"; }
        }
      })";
}

// The child that holds connections which have asked once. Writes a byte when it has them all.
void hold(int port) {
  std::vector<Fd> open;
  sockaddr_in target = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
  for (int i = 0; i < idle_connections; ++i) {
    Fd socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket) throw Error::system("Cannot hold so many connections");
    // nginx has only just been started and may not listen yet. 100 tries with 20 ms between them
    // give it about two seconds.
    for (int tries = 0; ::connect(socket.get(), reinterpret_cast<sockaddr*>(&target), sizeof target) != 0;
         ++tries) {
      if (tries == 100) throw Error::system("Cannot connect");
      std::this_thread::sleep_for(20ms);
    }
    files::write(socket, "GET / HTTP/1.1\r\nHost: localhost\r\n\r\n");
    char answer[1000];
    // An answer proves that the server has accepted the connection; otherwise it might merely wait
    // in the system's queue and cost the server nothing.
    if (::read(socket.get(), answer, sizeof answer) <= 0) throw Error("A connection isn't served");
    open.push_back(std::move(socket));
  }
  // The parent waits for this byte before it measures. Then the connections are held until
  // descriptor 0 ends; returning earlier would close them all.
  files::write(Fd(1), ".");
  files::read(Fd(0), 1);
}

void compare(const std::string& self, unsigned threads, int seconds) {
  http::Listener ours({"127.0.0.1", 0});
  http::Address our_address = ours.address();
  http::Address their_address = http::Listener({"127.0.0.1", 0}).address();  // free now, as soon as this ends
  // The socket listens already, so connections made before the child is up are queued. release()
  // leaves it to `socket`, which outlives the start.
  Fd socket = ours.release();
  Pipe life = make_pipe();
  Child server = start({.program = self,
                        .arguments = {"serve", std::to_string(threads)},
                        .descriptors = {{0, life.read.get()}, {2, 2}, {3, socket.get()}}});

  // An array and not a literal, because mkdtemp writes the chosen letters over the X's.
  char name[] = "/tmp/http-benchmark-XXXXXX";
  std::filesystem::path folder = ::mkdtemp(name);
  files::atomic_write(folder / "nginx.conf", nginx_settings(threads, their_address.port));
  Child nginx = start({.program = "/usr/sbin/nginx",
                       .arguments = {"-p", folder, "-c", folder / "nginx.conf"},
                       .descriptors = {{2, 2}},
                       .session = true});

  std::vector<Child> idle;
  for (const http::Address& address : {our_address, their_address}) {
    Pipe ready = make_pipe();
    idle.push_back(start({.program = self,
                          .arguments = {"hold", std::to_string(address.port)},
                          .descriptors = {{0, life.read.get()}, {1, ready.write.get()}, {2, 2}}}));
    // With this copy closed, the holder has the only write end. If it fails, the read below ends
    // empty instead of waiting for ever.
    ready.write.reset();
    if (files::read(ready.read, 1).empty()) throw Error("Not all idle connections could be held");
  }
  std::cout << threads << " threads, " << idle_connections << " idle connections held\n";
  std::vector<double> ratios;
  for (int round = 0; round < 5; ++round) {
    // The two are loaded one after the other, so they don't compete for the processors. 400,000
    // against 500,000 requests make a ratio of 0.8.
    const double we = load("http://" + our_address.text() + "/", 64, seconds).requests_a_second,
                 they = load("http://" + their_address.text() + "/", 64, seconds).requests_a_second;
    std::cout << "kivo " << static_cast<long>(we) << "/s, nginx " << static_cast<long>(they) << "/s, ratio "
              << we / they << std::endl;
    ratios.push_back(we / they);
  }
  std::cout << "median ratio " << median(ratios) << " (at least 0.5 is asked)" << std::endl;
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace kivo

int main(int count, char** arguments) {
  using namespace kivo;
  std::vector<std::string> words(arguments + 1, arguments + count);
  rlimit descriptors;
  ::getrlimit(RLIMIT_NOFILE, &descriptors);
  // Raised to the most that is allowed, before any role is chosen, and inherited by the children:
  // the server and each holder need more than 10,000 descriptors.
  descriptors.rlim_cur = descriptors.rlim_max;
  ::setrlimit(RLIMIT_NOFILE, &descriptors);
  try {
    if (words.size() == 2 && words[0] == "serve") return serve(std::stoi(words[1])), 0;
    if (words.size() == 2 && words[0] == "hold") return hold(std::stoi(words[1])), 0;
    // By default half of the processor's threads, which leaves the rest to the program that makes
    // the load. Eight give four; one, or an unknown number reported as 0, gives one.
    unsigned threads =
        !words.empty() ? std::stoi(words[0]) : std::max(1u, std::thread::hardware_concurrency() / 2);
    compare(std::filesystem::canonical("/proc/self/exe"), threads,
            words.size() > 1 ? std::stoi(words[1]) : 3);
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
