// Keys out of passphrases, which are costly to guess.
#pragma once

#include <string>
#include <string_view>

namespace kivo {

// A key of 32 bytes. It takes 2^factor KB of memory, and a second for 2^18: so does each guess.
std::string scrypt(std::string_view passphrase, std::string_view salt, int factor);

}  // namespace kivo
