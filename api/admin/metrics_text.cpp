#include "api/admin/metrics_text.h"

#include <charconv>

namespace kivo::admin {
namespace {

std::string escaped(std::string_view text) {
  std::string result;
  for (char c : text) {
    if (c == '\\' || c == '"') result += '\\';
    result += c == '\n' ? std::string("\\n") : std::string(1, c);
  }
  return result;
}

std::string number(const installation::MetricFamily::Sample& sample) {
  char text[64];
  if (sample.whole) return std::to_string(static_cast<std::uint64_t>(sample.value));
  std::string result(text, std::to_chars(text, text + sizeof text, sample.value).ptr);
  return result.find_first_of(".e") == result.npos ? result + ".0" : result;
}

}  // namespace

std::string open_metrics(const std::vector<installation::MetricFamily>& families) {
  std::string text;
  for (const auto& family : families) {
    text +=
        "# HELP " + family.name + " " + family.help + ".\n# TYPE " + family.name + " " + family.type + "\n";
    for (const auto& sample : family.samples) {
      text += family.name + sample.suffix;
      const char* before = "{";
      for (const auto& [name, value] : sample.labels) {
        text += before + name + "=\"" + escaped(value) + "\"";
        before = ",";
      }
      text += (sample.labels.empty() ? " " : "} ") + number(sample) + "\n";
    }
  }
  return text + "# EOF\n";
}

}  // namespace kivo::admin
