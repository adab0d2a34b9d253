#include "common/password.h"

#include <unicode/usprep.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <memory>

namespace kivo {

std::string prepared_password(const std::string& password) {
  if (std::all_of(password.begin(), password.end(), [](unsigned char c) { return c < 0x80; }))
    return password;
  constexpr int longest_form = 18;  // of one character
  std::u16string given(password.size(), 0), prepared(password.size() * longest_form, 0);
  std::string text(prepared.size() * 3, 0);
  int32_t size = 0;
  UErrorCode error = U_ZERO_ERROR;
  u_strFromUTF8(given.data(), int32_t(given.size()), &size, password.data(), int32_t(password.size()),
                &error);
  const std::unique_ptr<UStringPrepProfile, decltype(&usprep_close)> rules(
      usprep_openByType(USPREP_RFC4013_SASLPREP, &error), usprep_close);
  size = usprep_prepare(rules.get(), given.data(), size, prepared.data(), int32_t(prepared.size()),
                        USPREP_DEFAULT, nullptr, &error);
  u_strToUTF8(text.data(), int32_t(text.size()), &size, prepared.data(), size, &error);
  if (U_FAILURE(error) || size == 0) return password;
  text.resize(size);
  return text;
}

}  // namespace kivo
