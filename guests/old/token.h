// The keys with which requests come: signed JSON Web Tokens (HS256).
#pragma once

#include "guests/old/http.h"

// On whose behalf the database is asked.
struct caller {
  const char *role;     // null: the service itself
  const char *claims;   // JSON
  const char *refusal;  // null unless the key is not to be trusted: then why
};

// As the request's `authorization` says; without one, as `anonymous`.
struct caller caller_of(const struct request *request, const char *secret, const char *anonymous);

// The claims of a token that was signed with the secret and is valid now. Else null, and why.
const char *token_claims(const char *token, const char *secret, const char **refusal);
const char *new_token(const char *claims, const char *secret);
