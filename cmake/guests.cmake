# How guests are built: C and C++ programs for the runtime, by clang with wasi-libc.
#
#   kivo_guest(echo)                       makes guests/echo.wasm of echo.c
#   kivo_guest(counter THREADED)           with a shared memory and guests/lib/thread.h
#   kivo_guest(store SOURCES a.c b.cpp OPTIONS -DSMALL -Wl,--export=look_up LIBRARIES service)
#   kivo_guest(mail OPENSSL)               with OpenSSL
#
# The target is guest_NAME; KIVO_GUESTS is the folder that the modules lie in. C++ comes without exceptions
# and without type information.
#
#   kivo_guest_library(service SOURCES a.cpp OPTIONS -DLARGE)
#
# is compiled once for all guests that name it.

set(KIVO_GUESTS ${CMAKE_BINARY_DIR}/guests CACHE INTERNAL "")
set(KIVO_CACHED ${CMAKE_BINARY_DIR}/cached CACHE INTERNAL "")
file(MAKE_DIRECTORY ${KIVO_GUESTS})

# Compiles each source by itself, once the files of `after` are there. The variable gets the objects.
function(guest_objects variable name sources options after)
  set(guest_compiler clang-16 --target=wasm32-wasi -O2 -Wall -Wextra -Werror -Wno-unused-command-line-argument
                     -I${CMAKE_SOURCE_DIR})
  set(guest_cxx -std=c++20 -fno-exceptions -fno-rtti -fno-threadsafe-statics -nostdinc++
                -isystem /usr/lib/llvm-16/include/wasm32-wasi/c++/v1)
  foreach(source ${sources})
    cmake_path(ABSOLUTE_PATH source BASE_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR} NORMALIZE)
    cmake_path(RELATIVE_PATH source BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE short)
    set(object ${KIVO_GUESTS}/objects/${name}/${short}.o)
    cmake_path(GET object PARENT_PATH folder)
    file(MAKE_DIRECTORY ${folder})
    set(language)
    kivo_texts_in(${source} texts)
    if(source MATCHES "\\.cpp$")
      set(language ${guest_cxx})
    endif()
    add_custom_command(
      OUTPUT ${object}
      COMMAND ${CMAKE_C_COMPILER_LAUNCHER} ${guest_compiler} ${language} ${options} -MD -MF ${object}.d
              -c ${source} -o ${object}
      DEPENDS ${source} ${texts} ${after}
      DEPFILE ${object}.d
      COMMENT "Building guest object ${name}/${short}"
      VERBATIM)
    list(APPEND objects ${object})
  endforeach()
  set(${variable} ${objects} PARENT_SCOPE)
endfunction()

function(kivo_guest_library name)
  cmake_parse_arguments(guest "OPENSSL" "" "SOURCES;OPTIONS" ${ARGN})
  if(guest_OPENSSL)
    list(APPEND guest_OPTIONS -I${KIVO_CACHED}/openssl/include)
    set(openssl ${KIVO_CACHED}/openssl/libssl.a)
  endif()
  guest_objects(objects ${name} "${guest_SOURCES}" "${guest_OPTIONS}" "${openssl}")
  set(archive ${KIVO_GUESTS}/lib${name}.a)
  add_custom_command(
    OUTPUT ${archive}
    COMMAND ${CMAKE_COMMAND} -E rm -f ${archive}
    COMMAND llvm-ar-16 crs ${archive} ${objects}
    DEPENDS ${objects}
    VERBATIM)
  add_custom_target(guest_library_${name} DEPENDS ${archive})
endfunction()

function(kivo_guest name)
  cmake_parse_arguments(guest "THREADED;OPENSSL" "" "SOURCES;OPTIONS;LIBRARIES" ${ARGN})
  if(NOT guest_SOURCES)
    set(guest_SOURCES ${name}.c)
  endif()
  if(guest_THREADED)
    # The C library knows nothing of threads, and so of no atomic instructions.
    list(APPEND guest_SOURCES ${CMAKE_SOURCE_DIR}/guests/lib/thread.c ${CMAKE_SOURCE_DIR}/guests/lib/thread_start.S)
    list(APPEND guest_OPTIONS -matomics -mbulk-memory -Wl,--import-memory,--shared-memory
         -Wl,--max-memory=1073741824,--no-check-features,--export=wasi_thread_start)
    # The usual start file has constructors run at the start of each thread.
    list(APPEND guest_OPTIONS -nostartfiles -Wl,/usr/lib/wasm32-wasi/crt1.o)
  endif()
  if(guest_OPENSSL)
    list(APPEND guest_OPTIONS -I${KIVO_CACHED}/openssl/include -lwasi-emulated-getpid)
    set(openssl ${KIVO_CACHED}/openssl/libssl.a ${KIVO_CACHED}/openssl/libcrypto.a)
  endif()
  guest_objects(objects ${name} "${guest_SOURCES}" "${guest_OPTIONS}" "${openssl}")
  set(libraries ${guest_LIBRARIES})
  list(TRANSFORM libraries REPLACE "(.+)" "${KIVO_GUESTS}/lib\\1.a")
  list(APPEND libraries ${openssl})
  set(linker clang-16)
  if(objects MATCHES "\\.cpp\\.o")
    set(linker clang++-16)
  endif()
  set(module ${KIVO_GUESTS}/${name}.wasm)
  # With an -O, clang would run wasm-opt where a machine has it, which knows nothing of threads unless told.
  add_custom_command(
    OUTPUT ${module}
    COMMAND ${linker} --target=wasm32-wasi ${objects} ${libraries} ${guest_OPTIONS} -Wl,--strip-debug
            -o ${module}
    DEPENDS ${objects} ${libraries}
    COMMENT "Building guest ${name}"
    VERBATIM)
  add_custom_target(guest_${name} ALL DEPENDS ${module})
  foreach(library ${guest_LIBRARIES})
    add_dependencies(guest_${name} guest_library_${library})
  endforeach()
endfunction()

# Builds the guests that a test runs, and tells it their folder: GUESTS "/echo.wasm".
function(kivo_test_guests test)
  target_compile_definitions(${test} PRIVATE GUESTS="${KIVO_GUESTS}")
  list(TRANSFORM ARGN PREPEND guest_)
  add_dependencies(${test} ${ARGN})
endfunction()

# What takes minutes and seldom changes is kept outside of the build folder, for all trees of this machine:
#
#   kivo_cached(openssl PACKAGE openssl INPUTS build options AFTER compiler OUTPUTS libssl.a COMMAND build …)
#
# leaves what the command makes, the OUTPUTS among it, in KIVO_CACHED/openssl. It's made anew only when its inputs
# change: files, folders, others of this kind (AFTER), or the PACKAGE of Debian's sources. Targets that the command
# USES have to be there, no more.
function(kivo_cached name)
  cmake_parse_arguments(cached "" "PACKAGE" "INPUTS;AFTER;USES;OUTPUTS;COMMAND" ${ARGN})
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
    DEPENDS ${CMAKE_SOURCE_DIR}/guests/cached ${files} ${cached_USES}
    COMMENT "Building ${name}, once for this machine"
    VERBATIM)
  add_custom_target(cached_${name} DEPENDS ${KIVO_CACHED}/${name}/.complete)
endfunction()
