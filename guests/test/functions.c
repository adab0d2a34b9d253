// Ways to call the host and to end.
#define EXPORT(name) __attribute__((export_name(#name)))
#define HOST(name) __attribute__((import_module("host"), import_name(#name)))

HOST(end) void end(int status);
HOST(blend) double blend(int a, long long b, float c, double d);

// The -1 is returned only if the host comes back from end.
EXPORT(call_end) int call_end(int status) {
  end(status);
  return -1;
}
EXPORT(call_blend) double call_blend(int a, long long b, float c, double d) { return blend(a, b, c, d); }

EXPORT(large) long long large(long long n) { return n + 1; }
EXPORT(give_up) void give_up(void) { __builtin_trap(); }
// The volatile access makes the compiler keep the read, whatever the address is.
EXPORT(load) int load(const int *at) { return *(const volatile int *)at; }
// Returns the size before growing, in pages, or -1 if the memory can't grow.
EXPORT(grow) int grow(int pages) { return __builtin_wasm_memory_grow(0, pages); }

// Does something after the call, so that it doesn't become a loop.
static volatile int level;
// Returns levels again, at the price of one stack frame for each level.
EXPORT(descend) __attribute__((noinline)) int descend(int levels) {
  level = levels;
  if (!levels) return 0;
  int below = descend(levels - 1);
  level = levels;
  return below + 1;
}

EXPORT(apply) double apply(double (*function)(int, long long, float, double)) { return function(1, 2, 3, 4); }
// WebAssembly compares the type at an indirect call, so a function of another type traps here.
EXPORT(apply_wrongly) int apply_wrongly(int (*function)(int)) { return function(1); }
