// nginx with one worker, as a proxy to compare with. Needs Debian's nginx-light.
#pragma once

#include <iostream>
#include <string>
#include <vector>

#include "benchmarks/median.h"
#include "benchmarks/wrk.h"
#include "common/files.h"
#include "common/process.h"
#include "common/temporary.h"

namespace kivo {

// The relative names in here, such as pid, body and proxy, are resolved against the folder that
// start_nginx gives with -p. With "daemon off" nginx stays the process that was started, so the
// Child keeps standing for it.
inline std::string nginx_settings(int port, int service) {
  // Connections to the service are only kept open if nginx speaks HTTP/1.1 and sends no
  // "Connection: close", hence the version and the empty header. The huge keepalive_requests keeps
  // nginx from closing connections in the middle of a measurement. The slash that ends proxy_pass
  // takes the place of the location, so /rest/v1/health arrives as /health.
  return "daemon off; pid pid; error_log stderr crit; worker_processes 1;" + std::string(R"(
      events { worker_connections 4096; }
      http {
        client_body_temp_path body; proxy_temp_path proxy; fastcgi_temp_path fastcgi; uwsgi_temp_path uwsgi;
        scgi_temp_path scgi; access_log off; keepalive_requests 1000000000;
        upstream service { server 127.0.0.1:)") +
         std::to_string(service) + "; keepalive 64; keepalive_requests 1000000000; }\n" +
         "server { listen 127.0.0.1:" + std::to_string(port) + R"(;
          location /rest/v1/ {
            proxy_pass http://service/; proxy_http_version 1.1; proxy_set_header Connection "";
          }
        }
      })";
}

// Passes requests below /rest/v1/ on to the service, without that prefix.
inline Child start_nginx(const Temporary& folder, int port, int service) {
  // nginx reads its settings as it starts, so the file has to be complete before that.
  files::atomic_write(folder / "nginx.conf", nginx_settings(port, service));
  return start({.program = "/usr/sbin/nginx",
                .arguments = {"-p", folder.path(), "-c", folder / "nginx.conf"},
                .descriptors = {{2, 2}},
                .session = true});
}

// Ways to the same service.
struct Ways {
  // The first two are put under full load and compared; `straight` is only asked one request at a
  // time, as the base for the time that we add.
  std::string through_us, through_nginx, straight;  // addresses
  std::vector<std::string> headers = {};
};

// A ratio above 1 means that more requests a second came through us than through nginx.
struct Comparison {
  double ratio, added_milliseconds;
};

// Prints each round of `seconds`, and returns the medians.
inline Comparison compare_with_nginx(const Ways& ways, int rounds, int seconds) {
  constexpr int connections = 32;
  std::vector<double> ratios, added;
  for (int round = 0; round < rounds; ++round) {
    // The four loads run one after another, so they don't compete. The first two measure
    // throughput over 32 connections for `seconds`; the last two measure latency with one
    // connection for one second, whatever `seconds` is.
    const double we = load(ways.through_us, connections, seconds, ways.headers).requests_a_second,
                 they = load(ways.through_nginx, connections, seconds, ways.headers).requests_a_second,
                 ours = load(ways.through_us, 1, 1, ways.headers).median_milliseconds,
                 straight = load(ways.straight, 1, 1, ways.headers).median_milliseconds;
    std::cout << "kivo " << long(we) << "/s, nginx " << long(they) << "/s, ratio " << we / they
              << "; one request at a time " << ours << " ms, straight to the service " << straight << " ms"
              << std::endl;
    // Dividing within a round lets a machine that slows down between rounds affect both sides
    // alike: 9000/s against 12000/s is 0.75, and so is 6000/s against 8000/s.
    ratios.push_back(we / they);
    added.push_back(ours - straight);
  }
  // Each median is taken by itself, so the two can come from different rounds. There has to be at
  // least one round.
  return {median(ratios), median(added)};
}

}  // namespace kivo
