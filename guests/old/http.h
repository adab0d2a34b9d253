// Serves HTTP/1.1 to many clients on one thread. A client that is slow, or says nothing, keeps
// nobody else waiting; only an answer that is being worked out does.
#pragma once

#include <stdint.h>
#include <sys/types.h>

#include "guests/old/text.h"

struct header {
  const char *name, *value;
};

struct request {
  const char *method, *path, *query;  // as they came; the query without its question mark
  const struct header *headers;
  int header_count, listener;
  // The whole body, with a NUL behind it. Empty if the service had it written to a file.
  const char *body;
  size_t body_size;
  int64_t file_size;
  struct client *client;
  void *service_data;  // null at first
};
const char *request_header(const struct request *request, const char *name);     // null if missing
const char *request_parameter(const struct request *request, const char *name);  // decoded; likewise
const char *next_parameter(const char **query, const char **value);              // its name; null at the end

// Starts as {.status = 200, .type = "application/json", .file = -1}.
struct answer {
  int status;
  const char *type;     // null: no Content-Type
  struct text headers;  // further ones, each with its line end
  struct text body;
  int file;  // sent after the body, then closed
  int64_t file_size;
};

// Leaves out what would end the header early.
void add_header(struct answer *answer, const char *name, const char *value);

struct client;
struct http_service {
  void (*handle)(struct request *request, struct answer *answer);
  size_t largest_body;  // of those in memory
  // If given, it may choose a file for a body, once the headers are there. -1: none.
  int (*file_for)(struct request *request);
  int64_t largest_file;
  void (*dropped)(struct request *request);  // its body never came whole
  // After an answer with status 101, for all that the client sends: takes what it can of the bytes
  // received, and tells how many these are. Less than 0: hang up, once all is said.
  ssize_t (*listen_to)(struct client *client, char *bytes, size_t size);
  void (*left)(struct client *client);
};

// Sends something to any client that is listened to.
void say(struct client *client, const void *bytes, size_t size);

// Serves until the guest is asked to end. Returns its exit code.
int serve_http(const struct http_service *service, const int *listeners, int count);
