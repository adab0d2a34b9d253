#include "common/print.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string>

#include "common/mutex.h"

namespace kivo {

void print_line(std::string_view line) {
  std::string text(line);
  std::replace(text.begin(), text.end(), '\n', ' ');
  tame(text);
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

void tame(std::string& text) {
  for (size_t at = 0; at < text.size(); ++at) {
    const auto byte = static_cast<unsigned char>(text[at]);
    const bool second = at > 0 && text[at - 1] == '\xc2' && byte >= 0x80 && byte < 0xa0;
    if ((byte < ' ' && byte != '\n' && byte != '\t') || byte == 0x7f) text[at] = ' ';
    if (second) text[at] = '\xa0';  // which is a space, too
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
