// Prints its arguments and environment, and exits with as many as it has arguments.
#include <stdio.h>
#include <stdlib.h>

extern char **environ;

int main(int count, char **arguments) {
  for (int i = 0; i < count; ++i) printf("argument %s\n", arguments[i]);
  for (char **variable = environ; variable && *variable; ++variable) printf("variable %s\n", *variable);
  exit(count);
}
