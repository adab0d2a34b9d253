// Each thread waits in the host for something that never comes. Then the guest ends.
#include <sched.h>
#include <stdlib.h>
#include <wasi/api.h>

#include "guests/lib/net.h"
#include "guests/lib/thread.h"

__attribute__((import_module("vidizud_os"), import_name("pipe"))) int os_pipe(int ends[2]);
__attribute__((import_module("vidizud_os"), import_name("recvfrom"))) int os_receive(int socket, void *buffer,
                                                                                     int size, int, int, int);

static int listener, client, server, quiet[2], full[2], started;
static char bytes[10];

static void accept_client(void) { net_accept(listener); }
static void receive(void) { os_receive(server, bytes, sizeof bytes, 0, 0, 0); }
static void read_input(void) { read(0, bytes, sizeof bytes); }
// Nobody writes to quiet, and its writing end stays open, so the read gets neither bytes nor an
// end of file.
static void read_pipe(void) { read(quiet[0], bytes, sizeof bytes); }
static void poll_pipe(void) { poll(&(struct pollfd){quiet[0], POLLIN, 0}, 1, -1); }
static void sleep_long(void) { poll(0, 0, 1000000); }
// Waits for no events at all, with an address that isn't null for both lists.
static void wait_for_end(void) {
  size_t count;
  if (__wasi_poll_oneoff((void *)8, (void *)8, 0, &count)) return;
}
// Nobody reads from full, so the writes succeed until the pipe has no room, and the next one
// waits.
static void fill_pipe(void) {
  while (write(full[1], bytes, sizeof bytes) > 0) {
  }
}

// Counts itself before it waits, so main knows that the thread runs, but not that it has reached
// its wait.
static void wait(void *how) {
  __atomic_fetch_add(&started, 1, __ATOMIC_SEQ_CST);
  ((void (*)(void))how)();
  exit(3);  // nothing may end a wait but the guest's end
}

int main(void) {
  void (*ways[])(void) = {accept_client, receive,   read_input, read_pipe,
                          poll_pipe,     fill_pipe, sleep_long, wait_for_end};
  enum { count = sizeof ways / sizeof *ways };
  listener = net_listen(8080);
  client = net_connect("localhost", 8080);
  // Takes the only connection, so accept_client finds none. The client never sends, so receive
  // gets nothing.
  server = net_accept(listener);
  if (listener < 0 || client < 0 || server < 0 || os_pipe(quiet) || os_pipe(full)) return 1;
  for (int i = 0; i < count; ++i)
    if (start_thread(wait, (void *)ways[i]) < 0) return 2;
  while (__atomic_load_n(&started, __ATOMIC_SEQ_CST) < count) sched_yield();
  // A status of 7 shows that main ended the guest; 3 would mean that a wait came back.
  exit(7);
}
