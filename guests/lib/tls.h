// TLS for connections that the service opens, for those that link OpenSSL.
#pragma once

#include "guests/lib/stream.h"

namespace kivo::guests {

// Goes on encrypted. The other side needs a certificate for `host`, from an issuer in the file SSL_CERT_FILE,
// unless it's `trusted` anyway. Returns "", or why it must not be: then the stream is of no more use.
Task<std::string> encrypt(Stream& stream, std::string host, Time limit = 10 * second, bool trusted = false);

}  // namespace kivo::guests
