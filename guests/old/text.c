#include "guests/old/text.h"

#include <stdarg.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

struct piece {
  struct piece *next;
  _Alignas(16) char bytes[];
};

static struct memory of_the_program;
struct memory *memory = &of_the_program;

void *keep(size_t size) {
  if (size > PTRDIFF_MAX - sizeof(struct piece)) abort();
  struct piece *piece = calloc(1, sizeof *piece + size);
  if (!piece) abort();
  piece->next = memory->pieces;
  memory->pieces = piece;
  return piece->bytes;
}

void forget(struct memory *memory) {
  while (memory->pieces) {
    struct piece *piece = memory->pieces;
    memory->pieces = piece->next;
    free(piece);
  }
}

static void make_room(struct text *text, size_t more) {
  if (more < text->room - text->size) return;
  if (more > PTRDIFF_MAX / 2 - text->size) abort();
  size_t room = (text->size + more) * 2 + 64;
  char *bytes = keep(room);
  if (text->size) memcpy(bytes, text->at, text->size);
  text->at = bytes;
  text->room = room;
}

void add_bytes(struct text *text, const void *bytes, size_t size) {
  make_room(text, size);
  if (size) memcpy(text->at + text->size, bytes, size);
  text->size += size;
  text->at[text->size] = 0;
}

void add(struct text *text, const char *more) { add_bytes(text, more, strlen(more)); }

static void add_formatted(struct text *text, const char *format, va_list values) {
  va_list again;
  va_copy(again, values);
  int size = vsnprintf(0, 0, format, again);
  va_end(again);
  if (size < 0) abort();
  make_room(text, size);
  vsnprintf(text->at + text->size, (size_t)size + 1, format, values);
  text->size += size;
}

void addf(struct text *text, const char *format, ...) {
  va_list values;
  va_start(values, format);
  add_formatted(text, format, values);
  va_end(values);
}

const char *textf(const char *format, ...) {
  struct text text = {0};
  va_list values;
  va_start(values, format);
  add_formatted(&text, format, values);
  va_end(values);
  return text.at;
}

char *part(const char *bytes, size_t size) {
  struct text text = {0};
  add_bytes(&text, bytes, size);
  return text.at;
}

bool same(const char *one, const char *other) { return one && other && !strcmp(one, other); }

const char *after(const char *text, const char *start) {
  size_t size = strlen(start);
  return strncmp(text, start, size) ? 0 : text + size;
}

static int hex_digit(char digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  if ((digit | 32) >= 'a' && (digit | 32) <= 'f') return (digit | 32) - 'a' + 10;
  return -1;
}

const char *percent_decoded(const char *text, size_t size, bool plus_is_space) {
  char *decoded = keep(size + 1), *next = decoded;
  for (const char *end = text + size; text < end; text++) {
    char byte = *text == '+' && plus_is_space ? ' ' : *text;
    if (byte == '%') {
      int high = end - text > 2 ? hex_digit(text[1]) : -1, low = high < 0 ? -1 : hex_digit(text[2]);
      if (low < 0) return 0;
      byte = (char)(high << 4 | low);
      text += 2;
    }
    if (!byte) return 0;
    *next++ = byte;
  }
  return decoded;
}

const char *percent_encoded(const char *text) {
  struct text encoded = {0};
  add(&encoded, "");
  for (; *text; text++) {
    const bool letter = (*text | 32) >= 'a' && (*text | 32) <= 'z', digit = *text >= '0' && *text <= '9';
    if (letter || digit || strchr("/-._~", *text)) add_bytes(&encoded, text, 1);
    else addf(&encoded, "%%%02X", (unsigned char)*text);
  }
  return encoded.at;
}
