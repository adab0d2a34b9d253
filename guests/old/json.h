// Reads JSON where it lies. A value is shown by a pointer to its first character, in a text
// that json_read() has found well formed.
#pragma once

#include <stdbool.h>

#include "guests/old/text.h"

// The value that the text consists of; null if it isn't JSON, or nested very deeply.
const char *json_read(const char *text);

// Walks through an array, or through an object: its names and values take turns.
//   for (const char *item = json_first(array); item; item = json_next(item))
const char *json_first(const char *container);  // null when there is none
const char *json_next(const char *item);        // null after the last

// Null when `object` is none (null included), or has no such member.
const char *json_member(const char *object, const char *name);

// The text that a string stands for; null when the value is something else (null included),
// or holds a NUL.
const char *json_text(const char *value);

const char *json_source(const char *value);  // as it is written
double json_number(const char *value, double otherwise);
bool json_is_true(const char *value);

const char *json_quoted(const char *string);  // the other way: "null" for a null pointer
