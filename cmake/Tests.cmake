# One test program for each folder of src/, and one for the whole runs in tests/.
find_package(GTest REQUIRED)
include(GoogleTest)

# Tests run in the source folder, wherever they are started: TINTORA_SOURCE_DIR is "." in each work
# tree, so that all of them share what they compiled.
add_library(test_main STATIC tests/main.cpp)
set_source_files_properties(tests/main.cpp PROPERTIES
  COMPILE_DEFINITIONS "SOURCE_DIR=\"${CMAKE_SOURCE_DIR}\"")
target_link_libraries(test_main PUBLIC GTest::gtest)
target_compile_definitions(test_main INTERFACE TINTORA_SOURCE_DIR=".")

# With TINTORA_TESTS_NAMED only the files are built that hold such a test.
list(JOIN TINTORA_TESTS_NAMED "|" words)
list(TRANSFORM TINTORA_TESTS_NAMED REPLACE "(.+)" "*\\1*" OUTPUT_VARIABLE filter)
list(JOIN filter ":" filter)

function(add_folder_tests folder)
  set(sources)
  foreach(source IN LISTS ARGN)
    file(STRINGS ${source} tests REGEX "^TEST.*(${words})")
    if(tests OR NOT words)
      list(APPEND sources ${source})
    endif()
  endforeach()
  if(NOT sources)
    return()
  endif()
  add_executable(${folder}_tests ${sources})
  target_link_libraries(${folder}_tests PRIVATE tintora_internals test_main)
  set_target_properties(${folder}_tests PROPERTIES
    RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  gtest_discover_tests(${folder}_tests TEST_PREFIX ${folder}. DISCOVERY_MODE PRE_TEST
    TEST_FILTER "${filter}" PROPERTIES LABELS ${folder})
endfunction()

# A plug-in, beside the test programs.
add_library(test_plugin MODULE tests/plugin/plugin.c)
set_target_properties(test_plugin PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
target_compile_options(test_plugin PRIVATE -fvisibility=default)

foreach(folder IN LISTS layers)
  set(of_folder ${test_sources})
  list(FILTER of_folder INCLUDE REGEX "/src/${folder}/")
  add_folder_tests(${folder} ${of_folder})
endforeach()

file(GLOB whole_runs CONFIGURE_DEPENDS tests/*_test.cpp)
add_folder_tests(whole ${whole_runs})
if(TARGET whole_tests)
  target_link_libraries(whole_tests PRIVATE lcms2)
endif()

# They run the program that draws pages, and find it beside themselves where the library is a part
# of them.
foreach(tests IN ITEMS convert_tests whole_tests)
  if(TARGET ${tests})
    add_dependencies(${tests} qrun)
  endif()
endforeach()
if(NOT TINTORA_INTERNALS)
  file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  file(CREATE_LINK ../qrun ${CMAKE_BINARY_DIR}/tests/qrun SYMBOLIC)
endif()

# What a customer's program in plain C sees. Sanitizers of C++ code need the C++ linker.
add_executable(host tests/host.c)
set_target_properties(host PROPERTIES
  C_STANDARD 99 C_EXTENSIONS OFF LINKER_LANGUAGE CXX
  RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
target_compile_options(host PRIVATE -pedantic)
target_link_libraries(host PRIVATE TintoraProfiler_x64)
add_test(NAME host COMMAND host)
set_tests_properties(host PROPERTIES LABELS api)
