// Counts on several threads, then ends as its argument says:
//   count     returns from main with the sum
//   exit      exits with 7 from a thread, while main sleeps
//   trap      traps on a thread, while main computes for ever
#include <stdlib.h>
#include <string.h>

#include "guests/lib/thread.h"

enum { threads = 4, times = 10000 };
static int sum, ready;

static void wait_for(int *word, int value) {
  for (int seen; (seen = __atomic_load_n(word, __ATOMIC_SEQ_CST)) != value;)
    __builtin_wasm_memory_atomic_wait32(word, seen, -1);
}

static void count(void *step) {
  for (int i = 0; i < times; ++i) __atomic_fetch_add(&sum, *(int *)step, __ATOMIC_SEQ_CST);
  __atomic_fetch_add(&ready, 1, __ATOMIC_SEQ_CST);
  __builtin_wasm_memory_atomic_notify(&ready, 1);
}
static void leave(void *status) { exit(*(int *)status); }
static void give_up(void *unused) {
  (void)unused;
  __builtin_trap();
}

int main(int argument_count, char **arguments) {
  int one = 1, seven = 7;
  const char *way = argument_count > 1 ? arguments[1] : "";
  if (!strcmp(way, "count")) {
    for (int i = 0; i < threads; ++i)
      if (start_thread(count, &one) != i + 1) return 1;
    wait_for(&ready, threads);
    return sum == threads * times ? 0 : 2;
  }
  if (!strcmp(way, "exit")) {
    start_thread(leave, &seven);
    wait_for(&ready, 1);
  }
  if (!strcmp(way, "trap")) {
    start_thread(give_up, 0);
    for (;;) __atomic_fetch_add(&sum, 1, __ATOMIC_SEQ_CST);
  }
  return 3;
}
