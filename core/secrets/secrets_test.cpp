/*
 * Checks the making and checking of tokens, then the stores that keep secrets, against real files
 * in a temporary folder. The vault tests open a store, put records, often damage or move a file
 * behind its back, and open it again to see what is still readable. Those of the application store
 * first make the desktop's service unreachable through the environment, so that they exercise the
 * vault under `administration` and not the key ring of whoever runs them.
 */
#include "core/secrets/secrets.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "common/clock.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/process.h"
#include "common/temporary.h"
#include "core/secrets/store.h"

namespace kivo::secrets {
namespace {

// Signs any header and claims correctly, even senseless ones, so that a refusal must come from the
// content and not from the signature.
std::string sign(std::string_view secret, std::string_view header, std::string_view claims) {
  std::string text = crypto::to_base64url(header) + "." + crypto::to_base64url(claims);
  return text + "." + crypto::to_base64url(crypto::hmac_sha256(secret, text));
}

TEST(Secrets, MakesKeysThatItsOwnSecretAccepts) {
  const std::uint64_t before = unix_seconds();
  const Secrets made = make_secrets("database password");
  EXPECT_EQ(made.jwt_secret.size(), 43u);
  EXPECT_TRUE(valid_jwt(made.anon_key, made.jwt_secret));
  EXPECT_FALSE(valid_jwt(made.anon_key, random_secret()));

  // The claims lie between the two dots, hence the length of the last position less the first less
  // one.
  const auto first = made.service_key.find('.');
  const std::string claims = *crypto::from_base64url(
      std::string_view(made.service_key).substr(first + 1, made.service_key.rfind('.') - first - 1));
  const Json read = json::parse(claims);
  EXPECT_GE(std::uint64_t(read["iat"]), before);
  EXPECT_LE(std::uint64_t(read["iat"]), unix_seconds());
  // Compares the whole text, which also fixes the order of the claims and that there are no
  // spaces.
  EXPECT_EQ(claims, "{\"exp\":" + std::to_string(std::uint64_t(read["iat"]) + 315360000) +
                        ",\"iat\":" + std::to_string(std::uint64_t(read["iat"])) +
                        R"(,"iss":"voveraze-demo","role":"service_role"})");
  EXPECT_EQ(s3_secret(made).size(), 43u);
}

TEST(Secrets, RefusesTokensThatAreNotWhole) {
  const std::string secret = random_secret();
  const std::string header = R"({"alg":"HS256"})", claims = R"({"exp":99999999999})";
  const std::string good = sign(secret, header, claims);
  // Were this one refused, the refusals below would prove nothing, as they are variations of it.
  ASSERT_TRUE(valid_jwt(good, secret));
  const std::string now = std::to_string(unix_seconds());
  // First come wrong numbers of parts, then a padded and a shortened signature, then wrong
  // algorithms, where case counts, and last unusable claims. The expiry of `now` is refused
  // because a token ends with that second, not after it.
  for (const std::string& bad : std::vector<std::string>{
           "", "a", "a.b", good.substr(good.find('.') + 1), "e30." + good, good + "=",
           good.substr(0, good.size() - 2), sign(secret, R"({"alg":"none"})", claims),
           sign(secret, R"({"alg":"hs256"})", claims), sign(secret, header, R"({"exp":)" + now + "}"),
           sign(secret, header, R"({"exp":1.5e10})"), sign(secret, header, R"({"exp":"99999999999"})"),
           sign(secret, header, R"({"exp":-1})"), sign(secret, header, "[]"),
           sign(secret, header, claims + "x")})
    EXPECT_FALSE(valid_jwt(bad, secret)) << bad;
}

class Vault : public testing::Test {
 protected:
  Vault() { files::atomic_write(key, crypto::random_bytes(32)); }

  // The message of the error, or an empty text if the action succeeded. Exceptions of other types
  // pass through and fail the test.
  static std::string failure(const std::function<void()>& action) {
    try {
      action();
      return "";
    } catch (const Error& error) {
      return error.message();
    }
  }

  // The order matters: the paths below are built from this folder, and being declared first it is
  // destroyed last.
  Temporary temporary;
  std::filesystem::path folder = temporary.path(), key = folder / "key", records = folder / "vault";
  const std::string reference = "0123456789abcdef0123456789ABCDEF", other = std::string(32, 'a');
};

TEST_F(Vault, KeepsEachKindOfRecord) {
  auto store = open_vault(records, key);
  Secrets secrets = make_secrets("p");
  secrets.functions["API"] = "value";
  const HostedCredentials hosted = {std::nullopt, "token", "postgresql://x"};
  // The second put has to replace the first, while the other two kinds use the same reference
  // without touching it.
  store->put(reference, make_secrets("replaced"));
  store->put(reference, secrets);
  store->put_hosted(reference, hosted);
  store->put_text(reference, "words");

  // A new store has nothing in memory, so what it returns was read from the files.
  store = open_vault(records, key);
  EXPECT_EQ(store->get(reference), secrets);
  EXPECT_EQ(store->get_hosted(reference), hosted);
  EXPECT_EQ(store->get_text(reference), "words");
  EXPECT_EQ(files::read(records / reference, 9999).find("value"), std::string::npos);

  // Removing twice shows that a missing record is no error, and the hosted one of the same
  // reference has to survive.
  store->remove(reference);
  store->remove(reference);
  EXPECT_EQ(failure([&] { store->get(reference); }), "Project credentials missing");
  EXPECT_EQ(store->get_hosted(reference), hosted);
}

TEST_F(Vault, RefusesWhatWasTamperedWith) {
  auto store = open_vault(records, key);
  store->put(reference, make_secrets("p"));
  // The copies are intact and under the right key, but a sealed text is bound to its reference and
  // kind, so neither opens under another name.
  std::filesystem::copy(records / reference, records / other);
  std::filesystem::copy(records / reference, records / (reference + ".hosted"));
  EXPECT_EQ(failure([&] { store->get(other); }), "Cannot unlock project credentials");
  EXPECT_EQ(failure([&] { store->get_hosted(reference); }), "Cannot unlock hosted credentials");
  for (auto [size, message] :
       {std::pair{12, "Invalid encrypted credential record"}, {20, "Cannot unlock project credentials"}}) {
    std::ofstream(records / other) << std::string(size, 'x');
    EXPECT_EQ(failure([&] { store->get(other); }), message);
  }
  // The last one has 3 + 29 = 32 characters, so the length is right and only the characters can
  // give it away.
  for (std::string bad : {std::string(31, 'a'), std::string(33, 'a'), "../" + std::string(29, 'a')})
    EXPECT_EQ(failure([&] { store->put(bad, make_secrets("p")); }), "Invalid credential reference") << bad;
}

TEST_F(Vault, RefusesAKeyThatOthersMayRead) {
  ::chmod(key.c_str(), 0640);
  EXPECT_EQ(failure([&] { open_vault(records, key); }),
            "Vault key must be readable only by its owner (chmod 600)");
  ::chmod(key.c_str(), 0400);
  // Needs no expectation, as an exception would fail the test: a key that its owner can only read
  // is enough.
  open_vault(records, key);
  std::filesystem::create_symlink(key, folder / "link");
  EXPECT_EQ(failure([&] { open_vault(records, folder / "link"); }), "Vault key must be a regular file");
  files::atomic_write(folder / "long", std::string(33, 'x'));
  EXPECT_EQ(failure([&] { open_vault(records, folder / "long"); }),
            "Vault key must contain exactly 32 random bytes");
}

TEST_F(Vault, TakesTheVaultWhereTheDesktopKeepsNoSecrets) {
  ::setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  const Secrets secrets = make_secrets("p");
  open_application_store(folder)->put(reference, secrets);
  EXPECT_EQ(open_application_store(folder)->get(reference), secrets);
  // Nothing tells of an earlier use of the desktop's service yet, so removing an unknown record
  // succeeds. With the marker file made next, the record might lie in the service, and the same
  // call has to fail.
  open_application_store(folder)->remove(other);
  files::private_file(folder / "administration/secrets-in-desktop-service");
  EXPECT_EQ(failure([&] { open_application_store(folder)->remove(other); }),
            "Credential store unavailable or project credentials missing");
}

TEST_F(Vault, MakesNoNewKeyForOldSecrets) {
  ::setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  const Secrets secrets = make_secrets("p");
  open_application_store(folder)->put(reference, secrets);
  const auto used = folder / "administration/vault.key", kept = folder / "kept";
  std::filesystem::rename(used, kept);
  // Opening succeeds without the key; each use then reports why there is no vault. Neither use may
  // make a key, as the old record could not be opened with it.
  const auto store = open_application_store(folder);
  const std::string refusal =
      used.string() + ": This key is missing, but there are secrets that need it. Put it back";
  EXPECT_EQ(failure([&] { store->get(reference); }), refusal);
  EXPECT_EQ(failure([&] { store->put(other, secrets); }), refusal);
  files::atomic_write(used, "damaged");
  EXPECT_EQ(failure([&] { open_application_store(folder)->get(reference); }),
            used.string() + ": Vault key must contain exactly 32 random bytes");
  // Replaces the damaged file by the original key, after which a newly opened store reads the old
  // record.
  std::filesystem::rename(kept, used);
  EXPECT_EQ(open_application_store(folder)->get(reference), secrets);
}

TEST_F(Vault, GetsANewKeyOnlyWhenTold) {
  ::setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  const Secrets secrets = make_secrets("p");
  open_application_store(folder)->put(reference, secrets);
  files::atomic_write(folder / "administration/vault.key", "damaged");
  const auto store = open_application_store(folder);
  // The store that was opened with the damaged key becomes usable at once, without being opened
  // again. The old record remains sealed under the lost key.
  store->renew_key();
  store->put(other, secrets);
  EXPECT_EQ(open_application_store(folder)->get(other), secrets);
  EXPECT_EQ(failure([&] { store->get(reference); }), "Cannot unlock project credentials");
  EXPECT_EQ(files::read(folder / "administration/vault.damaged", 9), "damaged");

  std::filesystem::remove(folder / "administration/vault.key");
  // A folder in the key's place can't be read as a key, but has to count as lost secrets too, and
  // renewing has to move it out of the way.
  std::filesystem::create_directory(folder / "administration/vault.key");
  const auto another = open_application_store(folder);
  try {
    another->get(other);
    FAIL();
  } catch (const Error& error) {
    EXPECT_TRUE(SecretStore::are_lost(error));
  }
  another->renew_key();
  another->put(other, secrets);
  EXPECT_EQ(open_application_store(folder)->get(other), secrets);
}

TEST_F(Vault, HasOneKeyForAllThatOpenItFirst) {
  ::setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  const std::string names = "0123456789abcdef";
  Pipe start = make_pipe();  // its end has all applications begin at once
  for (char name : names) {
    if (::fork() != 0) continue;
    // Each child closes its own copy of the writing end, or its read would never meet the end of
    // the pipe. The parent closes the last copy after forking all 16, which releases them
    // together. They leave by _exit() so that no child destroys the fixture and its temporary
    // folder.
    start.write.reset();
    files::read(start.read, 1);
    open_application_store(folder)->put(std::string(32, name), make_secrets("p"));
    ::_exit(0);
  }
  start.write.reset();
  while (::wait(nullptr) > 0) {
  }
  // Had two children made different keys, the records sealed under the one that was overwritten
  // would not open here.
  for (char name : names) EXPECT_EQ(open_application_store(folder)->get(std::string(32, name)).password, "p");
}

}  // namespace
}  // namespace kivo::secrets
