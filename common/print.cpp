#include "common/print.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "common/mutex.h"

namespace kivo {

void print_line(std::string_view line) {
  std::string text(line);
  for (char& letter : text)
    if (letter == '\n' || letter == '\r') letter = ' ';
  text += '\n';

  static Mutex one_at_a_time;
  Lock guard(one_at_a_time);
  for (size_t done = 0; done < text.size();) {
    ssize_t count = write(2, text.data() + done, text.size() - done);
    if (count >= 0)
      done += count;
    else if (errno != EINTR)
      return;
  }
}

void open_standard_streams() {
  while (true) {
    const int number = open("/dev/null", O_RDWR);
    if (number > STDERR_FILENO) close(number);
    if (number < 0 || number > STDERR_FILENO) return;
  }
}

}  // namespace kivo
