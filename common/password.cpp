#include "common/password.h"

#include <unicode/normalizer2.h>
#include <unicode/uniset.h>

#include <algorithm>

namespace kivo {
namespace {

icu::UnicodeSet characters(const char* pattern) {
  UErrorCode error = U_ZERO_ERROR;
  return icu::UnicodeSet(icu::UnicodeString::fromUTF8(pattern), error);
}

// Whether the text may be changed at all. PostgreSQL looks at what was typed, not at what comes of it.
bool is_plain(const icu::UnicodeString& text) {
  static const icu::UnicodeSet
      plain = characters(
          R"([[:age=3.2:]-[[:Cc:][:Co:][:Cs:][:Noncharacter_Code_Point:]\u0340\u0341\u06DD\u070F\u180E\u200C-\u200F)"
          R"(\u2028-\u202E\u2060-\u206F\u2FF0-\u2FFB\uFEFF\uFFF9-\uFFFD\U0001D173-\U0001D17A\U000E0000-\U000E0FFF]])"),
      right_to_left = characters("[[:Bidi_Class=R:][:Bidi_Class=AL:]]"),
      left_to_right = characters("[:Bidi_Class=L:]");
  if (text.isEmpty() || !plain.containsAll(text)) return false;
  return right_to_left.containsNone(text) ||
         (left_to_right.containsNone(text) && right_to_left.contains(text.char32At(0)) &&
          right_to_left.contains(text.char32At(text.length() - 1)));
}

}  // namespace

std::string prepared_password(const std::string& password) {
  if (std::all_of(password.begin(), password.end(), [](unsigned char c) { return c < 0x80; }))
    return password;
  static const icu::UnicodeSet
      spaces = characters(R"([\u00A0\u1680\u2000-\u200B\u202F\u205F\u3000])"),
      nothing = characters(R"([\u00AD\u034F\u1806\u180B-\u180D\u200C\u200D\u2060\uFE00-\uFE0F\uFEFF])");
  const icu::UnicodeString given = icu::UnicodeString::fromUTF8(password);
  icu::UnicodeString mapped;
  for (int32_t at = 0; at < given.length(); at = given.moveIndex32(at, 1)) {
    const UChar32 character = given.char32At(at);
    if (!nothing.contains(character)) mapped.append(spaces.contains(character) ? UChar32(' ') : character);
  }
  if (!is_plain(mapped)) return password;
  UErrorCode error = U_ZERO_ERROR;
  const icu::Normalizer2* form = icu::Normalizer2::getNFKCInstance(error);
  std::string prepared;
  if (U_SUCCESS(error)) form->normalize(mapped, error).toUTF8String(prepared);
  return U_SUCCESS(error) ? prepared : password;
}

}  // namespace kivo
