// Copies, fills and compares bytes. The engine's own instructions for it are calls out of the compiled code,
// which takes longer than most of this work; and the C library compares byte by byte.
#include <stddef.h>
#include <stdint.h>
#include <wasm_simd128.h>

typedef uint64_t word __attribute__((aligned(1), may_alias));
typedef uint32_t half __attribute__((aligned(1), may_alias));

// Up to 16 bytes: all of them are read before any is written.
static inline void copy_few(uint8_t *to, const uint8_t *from, size_t size) {
  if (size >= 8) {
    uint64_t first = *(word *)from, last = *(word *)(from + size - 8);
    *(word *)to = first;
    *(word *)(to + size - 8) = last;
  } else if (size >= 4) {
    uint32_t first = *(half *)from, last = *(half *)(from + size - 4);
    *(half *)to = first;
    *(half *)(to + size - 4) = last;
  } else if (size) {
    uint8_t first = from[0], middle = from[size / 2], last = from[size - 1];
    to[0] = first;
    to[size / 2] = middle;
    to[size - 1] = last;
  }
}

// Also right where `to` lies before `from` and both overlap.
static inline void copy_up(uint8_t *to, const uint8_t *from, size_t size) {
  const v128_t last = wasm_v128_load(from + size - 16);
  uint8_t *const end = to + size - 16;
  for (; size > 64; to += 64, from += 64, size -= 64) {
    v128_t a = wasm_v128_load(from), b = wasm_v128_load(from + 16), c = wasm_v128_load(from + 32),
           d = wasm_v128_load(from + 48);
    wasm_v128_store(to, a);
    wasm_v128_store(to + 16, b);
    wasm_v128_store(to + 32, c);
    wasm_v128_store(to + 48, d);
  }
  for (; size > 16; to += 16, from += 16, size -= 16) wasm_v128_store(to, wasm_v128_load(from));
  wasm_v128_store(end, last);
}

static inline void copy_down(uint8_t *to, const uint8_t *from, size_t size) {
  const v128_t first = wasm_v128_load(from);
  for (; size > 16; size -= 16) wasm_v128_store(to + size - 16, wasm_v128_load(from + size - 16));
  wasm_v128_store(to, first);
}

void *memcpy(void *restrict to, const void *restrict from, size_t size) {
  if (size <= 16) copy_few(to, from, size);
  else copy_up(to, from, size);
  return to;
}

void *memmove(void *to, const void *from, size_t size) {
  if (size <= 16) copy_few(to, from, size);
  else if ((uintptr_t)to - (uintptr_t)from >= size) copy_up(to, from, size);
  else copy_down(to, from, size);
  return to;
}

void *memset(void *to, int value, size_t size) {
  uint8_t *at = to;
  if (size < 16) {
    const uint64_t filled = (uint8_t)value * 0x0101010101010101u;
    if (size >= 8) {
      *(word *)at = filled;
      *(word *)(at + size - 8) = filled;
    } else if (size >= 4) {
      *(half *)at = filled;
      *(half *)(at + size - 4) = filled;
    } else if (size) {
      at[0] = at[size / 2] = at[size - 1] = value;
    }
    return to;
  }
  const v128_t filled = wasm_i8x16_splat(value);
  wasm_v128_store(at + size - 16, filled);
  for (; size > 16; at += 16, size -= 16) wasm_v128_store(at, filled);
  return to;
}

// Which of two words that differ comes first, by the first byte that does.
static inline int order(uint64_t one, uint64_t other) {
  const int shift = __builtin_ctzll(one ^ other) & ~7;
  return (int)(one >> shift & 0xff) - (int)(other >> shift & 0xff);
}

int memcmp(const void *one, const void *other, size_t size) {
  const uint8_t *a = one, *b = other;
  uint64_t left, right;
  if (size >= 8) {
    for (; size > 8; a += 8, b += 8, size -= 8)
      if ((left = *(word *)a) != (right = *(word *)b)) return order(left, right);
    left = *(word *)(a + size - 8), right = *(word *)(b + size - 8);
    return left == right ? 0 : order(left, right);
  }
  if (size >= 4) {
    left = *(half *)a | (uint64_t) * (half *)(a + size - 4) << 32;
    right = *(half *)b | (uint64_t) * (half *)(b + size - 4) << 32;
    return left == right ? 0 : order(left, right);
  }
  for (; size; a++, b++, size--)
    if (*a != *b) return *a - *b;
  return 0;
}

// Looks at whole blocks, which no memory ends within.
size_t strlen(const char *text) {
  const size_t before = (uintptr_t)text % 16;
  const v128_t *at = (const v128_t *)(text - before);
  const v128_t zero = wasm_i8x16_splat(0);
  uint32_t ends = wasm_i8x16_bitmask(wasm_i8x16_eq(*at, zero)) >> before;
  if (ends) return __builtin_ctz(ends);
  do ends = wasm_i8x16_bitmask(wasm_i8x16_eq(*++at, zero));
  while (!ends);
  return (const char *)at - text + __builtin_ctz(ends);
}
