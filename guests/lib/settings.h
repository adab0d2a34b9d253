// What a service is told in its environment.
#pragma once

#include <cstdint>
#include <string>

namespace kivo::guests {

std::string setting(const char* name, std::string otherwise = "");
bool is_on(const char* name, bool otherwise = false);  // "true"
std::int64_t number_setting(const char* name, std::int64_t otherwise);

// Of a service that can't do without: it says which one is missing, and ends.
std::string needed(const char* name);

}  // namespace kivo::guests
