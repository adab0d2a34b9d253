#include "guests/old/token.h"

#include <string.h>
#include <time.h>

#include "guests/old/crypto.h"
#include "guests/old/json.h"

static void sign(const char *bytes, size_t size, const char *secret, uint8_t hash[hash_size]) {
  struct hmac_key key = hmac_key(secret, strlen(secret));
  hmac(&key, bytes, size, hash);
}

// A part of a token: base64 of JSON.
static const char *read_part(const char *begin, size_t size) {
  struct text text = {0};
  if (!base64_decoded(base64url, begin, size, &text) || strlen(text.at) != text.size) return 0;
  return json_read(text.at);
}

const char *token_claims(const char *token, const char *secret, const char **refusal) {
  *refusal = "Invalid token";
  size_t head = strcspn(token, "."), body = token[head] ? strcspn(token + head + 1, ".") : 0;
  size_t signed_size = head + 1 + body;
  if (!token[head] || !token[signed_size]) return 0;
  const char *signature = token + signed_size + 1;

  const char *header = read_part(token, head), *algorithm = json_text(json_member(header, "alg"));
  uint8_t hash[hash_size];
  struct text given = {0};
  sign(token, signed_size, secret, hash);
  if (!same(algorithm, "HS256") || !base64_decoded(base64url, signature, strlen(signature), &given) ||
      given.size != hash_size || !same_bytes(given.at, hash, hash_size))
    return 0;

  const char *claims = read_part(token + head + 1, body);
  if (!claims || *claims != '{') return 0;
  const double now = time(0), leeway = 30;
  const char *end = json_member(claims, "exp"), *start = json_member(claims, "nbf");
  *refusal = "JWT expired";
  if (end && json_number(end, 0) + leeway < now) return 0;
  *refusal = "JWT not yet valid";
  if (start && json_number(start, now * 2) > now + leeway) return 0;
  *refusal = 0;
  return claims;
}

const char *new_token(const char *claims, const char *secret) {
  const char *header = "{\"alg\":\"HS256\",\"typ\":\"JWT\"}";
  struct text token = {0};
  add_base64(&token, base64url, header, strlen(header));
  add(&token, ".");
  add_base64(&token, base64url, claims, strlen(claims));
  uint8_t hash[hash_size];
  sign(token.at, token.size, secret, hash);
  add(&token, ".");
  add_base64(&token, base64url, hash, hash_size);
  return token.at;
}

struct caller caller_of(const struct request *request, const char *secret, const char *anonymous) {
  const char *value = request_header(request, "authorization");
  if (!value) return (struct caller){anonymous, textf("{\"role\":%s}", json_quoted(anonymous)), 0};
  struct caller caller = {.refusal = "Invalid token"};
  if (strncasecmp(value, "bearer ", 7)) return caller;
  value += 7;
  caller.claims = token_claims(value + strspn(value, " "), secret, &caller.refusal);
  caller.role = json_text(json_member(caller.claims, "role"));
  if (!caller.role) caller.role = anonymous;
  return caller;
}
