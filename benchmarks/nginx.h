// nginx with one worker, as a proxy to compare with. Needs Debian's nginx-light.
#pragma once

#include <string>

#include "common/files.h"
#include "common/process.h"
#include "common/temporary.h"

namespace kivo {

inline std::string nginx_settings(int port, int service) {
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
  files::atomic_write(folder / "nginx.conf", nginx_settings(port, service));
  return start({.program = "/usr/sbin/nginx",
                .arguments = {"-p", folder.path(), "-c", folder / "nginx.conf"},
                .descriptors = {{2, 2}},
                .session = true});
}

}  // namespace kivo
