// Reads HTTP/1.1 requests out of received bytes. Knows nothing of sockets.
#pragma once

#include "guests/old/http.h"

size_t head_size(const char *bytes, size_t size);  // 0: not all there yet

struct body {
  bool chunked, complete;
  int64_t left;  // of the body, or of the current chunk
  int64_t size;  // that came so far
  struct text kept;
};

// Reads a head of that size, which the request's texts then lie in. Returns 0, or the status with
// which to refuse it. `stay`: the client wants to keep the connection.
int parse_head(char *head, size_t size, struct request *request, struct body *body, bool *stay);

// Finds the next part of a body at the beginning of the received bytes. Returns how many of them
// are used up: 0 when it takes more to go on, less than 0 when they make no sense.
ssize_t next_part(struct body *body, const char *received, size_t size, const char **part, size_t *part_size);

const char *status_name(int status);
