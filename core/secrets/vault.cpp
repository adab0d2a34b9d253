#include <openssl/evp.h>
#include <sys/stat.h>

#include <algorithm>

#include "common/crypto.h"
#include "common/failures.h"
#include "common/files.h"
#include "core/secrets/places.h"

namespace kivo::secrets {
namespace {

constexpr size_t key_size = 32, nonce_size = 12, tag_size = 16;
constexpr size_t most_bytes = 64 << 20;

std::string read_key(const std::filesystem::path& path) {
  struct stat status;
  if (::lstat(path.c_str(), &status) != 0) throw Error::system("cannot read " + path.string());
  if (!S_ISREG(status.st_mode)) throw Error("Vault key must be a regular file", lost);
  if (status.st_mode & 077) throw Error("Vault key must be readable only by its owner (chmod 600)");
  if (status.st_size != key_size) throw Error(sentence_of("vault_key_damaged"), lost);
  return files::read(path, key_size);
}

struct Cipher {
  Cipher() : context(EVP_CIPHER_CTX_new()) {}
  ~Cipher() { EVP_CIPHER_CTX_free(context); }
  EVP_CIPHER_CTX* context;
};

auto bytes(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }
auto bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

std::string seal(const std::string& key, std::string_view bound_to, std::string_view text) {
  const std::string nonce = crypto::random_bytes(nonce_size);
  std::string sealed(text.size(), '\0'), tag(tag_size, '\0');
  Cipher cipher;
  int size;
  const bool done =
      EVP_EncryptInit_ex(cipher.context, EVP_aes_256_gcm(), nullptr, bytes(key), bytes(nonce)) &&
      EVP_EncryptUpdate(cipher.context, nullptr, &size, bytes(bound_to), int(bound_to.size())) &&
      EVP_EncryptUpdate(cipher.context, bytes(sealed), &size, bytes(text), int(text.size())) &&
      EVP_EncryptFinal_ex(cipher.context, bytes(sealed) + size, &size) &&
      EVP_CIPHER_CTX_ctrl(cipher.context, EVP_CTRL_GCM_GET_TAG, tag_size, tag.data());
  return done ? nonce + sealed + tag : "";
}

// Nothing when a byte of it, or what it was bound to, is another one.
std::optional<std::string> unseal(const std::string& key, std::string_view bound_to,
                                  std::string_view record) {
  if (record.size() < nonce_size + tag_size) return std::nullopt;
  const std::string_view nonce = record.substr(0, nonce_size);
  const std::string_view sealed = record.substr(nonce_size, record.size() - nonce_size - tag_size);
  std::string tag(record.substr(record.size() - tag_size)), text(sealed.size(), '\0');
  Cipher cipher;
  int size;
  const bool done =
      EVP_DecryptInit_ex(cipher.context, EVP_aes_256_gcm(), nullptr, bytes(key), bytes(nonce)) &&
      EVP_DecryptUpdate(cipher.context, nullptr, &size, bytes(bound_to), int(bound_to.size())) &&
      EVP_DecryptUpdate(cipher.context, bytes(text), &size, bytes(sealed), int(sealed.size())) &&
      EVP_CIPHER_CTX_ctrl(cipher.context, EVP_CTRL_GCM_SET_TAG, tag_size, tag.data()) &&
      EVP_DecryptFinal_ex(cipher.context, bytes(text) + size, &size) > 0;
  if (!done) return std::nullopt;
  return text;
}

}  // namespace

Vault::Vault(std::filesystem::path folder, const std::filesystem::path& key_file)
    : folder_(std::move(folder)), key_(read_key(key_file)) {
  files::private_dir(folder_);
}

static std::filesystem::path file_of(const std::filesystem::path& folder, const Kind& kind,
                                     const std::string& reference) {
  if (reference.size() != 32 ||
      !std::all_of(reference.begin(), reference.end(), [](unsigned char c) { return isxdigit(c); }))
    throw Error("Invalid credential reference");
  return folder / (reference + kind.extension);
}

bool Vault::holds(const std::filesystem::path& folder, const Kind& kind, const std::string& reference) {
  return std::filesystem::exists(std::filesystem::symlink_status(file_of(folder, kind, reference)));
}

std::string Vault::read(const Kind& kind, const std::string& reference) {
  const std::filesystem::path file = file_of(folder_, kind, reference);
  if (!std::filesystem::exists(file)) throw Error(kind.missing, lost);
  const std::string record = within(kind.missing, [&] { return files::read(file, most_bytes); });
  if (record.size() <= nonce_size) throw Error(sentence_of("secrets_damaged"), lost);
  auto text = unseal(key_, kind.sealed_with + reference, record);
  if (!text) throw Error(kind.locked, lost);
  return *text;
}

void Vault::write(const Kind& kind, const std::string& reference, const std::string& text) {
  const std::filesystem::path file = file_of(folder_, kind, reference);
  const std::string record = seal(key_, kind.sealed_with + reference, text);
  if (record.empty()) throw Error(kind.unsealed);
  files::atomic_write(file, record);
}

void Vault::remove(const Kind& kind, const std::string& reference) {
  const std::filesystem::path file = file_of(folder_, kind, reference);
  std::filesystem::remove(file);
  for (const auto& entry : std::filesystem::directory_iterator(folder_)) {
    const std::filesystem::path other = entry.path();  // what an interrupted write left behind
    if (other.extension() == ".tmp" && other.stem().stem() == reference) std::filesystem::remove(other);
  }
}

}  // namespace kivo::secrets
