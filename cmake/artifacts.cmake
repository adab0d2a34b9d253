# The guests that kivo-wasm carries.
#
#   kivo_artifact(postgrest.wasm ${CMAKE_CURRENT_BINARY_DIR}/rest.wasm)
#
# puts a file into the program under that name; of a directory it makes an image. What the folder
# KIVO_GUESTS holds by the same name takes its place.
set(KIVO_GUESTS "" CACHE PATH "Guests that replace those of this repository, by name")

function(kivo_artifact name file)
  if(KIVO_GUESTS AND EXISTS "${KIVO_GUESTS}/${name}")
    set(file "${KIVO_GUESTS}/${name}")
  endif()
  set_property(GLOBAL APPEND PROPERTY KIVO_ARTIFACTS "${name}=${file}")
  set_property(GLOBAL APPEND PROPERTY KIVO_ARTIFACT_FILES "${file}")
endfunction()
