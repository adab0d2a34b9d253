// Work that is timed as a guest and natively: work KIND RESULT_FILE [INPUT_FILE]
#include <fcntl.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

#include "guests/lib/crypto.h"

// Shares its state between all callers in the process. Starting from 1 each time, it gives a guest
// and a native run equal input.
static uint32_t next_random(void) {
  static uint32_t state = 1;
  state ^= state << 13, state ^= state >> 17, state ^= state << 5;
  return state;
}

// Hashes a mebibyte 64 times with the guests' library instead of code of its own. It returns the
// first byte of the last hash, so a number from 0 to 255.
static uint32_t hash(void) {
  enum { size = 1 << 20, rounds = 64 };
  std::string data(size, '\0'), hash;
  for (char& byte : data) byte = char(next_random());
  for (int round = 0; round < rounds; ++round) {
    hash = kivo::guests::sha256(data);
    // Feeds the hash back into the data, so a round depends on the one before and can't be
    // computed once for all.
    data[0] ^= hash[0];
  }
  return uint8_t(hash[0]);
}

// After the inner loop nothing up to high is above middle, and nothing from low on is below it.
// What may lie between the two equals middle and is already in place.
static void sort(uint32_t* from, uint32_t* to) {
  while (to - from > 1) {
    uint32_t middle = from[(to - from) / 2], *low = from, *high = to - 1;
    while (low <= high) {
      while (*low < middle) ++low;
      while (*high > middle) --high;
      // The pointers may have crossed during the scans, and a swap would then undo the partition.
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

// Sorts 16 MB of numbers and returns the one at index 2,000,000, which a correct sort makes the
// same in every run.
static uint32_t sort_numbers(void) {
  enum { count = 4000000 };
  uint32_t* numbers = new uint32_t[count];
  for (int i = 0; i < count; ++i) numbers[i] = next_random();
  sort(numbers, numbers + count);
  for (int i = 1; i < count; ++i)
    if (numbers[i - 1] > numbers[i]) abort();
  return numbers[count / 2];
}

// The buffer of 256 KiB sets how much is asked of the system at once. Only the last byte of a
// piece is looked at, so the time is mostly that of reading.
static uint32_t read_file(const char* path) {
  enum { size = 256 << 10 };
  uint8_t* buffer = new uint8_t[size];
  uint32_t sum = 0;
  int file = open(path, O_RDONLY);
  if (file < 0) abort();
  for (ssize_t got; (got = read(file, buffer, size)) > 0;) sum += buffer[got - 1];
  close(file);
  return sum;
}

#ifdef __wasi__
__attribute__((import_module("wasi_snapshot_preview1"), import_name("args_sizes_get"))) int args_sizes_get(
    size_t* count, size_t* size);
// The additions keep the million calls' results in use.
static uint32_t call_host(void) {
  size_t count, size, sum = 0;
  for (int i = 0; i < 1000000; ++i) {
    args_sizes_get(&count, &size);
    sum += count;
  }
  return sum;
}
#else
static uint32_t call_host(void) { return 0; }
#endif

int main(int count, char** arguments) {
  if (count < 3) return 2;
  const char* kind = arguments[1];
  struct timespec start, end;
  clock_gettime(CLOCK_MONOTONIC, &start);
  // Runs between the two readings of the clock, setup included.
  uint32_t result = !strcmp(kind, "hash")   ? hash()
                    : !strcmp(kind, "sort") ? sort_numbers()
                    : !strcmp(kind, "read") ? read_file(arguments[3])
                                            : call_host();
  clock_gettime(CLOCK_MONOTONIC, &end);
  FILE* file = fopen(arguments[2], "w");
  if (!file) return 1;
  long long nanoseconds = (end.tv_sec - start.tv_sec) * 1000000000LL + end.tv_nsec - start.tv_nsec;
  fprintf(file, "%lld %u\n", nanoseconds, result);
  return fclose(file);
}
