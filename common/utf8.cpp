#include "common/utf8.h"

#include <wctype.h>

#include <algorithm>
#include <boost/locale/utf.hpp>
#include <iterator>

namespace kivo {
namespace {

using Utf8 = boost::locale::utf::utf_traits<char>;

constexpr std::string_view spaces[] = {" ",      "\t",     "\n",     "\v",     "\f",     "\r",     "\u0085",
                                       "\u00a0", "\u1680", "\u2000", "\u2001", "\u2002", "\u2003", "\u2004",
                                       "\u2005", "\u2006", "\u2007", "\u2008", "\u2009", "\u200a", "\u2028",
                                       "\u2029", "\u202f", "\u205f", "\u3000"};

}  // namespace

size_t leading_space(std::string_view text) {
  for (std::string_view space : spaces)
    if (text.starts_with(space)) return space.size();
  return 0;
}

std::string_view trim_end(std::string_view text) {
  auto ends = [&](std::string_view space) { return text.ends_with(space); };
  for (auto space = std::begin(spaces); (space = std::ranges::find_if(spaces, ends)) != std::end(spaces);)
    text.remove_suffix(space->size());
  return text;
}

std::string_view trim(std::string_view text) {
  while (const size_t size = leading_space(text)) text.remove_prefix(size);
  return trim_end(text);
}

std::string lower_case(std::string_view text) {
  static const locale_t every_language = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  std::string result;
  result.reserve(text.size());
  for (auto at = text.begin(); at != text.end();) {
    const auto start = at;
    const auto letter = Utf8::decode(at, text.end());
    if (!boost::locale::utf::is_valid_codepoint(letter) || !every_language)
      result.append(start, at);
    else
      Utf8::encode(::towlower_l(letter, every_language), std::back_inserter(result));
  }
  return result;
}

}  // namespace kivo
