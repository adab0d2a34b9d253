/*
 * Checks digests against known values, base64 texts in both directions and with near misses, and
 * the making and recognising of UUIDs.
 */
#include "common/crypto.h"

#include <gtest/gtest.h>

#include "common/ids.h"

namespace kivo {
namespace {

TEST(Crypto, DigestsAreTheKnownOnes) {
  EXPECT_EQ(crypto::to_hex(crypto::sha256("abc")),
            "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(crypto::to_hex(crypto::hmac_sha256("Jefe", "what do ya want for nothing?")),
            "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
  EXPECT_TRUE(crypto::equal_secrets("ab", "ab"));
  EXPECT_FALSE(crypto::equal_secrets("ab", "ac"));
  EXPECT_FALSE(crypto::equal_secrets("ab", "abc"));
}

TEST(Crypto, TextsReadBackOnlyInTheFormInWhichTheyAreWritten) {
  // The explicit length keeps the leading NUL from ending the last string. Its bytes also encode
  // to '/', where the two alphabets differ.
  const std::string bytes[] = {"", "a", "ab", "abc", std::string("\0\xfb\xff\xfe", 4)};
  for (const std::string& original : bytes) {
    EXPECT_EQ(crypto::from_base64(crypto::to_base64(original)), original);
    EXPECT_EQ(crypto::from_base64url(crypto::to_base64url(original)), original);
  }
  EXPECT_EQ(crypto::to_base64(bytes[4]), "APv//g==");
  EXPECT_EQ(crypto::to_base64url(bytes[4]), "APv__g");
  // Among these, "APv//h==" differs from the right text only in bits that fall past the last byte.
  for (const char* wrong : {"APv//g", "APv//h==", "APv//g== ", "APv_", "=", "===="})
    EXPECT_FALSE(crypto::from_base64(wrong)) << wrong;
  // A lone "A" carries six bits, too few for a byte.
  for (const char* wrong : {"APv__g==", "APv__h", "APv/", "A", "AA A"})
    EXPECT_FALSE(crypto::from_base64url(wrong)) << wrong;
}

TEST(Ids, AreRandomUuids) {
  EXPECT_TRUE(is_uuid(new_uuid()));
  // After 8 digits, a hyphen, 4 digits and a hyphen, index 14 holds the version.
  EXPECT_EQ(new_uuid()[14], '4');
  EXPECT_NE(new_uuid(), new_uuid());
  // The second has upper-case letters, the third no hyphens.
  for (const char* wrong :
       {"", "0D5C1F3E-8A52-4B0E-9C7D-2F6A3B1E4C55", "0d5c1f3e8a524b0e9c7d2f6a3b1e4c5500000"})
    EXPECT_FALSE(is_uuid(wrong)) << wrong;
}

}  // namespace
}  // namespace kivo
