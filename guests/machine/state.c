// The machine's state is its memory between the stack and the heap's end, as it lies there. It holds indexes
// of functions and addresses of data, so only the same build can take it: a mark stands first.
#include <stdlib.h>
#include <string.h>

#include "guests/machine/machine.h"

enum { page = 65536, piece = 1 << 20 };
static const char mark[16] = "stand-in, 1";

extern char __global_base[];
void forget_translations(void);
void forget_connections(void);
double saved_now(void);
void set_now(double time);

static char *next_saved, *end;
static double saved_at;

EXPORT(save_begin) int save_begin(void) {
  next_saved = 0;
  end = (char *)(__builtin_wasm_memory_size(0) * page);
  saved_at = saved_now();
  return 0;
}
EXPORT(save_next) int save_next(void) {
  if (!next_saved) {
    next_saved = __global_base;
    show(mark);
    return sizeof mark;
  }
  const size_t left = end - next_saved, size = left < piece ? left : piece;
  show(next_saved);
  next_saved += size;
  return size;
}
EXPORT(save_abort) void save_abort(void) {}

// It comes in pieces, and goes to its place in one step.
static struct buffer incoming;
EXPORT(state_begin) void state_begin(int zero) { (void)zero, release(&incoming); }
EXPORT(state_feed) int state_feed(const void *bytes, int size) { return add(&incoming, bytes, size), 0; }
EXPORT(state_finish) int state_finish(void) {
  if (incoming.size < sizeof mark || memcmp(incoming.at, mark, sizeof mark))
    return fail_with("this state is of another machine");
  const size_t size = incoming.size - sizeof mark, pages = (size + page - 1) / page,
               needed = ((size_t)__global_base + size + page - 1) / page,
               have = __builtin_wasm_memory_size(0);
  // Above everything, so that nothing is overwritten before it has been read.
  const size_t start = have > needed ? have : needed;
  if (__builtin_wasm_memory_grow(0, start + pages - have) == (size_t)-1) return fail_with("no memory");
  char *copy = (char *)(start * page);
  memcpy(copy, incoming.at + sizeof mark, size);
  __builtin_memmove(__global_base, copy, size);
  set_now(saved_at);
  forget_translations();
  forget_connections();
  return 0;
}
