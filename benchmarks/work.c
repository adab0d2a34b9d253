// Work that is timed as a guest and natively: work KIND RESULT_FILE [INPUT_FILE]
#include <fcntl.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

// The fixed start gives the guest and the native program the same numbers. Each step can be
// undone, so a state that isn't zero never becomes zero, where it would stay. The first result is
// 270369: 1 becomes 8193, the shift by 17 adds nothing, and 8193 ^ 262176 is 270369.
static uint32_t next_random(void) {
  static uint32_t state = 1;
  state ^= state << 13, state ^= state >> 17, state ^= state << 5;
  return state;
}

// Needs n from 1 to 31, since shifting 32 bits by 32 is undefined. The calls here use 2 to 25.
static uint32_t rotate(uint32_t x, int n) { return x >> n | x << (32 - n); }

// Mixes one block of 64 bytes into h, in place. Padding and length are not added here.
static void sha256_block(uint32_t h[8], const uint8_t* data) {
  static const uint32_t k[64] = {
      0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
      0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
      0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
      0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
      0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
      0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
      0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
      0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};
  uint32_t w[64], v[8];
  // Puts the first byte highest on any machine. It is cast before the shift, because an int can't
  // hold a byte of 0x80 or more moved up by 24 bits.
  for (int i = 0; i < 16; ++i)
    w[i] = (uint32_t)data[4 * i] << 24 | data[4 * i + 1] << 16 | data[4 * i + 2] << 8 | data[4 * i + 3];
  for (int i = 16; i < 64; ++i) {
    uint32_t a = w[i - 15], b = w[i - 2];
    w[i] = w[i - 16] + w[i - 7] + (rotate(a, 7) ^ rotate(a, 18) ^ a >> 3) +
           (rotate(b, 17) ^ rotate(b, 19) ^ b >> 10);
  }
  memcpy(v, h, sizeof v);
  for (int i = 0; i < 64; ++i) {
    uint32_t a = v[0], e = v[4];
    uint32_t one =
        v[7] + (rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25)) + ((e & v[5]) ^ (~e & v[6])) + k[i] + w[i];
    uint32_t two = (rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22)) + ((a & v[1]) ^ (a & v[2]) ^ (v[1] & v[2]));
    // The ranges overlap, hence memmove. The old v[7] is already in one, and what was v[3] now
    // lies in v[4], where one is added to it below.
    memmove(v + 1, v, 7 * sizeof *v);
    v[0] = one + two;
    v[4] += one;
  }
  for (int i = 0; i < 8; ++i) h[i] += v[i];
}

// Runs 64 times over the same mebibyte, which makes 1,048,576 blocks. h is carried from block to
// block without a final padded one, so the result is no SHA-256 digest of the data, just a value
// that depends on all the work.
static uint32_t hash(void) {
  enum { size = 1 << 20, rounds = 64 };
  uint8_t* data = malloc(size);
  uint32_t h[8] = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                   0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
  for (int i = 0; i < size; ++i) data[i] = (uint8_t)next_random();
  for (int round = 0; round < rounds; ++round)
    for (int at = 0; at < size; at += 64) sha256_block(h, data + at);
  return h[0];
}

// Quicksort of the range from from up to, but without, to. It calls itself for the left part and
// loops for the right one, so that the right part needs no stack.
static void sort(uint32_t* from, uint32_t* to) {
  while (to - from > 1) {
    // A copy of the value, because the element itself may be swapped away. As it occurs in the
    // range, both scans find something to stop at.
    uint32_t middle = from[(to - from) / 2], *low = from, *high = to - 1;
    while (low <= high) {
      while (*low < middle) ++low;
      while (*high > middle) --high;
      // Equal elements are swapped too, which moves both pointers on and so lets the loop end.
      // From 3, 1, 2 with middle 1, the swap gives 1, 3, 2, and then low is at index 1 and high at
      // 0.
      if (low <= high) {
        uint32_t kept = *low;
        *low++ = *high;
        *high-- = kept;
      }
    }
    sort(from, high + 1);
    from = low;
  }
}

static uint32_t sort_numbers(void) {
  enum { count = 4000000 };
  uint32_t* numbers = malloc(count * sizeof *numbers);
  for (int i = 0; i < count; ++i) numbers[i] = next_random();
  sort(numbers, numbers + count);
  // Aborts if the sort went wrong, so no time is reported for a false result. The check is part of
  // the time measured.
  for (int i = 1; i < count; ++i)
    if (numbers[i - 1] > numbers[i]) abort();
  return numbers[count / 2];
}

// Takes the last byte of each piece that read delivers. The sum thus depends on where the pieces
// end, and short reads can change it for the same file.
static uint32_t read_file(const char* path) {
  enum { size = 256 << 10 };
  uint8_t* buffer = malloc(size);
  uint32_t sum = 0;
  int file = open(path, O_RDONLY);
  if (file < 0) abort();
  for (ssize_t got; (got = read(file, buffer, size)) > 0;) sum += buffer[got - 1];
  close(file);
  return sum;
}

#ifdef __wasi__
// Declares the host's function itself, so that each call in the loop below leaves the guest. The
// host answers with the number of arguments, so with three of them the sum is 3,000,000.
__attribute__((import_module("wasi_snapshot_preview1"), import_name("args_sizes_get"))) int args_sizes_get(
    size_t* count, size_t* size);
static uint32_t call_host(void) {
  size_t count, size, sum = 0;
  for (int i = 0; i < 1000000; ++i) {
    args_sizes_get(&count, &size);
    sum += count;
  }
  return sum;
}
#else
// A native program has no such host to call, so this kind measures next to nothing there.
static uint32_t call_host(void) { return 0; }
#endif

int main(int count, char** arguments) {
  if (count < 3) return 2;
  const char* kind = arguments[1];
  struct timespec start, end;
  clock_gettime(CLOCK_MONOTONIC, &start);
  // Any kind but the three named ones ends in call_host. Allocating and filling the data count as
  // part of the work.
  uint32_t result = !strcmp(kind, "hash")   ? hash()
                    : !strcmp(kind, "sort") ? sort_numbers()
                    : !strcmp(kind, "read") ? read_file(arguments[3])
                                            : call_host();
  clock_gettime(CLOCK_MONOTONIC, &end);
  // Opened after the clock has stopped, so writing the result isn't measured.
  FILE* file = fopen(arguments[2], "w");
  if (!file) return 1;
  // The difference of the nanoseconds may be negative: from 1.9 s to 3.1 s it is 2,000,000,000 +
  // 100,000,000 - 900,000,000 = 1,200,000,000.
  long long nanoseconds = (end.tv_sec - start.tv_sec) * 1000000000LL + end.tv_nsec - start.tv_nsec;
  fprintf(file, "%lld %u\n", nanoseconds, result);
  // Buffered text may be written just now, so a failure to write it becomes the exit status.
  return fclose(file);
}
