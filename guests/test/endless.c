// Never ends by itself: it computes, sleeps, reads or opens, as its argument says.
#include <fcntl.h>
#include <string.h>
#include <unistd.h>

int main(int count, char **arguments) {
  const char *way = count > 1 ? arguments[1] : "";
  char byte;
  for (volatile unsigned turns = 0;; ++turns) {
    if (!strcmp(way, "sleep")) sleep(3600);
    if (!strcmp(way, "read")) read(0, &byte, 1);
    if (!strcmp(way, "open")) open("/pipe", O_RDONLY);
  }
}
