/*
 * Quotes texts for SQL by doubling whatever could end them early; literals and names share one
 * helper.
 */
#include "common/sql.h"

#include "common/error.h"

namespace kivo::sql {
namespace {

std::string quoted(std::string_view text, char quote, bool escapes = false) {
  if (text.find('\0') != text.npos) throw Error("SQL can't hold a zero byte");
  std::string result(1, quote);
  for (const char c : text) {
    if (c == quote || (escapes && c == '\\')) result += c;
    result += c;
  }
  return result + quote;
}

}  // namespace

std::string literal(std::string_view text) {
  // A plain literal reads a backslash differently depending on a session setting, an E literal
  // doesn't. Names need no such care.
  const bool escapes = text.find('\\') != text.npos;
  return (escapes ? "E" : "") + quoted(text, '\'', escapes);
}

std::string name(std::string_view text) { return quoted(text, '"'); }

}  // namespace kivo::sql
