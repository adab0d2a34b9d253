# How every room is built.
#
#   kivo_room(common_http USES common Boost::url)
#
# makes the library `common_http` of the sources in this folder, and the program
# `common_http_test` of the tests beside them (name_test.cpp). A new file needs no entry.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
add_compile_options(-Wall -Wextra -Wthread-safety -Werror)
add_compile_definitions(BOOST_ASIO_NO_DEPRECATED BOOST_ASIO_SEPARATE_COMPILATION BOOST_BEAST_SEPARATE_COMPILATION)
include_directories(${CMAKE_SOURCE_DIR})

find_package(Threads REQUIRED)
find_package(Boost 1.81 REQUIRED COMPONENTS url)
find_package(PkgConfig REQUIRED)
include(GoogleTest)

# Named, not looked for: only test programs need these, and `scripts/run` does without.
foreach(library gmock gtest_main)
  add_library(GTest::${library} INTERFACE IMPORTED)
  set_property(TARGET GTest::${library} PROPERTY INTERFACE_LINK_LIBRARIES ${library} gtest)
endforeach()

# The texts that a source carries (common/text_file.h): it is compiled anew with them.
function(kivo_texts_in source variable)
  file(STRINGS ${source} lines REGEX "^KIVO_TEXT_FILE")
  set(texts)
  foreach(line ${lines})
    if(line MATCHES "\"(.+)\"")
      list(APPEND texts ${CMAKE_SOURCE_DIR}/${CMAKE_MATCH_1})
    endif()
  endforeach()
  set(${variable} ${texts} PARENT_SCOPE)
endfunction()

function(kivo_room name)
  cmake_parse_arguments(room "" "" "USES" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  set(tests ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$|/main\\.cpp$")
  file(GLOB texts CONFIGURE_DEPENDS *.sql)
  if(texts)
    foreach(source ${sources})
      kivo_texts_in(${source} its_texts)
      if(its_texts)
        set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS "${its_texts}")
      endif()
    endforeach()
  endif()
  add_library(${name} STATIC ${sources})
  target_link_libraries(${name} PUBLIC ${room_USES} Threads::Threads)
  if(tests)
    add_executable(${name}_test ${tests})
    target_link_libraries(${name}_test ${name} GTest::gmock GTest::gtest_main)
    gtest_discover_tests(${name}_test DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 300)
  endif()
endfunction()

# pkg-config's libraries as one target: kivo_package(libpq) gives PkgConfig::libpq.
function(kivo_package name)
  if(NOT TARGET PkgConfig::${name})
    pkg_check_modules(${name} REQUIRED IMPORTED_TARGET GLOBAL ${name})
  endif()
endfunction()
