// Codes that change every thirty seconds, as authenticator apps show them (RFC 6238).
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kivo::guests::auth {

std::string to_base32(std::string_view bytes);
std::string from_base32(std::string_view text);  // as much as makes sense

std::string code_at(std::string_view secret, std::int64_t step);  // of a secret in base32

// The step whose code this is, at most one before or behind the time, and later than `last`; else 0.
std::int64_t find_step(std::string_view secret, std::string_view code, std::int64_t seconds,
                       std::int64_t last);

}  // namespace kivo::guests::auth
