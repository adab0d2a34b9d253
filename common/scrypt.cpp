/*
 * Derives a 32-byte key from a passphrase with OpenSSL's scrypt, whose cost doubles with each step
 * of `factor`.
 */
#include "common/scrypt.h"

#include <openssl/evp.h>

#include <cstdint>

#include "common/error.h"

namespace kivo {

std::string scrypt(std::string_view passphrase, std::string_view salt, int factor) {
  std::string key(32, '\0');
  // With block size 8 scrypt needs 128 * 8 = 1024 bytes a round, 256 MB for factor 18. OpenSSL
  // refuses to exceed the limit it is given, so 1 MB is added for its smaller buffers.
  const std::uint64_t rounds = std::uint64_t(1) << factor, spared = 1 << 20;
  if (::EVP_PBE_scrypt(passphrase.data(), passphrase.size(),
                       reinterpret_cast<const unsigned char*>(salt.data()), salt.size(), rounds, 8, 1,
                       rounds * 1024 + spared, reinterpret_cast<unsigned char*>(key.data()), key.size()) != 1)
    throw Error("cannot derive a key: not enough memory");
  return key;
}

}  // namespace kivo
