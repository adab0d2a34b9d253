# What kivo-wasm carries: its guests above all.
#
#   kivo_artifact(postgrest.wasm ${CMAKE_CURRENT_BINARY_DIR}/rest.wasm)
#
# puts a file into the program under that name; of a directory it makes an image. Everything in the folder
# KIVO_DROP_IN goes in too, and takes the place of what has the same name here.
set(KIVO_DROP_IN "" CACHE PATH "Folder of guests to carry in place of this repository's own")

function(kivo_artifact name file)
  set_property(GLOBAL APPEND PROPERTY KIVO_ARTIFACTS ${name})
  set_property(GLOBAL PROPERTY KIVO_ARTIFACT_${name} ${file})
endfunction()

# The names, and the file of each.
function(kivo_artifacts names_variable files_variable)
  if(KIVO_DROP_IN)
    file(GLOB files CONFIGURE_DEPENDS ${KIVO_DROP_IN}/*)
    foreach(file ${files})
      get_filename_component(name ${file} NAME)
      kivo_artifact(${name} ${file})
    endforeach()
  endif()
  get_property(names GLOBAL PROPERTY KIVO_ARTIFACTS)
  list(REMOVE_DUPLICATES names)
  foreach(name ${names})
    get_property(file GLOBAL PROPERTY KIVO_ARTIFACT_${name})
    list(APPEND all ${file})
  endforeach()
  set(${names_variable} ${names} PARENT_SCOPE)
  set(${files_variable} ${all} PARENT_SCOPE)
endfunction()
