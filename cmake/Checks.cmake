# Checks of the sources themselves.
add_test(NAME layers COMMAND ${CMAKE_SOURCE_DIR}/tools/check-layers
  ${CMAKE_BINARY_DIR}/CMakeFiles/tintora_objects.dir/src)
add_test(NAME format COMMAND ${CMAKE_SOURCE_DIR}/tools/format --check)
add_test(NAME docs COMMAND ${CMAKE_SOURCE_DIR}/tools/check-docs
  ${CMAKE_C_COMPILER} ${CMAKE_CXX_COMPILER})
# They bear every label, so that they also run with the tests of a single folder.
set_tests_properties(layers format docs PROPERTIES LABELS "${layers}")
set_tests_properties(format PROPERTIES SKIP_RETURN_CODE 77) # another version of clang-format

# A source file proves that its own header compiles alone; for the other headers a file is made.
file(GLOB_RECURSE headers RELATIVE ${CMAKE_SOURCE_DIR} CONFIGURE_DEPENDS src/*.h include/*.h)
set(lone_headers)
foreach(header IN LISTS headers)
  cmake_path(REPLACE_EXTENSION header LAST_ONLY .cpp OUTPUT_VARIABLE source)
  if(NOT EXISTS ${CMAKE_SOURCE_DIR}/${source})
    string(REGEX REPLACE "^[a-z]+/(.*)" "\\1" name ${header})
    file(CONFIGURE OUTPUT headers/${source} CONTENT "#include \"${name}\"\n")
    list(APPEND lone_headers ${CMAKE_BINARY_DIR}/headers/${source})
  endif()
endforeach()
if(lone_headers)
  add_library(lone_headers OBJECT ${lone_headers})
  target_link_libraries(lone_headers PRIVATE tintora_internals test_main)
  target_compile_options(lone_headers PRIVATE -O0 -g0)
endif()
