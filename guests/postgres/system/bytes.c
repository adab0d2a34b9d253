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

int memcmp(const void *one, const void *other, size_t size) {
  const uint8_t *a = one, *b = other;
  for (; size >= 8; a += 8, b += 8, size -= 8) {
    const uint64_t left = *(word *)a, right = *(word *)b;
    if (left != right) return __builtin_bswap64(left) < __builtin_bswap64(right) ? -1 : 1;
  }
  if (size >= 4) {
    const uint32_t left = *(half *)a, right = *(half *)b;
    if (left != right) return __builtin_bswap32(left) < __builtin_bswap32(right) ? -1 : 1;
    a += 4, b += 4, size -= 4;
  }
  for (; size; a++, b++, size--)
    if (*a != *b) return *a - *b;
  return 0;
}
