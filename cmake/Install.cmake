# What "cmake --install" gives to programs that build with the library: it, the headers, the program
# that draws pages, which it finds beside itself, and what pkg-config tells of them.
install(TARGETS TintoraProfiler_x64 LIBRARY DESTINATION lib)
install(PROGRAMS $<TARGET_FILE:qrun> DESTINATION lib)
install(FILES include/TintoraProfiler.h include/TintoraPlugin.h DESTINATION include)

file(STRINGS src/base/core/Version.h version REGEX "kVersionText")
string(REGEX MATCH "[0-9.]+[0-9]" version "${version}")
file(CONFIGURE OUTPUT TintoraProfiler.pc @ONLY CONTENT [[
prefix=${pcfiledir}/../..
Name: TintoraProfiler
Description: colour management for press rooms, proofing systems and prepress servers
Version: @version@
Cflags: -I${prefix}/include
Libs: -L${prefix}/lib -lTintoraProfiler_x64
]])
install(FILES ${CMAKE_BINARY_DIR}/TintoraProfiler.pc DESTINATION lib/pkgconfig)

if(TINTORA_CHECKS)
  add_test(NAME installed COMMAND sh -ec "
    cmake --install . --prefix installed >/dev/null
    flags=$(PKG_CONFIG_PATH=installed/lib/pkgconfig pkg-config --cflags --libs TintoraProfiler)
    cp '${CMAKE_SOURCE_DIR}/tests/host.c' installed
    cc installed/host.c -o installed/host $flags -Wl,-rpath,'$ORIGIN/lib'
    installed/host && test -x installed/lib/qrun")
  set_tests_properties(installed PROPERTIES LABELS api)
endif()
