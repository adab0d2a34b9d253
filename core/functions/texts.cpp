#include "core/functions/texts.h"

#include "common/json.h"
#include "common/text_file.h"

KIVO_TEXT_FILE(function_ts, "core/functions/function.ts");
KIVO_TEXT_FILE(prepare_ts, "core/functions/prepare.ts");

namespace kivo::functions {

std::string serving_program(std::string_view entrypoint, std::string_view probe) {
  const std::string_view text = function_ts;
  constexpr std::string_view entry_place = "__ENTRY__", probe_place = "__PROBE__";
  const size_t entry_at = text.find(entry_place), probe_at = text.find(probe_place);  // the probe comes first
  std::string program(text.substr(0, probe_at));
  program += json::to_text(std::string(probe));
  program += text.substr(probe_at + probe_place.size(), entry_at - probe_at - probe_place.size());
  program += json::to_text("./user/" + std::string(entrypoint));
  program += text.substr(entry_at + entry_place.size());
  return program;
}

std::string_view preparing_program() { return prepare_ts; }

}  // namespace kivo::functions
