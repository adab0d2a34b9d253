// The app in the machine: a web server on port 8080.
#include <stdlib.h>
#include <string.h>

#include "guests/machine/machine.h"

enum { port = 8080, most = 256 };

// One slot of a fixed table, free while `state` is 0. A finished connection leaves its id and its
// buffer behind in the slot, so `state` has to be looked at first.
static struct connection {
  uint32_t id;
  enum { unused, opening, open, leaving, gone } state;
  struct buffer in;
  bool host_finished, outgoing, answered;
  double wake;               // until then nothing is read; less than 0: no matter
  struct connection *asker;  // of an outgoing one
  uint64_t digest, size;     // of a body that is read slowly
  uint64_t body_left;
  bool in_body;
} connections[most];
// Counted up before use, so the first id is 1 and 0 can mean that there is no connection.
static uint32_t last_id;
static bool running;
static uint32_t count;

void start_app(void) { running = true; }
bool app_runs(void) { return running; }

static struct connection *find(uint32_t id) {
  for (int i = 0; i < most; i++)
    if (connections[i].state && connections[i].id == id) return &connections[i];
  return 0;
}
// Gives 0 when the table is full. `state` must not be `unused`, or the slot would count as free at
// once.
static struct connection *new_connection(int state) {
  for (int i = 0; i < most; i++)
    if (!connections[i].state) {
      // The last user's input is still here, and the assignment below would lose its address.
      release(&connections[i].in);
      connections[i] = (struct connection){.id = ++last_id, .state = state, .wake = -1};
      return &connections[i];
    }
  return 0;
}
// The buffers stay; new_connection() releases each one when its slot is taken again.
void forget_connections(void) {
  for (int i = 0; i < most; i++) connections[i].state = unused;
}

// ---- What the host does

EXPORT(tcp_connect) int tcp_connect(int to) {
  // A connection to another port, or before the app runs, gets an id too. It starts as `gone`, and
  // serve() reports it closed in a later slice.
  struct connection *made = new_connection(running && to == port ? opening : gone);
  return made ? (int)made->id : 0;
}
// The host has reached the server that connect_out() asked for, so the request goes out at once.
EXPORT(tcp_accept) void tcp_accept(int id) {
  struct connection *connection = find(id);
  if (!connection) return;
  connection->state = open;
  const char *request = "GET / HTTP/1.0\r\n\r\n";
  tell(data_event, id, 0, request, strlen(request));
}
// Only marks it; serve() then tells the asking client "refused" and frees the slot.
EXPORT(tcp_refuse) void tcp_refuse(int id) {
  struct connection *connection = find(id);
  if (connection) connection->state = gone;
}
EXPORT(tcp_send) void tcp_send(int id, const void *bytes, int size) {
  struct connection *connection = find(id);
  if (connection) add(&connection->in, bytes, size);
}
EXPORT(tcp_buffered) int tcp_buffered(int id) {
  const struct connection *connection = find(id);
  return connection ? (int)connection->in.size : 0;
}
EXPORT(tcp_close) void tcp_close(int id) {
  struct connection *connection = find(id);
  // What has already arrived is still served; serve() ends the connection when no work is left in
  // it.
  if (connection) connection->host_finished = true;
}

// ---- Requests

static void answer(struct connection *to, const void *bytes, size_t size) {
  struct buffer text = {0};
  add_text(&text, "HTTP/1.1 200 OK\r\nContent-Length: ");
  add_number(&text, size);
  add_text(&text, "\r\n\r\n");
  add(&text, bytes, size);
  // tell() copies the bytes into the batch, so the text can be released right after.
  tell(data_event, to->id, 0, text.at, text.size);
  release(&text);
}
static void answer_text(struct connection *to, const char *text) { answer(to, text, strlen(text)); }
static void answer_number(struct connection *to, double number) {
  struct buffer text = {0};
  add_number(&text, number);
  answer(to, text.at, text.size);
  release(&text);
}

// The value of a parameter; "" if there is none.
static const char *parameter(const char *target, const char *name) {
  // Shared by all calls: the next one overwrites the value, so use it or convert it before asking
  // for another.
  static char value[512];
  const size_t size = strlen(name);
  const char *at = strchr(target, '?');
  // `at` stands on the '?' or '&' before a name. For "/file?p=/a&q=1" and "p" the value is "/a".
  // Nothing is decoded, and what is longer than 511 bytes is cut.
  for (; at; at = strchr(at + 1, '&'))
    if (!strncmp(at + 1, name, size) && at[1 + size] == '=') {
      const size_t length = strcspn(at + 2 + size, "& ");
      memcpy(value, at + 2 + size, length < 511 ? length : 511);
      value[length < 511 ? length : 511] = 0;
      return value;
    }
  return "";
}
// A parameter that isn't there gives "", and so 0.
static double number_of(const char *target, const char *name) {
  return strtoul(parameter(target, name), 0, 10);
}

static void answer_file(struct connection *client, const char *path) {
  // In the order of `file_state`. The empty one is for `waiting`, which never gets as far as being
  // looked up.
  static const char *const words[] = {"no file", "", "failed", "unreadable"};
  struct buffer content;
  const enum file_state state = find_file(path, &content);
  if (state == present) return answer(client, content.at, content.size);
  if (state != waiting) return answer_text(client, words[state]);
  // With `answered` false, take_request() keeps the request in the buffer and handles it anew when
  // `wake` has passed, until the host has brought the file or given up.
  client->wake = now() + 1;  // ask again
  client->answered = false;
}

// The client counts as answered although nothing has been sent yet: its answer comes from
// pass_on(), or from serve() when the host refuses.
static void connect_out(struct connection *client, const char *target) {
  struct connection *made = new_connection(opening);
  if (!made) return answer_text(client, "too many");
  made->outgoing = true;
  made->asker = client;
  // The port is turned into a number before the host is looked up, as both lookups share one
  // static buffer. The other way round `host` would point at the digits of the port.
  const uint32_t its_port = number_of(target, "port");
  const char *host = parameter(target, "host");
  tell(connect_event, made->id, its_port, host, strlen(host));
}

static void send_much(struct connection *client, size_t size) {
  char *bytes = room_for(size);
  // The value goes up by one every 1024 bytes and starts again after 256 KB, so that a lost or
  // moved part shows: byte 2048 is 2.
  for (size_t i = 0; i < size; i++) bytes[i] = (char)(i >> 10);
  answer(client, bytes, size);
  free(bytes);
}

static void handle(struct connection *client, const char *target) {
  // Assumed from the start; a path that can't answer yet takes it back.
  client->answered = true;
  const size_t size = strcspn(target, "? ");
// Compares the whole path up to '?' or a blank, so "/counter" isn't taken for "/count".
#define IS(path) (size == sizeof path - 1 && !memcmp(target, path, size))
  if (IS("/file")) return answer_file(client, parameter(target, "p"));
  if (IS("/count")) return answer_number(client, ++count);
  if (IS("/time")) return answer_number(client, now());
  if (IS("/log")) return print(parameter(target, "text")), answer_text(client, "printed");
  if (IS("/calc")) {
    uint32_t translated;
    struct buffer text = {0};
    add_number(&text, calculate(number_of(target, "from"), number_of(target, "to"), &translated));
    add_text(&text, " ");
    add_number(&text, translated);
    answer(client, text.at, text.size);
    return release(&text);
  }
  if (IS("/connect")) return connect_out(client, target);
  if (IS("/source")) return send_much(client, number_of(target, "size"));
  if (IS("/busy")) return busy_until = now() + number_of(target, "ms"), answer_text(client, "busy");
  if (IS("/halt")) return halted = true, answer_text(client, "halted");
  // Reading through a volatile pointer counts as an effect, which keeps the compiler from removing
  // the endless loop.
  if (IS("/stuck"))
    for (;;) (void)*(volatile char *)0;
  if (IS("/crash")) __builtin_trap();
  if (IS("/sink")) {
    // Until `wake` the body piles up unread in `in`, where tcp_buffered() shows its size. After
    // that take_body() works through it.
    client->wake = now() + number_of(target, "wait");
    client->in_body = true;
    client->answered = false;
    return;
  }
  answer_text(client, "hello");
}

// ---- The work of each slice

static bool take_body(struct connection *client) {
  // Never more than the body, as the next request may already lie behind it.
  const size_t size = client->in.size < client->body_left ? client->in.size : client->body_left;
  for (size_t i = 0; i < size; i++)
    client->digest = (client->digest ^ (uint8_t)client->in.at[i]) * 0x100000001b3;
  client->size += size;
  client->body_left -= size;
  drop(&client->in, size);
  // Without new bytes there was no work, and saying so lets the slice end. An empty body skips
  // this and is answered at once.
  if (client->body_left) return size != 0;
  struct buffer text = {0};
  add_number(&text, client->size);
  add_text(&text, " ");
  // Folded to 32 bits because add_number() takes a double, which can't hold every 64-bit number
  // exactly.
  add_number(&text, (uint32_t)(client->digest ^ client->digest >> 32));
  answer(client, text.at, text.size);
  release(&text);
  client->in_body = false;
  return true;
}

static bool take_request(struct connection *client) {
  // Before the first bytes have come `in.at` is null, so the size is asked first.
  const char *end = client->in.size ? strstr(client->in.at, "\r\n\r\n") : 0;
  if (!end) return false;
  const char *length = strcasestr(client->in.at, "\r\ncontent-length:");
  // Counts only within this request's head; one found behind `end` belongs to the body or to a
  // later request. 17 is the length of the searched text with its line break and colon.
  client->body_left = length && length < end ? strtoull(length + 17, 0, 10) : 0;
  client->digest = 0xcbf29ce484222325, client->size = 0;
  handle(client, strchr(client->in.at, ' ') + 1);
  if (!client->answered && !client->in_body) return false;  // it is tried again
  // Removes the head and its blank line. The body stays for take_body().
  drop(&client->in, end + 4 - client->in.at);
  return true;
}

// What another server says is the answer for the client that asked.
static bool pass_on(struct connection *server) {
  // The answer states its length up front, so it has to wait until the other server has finished.
  if (!server->host_finished) return false;
  answer(server->asker, server->in.at, server->in.size);
  tell(finished_event, server->id, 0, "", 0);
  tell(closed_event, server->id, 0, "", 0);
  server->state = unused;
  return true;
}

static bool serve(struct connection *connection) {
  if (connection->state == unused || (connection->wake >= 0 && now() < connection->wake)) return false;
  // Cleared before the work, so that a `wake` set from here on means the request wants another
  // try.
  connection->wake = -1;
  if (connection->state == gone) {
    if (connection->outgoing) answer_text(connection->asker, "refused");
    else tell(closed_event, connection->id, 0, "", 0);
    connection->state = unused;
    return true;
  }
  if (connection->state == opening) {
    // Nothing to do until the host calls tcp_accept() or tcp_refuse().
    if (connection->outgoing) return false;
    tell(established_event, connection->id, 0, "", 0);
    connection->state = open;
    return true;
  }
  if (connection->outgoing) return pass_on(connection);
  if (connection->in_body ? take_body(connection) : take_request(connection)) return true;
  // A request waiting for its next try keeps the connection open, even if the host has finished
  // sending.
  if (!connection->host_finished || connection->wake >= 0) return false;
  tell(finished_event, connection->id, 0, "", 0);
  tell(closed_event, connection->id, 0, "", 0);
  connection->state = unused;
  return true;
}

bool serve_app(void) {
  bool worked = false;
  // Uses |= so that each connection gets its turn, even after one has had work.
  for (int i = 0; i < most; i++) worked |= serve(&connections[i]);
  return worked;
}

// The earliest `wake` of the connections in use. 0 would be a valid time, so only a negative
// number means none.
double next_timer(void) {
  double next = -1;
  for (int i = 0; i < most; i++)
    if (connections[i].state && connections[i].wake >= 0 && (next < 0 || connections[i].wake < next))
      next = connections[i].wake;
  return next;
}
