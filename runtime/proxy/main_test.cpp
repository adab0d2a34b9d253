/*
 * Runs the tests, unless `serve_if_asked` gives an exit code for the process.
 */
#include <gtest/gtest.h>

#include "runtime/postgres/served.h"

int main(int count, char** arguments) {
  if (auto code = kivo::postgres::serve_if_asked(count, arguments)) return *code;
  testing::InitGoogleTest(&count, arguments);
  return RUN_ALL_TESTS();
}
