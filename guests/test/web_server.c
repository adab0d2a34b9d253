// Serves HTTP until it is asked to end: on the listener it was given, or on port 8080.
//   GET /           greets
//   GET /relay/80   passes on what the machine's port 80 answers
#include <stdio.h>

#include "guests/lib/net.h"

// Passes the answer on byte for byte, headers included, until the other side closes. If there is
// no connection, the client gets a 502 with the error as a positive number.
static void relay(int client, int port) {
  int other = net_connect("localhost", port);
  if (other < 0) {
    dprintf(client, "HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\nX-Error: %d\r\n\r\n", -other);
    return;
  }
  dprintf(other, "GET / HTTP/1.1\r\n\r\n");
  char bytes[1000];
  for (int size; (size = read(other, bytes, sizeof bytes)) > 0;) write(client, bytes, size);
  close(other);
}

static void serve(int client) {
  char request[4096];
  int size = 0, port;
  do {
    // One byte is kept for the zero that strstr needs. Once 4095 bytes came without an empty line,
    // the read asks for 0 bytes, gets 0, and the client is left without an answer.
    int got = read(client, request + size, sizeof request - 1 - size);
    if (got <= 0) return;
    size += got;
    request[size] = 0;
  } while (!strstr(request, "\r\n\r\n"));
  if (sscanf(request, "GET /relay/%d ", &port) == 1) relay(client, port);
  else dprintf(client, "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello");
}

int main(void) {
  int listener = net_given_listener(0), signals = net_signals();
  if (listener < 0) listener = net_listen(8080);
  if (listener < 0) return 1;
  for (;;) {
    // poll passes over a negative descriptor, so the loop also works without signals. Clients are
    // served one after the other.
    struct pollfd waits[] = {{listener, POLLIN, 0}, {signals, POLLIN, 0}};
    if (poll(waits, 2, -1) < 0) return 2;
    char signal;
    if (waits[1].revents && read(signals, &signal, 1) == 1 && signal == net_terminate) return 0;
    if (!waits[0].revents) continue;
    int client = net_accept(listener);
    if (client < 0) return 3;
    serve(client);
    close(client);
  }
}
