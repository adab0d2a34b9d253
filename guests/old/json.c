#include "guests/old/json.h"

#include <stdlib.h>
#include <string.h>

static const char *skip_space(const char *at) { return at + strspn(at, " \t\r\n"); }

static const char *end_of_string(const char *at) {
  while (*++at != '"') {
    if ((unsigned char)*at < ' ') return 0;
    if (*at != '\\') continue;
    at++;
    if (*at == 'u') {
      if (strspn(at + 1, "0123456789abcdefABCDEF") < 4) return 0;
    } else if (!*at || !strchr("\"\\/bfnrt", *at)) {
      return 0;
    }
  }
  return at + 1;
}

static const char *end_of_number(const char *at) {
  const char *const digits = "0123456789";
  at += *at == '-';
  size_t count = strspn(at, digits);
  if (!count || (*at == '0' && count > 1)) return 0;
  at += count;
  if (*at == '.') {
    if (!(count = strspn(++at, digits))) return 0;
    at += count;
  }
  if (*at == 'e' || *at == 'E') {
    at++;
    at += *at == '+' || *at == '-';
    if (!(count = strspn(at, digits))) return 0;
    at += count;
  }
  return at;
}

// What follows the value; null if it isn't well formed.
static const char *end_of(const char *at, int depth) {
  static const char *const words[] = {"true", "false", "null"};
  if (*at == '"') return end_of_string(at);
  if (*at != '{' && *at != '[') {
    for (int i = 0; i < 3; i++)
      if (after(at, words[i])) return after(at, words[i]);
    return end_of_number(at);
  }

  if (depth == 100) return 0;
  const bool object = *at == '{';
  const char close = object ? '}' : ']';
  at = skip_space(at + 1);
  if (*at == close) return at + 1;
  for (;; at = skip_space(at + 1)) {
    if (object) {
      if (*at != '"' || !(at = end_of_string(at))) return 0;
      at = skip_space(at);
      if (*at != ':') return 0;
      at = skip_space(at + 1);
    }
    if (!(at = end_of(at, depth + 1))) return 0;
    at = skip_space(at);
    if (*at == close) return at + 1;
    if (*at != ',') return 0;
  }
}

const char *json_read(const char *text) {
  text = skip_space(text);
  const char *end = end_of(text, 0);
  return end && !*skip_space(end) ? text : 0;
}

const char *json_first(const char *container) {
  if (*container != '{' && *container != '[') return 0;
  container = skip_space(container + 1);
  return *container == '}' || *container == ']' ? 0 : container;
}

const char *json_next(const char *item) {
  item = skip_space(end_of(item, 0));
  return *item == ',' || *item == ':' ? skip_space(item + 1) : 0;
}

const char *json_member(const char *object, const char *name) {
  if (!object || *object != '{') return 0;
  for (const char *item = json_first(object); item; item = json_next(item)) {
    const char *found = json_text(item);
    item = json_next(item);
    if (found && same(found, name)) return item;
  }
  return 0;
}

static unsigned code_unit(const char *digits) {
  char four[5] = {0};
  memcpy(four, digits, 4);
  return strtoul(four, 0, 16);
}

static char *add_character(char *to, unsigned code) {
  if (code < 0x80) {
    *to++ = (char)code;
    return to;
  }
  int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
  *to++ = (char)(0xf0 << (3 - more) | code >> 6 * more);
  while (more--) *to++ = (char)(0x80 | (code >> 6 * more & 0x3f));
  return to;
}

const char *json_text(const char *value) {
  if (!value || *value != '"') return 0;
  char *text = keep(end_of_string(value) - value), *to = text;
  for (const char *at = value + 1; *at != '"'; at++) {
    if (*at != '\\') {
      *to++ = *at;
      continue;
    }
    static const char names[] = "bfnrt", meant[] = "\b\f\n\r\t";
    const char *name = strchr(names, *++at);
    if (*at != 'u') {
      *to++ = name ? meant[name - names] : *at;
      continue;
    }
    unsigned code = code_unit(at + 1);
    at += 4;
    if (code >> 10 == 0xd800 >> 10) {  // the first half of a pair
      if (at[1] != '\\' || at[2] != 'u' || code_unit(at + 3) >> 10 != 0xdc00 >> 10) return 0;
      code = 0x10000 + ((code & 0x3ff) << 10 | (code_unit(at + 3) & 0x3ff));
      at += 6;
    } else if (!code || code >> 10 == 0xdc00 >> 10) {
      return 0;
    }
    to = add_character(to, code);
  }
  return text;
}

const char *json_source(const char *value) { return part(value, end_of(value, 0) - value); }

double json_number(const char *value, double otherwise) {
  return value && (*value == '-' || (*value >= '0' && *value <= '9')) ? strtod(value, 0) : otherwise;
}

bool json_is_true(const char *value) { return value && *value == 't'; }

const char *json_quoted(const char *string) {
  if (!string) return "null";
  struct text text = {0};
  add(&text, "\"");
  for (; *string; string++) {
    const unsigned char byte = *string;
    if (byte < ' ') addf(&text, "\\u%04x", byte);
    else if (byte == '"' || byte == '\\') addf(&text, "\\%c", byte);
    else add_bytes(&text, string, 1);
  }
  add(&text, "\"");
  return text.at;
}
