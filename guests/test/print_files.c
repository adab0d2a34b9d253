// Prints the files that its arguments name.
#include <stdio.h>

int main(int count, char **arguments) {
  for (int i = 1; i < count; ++i) {
    FILE *file = fopen(arguments[i], "r");
    if (!file) return i;
    for (int c; (c = getc(file)) != EOF;) putchar(c);
    fclose(file);
  }
  return 0;
}
