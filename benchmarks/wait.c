// Waits for a signal, or not if it has an argument.
#include "guests/lib/net.h"

int main(int count, char** arguments) {
  (void)arguments;
  struct pollfd signals = {.fd = net_signals(), .events = POLLIN};
  return count > 1 || poll(&signals, 1, -1) == 1 ? 0 : 1;
}
