// dlopen: the host loads the server's extensions into the process that asks.
#include <dlfcn.h>
#include <string.h>

#include "host.h"

void *dlopen(const char *path, int flags) {
  int handle = host_load(path, strlen(path));
  return handle > 0 ? (void *)handle : 0;
}

void *dlsym(void *restrict library, const char *restrict name) {
  void *found = 0;
  return host_symbol((int)library, name, strlen(name), &found) ? 0 : found;
}

int dlclose(void *library) { return 0; }

char *dlerror(void) {
  static char message[1000];
  int size = host_load_error(message, sizeof message - 1);
  if (size <= 0) return 0;
  message[size] = 0;
  return message;
}
