#include "runtime/compute/machine/console.h"

#include <algorithm>

#include "common/json.h"
#include "common/text.h"
#include "common/utf8.h"

namespace kivo::compute {
namespace {

constexpr size_t longest_line = 8192;

bool has(const std::string& line, const char* text) { return line.find(text) != line.npos; }

bool is_trap(const std::string& line) {
  static constexpr const char* signs[] = {
      "undefined instruction", "Illegal instruction", "SIGILL",
      "Internal error",        "Kernel panic",        "KIVO-EXIT-APP 132"};
  return std::any_of(std::begin(signs), std::end(signs), [&](const char* sign) { return has(line, sign); });
}

}  // namespace

void Console::read(std::string_view bytes) {
  for (const char byte : bytes) {
    if (byte != '\n') {
      if (line_.size() < longest_line) line_ += byte;
      continue;
    }
    bool trap = false;
    const std::string line = end_line(trap);
    hooks_.on_console(line, trap);
    stages_.mark(Stage::first_console);
    if (has(line, "Run /init as init process")) stages_.mark(Stage::init_initramfs);
    if (has(line, "KIVO-INIT")) stages_.mark(Stage::kivo_init);
    if (has(line, "KIVO-EXEC")) stages_.mark(Stage::kivo_exec);
  }
}

void Console::finish() {
  if (line_.empty()) return;
  bool trap = false;
  const std::string line = end_line(trap);
  hooks_.on_console(line, trap);
}

std::string Console::end_line(bool& trap) {
  std::string line = std::exchange(line_, {});
  if (!is_utf8(line))
    line = json::parse(json::to_text(line)).get<std::string>();  // U+FFFD in place of the rest
  line = trim(line);
  if (has(line, "KIVO-EXEC")) app_runs_ = true;
  trap = is_trap(line);
  if (trap) {
    ++traps_;
    if (!first_trap_) first_trap_ = line;
  }
  return line;
}

}  // namespace kivo::compute
