/*
 * Computes the values of a SCRAM-SHA-256 exchange from a password. `stretch` makes the salted key,
 * from which `prove` makes both sides' proofs and `verifier` the text that a database stores. The
 * labels "Client Key" and "Server Key" must be the same in both, or no proof would match its
 * verifier.
 */
#include "common/scram.h"

#include <openssl/evp.h>

#include "common/crypto.h"
#include "common/error.h"
#include "common/password.h"
#include "common/text.h"

namespace kivo::scram {

std::string stretch(const std::string& password, std::string_view salt, int rounds) {
  const std::string prepared = prepared_password(password);
  std::string key(32, '\0');
  if (PKCS5_PBKDF2_HMAC(prepared.data(), int(prepared.size()),
                        reinterpret_cast<const unsigned char*>(salt.data()), int(salt.size()), rounds,
                        EVP_sha256(), int(key.size()), reinterpret_cast<unsigned char*>(key.data())) != 1)
    throw Error("The cryptography library failed");
  return key;
}

Proofs prove(std::string_view key, std::string_view conversation) {
  Proofs proofs = {crypto::hmac_sha256(key, "Client Key"),
                   crypto::hmac_sha256(crypto::hmac_sha256(key, "Server Key"), conversation)};
  const std::string signature = crypto::hmac_sha256(crypto::sha256(proofs.client), conversation);
  // The database knows just the hash of the client key. It computes the same signature, XORs it
  // away and hashes what remains to compare.
  for (std::size_t i = 0; i < signature.size(); i++) proofs.client[i] ^= signature[i];
  return proofs;
}

std::string verifier(const std::string& password, std::string_view salt) {
  constexpr int rounds = 4096;
  const std::string key = stretch(password, salt, rounds);
  return "SCRAM-SHA-256$" + std::to_string(rounds) + ":" + crypto::to_base64(salt) + "$" +
         crypto::to_base64(crypto::sha256(crypto::hmac_sha256(key, "Client Key"))) + ":" +
         crypto::to_base64(crypto::hmac_sha256(key, "Server Key"));
}

std::string_view attribute(std::string_view list, char name) {
  while (!list.empty()) {
    const std::string_view one = cut(list, ',');
    // Only the first "=" separates, so "s=ab==" gives "ab==" with its padding. "s=" gives "", like
    // a missing attribute.
    if (one.size() > 1 && one[0] == name && one[1] == '=') return one.substr(2);
  }
  return "";
}

}  // namespace kivo::scram
