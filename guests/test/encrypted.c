// Fetches a page through an encrypted connection, and prints it: encrypted HOST PORT.
#include <openssl/evp.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "guests/openssl/link.h"

static int failed(void) {
  printf("failed: %s\n", link_error());
  return 1;
}

int main(int count, char **arguments) {
  if (count != 3) return 2;
  struct link *link = link_open(arguments[1], atoi(arguments[2]), 10000);
  if (!link) return failed();
  const char *request = "GET / HTTP/1.0\r\n\r\n";
  char bytes[4096];
  int size = -1;
  if (link_encrypt(link) && link_write(link, request, strlen(request)))
    while ((size = link_read(link, bytes, sizeof bytes)) > 0) fwrite(bytes, 1, size, stdout);
  link_close(link);
  return size ? failed() : 0;
}
