#include "common/ids.h"

#include "common/crypto.h"

namespace kivo {

std::string new_uuid() {
  std::string bytes = crypto::random_bytes(16);
  bytes[6] = char((bytes[6] & 0x0f) | 0x40);  // version 4
  bytes[8] = char((bytes[8] & 0x3f) | 0x80);  // the usual variant
  std::string text = crypto::to_hex(bytes);
  for (size_t hyphen : {8, 13, 18, 23}) text.insert(hyphen, "-");
  return text;
}

bool is_uuid(std::string_view text) {
  if (text.size() != 36) return false;
  for (size_t i = 0; i < text.size(); ++i) {
    bool hyphen = i == 8 || i == 13 || i == 18 || i == 23;
    if (hyphen ? text[i] != '-'
               : std::string_view("0123456789abcdef").find(text[i]) == std::string_view::npos)
      return false;
  }
  return true;
}

}  // namespace kivo
