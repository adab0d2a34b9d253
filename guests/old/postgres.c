#include "guests/old/postgres.h"

#include <limits.h>
#include <stdio.h>
#include <string.h>

#include "guests/old/crypto.h"
#include "guests/lib/net.h"

enum { largest_message = 256 << 20, longest_wait = 25000 };  // the server itself gives up before

struct database {
  const char *host, *user, *password, *name, *program;
  int port, socket;   // -1 when not connected
  size_t begin, end;  // what was received and isn't used yet
  char received[16 << 10];
};

// A message from the server.
struct message {
  char kind;
  char *bytes;  // a NUL follows them
  size_t size;
};

// URL -----------------------------------------------------------------------------------

struct database *open_database(const char *url, const char *program) {
  const char *rest = after(url, "postgres://");
  if (!rest) rest = after(url, "postgresql://");
  if (!rest) return 0;
  size_t user = strcspn(rest, ":@/"), secret = 0;
  const char *password = rest + user;
  if (*password == ':') secret = strcspn(++password, "@/");
  const char *host = password + secret;
  if (*host++ != '@') return 0;
  size_t host_size = strcspn(host, ":/?"), name_size = 0;
  const char *name = strchr(host, '/');
  if (name) name_size = strcspn(++name, "?");

  const int port = host[host_size] == ':' ? atoi(host + host_size + 1) : 5432;
  return open_database_at(part(host, host_size), port, percent_decoded(rest, user, false),
                          percent_decoded(password, secret, false),
                          name_size ? percent_decoded(name, name_size, false) : "postgres", program);
}

struct database *open_database_at(const char *host, int port, const char *user, const char *password,
                                  const char *name, const char *program) {
  if (!host || !user || !password || !name) return 0;
  struct database *database = keep(sizeof *database);
  *database = (struct database){host, user, password, name, program, port, .socket = -1};
  return database;
}

// Messages ------------------------------------------------------------------------------

static void add_number(struct text *out, uint32_t number, int size) {
  while (size--) {
    uint8_t byte = number >> 8 * size;
    add_bytes(out, &byte, 1);
  }
}

static uint32_t number_at(const char *bytes, int size) {
  uint32_t number = 0;
  while (size--) number = number << 8 | (uint8_t)*bytes++;
  return number;
}

// Its size is written when it ends.
static size_t begin_message(struct text *out, char kind) {
  if (kind) add_bytes(out, &kind, 1);
  add_number(out, 0, 4);
  return out->size - 4;
}

static void end_message(struct text *out, size_t begin) {
  uint32_t size = out->size - begin;
  for (int i = 0; i < 4; i++) out->at[begin + i] = (char)(size >> (24 - 8 * i));
}

static void add_string(struct text *out, const char *string) { add_bytes(out, string, strlen(string) + 1); }

static bool send_all(struct database *database, const struct text *out) {
  for (size_t sent = 0; sent < out->size;) {
    ssize_t count = write(database->socket, out->at + sent, out->size - sent);
    if (count <= 0) return false;
    sent += count;
  }
  return true;
}

static bool receive(struct database *database, char *to, size_t size) {
  while (size) {
    if (database->begin == database->end) {
      // A server that has died may never answer, and we may be asked to end meanwhile.
      struct pollfd waits[] = {{database->socket, POLLIN, 0}, {net_signals(), POLLIN, 0}};
      if (poll(waits, 2, longest_wait) < 0 || !waits[0].revents) return false;
      ssize_t count = read(database->socket, database->received, sizeof database->received);
      if (count <= 0) return false;
      database->begin = 0;
      database->end = count;
    }
    size_t count = database->end - database->begin;
    if (count > size) count = size;
    memcpy(to, database->received + database->begin, count);
    database->begin += count;
    to += count;
    size -= count;
  }
  return true;
}

static bool receive_message(struct database *database, struct message *message) {
  char head[5];
  if (!receive(database, head, sizeof head)) return false;
  uint32_t size = number_at(head + 1, 4);
  if (size < 4 || size > largest_message) return false;
  *message = (struct message){.kind = head[0], .bytes = keep(size - 4 + 1), .size = size - 4};
  return receive(database, message->bytes, message->size);
}

static void read_error(const struct message *message, struct rows *rows) {
  rows->code = "XX000";
  rows->message = "the database refused, and didn't say why";
  for (const char *at = message->bytes, *end = at + message->size; at < end && *at; at += strlen(at) + 1) {
    const char kind = *at++;
    if (kind == 'C') rows->code = at;
    if (kind == 'M') rows->message = at;
    if (kind == 'D') rows->detail = at;
    if (kind == 'H') rows->hint = at;
  }
}

// Adds a row, whose values stay where the message has them.
static bool read_row(const struct message *message, struct rows *rows) {
  char *at = message->bytes, *end = at + message->size;
  if (end - at < 2) return false;
  int columns = number_at(at, 2);
  if (rows->count && columns != rows->columns) return false;
  rows->columns = columns;
  at += 2;
  if (!(rows->count & (rows->count - 1))) {  // the room doubles
    const char **more = keep((size_t)(rows->count ? 2 * rows->count : 1) * columns * sizeof *more + 1);
    if (rows->count) memcpy(more, rows->values, (size_t)rows->count * columns * sizeof *more);
    rows->values = more;
  }
  const char **values = rows->values + (size_t)rows->count * columns;
  for (int i = 0; i < columns; i++) {
    if (end - at < 4) return false;
    uint32_t size = number_at(at, 4);
    *at = 0;  // ends the value before
    at += 4;
    if (size == UINT32_MAX) continue;
    if (size > (size_t)(end - at)) return false;
    values[i] = at;
    at += size;
  }
  rows->count++;
  return true;
}

// Sign-in -------------------------------------------------------------------------------

// The value of `name` in "r=...,s=...,i=...".
static const char *attribute(const char *list, char name) {
  for (; *list; list += strcspn(list, ","), list += *list == ',')
    if (list[0] == name && list[1] == '=') return part(list + 2, strcspn(list + 2, ","));
  return "";
}

static bool send_answer(struct database *database, const char *mechanism, const char *answer) {
  struct text out = {0};
  size_t begin = begin_message(&out, 'p');
  if (mechanism) {
    add_string(&out, mechanism);
    add_number(&out, strlen(answer), 4);
  }
  add(&out, answer);
  end_message(&out, begin);
  return send_all(database, &out);
}

// SCRAM-SHA-256: each side shows that it knows the password, without telling it.
static const char *prove(struct database *database) {
  const char *nonce = random_name(), *first = textf("n=,r=%s", nonce);
  struct message message;
  if (!send_answer(database, "SCRAM-SHA-256", textf("n,,%s", first)) || !receive_message(database, &message))
    return "connection lost";
  if (message.kind != 'R' || message.size < 4 || number_at(message.bytes, 4) != 11) return "wrong password";

  const char *challenge = message.bytes + 4, *both = attribute(challenge, 'r'),
             *encoded = attribute(challenge, 's');
  struct text salt = {0};
  const int rounds = atoi(attribute(challenge, 'i'));
  if (!after(both, nonce) || !*after(both, nonce) || rounds < 1 || rounds > 1000000 ||
      !base64_decoded(base64, encoded, strlen(encoded), &salt))
    return "malformed challenge";

  uint8_t salted[hash_size], client[hash_size], stored[hash_size], signature[hash_size], server[hash_size];
  stretch(database->password, salt.at, salt.size, rounds, salted);
  const char *last = textf("c=biws,r=%s", both), *all = textf("%s,%s,%s", first, challenge, last);
  struct hmac_key key = hmac_key(salted, hash_size);
  hmac(&key, "Client Key", 10, client);
  hmac(&key, "Server Key", 10, server);
  sha256(client, hash_size, stored);
  key = hmac_key(stored, hash_size);
  hmac(&key, all, strlen(all), signature);
  for (int i = 0; i < hash_size; i++) client[i] ^= signature[i];
  struct text answer = {0};
  addf(&answer, "%s,p=", last);
  add_base64(&answer, base64, client, hash_size);
  if (!send_answer(database, 0, answer.at) || !receive_message(database, &message)) return "connection lost";
  if (message.kind != 'R' || message.size < 4 || number_at(message.bytes, 4) != 12) return "wrong password";

  key = hmac_key(server, hash_size);
  hmac(&key, all, strlen(all), signature);
  struct text expected = {0};
  add_base64(&expected, base64, signature, hash_size);
  const char *shown = attribute(message.bytes + 4, 'v');
  if (strlen(shown) != expected.size || !same_bytes(shown, expected.at, expected.size))
    return "the server doesn't know the password";
  return 0;
}

// Null, or why not.
static const char *sign_in(struct database *database) {
  const char *const settings[] = {"user",
                                  database->user,
                                  "database",
                                  database->name,
                                  "application_name",
                                  database->program,
                                  "client_encoding",
                                  "UTF8",
                                  "statement_timeout",
                                  "20000"};
  struct text out = {0};
  size_t begin = begin_message(&out, 0);
  add_number(&out, 3 << 16, 4);
  for (size_t i = 0; i < sizeof settings / sizeof *settings; i++) add_string(&out, settings[i]);
  add_number(&out, 0, 1);
  end_message(&out, begin);
  if (!send_all(database, &out)) return "connection lost";

  struct message message;
  while (receive_message(database, &message)) {
    if (message.kind == 'Z') return 0;
    if (message.kind == 'E') {
      struct rows refused = {0};
      read_error(&message, &refused);
      return refused.message;
    }
    if (message.kind != 'R') continue;
    const uint32_t wish = message.size < 4 ? UINT32_MAX : number_at(message.bytes, 4);
    if (wish != 0 && wish != 10) return "the server asks for another way to sign in than scram-sha-256";
    const char *failure = wish ? prove(database) : 0;
    if (failure) return failure;
  }
  return "connection lost";
}

static void disconnect(struct database *database) {
  if (database->socket >= 0) close(database->socket);
  database->socket = -1;
}

static const char *connect_database(struct database *database) {
  if (database->socket >= 0) {
    // Nobody speaks to us unasked, except to say goodbye.
    struct pollfd word = {database->socket, POLLIN, 0};
    if (database->begin == database->end && poll(&word, 1, 0) == 0) return 0;
    disconnect(database);
  }
  database->begin = database->end = 0;
  database->socket = net_connect(database->host, database->port);
  if (database->socket < 0) return "connection refused";
  const char *failure = sign_in(database);
  if (failure) disconnect(database);
  return failure;
}

// Questions -----------------------------------------------------------------------------

static void add_statement(struct text *out, const char *sql, const char *const *values, int count) {
  size_t begin = begin_message(out, 'P');
  add_string(out, "");
  add_string(out, sql);
  add_number(out, 0, 2);
  end_message(out, begin);

  begin = begin_message(out, 'B');
  add_string(out, "");
  add_string(out, "");
  add_number(out, 0, 2);
  add_number(out, count, 2);
  for (int i = 0; i < count; i++) {
    add_number(out, values[i] ? strlen(values[i]) : UINT32_MAX, 4);
    if (values[i]) add(out, values[i]);
  }
  add_number(out, 0, 2);
  end_message(out, begin);

  begin = begin_message(out, 'E');
  add_string(out, "");
  add_number(out, 0, 4);
  end_message(out, begin);
}

// Takes the rows of the last statement, or the first error. False if the connection is of no more use.
static bool read_answers(struct database *database, int statements, struct rows *rows) {
  struct message message;
  while (receive_message(database, &message)) {
    if (message.kind == 'Z') return true;
    if (message.kind == 'E') read_error(&message, rows);
    if (message.kind == 'C') statements--;
    if (message.kind == 'D' && statements == 1 && !read_row(&message, rows)) return false;
  }
  return false;
}

static struct rows lost(struct database *database, const char *why) {
  disconnect(database);
  fprintf(stderr, "%s: database: %s\n", database->program, why);
  return (struct rows){.code = "08006", .message = "The database can't be reached"};
}

struct rows ask_database(struct database *database, const struct caller *caller, const char *sql,
                         const char *const *values, int count) {
  const char *failure = connect_database(database);
  if (failure) return lost(database, failure);
  if (count > UINT16_MAX) return (struct rows){.code = "54023", .message = "Too many values"};

  // All that is sent before the final S is one transaction, in which each statement sees the
  // settings made by the one before.
  struct text out = {0};
  int statements = 1;
  if (caller) {
    const char *const settings[] = {caller->role, caller->claims};
    add_statement(&out, "select set_config('role', $1, true), set_config('request.jwt.claims', $2, true)",
                  settings, 2);
    statements++;
  }
  add_statement(&out, sql, values, count);
  end_message(&out, begin_message(&out, 'S'));
  if (!send_all(database, &out)) return lost(database, "connection lost");

  struct rows rows = {0};
  return read_answers(database, statements, &rows) ? rows : lost(database, "connection lost");
}

void add_name(struct text *sql, const char *name) {
  add(sql, "\"");
  for (; *name; name++) add_bytes(sql, *name == '"' ? "\"\"" : name, *name == '"' ? 2 : 1);
  add(sql, "\"");
}
