// Clients that talk to each other over WebSocket: they join topics, and hear what others broadcast
// there. Changes of the database, presence and private topics are refused.
//   GET /socket/websocket?apikey=KEY
//   POST /api/broadcast                    {"messages":[{"topic":"x","event":"e","payload":{}}]}
#include <stdio.h>
#include <string.h>

#include "guests/old/json.h"
#include "guests/lib/net.h"
#include "guests/old/postgres.h"
#include "guests/old/websocket.h"

static const char *secret;

// Messages --------------------------------------------------------------------------------

// Written {"topic":"t","event":"e","payload":{},"ref":"1","join_ref":"1"}, or as an array: [join_ref,
// ref, topic, event, payload]. Whoever writes one form wants to read the same.
struct message {
  bool as_array;
  const char *join, *reference, *payload;  // JSON
  const char *topic, *event;
};

static bool read_message(const char *text, struct message *message) {
  const char *value = json_read(text), *parts[5] = {0};
  static const char *const names[] = {"join_ref", "ref", "topic", "event", "payload"};
  if (!value) return false;
  message->as_array = *value == '[';
  const char *item = message->as_array ? json_first(value) : 0;
  for (int i = 0; i < 5; i++, item = item ? json_next(item) : 0)
    parts[i] = message->as_array ? item : json_member(value, names[i]);
  message->join = parts[0] ? json_source(parts[0]) : "null";
  message->reference = parts[1] ? json_source(parts[1]) : "null";
  message->topic = json_text(parts[2]);
  message->event = json_text(parts[3]);
  message->payload = parts[4] ? json_source(parts[4]) : "{}";
  return message->topic && message->event;
}

static void send_message(struct client *client, const struct message *message) {
  const char *topic = json_quoted(message->topic), *event = json_quoted(message->event);
  const char *text = message->as_array ? textf("[%s,%s,%s,%s,%s]", message->join, message->reference, topic,
                                               event, message->payload)
                                       : textf("{\"event\":%s,\"payload\":%s,\"ref\":%s,\"topic\":%s}", event,
                                               message->payload, message->reference, topic);
  struct text out = {0};
  add_frame(&out, text_frame, text, strlen(text));
  say(client, out.at, out.size);
}

static void reply(struct client *client, const struct message *to, const char *status, const char *response) {
  struct message answer = *to;
  answer.event = "phx_reply";
  answer.payload = textf("{\"status\":\"%s\",\"response\":%s}", status, response);
  send_message(client, &answer);
}

static void refuse(struct client *client, const struct message *message, const char *reason) {
  reply(client, message, "error", textf("{\"reason\":\"%s\"}", reason));
}

// Topics ----------------------------------------------------------------------------------

// A client on a topic.
struct member {
  struct member *next;
  struct client *client;
  bool as_array, hears_itself, wants_receipts;
  char *topic, *join;
};
static struct member *members;

static struct member **find_member(const struct client *client, const char *topic) {
  struct member **place = &members;
  while (*place && ((*place)->client != client || (topic && !same((*place)->topic, topic))))
    place = &(*place)->next;
  return place;
}

static void remove_member(struct member **place) {
  struct member *member = *place;
  *place = member->next;
  free(member->topic);
  free(member->join);
  free(member);
}

static void left(struct client *client) {
  for (struct member **place; *(place = find_member(client, 0));) remove_member(place);
}

static void broadcast(const struct client *from, const char *topic, const char *payload) {
  for (const struct member *member = members; member; member = member->next)
    if (same(member->topic, topic) && (member->client != from || member->hears_itself))
      send_message(member->client,
                   &(struct message){member->as_array, member->join, "null", payload, topic, "broadcast"});
}

static void join(struct client *client, const struct message *message) {
  const char *config = json_member(message->payload, "config"), *wishes = json_member(config, "broadcast"),
             *changes = json_member(config, "postgres_changes"),
             *token = json_text(json_member(message->payload, "access_token")), *refusal;
  if (!after(message->topic, "realtime:")) return refuse(client, message, "unmatched topic");
  if (token && !token_claims(token, secret, &refusal)) return refuse(client, message, refusal);
  if (json_is_true(json_member(config, "private")))
    return refuse(client, message, "There are no private topics here");
  if (changes && json_first(changes))
    return refuse(client, message, "Changes of the database are not told here");

  struct member **old = find_member(client, message->topic), *member = calloc(1, sizeof *member);
  if (*old) remove_member(old);
  if (!member) abort();
  *member = (struct member){members,
                            client,
                            message->as_array,
                            json_is_true(json_member(wishes, "self")),
                            json_is_true(json_member(wishes, "ack")),
                            strdup(message->topic),
                            strdup(message->join)};
  if (!member->topic || !member->join) abort();
  members = member;
  reply(client, message, "ok", "{\"postgres_changes\":[]}");
}

static void take_message(struct client *client, const struct message *message) {
  struct member **member = find_member(client, message->topic);
  if (same(message->event, "phx_join")) return join(client, message);
  if (same(message->event, "access_token")) return;
  if (same(message->event, "heartbeat") && same(message->topic, "phoenix"))
    return reply(client, message, "ok", "{}");
  if (!*member) return refuse(client, message, "unmatched topic");
  if (same(message->event, "phx_leave")) {
    remove_member(member);
    return reply(client, message, "ok", "{}");
  }
  if (!same(message->event, "broadcast"))
    return refuse(client, message, "Only broadcasts are passed on here");
  broadcast(client, message->topic, message->payload);
  if ((*member)->wants_receipts) reply(client, message, "ok", "{}");
}

static ssize_t listen_to(struct client *client, char *bytes, size_t size) {
  struct frame frame;
  size_t all = 0;
  for (ssize_t used; (used = read_frame(bytes + all, size - all, &frame)); all += used) {
    struct text out = {0};
    if (used < 0 || frame.kind == close_frame) {
      const char too_big[2] = {1009 >> 8, (char)(1009 & 0xff)};
      if (used < 0) add_frame(&out, close_frame, too_big, sizeof too_big);
      else add_frame(&out, close_frame, frame.bytes, frame.size < 2 ? 0 : 2);
      say(client, out.at, out.size);
      return -1;
    }
    struct message message;
    if (frame.kind == text_frame && read_message(part(frame.bytes, frame.size), &message))
      take_message(client, &message);
    if (frame.kind != ping_frame) continue;
    add_frame(&out, pong_frame, frame.bytes, frame.size);
    say(client, out.at, out.size);
  }
  return all;
}

// Requests --------------------------------------------------------------------------------

static void answer_error(struct answer *answer, int status, const char *message) {
  answer->status = status;
  addf(&answer->body, "{\"message\":%s}", json_quoted(message));
}

static void open_socket(const struct request *request, struct answer *answer) {
  const char *key = request_parameter(request, "apikey") ?: request_header(request, "x-api-key"), *refusal,
             *upgrade = request_header(request, "upgrade"),
             *accept = request_header(request, "sec-websocket-key");
  if (!key || !token_claims(key, secret, &refusal)) return answer_error(answer, 403, "The key is not valid");
  accept = accept ? websocket_accept(accept) : 0;
  if (!upgrade || strcasecmp(upgrade, "websocket") || !accept)
    return answer_error(answer, 400, "This is for WebSocket");
  answer->status = 101;
  add_header(answer, "Upgrade", "websocket");
  add_header(answer, "Sec-WebSocket-Accept", accept);
}

static void broadcast_all(const struct request *request, struct answer *answer) {
  const char *key = request_header(request, "apikey"), *refusal = 0, *body = json_read(request->body),
             *messages = json_member(body, "messages");
  if (key ? !token_claims(key, secret, &refusal)
          : !request_header(request, "authorization") || caller_of(request, secret, "anon").refusal)
    return answer_error(answer, 401, "The key is not valid");
  if (!messages || *messages != '[') return answer_error(answer, 422, "messages must be an array");
  for (const char *item = json_first(messages); item; item = json_next(item)) {
    const char *topic = json_text(json_member(item, "topic")), *payload = json_member(item, "payload");
    const char *event = json_quoted(json_text(json_member(item, "event")));
    if (topic)
      broadcast(0, textf("realtime:%s", topic),
                textf("{\"type\":\"broadcast\",\"event\":%s,\"payload\":%s}", event,
                      payload ? json_source(payload) : "{}"));
  }
  answer->status = 202;
}

static void handle(struct request *request, struct answer *answer) {
  if (same(request->method, "GET") && same(request->path, "/socket/websocket")) open_socket(request, answer);
  else if (same(request->method, "POST") && same(request->path, "/api/broadcast"))
    broadcast_all(request, answer);
  else answer_error(answer, 404, "Not found");
}

// What this release is asked to do, in the words of the platform's own.
static const char *expression(int count, char **arguments) {
  for (int i = 1; i + 1 < count; i++)
    if (same(arguments[i], "--eval")) return arguments[i + 1];
  return "";
}

int main(int count, char **arguments) {
  secret = getenv("API_JWT_SECRET");
  const char *port = getenv("DB_PORT"), *listen_port = getenv("PORT");
  struct database *database = open_database_at(getenv("DB_HOST"), port ? atoi(port) : 5432, getenv("DB_USER"),
                                               getenv("DB_PASSWORD"), getenv("DB_NAME"), "realtime");
  if (!secret || !database || !listen_port) {
    fprintf(stderr, "realtime: DB_HOST, DB_USER, DB_PASSWORD, DB_NAME, API_JWT_SECRET and PORT are needed\n");
    return 1;
  }
  if (strstr(expression(count, arguments), "migrate_only")) {  // the tables come with the database
    struct rows rows = ask(database, 0, "select from realtime.messages limit 0");
    if (rows.code) fprintf(stderr, "realtime: %s\n", rows.message);
    return rows.code ? 1 : 0;
  }
  const int listener = net_listen(atoi(listen_port));
  if (listener < 0) {
    fprintf(stderr, "realtime: cannot listen on port %s\n", listen_port);
    return 1;
  }
  const struct http_service service = {
      .handle = handle, .largest_body = 1 << 20, .listen_to = listen_to, .left = left};
  return serve_http(&service, &listener, 1);
}
