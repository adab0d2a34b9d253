// Connections from a guest to other machines, plain or encrypted.
#pragma once

#include <stdbool.h>

#ifdef __cplusplus
extern "C" {
#endif

struct link;

// Connects to a name or address. All that is done with the link must end within that time.
// A null pointer when that fails, and link_error() says why.
struct link *link_open(const char *host, int port, int milliseconds);

// Encrypts from here on. The other side needs a certificate for the name that was connected
// to, from an issuer in the file SSL_CERT_FILE. Otherwise the link serves no more.
bool link_encrypt(struct link *link);

int link_read(struct link *link, void *bytes, int size);  // 0 at the end, negative when it fails
bool link_write(struct link *link, const void *bytes, int size);
void link_close(struct link *link);

const char *link_error(void);

#ifdef __cplusplus
}
#endif
