# How guests are built: C programs for the runtime, by clang with wasi-libc.
#
#   kivo_guest(echo)                       makes guests/echo.wasm of echo.c
#   kivo_guest(counter THREADED)           with a shared memory and guests/thread.h
#   kivo_guest(store SOURCES a.c b.c OPTIONS -DSMALL -Wl,--export=look_up)
#   kivo_guest(mail OPENSSL)               with OpenSSL, and guests/openssl/link.h for encrypted connections
#
# The target is guest_NAME; KIVO_GUESTS is the folder that the modules lie in.

set(KIVO_GUESTS ${CMAKE_BINARY_DIR}/guests CACHE INTERNAL "")
set(KIVO_CACHED ${CMAKE_BINARY_DIR}/cached CACHE INTERNAL "")
file(MAKE_DIRECTORY ${KIVO_GUESTS})

function(kivo_guest name)
  cmake_parse_arguments(guest "THREADED;OPENSSL" "" "SOURCES;OPTIONS" ${ARGN})
  if(NOT guest_SOURCES)
    set(guest_SOURCES ${name}.c)
  endif()
  list(TRANSFORM guest_SOURCES PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  if(guest_THREADED)
    # The C library knows nothing of threads, and so of no atomic instructions.
    list(APPEND guest_SOURCES ${CMAKE_SOURCE_DIR}/guests/thread.c ${CMAKE_SOURCE_DIR}/guests/thread_start.s)
    list(APPEND guest_OPTIONS -matomics -mbulk-memory -Wl,--import-memory,--shared-memory
         -Wl,--max-memory=268435456,--no-check-features,--export=wasi_thread_start)
  endif()
  if(guest_OPENSSL)
    list(APPEND guest_OPTIONS -I${KIVO_CACHED}/openssl/include ${KIVO_GUESTS}/openssl_link.o
         ${KIVO_CACHED}/openssl/libssl.a ${KIVO_CACHED}/openssl/libcrypto.a -lwasi-emulated-getpid)
    set(libraries ${KIVO_CACHED}/openssl/libssl.a ${KIVO_GUESTS}/openssl_link.o)
  endif()
  file(GLOB_RECURSE headers CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/guests/*.h)
  set(module ${KIVO_GUESTS}/${name}.wasm)
  add_custom_command(
    OUTPUT ${module}
    COMMAND clang-16 --target=wasm32-wasi -O2 -Wall -Wextra -Werror -I${CMAKE_SOURCE_DIR} ${guest_SOURCES}
            ${guest_OPTIONS} -Wl,--strip-debug -o ${module}
    DEPENDS ${guest_SOURCES} ${headers} ${libraries}
    COMMENT "Building guest ${name}"
    VERBATIM)
  add_custom_target(guest_${name} ALL DEPENDS ${module})
endfunction()

# Builds the guests that a test runs, and tells it their folder: GUESTS "/echo.wasm".
function(kivo_test_guests test)
  target_compile_definitions(${test} PRIVATE GUESTS="${KIVO_GUESTS}")
  list(TRANSFORM ARGN PREPEND guest_)
  add_dependencies(${test} ${ARGN})
endfunction()

# What is made of other people's sources is kept outside of the build folder, and built anew only when the INPUTS,
# files or folders, or its PACKAGE of Debian's sources change: kivo_cached(openssl PACKAGE openssl INPUTS … OUTPUTS
# … COMMAND …) leaves the OUTPUTS below KIVO_CACHED/openssl.
function(kivo_cached name)
  cmake_parse_arguments(cached "" "PACKAGE" "INPUTS;AFTER;OUTPUTS;COMMAND" ${ARGN})
  set(files)
  foreach(input ${cached_INPUTS})
    if(IS_DIRECTORY ${input})
      file(GLOB_RECURSE found CONFIGURE_DEPENDS ${input}/*)
      list(APPEND files ${found})
    else()
      list(APPEND files ${input})
    endif()
  endforeach()
  foreach(other ${cached_AFTER})
    list(APPEND cached_INPUTS ${KIVO_CACHED}/${other})
    list(APPEND files ${KIVO_CACHED}/${other}/.complete)
  endforeach()
  list(TRANSFORM cached_OUTPUTS PREPEND ${KIVO_CACHED}/${name}/)
  add_custom_command(
    OUTPUT ${KIVO_CACHED}/${name}/.complete ${cached_OUTPUTS}
    COMMAND ${CMAKE_SOURCE_DIR}/guests/cached ${KIVO_CACHED}/${name} ${cached_PACKAGE} ${cached_INPUTS} -- ${cached_COMMAND}
    DEPENDS ${CMAKE_SOURCE_DIR}/guests/cached ${files}
    COMMENT "Building ${name}, once for this machine"
    VERBATIM)
  add_custom_target(cached_${name} DEPENDS ${KIVO_CACHED}/${name}/.complete)
endfunction()
