/*
 * Computes SHA-256 and builds HMAC and PBKDF2 on it, and writes bytes as base64 or hexadecimal. A
 * sum begins as a copy of `beginning`, take feeds it any number of pieces, and finish pads it and
 * gives the hash. hmac_key feeds the two key blocks once, and hmac goes on from copies of those
 * states, so one key serves many messages. stretch relies on that for its rounds.
 */
#include "guests/old/crypto.h"

#include <stdlib.h>
#include <string.h>
#include <unistd.h>

// bits must be 1 to 31, since a shift by 32 is undefined.
static uint32_t turn(uint32_t word, int bits) { return word >> bits | word << (32 - bits); }

static const uint32_t constants[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

static void take_block(uint32_t state[8], const uint8_t *block) {
  uint32_t words[64];
  // High byte first on any machine: 61 62 63 80 becomes 0x61626380. The cast keeps a first byte
  // above 127 from overflowing an int.
  for (int i = 0; i < 16; i++, block += 4)
    words[i] = (uint32_t)block[0] << 24 | block[1] << 16 | block[2] << 8 | block[3];
  for (int i = 16; i < 64; i++) {
    uint32_t a = words[i - 15], b = words[i - 2];
    words[i] = words[i - 16] + words[i - 7] + (turn(a, 7) ^ turn(a, 18) ^ a >> 3) +
               (turn(b, 17) ^ turn(b, 19) ^ b >> 10);
  }
  uint32_t s[8];
  memcpy(s, state, sizeof s);
  for (int i = 0; i < 64; i++) {
    uint32_t one = s[7] + (turn(s[4], 6) ^ turn(s[4], 11) ^ turn(s[4], 25)) +
                   ((s[4] & s[5]) ^ (~s[4] & s[6])) + constants[i] + words[i];
    uint32_t two =
        (turn(s[0], 2) ^ turn(s[0], 13) ^ turn(s[0], 22)) + ((s[0] & s[1]) ^ (s[0] & s[2]) ^ (s[1] & s[2]));
    // one and two must be worked out before this move. After it s[4] holds the former s[3], to
    // which one is added.
    memmove(s + 1, s, 7 * sizeof *s);
    s[4] += one;
    s[0] = one + two;
  }
  for (int i = 0; i < 8; i++) state[i] += s[i];
}

static const struct sha256 beginning = {.state = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f,
                                                  0x9b05688c, 0x1f83d9ab, 0x5be0cd19}};

// What doesn't fill a block waits in it for the next call: 70 bytes into a new sum hash 64 and
// leave 6.
static void take(struct sha256 *sum, const void *bytes, size_t size) {
  for (const uint8_t *at = bytes; size;) {
    size_t used = sum->size % 64, count = 64 - used < size ? 64 - used : size;
    memcpy(sum->block + used, at, count);
    if (used + count == 64) take_block(sum->state, sum->block);
    sum->size += count;
    at += count;
    size -= count;
  }
}

static void finish(struct sha256 *sum, uint8_t hash[hash_size]) {
  uint8_t end[72] = {0x80};
  // Pads by 1 to 64 bytes so that the length ends a block: 3 bytes get 53 and 8 more, 64 in all;
  // 56 bytes get 64 and 8, 128 in all.
  size_t size = 64 - (sum->size + 8) % 64;
  for (int i = 0; i < 8; i++) end[size + i] = sum->size * 8 >> (56 - 8 * i);
  take(sum, end, size + 8);
  for (int i = 0; i < hash_size; i++) hash[i] = sum->state[i / 4] >> (24 - i % 4 * 8);
}

void sha256(const void *bytes, size_t size, uint8_t hash[hash_size]) {
  struct sha256 sum = beginning;
  take(&sum, bytes, size);
  finish(&sum, hash);
}

struct hmac_key hmac_key(const void *key, size_t size) {
  uint8_t block[64] = {0};
  if (size > sizeof block) sha256(key, size, block);
  else if (size) memcpy(block, key, size);
  struct hmac_key made = {beginning, beginning};
  for (int i = 0; i < 64; i++) block[i] ^= 0x36;
  take(&made.inner, block, sizeof block);
  for (int i = 0; i < 64; i++) block[i] ^= 0x36 ^ 0x5c;
  take(&made.outer, block, sizeof block);
  return made;
}

// The bytes are used up before hash is written, so both may be the same memory, as in stretch.
void hmac(const struct hmac_key *key, const void *bytes, size_t size, uint8_t hash[hash_size]) {
  struct sha256 inner = key->inner, outer = key->outer;
  take(&inner, bytes, size);
  finish(&inner, hash);
  take(&outer, hash, hash_size);
  finish(&outer, hash);
}

void stretch(const char *password, const void *salt, size_t size, unsigned rounds, uint8_t key[hash_size]) {
  struct hmac_key secret = hmac_key(password, strlen(password));
  struct text first = {0};
  add_bytes(&first, salt, size);
  add_bytes(&first, "\0\0\0\1", 4);
  uint8_t hash[hash_size];
  hmac(&secret, first.at, first.size, hash);
  memcpy(key, hash, hash_size);
  // The first round is done above, so rounds must be at least 1: from 0 the count would wrap. One
  // block is enough, as the key is as long as a hash.
  while (--rounds) {
    hmac(&secret, hash, hash_size, hash);
    for (int i = 0; i < hash_size; i++) key[i] ^= hash[i];
  }
}

bool same_bytes(const void *one, const void *other, size_t size) {
  // Gathers all differing bits with no early end; volatile makes each byte be read.
  const volatile uint8_t *a = one, *b = other;
  uint8_t difference = 0;
  while (size--) difference |= *a++ ^ *b++;
  return !difference;
}

static const char alphabets[2][65] = {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/",
                                      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_"};

void add_base64(struct text *text, enum base64 kind, const void *bytes, size_t size) {
  for (const uint8_t *at = bytes; size;) {
    size_t count = size < 3 ? size : 3;
    uint32_t group = at[0] << 16 | (count > 1 ? at[1] << 8 : 0) | (count > 2 ? at[2] : 0);
    char digits[4] = "====";
    // One digit more than there are bytes: 4d 61 gives TWE, with a = behind it only in the padded
    // kind.
    for (size_t i = 0; i <= count; i++) digits[i] = alphabets[kind][group >> (18 - 6 * i) & 63];
    add_bytes(text, digits, kind == base64 ? 4 : count + 1);
    at += count;
    size -= count;
  }
}

bool base64_decoded(enum base64 kind, const char *text, size_t size, struct text *decoded) {
  if (kind == base64) {
    if (size % 4) return false;
    for (int i = 0; i < 2 && size && text[size - 1] == '='; i++) size--;
  }
  if (size % 4 == 1) return false;
  uint32_t bits = 0;
  for (size_t i = 0; i < size; i++) {
    // strchr would find the NUL that ends the alphabet, so a zero byte is refused first.
    const char *digit = text[i] ? strchr(alphabets[kind], text[i]) : 0;
    if (!digit) return false;
    bits = bits << 6 | (uint32_t)(digit - alphabets[kind]);
    // Each digit after the first of four completes a byte: T and W are 19 and 22, together 1238,
    // and 1238 >> 4 is 4d.
    uint8_t byte = bits >> (6 - 2 * (i % 4));
    if (i % 4) add_bytes(decoded, &byte, 1);
  }
  add_bytes(decoded, 0, 0);
  return true;
}

static const char *random_hex(const char *form) {
  uint8_t bytes[16];
  if (getentropy(bytes, sizeof bytes)) abort();
  struct text text = {0};
  for (int i = 0; i < 16; i++) {
    // The letters name the bytes that get a hyphen before them: e, g, i and k are 4, 6, 8 and 10,
    // which gives 8-4-4-4-12 digits.
    if (form && strchr(form, 'a' + i)) add(&text, "-");
    if (form && i == 6) bytes[i] = (bytes[i] & 0x0f) | 0x40;  // what a random UUID says of itself
    if (form && i == 8) bytes[i] = (bytes[i] & 0x3f) | 0x80;
    addf(&text, "%02x", bytes[i]);
  }
  return text.at;
}

const char *random_name(void) { return random_hex(0); }
const char *random_uuid(void) { return random_hex("egik"); }
