// Memory and growing texts, for programs that answer one request after another: what a
// request needs is kept until it is answered, and then goes all at once.
#pragma once

#include <stdbool.h>
#include <stddef.h>

struct memory {
  struct piece *pieces;
};
extern struct memory *memory;  // that of the current request

// Zeroed, and never null: the guest ends when the machine has no more.
void *keep(size_t size);
void forget(struct memory *memory);

// Starts as {0}. Once something was added, a NUL follows the `size` bytes.
struct text {
  char *at;
  size_t size, room;
};
void add_bytes(struct text *text, const void *bytes, size_t size);
void add(struct text *text, const char *more);
__attribute__((format(printf, 2, 3))) void addf(struct text *text, const char *format, ...);

__attribute__((format(printf, 1, 2))) const char *textf(const char *format, ...);
char *part(const char *bytes, size_t size);  // as a text of its own

bool same(const char *one, const char *other);  // false for a null pointer

// What follows `start` in `text`; null when it starts otherwise.
const char *after(const char *text, const char *start);

// With %XX decoded, and each + as a space if asked for. Null for what isn't well formed or
// holds a NUL.
const char *percent_decoded(const char *text, size_t size, bool plus_is_space);
const char *percent_encoded(const char *text);  // leaves / as it is
