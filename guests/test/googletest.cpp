// GoogleTest, for tests that run as guests.
#include "src/gtest-all.cc"
#include "src/gtest_main.cc"
