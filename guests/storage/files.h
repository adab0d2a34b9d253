// The contents of objects: files below /data, each with a random name, its version.
#pragma once

#include <stdint.h>

#include "guests/old/text.h"

bool prepare_files(void);  // and forgets uploads that came to no end within an hour

// Starts a version. It lasts only if it is kept.
const char *new_version(int *file);
bool keep_version(const char *version);
const char *copy_version(const char *version);  // kept already; null if that fails

int open_version(const char *version, int64_t *size);  // -1 if there is none
void remove_version(const char *version);

// What a browser's form says of the file in it.
struct form {
  const char *type, *cache_control, *metadata;  // null if it doesn't
  int64_t size;
};

// Takes the file out of an uploaded form (multipart/form-data), as a version that takes the form's
// place. Null if there is none.
const char *unpack_form(const char *version, const char *content_type, struct form *form);
