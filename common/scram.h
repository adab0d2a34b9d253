// How a client and a database show each other that they know a password, without telling it: SCRAM-SHA-256
// (RFC 5802 and 7677).
#pragma once

#include <string>
#include <string_view>

namespace kivo::scram {

// The key that both make of a password. It takes the longer the more rounds there are.
std::string stretch(const std::string& password, std::string_view salt, int rounds);

// What each side sends to show that it has the key, bound to all that they have said.
struct Proofs {
  std::string client, server;
};
Proofs prove(std::string_view key, std::string_view conversation);

// What a database keeps of a password: "SCRAM-SHA-256$4096:…".
std::string verifier(const std::string& password, std::string_view salt);

// The value of `name` in "r=…,s=…,i=…"; "" where it has none.
std::string_view attribute(std::string_view list, char name);

}  // namespace kivo::scram
