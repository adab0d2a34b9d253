/*
 * Holds the growing buffers that the machine builds its texts in, and the queue of events through
 * which it speaks to the host. tell() appends an event to the filling batch and notifies the host,
 * which calls events() for the size of the batch and buf() for its address. The rest is memory for
 * the host, the last error message, and system calls that do nothing but fail.
 */
#include <stdlib.h>
#include <string.h>

#include "guests/machine/machine.h"

_Thread_local int calls;  // gives the module thread-local data, as the real one has

void *room_for(size_t size) {
  void *room = malloc(size);
  if (!room) __builtin_trap();
  return room;
}
void add(struct buffer *buffer, const void *bytes, size_t size) {
  // Leaves room for a closing 0 that `size` doesn't count. Adding 10 bytes to an empty buffer
  // makes room for 2 * 10 + 64 = 84.
  if (buffer->size + size + 1 > buffer->room) {
    buffer->room = 2 * (buffer->size + size) + 64;
    buffer->at = realloc(buffer->at, buffer->room);
    if (!buffer->at) __builtin_trap();
  }
  memcpy(buffer->at + buffer->size, bytes, size);
  buffer->size += size;
  buffer->at[buffer->size] = 0;
}
void add_text(struct buffer *buffer, const char *text) { add(buffer, text, strlen(text)); }
// Written from the back, as the last digit is known first. 12.9 gives "12", and 0 still gives one
// digit; 24 places are enough for any 64-bit number.
void add_number(struct buffer *buffer, double number) {
  char digits[24], *at = digits + sizeof digits;
  uint64_t whole = (uint64_t)number;
  do *--at = '0' + whole % 10;
  while (whole /= 10);
  add(buffer, at, digits + sizeof digits - at);
}
void drop(struct buffer *buffer, size_t size) {
  memmove(buffer->at, buffer->at + size, buffer->size - size);
  buffer->size -= size;
}
void release(struct buffer *buffer) {
  free(buffer->at);
  *buffer = (struct buffer){0};
}

// One batch fills while the host reads the other.
static struct buffer filling, taken;
static const void *shown;

void show(const void *bytes) { shown = bytes; }
// An event is one byte of type, three 32-bit numbers and the payload: 13 bytes plus `size`.
void tell(enum event type, uint32_t id, uint32_t argument, const void *payload, size_t size) {
  const uint32_t numbers[] = {id, argument, size};
  const char kind = type;
  add(&filling, &kind, 1);
  add(&filling, numbers, sizeof numbers);
  add(&filling, payload, size);
  host_notify();
}
void print(const char *line) {
  tell(console_event, 0, 0, line, strlen(line));
  tell(console_event, 0, 0, "\r\n", 2);
}

EXPORT(events) int events(void) {
  const struct buffer batch = filling;
  // The batch read before lends its memory to the next one, so the host must be done with it
  // before it calls this again.
  filling = taken;
  filling.size = 0;
  taken = batch;
  shown = taken.at;
  return taken.size;
}
EXPORT(buf) const void *buf(void) { return shown; }
EXPORT(alloc) void *alloc(int size) { return ++calls, room_for(size); }
EXPORT(alloc_aligned) void *alloc_aligned(int size, int alignment) {
  // Rounds up to a multiple of the alignment, which has to be a power of two: 10 bytes at 8 become
  // 17 & -8 = 16.
  return aligned_alloc(alignment, (size + alignment - 1) & -alignment);
}
EXPORT(free) void give_back(void *at, int size) { (void)size, free(at); }

static const char *message = "";
// Keeps the pointer and not a copy, so `why` has to outlive the call, as a literal does.
int fail_with(const char *why) { return message = why, 1; }
EXPORT(error) const char *error(void) { return message; }
EXPORT(error_len) int error_len(void) { return strlen(message); }

// In place of the system calls that the C library would import.
#define SYSTEM(name) __imported_wasi_snapshot_preview1_##name
enum { bad_descriptor = 8 };
int SYSTEM(fd_write)(int file, int parts, int count, int written) {
  return (void)file, (void)parts, (void)count, (void)written, bad_descriptor;
}
int SYSTEM(fd_seek)(int file, int64_t offset, int from, int position) {
  return (void)file, (void)offset, (void)from, (void)position, bad_descriptor;
}
int SYSTEM(fd_close)(int file) { return (void)file, bad_descriptor; }
