# One test program for each folder of src/, and one for the whole runs in tests/.
find_package(GTest REQUIRED)
include(GoogleTest)

function(add_folder_tests folder)
  add_executable(${folder}_tests ${ARGN})
  target_link_libraries(${folder}_tests PRIVATE tintora_internals GTest::gtest GTest::gtest_main)
  target_compile_definitions(${folder}_tests PRIVATE
    TINTORA_SOURCE_DIR="${CMAKE_SOURCE_DIR}")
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
