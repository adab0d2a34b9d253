#include "common/utf8.h"

#include <algorithm>
#include <boost/locale/utf.hpp>

namespace kivo {

bool is_utf8(std::string_view text) {
  using Utf8 = boost::locale::utf::utf_traits<char>;
  auto at = text.begin();
  while ((at = std::find_if(at, text.end(), [](char c) { return c < 0; })) != text.end())
    if (!boost::locale::utf::is_valid_codepoint(Utf8::decode(at, text.end()))) return false;
  return true;
}

}  // namespace kivo
