# One program for all measurements: cmake --build --preset release --target bench, then
# build/release/bench. Each measures our way beside the plain one, or beside Little CMS.
find_package(benchmark QUIET)
if(benchmark_FOUND)
  file(GLOB bench_sources CONFIGURE_DEPENDS bench/*.cpp)
  add_executable(bench EXCLUDE_FROM_ALL ${bench_sources})
  target_link_libraries(bench PRIVATE tintora_internals benchmark::benchmark_main lcms2)
endif()
