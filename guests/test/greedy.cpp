// Wants more memory than there is, and writes to it without a look at what it got.
#include <vector>

int main() {
  std::vector<std::vector<char>> all;
  while (true) all.emplace_back(1 << 20, 'x');
}
