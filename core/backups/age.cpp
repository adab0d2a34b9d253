#include "core/backups/age.h"

#include <openssl/evp.h>

#include <array>
#include <vector>

#include "common/crypto.h"
#include "common/failures.h"

namespace kivo::backups {
namespace {

constexpr int largest_factor = 18;
constexpr std::size_t chunk_size = 64 * 1024, tag_size = 16, largest_header = 64 * 1024;
const std::string version = "age-encryption.org/v1\n";

// HKDF with SHA-256, for 32 bytes.
std::string derive(const std::string& key, const std::string& salt, const std::string& what) {
  const std::string extracted = crypto::hmac_sha256(salt.empty() ? std::string(32, '\0') : salt, key);
  return crypto::hmac_sha256(extracted, what + '\x01');
}

const std::string purpose = "age-encryption.org/v1/scrypt";  // stands before the salt

// ChaCha20-Poly1305 with one key for many texts.
class Cipher {
 public:
  Cipher(const std::string& key, bool encrypts) : encrypts_(encrypts) {
    context_.reset(EVP_CIPHER_CTX_new());
    check(EVP_CipherInit_ex(context_.get(), EVP_chacha20_poly1305(), nullptr,
                            reinterpret_cast<const unsigned char*>(key.data()), nullptr, encrypts));
  }

  using Nonce = std::array<unsigned char, 12>;

  // Adds the tag, or checks it and takes it off: then false if it doesn't fit. `out` has room for all.
  bool run(const Nonce& nonce, std::string_view in, std::string& out) {
    const std::size_t size = encrypts_ ? in.size() : in.size() - tag_size;
    out.resize(size + (encrypts_ ? tag_size : 0));
    auto* to = reinterpret_cast<unsigned char*>(out.data());
    int done = 0;
    check(EVP_CipherInit_ex(context_.get(), nullptr, nullptr, nullptr, nonce.data(), encrypts_));
    if (!encrypts_)
      check(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_SET_TAG, tag_size,
                                const_cast<char*>(in.data() + size)));
    check(EVP_CipherUpdate(context_.get(), to, &done, reinterpret_cast<const unsigned char*>(in.data()),
                           static_cast<int>(size)));
    if (EVP_CipherFinal_ex(context_.get(), to + done, &done) != 1) return false;
    if (encrypts_)
      check(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_GET_TAG, tag_size, out.data() + size));
    return true;
  }

 private:
  static void check(int result) {
    if (result != 1) throw Error("cannot encrypt");
  }
  struct Free {
    void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
  };
  std::unique_ptr<EVP_CIPHER_CTX, Free> context_;
  const bool encrypts_;
};

// The number of a chunk, and whether it is the last one.
Cipher::Nonce nonce_of(std::uint64_t number, bool last) {
  Cipher::Nonce nonce{};
  for (int at = 10; number; --at, number >>= 8) nonce[static_cast<std::size_t>(at)] = number & 255;
  nonce[11] = last;
  return nonce;
}

std::string unpadded(const std::string& bytes) {
  std::string text = crypto::to_base64(bytes);
  while (text.ends_with('=')) text.pop_back();
  return text;
}

std::optional<std::string> from_unpadded(std::string text) {
  if (text.find('=') != text.npos) return {};
  text.append((4 - text.size() % 4) % 4, '=');
  return crypto::from_base64(text);
}

class Encryption : public Sink {
 public:
  Encryption(const std::string& file_key, const std::string& nonce, Sink& next)
      : cipher_(derive(file_key, nonce, "payload"), true), next_(next) {
    chunk_.reserve(chunk_size);
  }

  void write(std::string_view bytes) override {
    while (!bytes.empty()) {
      if (chunk_.size() == chunk_size) seal(false);  // only now it's sure that more follows
      const std::size_t part = std::min(bytes.size(), chunk_size - chunk_.size());
      chunk_ += bytes.substr(0, part);
      bytes.remove_prefix(part);
    }
  }
  void finish() override {
    seal(true);
    next_.finish();
  }

 private:
  void seal(bool last) {
    cipher_.run(nonce_of(number_++, last), chunk_, sealed_);
    next_.write(sealed_);
    chunk_.clear();
  }

  Cipher cipher_;
  Sink& next_;
  std::string chunk_, sealed_;
  std::uint64_t number_ = 0;
};

class Decryption : public Source {
 public:
  Decryption(const std::string& file_key, const std::string& nonce, Source& file)
      : cipher_(derive(file_key, nonce, "payload"), false), file_(file) {}

  std::size_t read(char* bytes, std::size_t most) override {
    while (used_ == plain_.size()) {
      if (last_) return 0;
      open_chunk();
    }
    const std::size_t part = std::min(most, plain_.size() - used_);
    plain_.copy(bytes, part, used_);
    used_ += part;
    return part;
  }

 private:
  // Reads one byte more than a chunk, which tells whether it is the last one.
  void open_chunk() {
    while (ahead_.size() <= chunk_size + tag_size) {
      const std::size_t before = ahead_.size();
      ahead_.resize(chunk_size + tag_size + 1);
      const std::size_t count = file_.read(ahead_.data() + before, ahead_.size() - before);
      ahead_.resize(before + count);
      if (!count) break;
    }
    last_ = ahead_.size() <= chunk_size + tag_size;
    const std::string_view sealed = std::string_view(ahead_).substr(0, chunk_size + tag_size);
    const bool empty = sealed.size() == tag_size && number_ > 0;
    if (sealed.size() < tag_size || empty || !cipher_.run(nonce_of(number_++, last_), sealed, plain_))
      throw named_error("backup_damaged", " or was cut off");
    ahead_.erase(0, sealed.size());
    used_ = 0;
  }

  Cipher cipher_;
  Source& file_;
  std::string ahead_, plain_;
  std::size_t used_ = 0;
  std::uint64_t number_ = 0;
  bool last_ = false;
};

// What the beginning of a file says.
struct Header {
  std::string authenticated, mac;                 // the text up to "---", and what proves it
  std::vector<std::vector<std::string>> stanzas;  // arguments, and the body last
};

// A line without its end. The file is read byte by byte, as nothing behind the header may be taken.
std::string read_line(Source& file, std::size_t& budget) {
  std::string line;
  for (char byte; !line.ends_with('\n'); line += byte) {
    if (!budget--) throw Error("Encrypted backup header exceeds 64 KiB");
    if (!file.read(&byte, 1)) throw Error("the header is cut off");
  }
  line.pop_back();
  return line;
}

Header read_header(Source& file) {
  std::size_t budget = largest_header;
  Header header;
  const auto next = [&] {
    const std::string line = read_line(file, budget);
    header.authenticated += line + '\n';
    return line;
  };
  if (next() + '\n' != version) throw Error("unknown format");
  for (std::string line = next();; line = next()) {
    if (line.starts_with("--- ")) {
      header.authenticated.resize(header.authenticated.size() - line.size() + 2);
      const auto mac = from_unpadded(line.substr(4));
      if (!mac || mac->size() != 32 || header.stanzas.empty()) throw Error("the header has no valid end");
      header.mac = *mac;
      return header;
    }
    if (!line.starts_with("-> ")) throw Error("the header makes no sense");
    std::vector<std::string> stanza;
    for (std::size_t at = 3; at <= line.size();) {
      const std::size_t end = std::min(line.find(' ', at), line.size());
      if (end == at) throw Error("the header makes no sense");
      stanza.push_back(line.substr(at, end - at));
      at = end + 1;
    }
    std::string body;
    do {
      line = next();
      if (line.size() > 64) throw Error("the header makes no sense");
      body += line;
    } while (line.size() == 64);
    const auto bytes = from_unpadded(body);
    if (!bytes) throw Error("the header makes no sense");
    stanza.push_back(*bytes);
    header.stanzas.push_back(std::move(stanza));
  }
}

int work_factor(const std::string& text) {
  if (text.empty() || text.size() > 2 || text[0] == '0' || text.find_first_not_of("0123456789") != text.npos)
    throw named_error("no_backup", ": its work factor makes no sense");
  return std::stoi(text);
}

// The key of the file, out of the passphrase.
std::string open_key(const Header& header, const std::string& passphrase, const Stretch& stretch) {
  const std::vector<std::string>& stanza = header.stanzas.front();
  const auto salt = stanza.size() == 4 ? from_unpadded(stanza[1]) : std::nullopt;
  if (!salt || salt->size() != 16 || stanza[3].size() != 32)
    throw named_error("no_backup", ": its header makes no sense");
  const int factor = work_factor(stanza[2]);
  if (factor > largest_factor) throw named_error("no_backup", ": its work factor is too large");
  std::string key;
  if (!Cipher(stretch(passphrase, purpose + *salt, factor), false).run({}, stanza[3], key))
    throw named_error("wrong_passphrase", "; check the passphrase");
  if (!crypto::equal_secrets(crypto::hmac_sha256(derive(key, "", "header"), header.authenticated),
                             header.mac))
    throw named_error("backup_damaged");
  return key;
}

}  // namespace

std::unique_ptr<Sink> encrypt(const std::string& passphrase, Sink& next, const Stretch& stretch, int factor) {
  const std::string key = crypto::random_bytes(16), salt = crypto::random_bytes(16),
                    nonce = crypto::random_bytes(16);
  std::string wrapped;
  Cipher(stretch(passphrase, purpose + salt, factor), true).run({}, key, wrapped);
  const std::string header = version + "-> scrypt " + unpadded(salt) + " " + std::to_string(factor) + "\n" +
                             unpadded(wrapped) + "\n---";
  next.write(header + " " + unpadded(crypto::hmac_sha256(derive(key, "", "header"), header)) + "\n" + nonce);
  return std::make_unique<Encryption>(key, nonce, next);
}

std::unique_ptr<Source> decrypt(const std::string& passphrase, Source& file, const Stretch& stretch) {
  const Header header = within(sentence_of("no_backup"), [&] { return read_header(file); });
  if (header.stanzas.size() != 1 || header.stanzas.front().front() != "scrypt")
    throw named_error("backup_unencrypted");
  const std::string key = open_key(header, passphrase, stretch);
  std::string nonce(16, '\0');
  for (std::size_t got = 0; got < nonce.size();) {
    const std::size_t count = file.read(nonce.data() + got, nonce.size() - got);
    if (!count) throw named_error("backup_damaged", " or was cut off");
    got += count;
  }
  return std::make_unique<Decryption>(key, nonce, file);
}

}  // namespace kivo::backups
