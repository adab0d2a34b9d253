// WebSocket messages, each in one frame.
#pragma once

#include <sys/types.h>

#include "guests/old/text.h"

const char *websocket_accept(const char *key);  // the answer to a client's Sec-WebSocket-Key

enum frame_kind { text_frame = 1, binary_frame = 2, close_frame = 8, ping_frame = 9, pong_frame = 10 };
struct frame {
  enum frame_kind kind;
  char *bytes;
  size_t size;
};

// Finds a client's frame at the beginning of the bytes, which it decodes in place. Returns its size
// there, 0 if it isn't whole yet, or less than 0 for what no client may send, or what is in pieces.
ssize_t read_frame(char *bytes, size_t size, struct frame *frame);
void add_frame(struct text *out, enum frame_kind kind, const void *bytes, size_t size);
