// What sign-in and signed tokens need.
#pragma once

#include <stdint.h>

#include "guests/old/text.h"

enum { hash_size = 32 };

struct sha256 {
  uint32_t state[8];
  uint64_t size;
  uint8_t block[64];
};
void sha256(const void *bytes, size_t size, uint8_t hash[hash_size]);

// A key that signs many messages.
struct hmac_key {
  struct sha256 inner, outer;
};
struct hmac_key hmac_key(const void *key, size_t size);
void hmac(const struct hmac_key *key, const void *bytes, size_t size, uint8_t hash[hash_size]);

// A key made of a password, slow to guess (PBKDF2).
void stretch(const char *password, const void *salt, size_t size, unsigned rounds, uint8_t key[hash_size]);

bool same_bytes(const void *one, const void *other, size_t size);  // takes as long for all contents

// In the usual alphabet with padding, or in the one for URLs without.
enum base64 { base64, base64url };
void add_base64(struct text *text, enum base64 kind, const void *bytes, size_t size);
bool base64_decoded(enum base64 kind, const char *text, size_t size, struct text *decoded);

const char *random_name(void);  // 32 hexadecimal digits that nobody can guess
const char *random_uuid(void);
