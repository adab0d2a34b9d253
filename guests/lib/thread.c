#include "guests/lib/thread.h"

#include <stdlib.h>

enum { stack_size = 64 << 10 };

struct start {
  void *stack_top, *thread_locals;  // thread_start.S reads these two
  void (*body)(void*);
  void* argument;
};

__attribute__((import_module("wasi"), import_name("thread-spawn"))) int thread_spawn(struct start* start);

void __wasm_init_tls(void* memory);

int start_thread(void (*body)(void*), void* argument) {
  // Never freed: nobody learns when a thread has left its stack.
  char* memory = aligned_alloc(16, stack_size + sizeof(struct start));
  size_t locals = (__builtin_wasm_tls_size() + 15) & ~(size_t)15;
  char* thread_locals = aligned_alloc(16, locals + 16);
  if (!memory || !thread_locals) return -48;
  struct start* start = (struct start*)(memory + stack_size);
  *start = (struct start){start, thread_locals, body, argument};
  return thread_spawn(start);
}

void run_thread(struct start* start) {
  __wasm_init_tls(start->thread_locals);
  start->body(start->argument);
}
