// Fetches a page through an encrypted connection, and prints it: encrypted HOST PORT.
#include <cstdio>
#include <cstdlib>

#include "guests/lib/tls.h"

using namespace kivo::guests;

static Task<int> fetch(std::string host, int port) {
  Stream page = co_await connect(host, port);
  std::string failure = page ? co_await encrypt(page, host) : page.failure();
  if (failure.empty() && !co_await page.write("GET / HTTP/1.0\r\n\r\n")) failure = page.failure();
  if (!failure.empty()) {
    printf("failed: %s\n", failure.c_str());
    co_return 1;
  }
  while (co_await page.receive()) {
  }
  fwrite(page.received().data(), 1, page.received().size(), stdout);
  co_return 0;
}

int main(int count, char **arguments) {
  return count == 3 ? run(fetch(arguments[1], atoi(arguments[2]))) : 2;
}
