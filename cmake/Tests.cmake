# One test program for each folder of src/, and one for the whole runs in tests/.
find_package(GTest REQUIRED)
include(GoogleTest)

# Tests run in the source folder, wherever they are started: TINTORA_SOURCE_DIR is "." in each work
# tree, so that all of them share what they compiled.
add_library(test_main STATIC tests/main.cpp)
set_source_files_properties(tests/main.cpp PROPERTIES
  COMPILE_DEFINITIONS SOURCE_DIR="${CMAKE_SOURCE_DIR}")
target_link_libraries(test_main PUBLIC GTest::gtest)
target_compile_definitions(test_main INTERFACE TINTORA_SOURCE_DIR=".")

function(add_folder_tests folder)
  add_executable(${folder}_tests ${ARGN})
  target_link_libraries(${folder}_tests PRIVATE tintora_internals test_main)
  set_target_properties(${folder}_tests PROPERTIES
    RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  gtest_discover_tests(${folder}_tests TEST_PREFIX ${folder}. DISCOVERY_MODE PRE_TEST
    PROPERTIES LABELS ${folder})
endfunction()

foreach(folder IN LISTS layers)
  set(of_folder ${test_sources})
  list(FILTER of_folder INCLUDE REGEX "/src/${folder}/")
  if(of_folder)
    add_folder_tests(${folder} ${of_folder})
  endif()
endforeach()

file(GLOB whole_runs CONFIGURE_DEPENDS tests/*_test.cpp)
if(whole_runs)
  add_folder_tests(whole ${whole_runs})
endif()

add_test(NAME layers COMMAND ${CMAKE_SOURCE_DIR}/tools/check-layers)
add_test(NAME format COMMAND ${CMAKE_SOURCE_DIR}/tools/format --check)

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
