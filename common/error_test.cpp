/*
 * Sends exceptions through the handlers that wrap or convert them and checks the message, text,
 * code and number that come out.
 */
#include "common/error.h"

#include <gtest/gtest.h>

#include <boost/system/system_error.hpp>

namespace kivo {
namespace {

TEST(Error, KeepsCausesOutermostFirstWithCodeAndNumber) {
  try {
    within("Could not open the registry", [] {
      try {
        throw Error::system("cannot open registry.sqlite", ENOENT);
      } catch (...) {
        // The code enters at this middle level; within() gives none, so the outer error must
        // inherit it, and the number from the innermost.
        throw Error::because("store unavailable", "store_unavailable");
      }
    });
    // Reached only if within() swallows the exception.
    FAIL();
  } catch (const Error& error) {
    EXPECT_EQ(error.message(), "Could not open the registry");
    EXPECT_STREQ(error.what(),
                 "Could not open the registry: store unavailable: cannot open registry.sqlite: "
                 "No such file or directory");
    EXPECT_EQ(error.code(), "store_unavailable");
    EXPECT_EQ(error.number(), ENOENT);
  }
}

TEST(Error, TellsReasonsOfTheSystemForPeople) {
  try {
    throw boost::system::system_error(ECONNREFUSED, boost::system::system_category(), "connect");
  } catch (...) {
    // The "connect" given at the throw must not appear, as the text comes from the error code
    // alone.
    EXPECT_STREQ(Error::current().what(), "Connection refused");
    EXPECT_EQ(Error::current().number(), ECONNREFUSED);
  }
}

}  // namespace
}  // namespace kivo
