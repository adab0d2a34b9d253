/*
 * Serves HTTP on one thread around a single poll loop. For a client with input, receive adds to
 * its buffer and work takes it from head to body to answer; send_out then writes what is ready,
 * first text and then a file, and turns to the next request. A client has its own memory for the
 * current request: the global `memory` is pointed at it before text is added, and start_over
 * forgets it all at once. After status 101 the bytes go to the service's listen_to instead.
 */
#include "guests/old/http.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <string.h>
#include <sys/socket.h>

#include "guests/old/http_parse.h"
#include "guests/lib/net.h"

enum { most_clients = 1000, most_unsent = 4 << 20 };

struct client {
  int socket, listener;
  unsigned long last;  // its latest turn
  // A request goes from reading_head to reading_body to answering and back. Status 101 leads to
  // talking instead. leaving means that all is sent, and what still comes is thrown away until the
  // other side closes.
  enum { reading_head, reading_body, answering, talking, leaving } state;
  struct memory memory;  // of the current request
  struct request request;
  struct body body;
  int file;   // where the body goes, or -1
  bool stay;  // connected after the answer
  struct text out;
  size_t sent;
  int answer_file;
  int64_t file_left;
  size_t size;
  // This is also the limit for a head: one that fills it without an end gets 431.
  char received[64 << 10];
};

static const struct http_service *service;
static struct client *clients[most_clients];
static int client_count;
static unsigned long turns;

static void close_file(int *file) {
  if (*file >= 0) close(*file);
  *file = -1;
}

// Makes the client ready for its next request.
static void start_over(struct client *client) {
  // A file still open here belongs to a body that never reached the service, for answer closes it
  // before handle. dropped comes first, while the request's memory is still there.
  if (client->file >= 0 && service->dropped) service->dropped(&client->request);
  close_file(&client->file);
  close_file(&client->answer_file);
  forget(&client->memory);
  client->request = (struct request){.listener = client->listener, .client = client};
  client->out = (struct text){0};
  client->sent = 0;
  client->state = reading_head;
}

static void drop(int number) {
  struct client *client = clients[number];
  if (client->state == talking && service->left) service->left(client);
  memory = &client->memory;
  start_over(client);
  close(client->socket);
  free(client);
  // The last client moves into the gap, so its number changes.
  clients[number] = clients[--client_count];
}

// Of those who wait for nothing, the one who was silent longest: it makes room for others. -1: nobody.
static int find_idle(void) {
  int oldest = -1;
  for (int i = 0; i < client_count; i++) {
    const struct client *client = clients[i];
    const bool idle = client->state == leaving || (client->state == reading_head && !client->size);
    if (idle && (oldest < 0 || client->last < clients[oldest]->last)) oldest = i;
  }
  return oldest;
}

static bool has_room(void) { return client_count < most_clients || find_idle() >= 0; }

static bool greet(int listener, int number) {
  if (!has_room()) return false;
  // Accepts before dropping anyone, so that a failed accept costs no client its connection.
  int socket = net_accept(listener);
  if (socket < 0) return false;
  if (client_count == most_clients) drop(find_idle());
  struct client *client = calloc(1, sizeof *client);
  if (!client || fcntl(socket, F_SETFL, O_NONBLOCK)) {
    close(socket);
    free(client);
    return false;
  }
  client->socket = socket;
  client->listener = number;
  client->last = ++turns;
  // calloc left 0 here, a real descriptor, which start_over would close.
  client->file = client->answer_file = -1;
  start_over(client);
  clients[client_count++] = client;
  return true;
}

// Answers ---------------------------------------------------------------------------------

static void write_header(struct text *out, const char *name, const char *value) {
  addf(out, "%s: ", name);
  // Without control characters, a line end in a value can't begin another header. The cast keeps
  // bytes above 127, which are negative where char is signed.
  for (; *value; value++)
    if ((unsigned char)*value >= ' ' && *value != 0x7f) add_bytes(out, value, 1);
  add(out, "\r\n");
}

void add_header(struct answer *answer, const char *name, const char *value) {
  write_header(&answer->headers, name, value);
}

static void send_answer(struct client *client, struct answer *answer) {
  // The method is null when a head was refused before it was taken apart.
  const bool head_only = same(client->request.method ? client->request.method : "", "HEAD");
  struct text *out = &client->out;
  addf(out, "HTTP/1.1 %d %s\r\n", answer->status, status_name(answer->status));
  if (answer->type && (answer->body.size || answer->file >= 0))
    write_header(out, "Content-Type", answer->type);
  if (answer->status == 101) add(out, "Connection: Upgrade\r\n");
  else if (!client->stay) add(out, "Connection: close\r\n");
  if (answer->status != 204 && answer->status != 101 && answer->status != 304)
    addf(out, "Content-Length: %lld\r\n",
         (long long)answer->body.size + (answer->file < 0 ? 0 : answer->file_size));
  if (answer->headers.size) add_bytes(out, answer->headers.at, answer->headers.size);
  add(out, "\r\n");
  if (!head_only && answer->body.size) add_bytes(out, answer->body.at, answer->body.size);
  client->answer_file = answer->file;
  client->file_left = head_only || answer->file < 0 ? 0 : answer->file_size;
  client->state = answer->status == 101 ? talking : answering;
}

static void refuse(struct client *client, int status) {
  struct answer answer = {.status = status, .type = "application/json", .file = -1};
  addf(&answer.body, "{\"message\":\"%s\"}", status_name(status));
  client->stay = false;  // we don't know where the next request begins
  send_answer(client, &answer);
}

static void answer(struct client *client) {
  struct answer answer = {.status = 200, .type = "application/json", .file = -1};
  client->request.body = client->body.kept.size ? client->body.kept.at : "";
  client->request.body_size = client->body.kept.size;
  client->request.file_size = client->body.size;
  // The body must be on disk before the service hears of it. If that fails, the file stays open,
  // and start_over reports the request as dropped.
  if (client->file >= 0 && fsync(client->file)) return refuse(client, 507);
  close_file(&client->file);
  service->handle(&client->request, &answer);
  send_answer(client, &answer);
}

// Input -----------------------------------------------------------------------------------

static void use_up(struct client *client, size_t size) {
  memmove(client->received, client->received + size, client->size - size);
  client->size -= size;
}

static bool begin_request(struct client *client) {
  size_t head = head_size(client->received, client->size);
  if (!head) {
    if (client->size == sizeof client->received) refuse(client, 431);
    return false;
  }
  int failure =
      parse_head(part(client->received, head), head, &client->request, &client->body, &client->stay);
  use_up(client, head);
  if (failure) {
    refuse(client, failure);
    return false;
  }
  client->state = reading_body;
  if (service->file_for) client->file = service->file_for(&client->request);
  return true;
}

static bool write_file(int file, const char *bytes, size_t size) {
  while (size) {
    ssize_t count = write(file, bytes, size);
    if (count <= 0) return false;
    bytes += count;
    size -= count;
  }
  return true;
}

static void read_body(struct client *client) {
  struct body *body = &client->body;
  const int64_t most = client->file >= 0 ? service->largest_file : (int64_t)service->largest_body;
  while (!body->complete && client->state == reading_body) {
    const char *bytes;
    size_t size;
    ssize_t used = next_part(body, client->received, client->size, &bytes, &size);
    if (used < 0) return refuse(client, 400);
    // left refuses a length or chunk that is announced too large, before this part is stored; size
    // catches many small chunks that add up.
    if (body->size > most || body->left > most) return refuse(client, 413);
    if (client->file < 0) add_bytes(&body->kept, bytes, size);
    else if (!write_file(client->file, bytes, size)) return refuse(client, 507);
    use_up(client, used);
    if (!used) break;
  }
  if (body->complete) answer(client);
}

static void listen_to(struct client *client) {
  ssize_t used = service->listen_to(client, client->received, client->size);
  if (used >= 0) return use_up(client, used);
  // Called here once: the new state keeps drop from calling it again. answering also lets send_out
  // write what was said before it leaves.
  if (service->left) service->left(client);
  client->stay = false;
  client->state = answering;
}

void say(struct client *client, const void *bytes, size_t size) {
  if (client->out.size - client->sent > most_unsent) return;  // nobody reads there
  // A service may call this while it handles another client's request, so the memory in use is put
  // back afterwards.
  struct memory *before = memory;
  memory = &client->memory;
  add_bytes(&client->out, bytes, size);
  memory = before;
}

// Does all that can be done with what was received.
static void work(struct client *client) {
  memory = &client->memory;
  if (client->state == talking) return listen_to(client);
  // Head and body may come in one read, so this goes straight on to the body. A request without
  // one is already complete, and read_body answers it at once.
  if (client->state == reading_head && client->size && !begin_request(client)) return;
  if (client->state == reading_body) read_body(client);
}

// Output ----------------------------------------------------------------------------------

static bool fill_from_file(struct client *client) {
  char bytes[32 << 10];
  size_t size = client->file_left < (int64_t)sizeof bytes ? client->file_left : sizeof bytes;
  ssize_t count = read(client->answer_file, bytes, size);
  // The length has been promised in the head, so a file that ends early costs the connection.
  if (count <= 0) return false;
  client->out.size = client->sent = 0;
  add_bytes(&client->out, bytes, count);
  client->file_left -= count;
  return true;
}

// A connection closed while bytes arrive would take the answer with it.
static void leave(struct client *client) {
  shutdown(client->socket, SHUT_WR);
  client->state = leaving;
}

// False when the connection is of no more use.
static bool send_out(struct client *client) {
  memory = &client->memory;
  for (;;) {
    while (client->sent < client->out.size) {
      ssize_t count = write(client->socket, client->out.at + client->sent, client->out.size - client->sent);
      // A full socket is no failure: sent stays below out.size, so serve_http waits for POLLOUT
      // and calls again.
      if (count < 0) return errno == EAGAIN;
      client->sent += count;
    }
    if (client->file_left) {
      if (!fill_from_file(client)) return false;
    } else if (client->state == answering) {
      const bool stay = client->stay;
      // Empties out before work, which may put the next answer there. If it does, the loop goes
      // round and sends that too.
      start_over(client);
      if (stay) work(client);  // the next request may be here already
      else leave(client);
      if (!client->out.size) return true;
    } else {
      if (client->state != talking) return true;
      // All is sent, so the memory of the conversation can go; else it would grow with each
      // message. start_over sets reading_head, hence the next line.
      start_over(client);
      client->state = talking;
      return true;
    }
  }
}

static bool receive(struct client *client) {
  ssize_t count =
      read(client->socket, client->received + client->size, sizeof client->received - client->size);
  if (count <= 0) return count < 0 && errno == EAGAIN;
  if (client->state == leaving) return true;
  client->size += count;
  work(client);
  return true;
}

int serve_http(const struct http_service *chosen, const int *listeners, int count) {
  service = chosen;
  const int signals = net_signals();
  for (;;) {
    // Entry 0 is for signals, then come the listeners, then the clients in the order of `clients`.
    // The 8 extra entries allow for at most 7 listeners.
    struct pollfd waits[most_clients + 8] = {{signals, POLLIN, 0}};
    const int first = count + 1, last = first + client_count;
    const short greeting = has_room() ? POLLIN : 0;  // else new clients wait for their turn
    for (int i = 0; i < count; i++) waits[i + 1] = (struct pollfd){listeners[i], greeting, 0};
    for (int i = first; i < last; i++) {
      struct client *client = clients[i - first];
      // A client is not read from while output waits for it, so one that sends requests but takes
      // no answers can't pile them up.
      bool full = client->sent < client->out.size || client->file_left;
      waits[i] = (struct pollfd){client->socket, full ? POLLOUT : POLLIN, 0};
    }
    if (poll(waits, last, -1) < 0) return 1;

    char signal;
    if (waits[0].revents && read(signals, &signal, 1) == 1) return 0;
    for (int i = last; i-- > first;) {  // backwards, for the last one takes a dropped one's place
      if (!waits[i].revents) continue;
      struct client *client = clients[i - first];
      client->last = ++turns;
      if ((waits[i].events == POLLIN && !receive(client)) || !send_out(client)) drop(i - first);
    }
    // Comes after the clients, since greet may drop one and move another, while waits goes by the
    // numbers from before the poll.
    for (int i = 1; i <= count; i++)  // all who came: the next turn may be long
      while (waits[i].revents && greet(listeners[i - 1], i - 1))
        if (poll(&waits[i], 1, 0) < 0) return 1;
  }
}
