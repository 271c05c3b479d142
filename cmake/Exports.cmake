# The library shows the functions that the public headers declare, and nothing else.
set(exports ${CMAKE_SOURCE_DIR}/tools/exports)
file(GLOB public_headers CONFIGURE_DEPENDS include/*.h)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${exports} ${public_headers})
execute_process(COMMAND ${exports} OUTPUT_VARIABLE names COMMAND_ERROR_IS_FATAL ANY)
string(REGEX REPLACE "([A-Za-z0-9]+)\n" " \\1;" names "${names}")
file(CONFIGURE OUTPUT exports.map CONTENT "{ global:@names@ local: *; };\n" @ONLY)

target_link_options(TintoraProfiler_x64 PRIVATE -Wl,--version-script=${CMAKE_BINARY_DIR}/exports.map)
set_property(TARGET TintoraProfiler_x64 APPEND PROPERTY LINK_DEPENDS ${CMAKE_BINARY_DIR}/exports.map)
add_custom_command(TARGET TintoraProfiler_x64 POST_BUILD VERBATIM
  COMMAND ${exports} $<TARGET_FILE:TintoraProfiler_x64>)
