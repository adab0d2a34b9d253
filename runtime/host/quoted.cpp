/*
 * Copies the text byte by byte between double quotes, replacing quotes, backslashes and control
 * characters by escapes.
 */
#include "runtime/host/quoted.h"

#include <cstdio>

namespace kivo::host {

std::string in_quotes(std::string_view text) {
  std::string made = "\"";
  for (char c : text) {
    switch (c) {
      case '\0':
        made += "\\0";
        break;
      case '\t':
        made += "\\t";
        break;
      case '\n':
        made += "\\n";
        break;
      case '\r':
        made += "\\r";
        break;
      case '"':
        made += "\\\"";
        break;
      case '\\':
        made += "\\\\";
        break;
      default:
        if (uint8_t(c) < 0x20 || c == 0x7f) {
          char code[8];
          std::snprintf(code, sizeof code, "\\u{%x}", unsigned(c));
          made += code;
        } else {
          made += c;
        }
    }
  }
  return made + '"';
}

}  // namespace kivo::host
