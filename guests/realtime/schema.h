// The table of messages, made where it is missing.
#pragma once

#include <string_view>

namespace kivo::guests::realtime {

extern const std::string_view schema;

}  // namespace kivo::guests::realtime
