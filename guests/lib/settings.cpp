#include "guests/lib/settings.h"

#include <cstdio>
#include <cstdlib>

#include "guests/lib/text.h"

namespace kivo::guests {

std::string setting(const char* name, std::string otherwise) {
  const char* value = getenv(name);
  return value && *value ? value : otherwise;
}

bool is_on(const char* name, bool otherwise) { return setting(name, otherwise ? "true" : "false") == "true"; }

std::int64_t number_setting(const char* name, std::int64_t otherwise) {
  return whole_number(setting(name)).value_or(otherwise);
}

std::string needed(const char* name) {
  std::string value = setting(name);
  if (!value.empty()) return value;
  std::fprintf(stderr, "%s is needed\n", name);
  std::exit(1);
}

}  // namespace kivo::guests
