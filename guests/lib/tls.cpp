#include "guests/lib/tls.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <cstdlib>

namespace kivo::guests {
namespace {

// Reading the issuers takes time, so it's done once.
SSL_CTX* settings() {
  static SSL_CTX* settings = nullptr;
  if (settings) return settings;
  SSL_CTX* made = SSL_CTX_new(TLS_client_method());
  SSL_CTX_set_min_proto_version(made, TLS1_2_VERSION);
  SSL_CTX_set_verify(made, SSL_VERIFY_PEER, nullptr);
  SSL_CTX_set_mode(made, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  const char* issuers = getenv("SSL_CERT_FILE");
  if (issuers && SSL_CTX_load_verify_file(made, issuers)) return settings = made;
  SSL_CTX_free(made);
  return nullptr;
}

class Tls : public Encryption {
 public:
  explicit Tls(int descriptor) : tls_(SSL_new(settings())) {
    BIO* socket = BIO_new_fd(descriptor, BIO_NOCLOSE);
    SSL_set_bio(tls_, socket, socket);
  }
  ~Tls() override {
    SSL_shutdown(tls_);
    SSL_free(tls_);
  }

  bool set_host(const std::string& host) {
    if (!SSL_set1_host(tls_, host.c_str())) return false;
    const bool address = host.find_first_not_of("0123456789.") == host.npos || host.find(':') != host.npos;
    return address || SSL_set_tlsext_host_name(tls_, host.c_str());  // what it chooses its certificate by
  }

  void trust() { SSL_set_verify(tls_, SSL_VERIFY_NONE, nullptr); }

  int connect() { return outcome(SSL_connect(tls_)); }
  int read(char* bytes, int size) override { return outcome(SSL_read(tls_, bytes, size)); }
  int write(const char* bytes, int size) override { return outcome(SSL_write(tls_, bytes, size)); }

  std::string failure() const {
    const long refused = SSL_get_verify_result(tls_);
    const unsigned long code = ERR_peek_last_error();
    const char* reason = refused ? X509_verify_cert_error_string(refused)
                         : code  ? ERR_reason_error_string(code)
                                 : nullptr;
    return reason ? reason : "the other side hung up";
  }

 private:
  int outcome(int result) {
    if (result > 0) return result;
    switch (SSL_get_error(tls_, result)) {
      case SSL_ERROR_WANT_READ:
        return wants_to_read;
      case SSL_ERROR_WANT_WRITE:
        return wants_to_write;
      case SSL_ERROR_ZERO_RETURN:
        return 0;
      default:
        return failed;
    }
  }
  SSL* const tls_;
};

}  // namespace

Task<std::string> encrypt(Stream& stream, std::string host, Time limit, bool trusted) {
  if (!settings()) co_return "there are no issuers of certificates in SSL_CERT_FILE";
  // Words that came before could be anyone's, and would seem to have come encrypted.
  if (!stream.received().empty()) co_return "the other side spoke before the encryption began";
  auto tls = std::make_unique<Tls>(stream.descriptor());
  if (trusted) tls->trust();
  if (!tls->set_host(host)) co_return "not a name of a machine";
  for (const Time until = now() + limit;;) {
    ERR_clear_error();
    const int result = tls->connect();
    if (result > 0) break;
    bool in_time = true;
    if (result == Encryption::wants_to_read)
      in_time = co_await readable(stream.descriptor(), until);
    else if (result == Encryption::wants_to_write)
      in_time = co_await writable(stream.descriptor(), until);
    else
      co_return tls->failure();
    if (!in_time) co_return "it took too long";
  }
  stream.encrypt(std::move(tls));
  co_return "";
}

}  // namespace kivo::guests
