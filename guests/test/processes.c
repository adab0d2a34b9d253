// A program of many processes, without a C library. Its first argument says what to show; it ends with 0, or
// with the line where something wasn't as it should be.
#define HOST(module, name) __attribute__((import_module(#module), import_name(#name)))
#define EXPORT __attribute__((visibility("default")))
#define check(condition) \
  if (!(condition)) end(__LINE__ % 251 + 1)

typedef unsigned long long uint64;
HOST(wasi_snapshot_preview1, args_sizes_get) int args_sizes_get(int *count, int *size);
HOST(wasi_snapshot_preview1, args_get) int args_get(char **arguments, char *buffer);
HOST(wasi_snapshot_preview1, proc_exit) _Noreturn void end(int status);
HOST(wasi_snapshot_preview1, fd_read) int fd_read(int fd, const void *places, int count, int *size);
// As used here, word 0 collects the signals that came, one bit for each number, and word 1 holds
// the address that the process sleeps on.
HOST(kivo_proc, ctl) volatile unsigned *ctl(void);
HOST(kivo_proc, getpid) int getpid(void);
HOST(kivo_proc, getppid) int getppid(void);
HOST(kivo_proc, spawn) int spawn(const char *arguments, int size, const char *directory, int directory_size);
HOST(kivo_proc, waitpid) int waitpid(int child, int *status);
HOST(kivo_proc, kill) int kill(int process, int signal);
HOST(kivo_proc, setitimer) int setitimer(uint64 value, uint64 interval, uint64 old[2]);
HOST(kivo_mem, map) int map(unsigned size, unsigned **address);
HOST(kivo_mem, unmap) int unmap(void *address, unsigned size);
HOST(kivo_ipc, shmget) int shmget(int key, unsigned size, int flags);
HOST(kivo_ipc, shmat) int shmat(int id, void *wanted, volatile unsigned **address);
HOST(kivo_ipc, shmrm) int shmrm(int id);
HOST(kivo_ipc, semget) int semget(int key, int count, int flags);
HOST(kivo_dl, open) int dl_open(const char *path, int size);
HOST(kivo_dl, sym) int dl_sym(int library, const char *name, int size, void *out);
HOST(kivo_dl, error) int dl_error(char *buffer, int size);

// The signs belong to the calls: waitpid and spawn report errors as negative numbers, kill as
// positive ones.
enum { create = 1, page = 65536, no_child = -12, no_process = 71, again = -6, key = 7 };
enum { SIGABRT = 6, SIGKILL = 9, SIGSEGV = 11, SIGALRM = 14, SIGTERM = 15, SIGCHLD = 17 };

// What both expect of each other.
__asm__(".section .custom_section.kivo.ext_abi,\"\",@\n.ascii \"0123456789abcdef\"");

static int begun;  // in each process anew
// child reads begun through this pointer too, which agrees only if the data of a new process holds
// the right address.
static int *const address_of_begun = &begun;

// The fixed part is 15 bytes long: "me", its zero, and the 12 characters of "--forkchild=". The
// name is written from there on, over the literal's own terminator, and the loop copies the name's
// zero before it stops. "once" makes a block of 20 bytes.
static int start(const char *name) {
  char block[64] = "me\0--forkchild=";
  int size = 15;
  do block[size++] = *name;
  while (*name++);
  return spawn(block, size, 0, 0);
}

// Asks again after at most a millisecond, as the wait has a timeout and needs nobody to wake it.
// In the status, an exit code stands above the low eight bits and a signal within them: end(3)
// gives 3 << 8, a trap gives SIGABRT.
static int wait_for(int child) {
  int status;
  while (!waitpid(child, &status)) __builtin_wasm_memory_atomic_wait32((int *)&begun, begun, 1000000);
  return status;
}

// Until a signal comes, as a semaphore does it.
static unsigned sleep_for_signal(int set) {
  int *word = (int *)((set + 1) * 8);
  volatile unsigned *block = ctl();
  // The address is made known before the signals are looked at. The other way round, a signal
  // could come in between and find no address to wake, and this wait has no timeout.
  __atomic_store_n(block + 1, (unsigned)word, __ATOMIC_SEQ_CST);
  while (!__atomic_load_n(block, __ATOMIC_SEQ_CST)) __builtin_wasm_memory_atomic_wait32(word, 0, -1);
  __atomic_store_n(block + 1, 0, __ATOMIC_SEQ_CST);
  return *block;
}

static void family(void) {
  check(getppid() == 1 && waitpid(-1, 0) == no_child && kill(99, 0) == no_process);
  // One after the other, so that the later ones find a place that was used.
  for (int i = 0; i < 3; i++) {
    // Process numbers go on counting even when a place is used again.
    const int child = start("once");
    check(child == getpid() + 1 + i && !kill(child, 0));
    check(wait_for(child) == 3 << 8 && kill(child, 0) == no_process);
    check(*ctl() & 1 << SIGCHLD);
  }
  check(wait_for(start("trap")) == SIGABRT && wait_for(start("nowhere")) == SIGSEGV);
}

static void memory(void) {
  const int id = shmget(key, 100, create);
  volatile unsigned *shared;
  unsigned *own;
  // With the key in use, create | 2 has to fail, and without create an unknown key isn't made.
  check(id > 0 && shmget(key, 100, create | 2) == -20 && shmget(key + 1, 100, 0) == -44);
  check(!shmat(id, 0, &shared) && !map(page, &own) && !*shared && !*own);
  *shared = *own = 5;
  // The child finds the segment by its key and turns the 5 into 6. Removing the segment later
  // frees the key, while the memory that is already attached stays readable.
  check(wait_for(start("adds")) == 0 && *shared == 6);
  check(!shmrm(id) && shmget(key, 100, 0) == -44 && *shared == 6);
  // A mapping can be given back only once, and the next one has to be zero again although 5 was
  // written to the old one.
  check(!unmap(own, page) && unmap(own, page) == 28 && !map(page, &own) && !*own);
  check(map(1 << 30, &own) == 48);
}

static void signals(void) {
  const int set = semget(0, 1, 0), child = start("sleeps");
  uint64 old[2];
  // The child ends by itself with the number of the signal that woke it, so the status is 15 << 8
  // and not a bare 15.
  check(!kill(child, SIGTERM) && wait_for(child) == SIGTERM << 8);
  // Drops the SIGCHLD that the child's end has left. Otherwise sleep_for_signal would return at
  // once, without SIGALRM.
  __atomic_store_n(ctl(), 0, __ATOMIC_SEQ_CST);
  // The second call replaces a timer that is far from due, and old receives what was left of it
  // and its interval.
  check(!setitimer(1ull << 62, 5, 0) && !setitimer(2000, 0, old) && old[0] > 1ull << 50 && old[1] == 5);
  check(sleep_for_signal(set) == 1 << SIGALRM);
}

// As many as there is room for. None of them would end by itself.
static void crowd(void) {
  // Every sixteenth child, from the first on, computes without a pause: 8 of the 126. The numbers
  // are consecutive, so last - count + 1 is the oldest child still there.
  int count = 0, last, child;
  while ((child = start(count % 16 ? "sleeps" : "loops")) > 0) last = child, count++;
  check(child == again && count == 126);
  for (; count; count--) {
    check(!kill(last - count + 1, SIGKILL));
    check(wait_for(last - count + 1) == SIGKILL);
  }
  check(wait_for(start("once")) == 3 << 8);
}

// The libraries link against this function and the number below, so answer() starts at 2 * 20 + 2
// = 42.
EXPORT int twice(int number) { return 2 * number; }
EXPORT int shared_number = 20;

static void libraries(void) {
  const char path[] = "/lib/library.wasm", missing[] = "/lib/none.wasm",
             outside[] = "/lib/../else/library.wasm", second[] = "/lib/../lib/second_library.wasm";
  check(dl_open(second, sizeof second - 1) < 0);  // as the first isn't there yet
  char text[100];
  // The second round gets the same library with its state kept: answer() goes from 42 to 43 and
  // next_own() from 7 to 8. Reading the error text also clears it, so asking twice gives 0 the
  // second time.
  for (int i = 0; i < 2; i++) {
    const int library = dl_open(path, sizeof path - 1);
    int (*answer)(void), (*(*same)(void))(int);
    check(library > 0 && dl_open(path, sizeof path - 1) == library);
    check(!dl_sym(library, "answer", 6, &answer) && answer() == 42 + i);
    check(!dl_sym(library, "same", 4, &same) && same() == twice);
    check(!dl_sym(library, "has_absent", 10, &answer) && !answer());
    check(!dl_sym(library, "next_own", 8, &answer) && answer() == 7 + i);
    check(dl_sym(library, "nothing", 7, &same) == 44 && dl_error(text, sizeof text) > 0 &&
          !dl_error(text, 9));
  }
  check(dl_open(missing, sizeof missing - 1) < 0 && dl_open(outside, sizeof outside - 1) < 0);

  int (*next)(void);
  const int library = dl_open(second, sizeof second - 1);
  // answer() ran twice and left its counter at 4, so this is 40 + 4 + 1. A fresh copy of the first
  // library would give 43.
  check(library > 0 && !dl_sym(library, "next_answer", 11, &next) && next() == 45);
}

// Functions that nobody has do no harm until they are called.
extern int nowhere(int number);
extern char __stack_low, __stack_high, __heap_base;

// The compiler believes that these all lie apart.
static unsigned address(const void *place) {
  // The empty assembly may change the pointer as far as the compiler knows, so it can't decide the
  // comparisons in advance.
  __asm__("" : "+r"(place));
  return (unsigned)place;
}

static void call_nowhere(void) {
  const char path[] = "/lib/library.wasm";
  int (*call)(void);
  char here;
  check(address(&__stack_high) == address(&__heap_base));
  check(address(&here) > address(&__stack_low) && address(&here) < address(&__stack_high));
  // Without the library, the program's own missing function is called, otherwise the library's.
  // wait_for has to see SIGSEGV either way.
  if (dl_open(path, sizeof path - 1) < 0) nowhere(1);
  check(!dl_sym(1, "call_absent", 11, &call));
  call();
}

// Doesn't return: what isn't ended within a branch reaches end(0). Only the first letter counts,
// and the second where two names share it.
static void child(const char *name) {
  check(!begun && *address_of_begun == begun);
  begun = 1;
  if (*name == 'o') end(3);                                                 // once
  if (*name == 't') __builtin_trap();                                       // traps
  if (*name == 'n') call_nowhere();                                         // nowhere
  if (*name == 's') end(__builtin_ctz(sleep_for_signal(semget(0, 1, 0))));  // sleeps
  if (*name == 'l') {                                                       // loops, or libraries
    if (name[1] == 'i') libraries();
    else
      for (;;) begun++;
  }
  if (*name == 'a') {  // adds
    volatile unsigned *shared;
    check(!shmat(shmget(key, 100, 0), 0, &shared));
    ++*shared;
  }
  end(0);
}

EXPORT void _start(void) {
  int count, size;
  char *arguments[4], buffer[200];
  // Exactly one argument besides the program's name is taken, and both have to fit into the
  // buffer.
  check(!args_sizes_get(&count, &size) && count == 2 && size <= (int)sizeof buffer);
  args_get(arguments, buffer);
  const char *what = arguments[1];
  // 12 is the length of "--forkchild=", which start puts before the name.
  if (*what == '-') child(what + 12);
  if (*what == 'f') family();
  if (*what == 'm') memory();
  if (*what == 's') signals();
  if (*what == 'c') crowd();
  if (*what == 'r') {  // reads
    char byte;
    const struct {
      void *place;
      int size;
    } place = {&byte, 1};
    fd_read(0, &place, 1, &size);
  }
  if (*what == 'l') {
    libraries();
    // Each child loads the libraries anew and expects 42 and 7 again, so nothing of the parent's
    // state may reach it.
    for (int i = 0; i < 2; i++) check(!wait_for(start("libraries")));
    check(wait_for(start("nowhere")) == SIGSEGV);
  }
}
