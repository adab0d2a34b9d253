// Small programs that run ever faster: interpreted at first, then as modules that the host compiles.
#include <string.h>

#include "guests/machine/machine.h"

// Runs small arithmetic loops, at first in an interpreter and later as WebAssembly. calculate
// counts the runs of a program and, after the second, has translate build a module and pass it to
// jit_compile. The program stays interpreted until the host calls jit_ready with its slot; from
// then on calculate calls through the slot table. To drop translations, the host calls
// jit_rotate_plan, jit_rotate_slot, jit_rotate_keep and at last jit_rotate_commit. A program's
// number is its index in both `all` and `slots`.
enum { programs = 512, rounds = 1000, often = 2 };
enum state { interpreted, submitted, ready };
static struct program {
  uint32_t runs;
  uint8_t state, kept;
} all[programs];
static double instructions, translated_instructions, compiled;
static uint32_t translated_runs;  // counted by the translations themselves

// Unsigned arithmetic wraps as i32.mul and i32.add do, so both ways give the same result. Program
// 1 turns 1 into 6, then 31.
static uint32_t interpret(uint32_t program, uint32_t x) {
  for (int i = 0; i < rounds; i++) x = x * (program * 2 + 3) + program;
  return x;
}

// Each program has a slot of its own in the table of functions, which the host fills.
// clang-format off
#define SLOT(n) static uint32_t slot_##n(uint32_t x) { return interpret(0x##n, x); }
// The digits are pasted together: PAGE(1) makes ROW(1a), that makes SLOT(1af), and slot_1af
// interprets program 0x1af, or 431.
#define ROW(n) \
  SLOT(n##0) SLOT(n##1) SLOT(n##2) SLOT(n##3) SLOT(n##4) SLOT(n##5) SLOT(n##6) SLOT(n##7) \
  SLOT(n##8) SLOT(n##9) SLOT(n##a) SLOT(n##b) SLOT(n##c) SLOT(n##d) SLOT(n##e) SLOT(n##f)
#define PAGE(n) \
  ROW(n##0) ROW(n##1) ROW(n##2) ROW(n##3) ROW(n##4) ROW(n##5) ROW(n##6) ROW(n##7) \
  ROW(n##8) ROW(n##9) ROW(n##a) ROW(n##b) ROW(n##c) ROW(n##d) ROW(n##e) ROW(n##f)
PAGE(0)
PAGE(1)
#undef SLOT
#define SLOT(n) slot_##n,
static uint32_t (*volatile slots[])(uint32_t) = {PAGE(0) PAGE(1)};
// clang-format on

static int find_slot(uint32_t slot) {
  // A function pointer is an index into the table here, so it compares as a number. -1 for a slot
  // that belongs to no program.
  for (int i = 0; i < programs; i++)
    if ((uint32_t)slots[i] == slot) return i;
  return -1;
}

// ---- A module with the one function f

static void number(struct buffer *to, uint32_t value) {
  for (; value > 127; value >>= 7) add(to, &(char){(char)(value | 128)}, 1);
  add(to, &(char){(char)value}, 1);
}
// The lowest seven bits go first. Bit 6 of the last byte is the sign, so 64 needs two bytes, c0
// 00: a lone 40 would mean -64.
static void constant(struct buffer *to, int32_t value) {  // i32.const
  add(to, "\x41", 1);
  while (value > 63 || value < -64) {
    add(to, &(char){(char)(value | 128)}, 1);
    value >>= 7;
  }
  add(to, &(char){(char)(value & 127)}, 1);
}
static void section(struct buffer *module, char id, const void *content, size_t size) {
  add(module, &id, 1);
  number(module, size);
  add(module, content, size);
}
#define PART(text) text, sizeof text - 1

static void translate(uint32_t program) {
  struct buffer code = {0}, body = {0}, module = {0};
  add(&code, PART("\1\1\x7f"));  // a counter
  add(&code, PART("\3\x40"));    // loop
  add(&code, PART("\x20\0"));    // x = x * a + b
  constant(&code, program * 2 + 3);
  add(&code, PART("\x6c"));
  constant(&code, program);
  add(&code, PART("\x6a\x21\0"));
  add(&code, PART("\x20\1\x41\1\x6a\x22\1"));  // until it has run so often
  constant(&code, rounds);
  // The counter goes up before this comparison, so the branch back is taken for 1 to 999 and the
  // loop runs 1000 times.
  add(&code, PART("\x49\x0d\0\x0b"));
  constant(&code, (int32_t)&translated_runs);  // *translated_runs += 1
  constant(&code, (int32_t)&translated_runs);
  add(&code, PART("\x28\2\0\x41\1\x6a\x36\2\0"));
  add(&code, PART("\x20\0\x10\0\x0b"));  // return zodudod_jit_read(x)
  number(&body, 1);
  number(&body, code.size);
  add(&body, code.at, code.size);

  add(&module, PART("\0asm\1\0\0\0"));
  section(&module, 1, PART("\1\x60\1\x7f\1\x7f"));
  // Takes the shared memory, of 1 to 65536 pages, and a function from the host. That import is
  // function 0, so f is function 1.
  section(&module, 2, PART("\2\1e\1m\2\3\1\x80\x80\4\1e\x10zodudod_jit_read\0\0"));
  section(&module, 3, PART("\1\0"));
  section(&module, 7,
          PART("\1\1"
               "f\0\1"));
  section(&module, 10, body.at, body.size);
  jit_compile((int)slots[program], module.at, module.size);
  release(&code), release(&body), release(&module);
  compiled++;
}

uint32_t calculate(uint32_t from, uint32_t to, uint32_t *translated) {
  uint32_t sum = 0, before = translated_runs;
  for (uint32_t i = from; i < to && i < programs; i++) {
    struct program *program = &all[i];
    instructions += rounds;
    if (program->state == ready) translated_instructions += rounds;
    // The pointers in slots are volatile, so the call goes through the table and reaches what the
    // host put there.
    sum += program->state == ready ? slots[i](i) : interpret(i, i);
    if (++program->runs >= often && program->state == interpreted) {
      // Set before translate, so that a jit_ready during jit_compile is not overwritten.
      program->state = submitted;
      translate(i);
    }
  }
  *translated = translated_runs - before;
  return sum;
}

// ---- What the host asks

EXPORT(jit_read) int jit_read(int value) { return value; }
EXPORT(jit_write) void jit_write(int address, int value) { (void)address, (void)value; }
EXPORT(jit_interp) int jit_interp(int program) { return program; }
EXPORT(jit_fp3) double jit_fp3(double a, double b, double c) { return a * b + c; }
EXPORT(jit_config) void jit_config(int one, int other) { (void)one, (void)other; }
EXPORT(jit_ready) void jit_ready(int slot) {
  const int program = find_slot(slot);
  if (program >= 0) all[program].state = ready;
}
EXPORT(jit_stat) double jit_stat(int which) {
  return which == 5 ? translated_instructions : which == 0 ? compiled : 0;
}
EXPORT(insn_count) double insn_count(void) { return instructions; }

// Of all translations the most used stay when the host starts a new instance.
static int planned[programs];
// Equal run counts go to the lower number. kept marks the picked ones here and is cleared at the
// end, because jit_rotate_keep then uses it for the host's choice.
EXPORT(jit_rotate_plan) int jit_rotate_plan(int most, int other) {
  (void)other;
  int count = 0;
  for (int i = 0; i < programs; i++) all[i].kept = 0;
  while (count < most) {
    int best = -1;
    for (int i = 0; i < programs; i++)
      if (all[i].state == ready && !all[i].kept && (best < 0 || all[i].runs > all[best].runs)) best = i;
    if (best < 0) break;
    all[best].kept = 1;
    planned[count++] = best;
  }
  for (int i = 0; i < programs; i++) all[i].kept = 0;
  return count;
}
EXPORT(jit_rotate_slot) int jit_rotate_slot(int index) { return (int)slots[planned[index]]; }
EXPORT(jit_rotate_keep) void jit_rotate_keep(int slot) {
  const int program = find_slot(slot);
  if (program >= 0) all[program].kept = 1;
}
// The run counts stay, so a program dropped here is submitted again after its next run.
EXPORT(jit_rotate_commit) void jit_rotate_commit(void) {
  for (int i = 0; i < programs; i++)
    if (!all[i].kept) all[i].state = interpreted;
}

// A restored machine starts without any.
void forget_translations(void) {
  for (int i = 0; i < programs; i++) all[i].state = interpreted;
}
