// The machine itself: its start, its slices of work, its clock.
#include <string.h>

#include "guests/machine/machine.h"

bool halted;
double busy_until = -1;
static double shift;  // what the machine has slept through
static bool booted;
static uint32_t memory_mb;
static unsigned char chance[32];

// The host's clock plus what was slept through. Slices are measured with microtick() alone.
double now(void) { return microtick() + shift; }

EXPORT(create) int create(int memory, int cpus, int flags, int zero) {
  memory_mb = memory;
  return cpus == 1 && flags == 7 && !zero ? 0 : fail_with("no such machine");
}
EXPORT(seed) void seed(const void *bytes, int size) { memcpy(chance, bytes, size < 32 ? size : 32); }

// Waits until the host has brought the first program and its configuration.
EXPORT(boot_from_fs) int boot_from_fs(const char *line, int size) {
  // The line comes with a size, hence memmem(); a failure is negative here because positive
  // results count missing files.
  if (!memmem(line, size, "init=/.kivo/init", 16)) return -fail_with("no first program");
  int missing = 0;
  // Asks for both files in one call, so the host can fetch them together, and returns how many are
  // still on their way.
  for (int i = 0; i < 2; i++) {
    struct buffer content;
    const enum file_state state = find_file(i ? "/.kivo/config" : "/.kivo/init", &content);
    if (state == no_file || state == failed) return -fail_with("the first program can't be read");
    missing += state == waiting;
  }
  if (missing) return missing;
  booted = true;
  return 0;
}

EXPORT(run) int run(int budget) {
  // The first slice after booting only prints the start messages and starts the app.
  if (booted) {
    booted = false;
    print("Run /init as init process");
    print("KIVO-INIT");
    print("  KIVO-EXEC app");
    start_app();
    return 0;
  }
  // 20000 units of budget are a millisecond, so 200000 give 10.
  const double end = microtick() + budget / 20000.0;
  // The time is looked at after each round, so even the smallest budget serves every connection
  // once.
  while (serve_app())
    if (microtick() > end) return 0;
  // Comes after the work, so the answer to the request that halted the machine is already with the
  // host.
  if (halted) return 2;
  if (now() >= busy_until) return 1;
  // Uses up the rest of the slice, as a busy processor would.
  while (microtick() < end) {
  }
  return 0;
}
EXPORT(wake_ms) double wake_ms(void) {
  const double next = next_timer();
  // Back to the host's clock: a timer at 5000 with a shift of 3000 is due at 2000.
  return next < 0 ? -1 : next - shift;
}
EXPORT(clock_advance) void clock_advance(double ms) { shift += ms; }
EXPORT(tick) void tick(double ms) { (void)ms; }
EXPORT(set_fs_cache) void set_fs_cache(int mode) { (void)mode; }
EXPORT(mem_ptr) int mem_ptr(void) { return 0; }
EXPORT(mem_size) int mem_size(void) { return memory_mb << 20; }
EXPORT(pc64) int64_t pc64(void) { return 255; }
EXPORT(el) int el(void) { return app_runs() ? 0 : 1; }

// What a restored machine goes on from.
double saved_now(void) { return now(); }
// Makes now() go on from `time`: for 5000 at a microtick() of 200 the shift becomes 4800.
void set_now(double time) { shift = time - microtick(); }
