#include "guests/old/websocket.h"

#include <stdint.h>
#include <string.h>

#include "guests/old/crypto.h"

static uint32_t turn(uint32_t word, int bits) { return word << bits | word >> (32 - bits); }

// SHA-1, which has no other use any more. `text` is shorter than 120 bytes.
static void sha1(const char *text, uint8_t hash[20]) {
  uint8_t blocks[128] = {0};
  const size_t size = strlen(text), end = size < 56 ? 64 : 128;
  memcpy(blocks, text, size);
  blocks[size] = 0x80;
  blocks[end - 2] = size * 8 >> 8;
  blocks[end - 1] = size * 8;

  uint32_t state[5] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};
  for (const uint8_t *block = blocks; block < blocks + end; block += 64) {
    uint32_t words[80], s[5];
    for (int i = 0; i < 16; i++)
      words[i] =
          (uint32_t)block[4 * i] << 24 | block[4 * i + 1] << 16 | block[4 * i + 2] << 8 | block[4 * i + 3];
    for (int i = 16; i < 80; i++)
      words[i] = turn(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1);
    memcpy(s, state, sizeof s);
    for (int i = 0; i < 80; i++) {
      static const uint32_t constants[] = {0x5a827999, 0x6ed9eba1, 0x8f1bbcdc, 0xca62c1d6};
      const uint32_t mixed = i < 20              ? (s[1] & s[2]) | (~s[1] & s[3])
                             : i >= 40 && i < 60 ? (s[1] & s[2]) | (s[1] & s[3]) | (s[2] & s[3])
                                                 : s[1] ^ s[2] ^ s[3];
      const uint32_t next = turn(s[0], 5) + mixed + s[4] + constants[i / 20] + words[i];
      memmove(s + 1, s, 4 * sizeof *s);
      s[0] = next;
      s[2] = turn(s[2], 30);
    }
    for (int i = 0; i < 5; i++) state[i] += s[i];
  }
  for (int i = 0; i < 20; i++) hash[i] = state[i / 4] >> (24 - i % 4 * 8);
}

const char *websocket_accept(const char *key) {
  if (strlen(key) != 24) return 0;
  uint8_t hash[20];
  struct text answer = {0};
  sha1(textf("%s258EAFA5-E914-47DA-95CA-C5AB0DC85B11", key), hash);
  add_base64(&answer, base64, hash, sizeof hash);
  return answer.at;
}

ssize_t read_frame(char *bytes, size_t size, struct frame *frame) {
  if (size < 2) return 0;
  const uint8_t *head = (const uint8_t *)bytes;
  if (!(head[0] & 0x80) || head[0] & 0x70 || !(head[0] & 0x0f) || !(head[1] & 0x80)) return -1;
  size_t length = head[1] & 0x7f, begin = 2;
  if (length == 127) return -1;  // longer than anybody needs here
  if (length == 126) {
    if (size < 4) return 0;
    length = head[2] << 8 | head[3];
    begin = 4;
  }
  if (length > 60000) return -1;
  if (size < begin + 4 + length) return 0;
  const char *mask = bytes + begin;
  *frame = (struct frame){head[0] & 0x0f, bytes + begin + 4, length};
  for (size_t i = 0; i < length; i++) frame->bytes[i] ^= mask[i % 4];
  return begin + 4 + length;
}

void add_frame(struct text *out, enum frame_kind kind, const void *bytes, size_t size) {
  const uint8_t head[10] = {0x80 | kind, size < 126 ? size : size <= UINT16_MAX ? 126 : 127};
  add_bytes(out, head, 2);
  const int more = size < 126 ? 0 : size <= UINT16_MAX ? 2 : 8;
  for (int i = more; i--;) {
    uint8_t byte = (uint64_t)size >> 8 * i;
    add_bytes(out, &byte, 1);
  }
  add_bytes(out, bytes, size);
}
