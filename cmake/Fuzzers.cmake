# Each file of fuzz/ tests one parser of outside files. With clang (preset asan) it becomes a fuzzer
# that runs for a minute as a test, the same way for the same source; elsewhere a test that only
# reads its seeds, among them all files that once broke the parser.
file(GLOB fuzz_sources CONFIGURE_DEPENDS fuzz/*.cpp)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${fuzz_sources}) # for their seeds
if(TINTORA_FUZZERS)
  add_library(fuzz_main STATIC fuzz/main/fuzzer.cpp)
  target_link_options(fuzz_main INTERFACE -fsanitize=fuzzer)
  # Parsers tell the fuzzer which way they took. Code that computes doesn't: where several threads
  # count, a test takes ten times as long.
  set(parsers ${sources})
  list(FILTER parsers INCLUDE REGEX "/src/(base|chart|icc|image|match|pdf|report)/|_file\\.cpp$")
  set_property(SOURCE ${parsers} APPEND PROPERTY COMPILE_OPTIONS -fsanitize=fuzzer-no-link)
  # Where a long campaign ended, for those who have its files.
  set(campaign $ENV{TINTORA_DATA}/seeds.tar.xz)
  if(EXISTS ${campaign} AND NOT IS_DIRECTORY ${CMAKE_BINARY_DIR}/seeds)
    file(ARCHIVE_EXTRACT INPUT ${campaign} DESTINATION ${CMAKE_BINARY_DIR})
  endif()
else()
  add_library(fuzz_main STATIC fuzz/main/fuzzer.cpp fuzz/main/replay.cpp)
endif()
target_link_libraries(fuzz_main PUBLIC tintora_internals)
target_include_directories(fuzz_main PUBLIC ${CMAKE_SOURCE_DIR})

foreach(source IN LISTS fuzz_sources)
  cmake_path(GET source STEM name)
  add_executable(fuzz_${name} ${source})
  target_link_libraries(fuzz_${name} PRIVATE fuzz_main)
  set_target_properties(fuzz_${name} PROPERTIES
    OUTPUT_NAME ${name} RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/fuzz)

  file(STRINGS ${source} more REGEX "^// Seeds: ")
  string(REGEX REPLACE "^// Seeds: " "" more "${more}")
  set(seeds)
  foreach(folder fuzz/seeds/${name} ${more})
    if(IS_DIRECTORY ${CMAKE_SOURCE_DIR}/${folder})
      list(APPEND seeds ${folder})
    endif()
  endforeach()

  set(options)
  if(TINTORA_FUZZERS)
    if(IS_DIRECTORY ${CMAKE_BINARY_DIR}/seeds/${name})
      list(APPEND seeds ${CMAKE_BINARY_DIR}/seeds/${name})
    endif()
    set(corpus ${CMAKE_BINARY_DIR}/corpus/${name})
    file(MAKE_DIRECTORY ${corpus} ${CMAKE_BINARY_DIR}/findings)
    set(options -seed=1 -max_total_time=60 -timeout=200 -rss_limit_mb=2048
      -artifact_prefix=${CMAKE_BINARY_DIR}/findings/${name}- ${corpus})
  endif()
  add_test(NAME fuzz.${name} COMMAND fuzz_${name} ${options} ${seeds}
    WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
  set_tests_properties(fuzz.${name} PROPERTIES LABELS fuzz)
endforeach()
