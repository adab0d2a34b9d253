// A file that the program carries, such as SQL that fills a page:
//
//   KIVO_TEXT_FILE(provision_sql, "runtime/postgres/provision.sql");  // outside of namespaces
//
// makes `provision_sql` an array of characters with a zero byte at its end.
#pragma once

#ifdef __wasm__
#define KIVO_TEXT_SECTION(name) ".section .rodata." #name ",\"\",@\n"
#else
#define KIVO_TEXT_SECTION(name) ".section .rodata." #name ",\"a\"\n"
#endif

#define KIVO_TEXT_FILE(name, path)                                                  \
  asm(KIVO_TEXT_SECTION(name) ".type " #name ",@object\n" #name ": .incbin \"" path \
                              "\"\n.byte 0\n"                                       \
                              ".size " #name ", .-" #name "\n.text\n");             \
  extern "C" const char name[] /* NOLINT(bugprone-macro-parentheses) */
