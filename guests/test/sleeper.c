// Sleeps on words of a memory that it shares with the host.
#define EXPORT(name) __attribute__((export_name(#name)))

// Returns how often it slept until the word was `last`.
EXPORT(sleep_until) int sleep_until(int *word, int last) {
  int times = 0;
  for (int seen; (seen = __atomic_load_n(word, __ATOMIC_SEQ_CST)) != last; ++times)
    __builtin_wasm_memory_atomic_wait32(word, seen, -1);
  return times;
}
EXPORT(spin) void spin(int *word) {
  for (;;) ++*(volatile int *)word;
}
