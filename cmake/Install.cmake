# What "cmake --install" gives to programs that build with the library: it, the headers, the program
# that draws pages, which it finds beside itself, and what pkg-config tells of them.
include(GNUInstallDirs)
install(TARGETS TintoraProfiler_x64 LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(PROGRAMS $<TARGET_FILE:qrun> DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(FILES include/TintoraProfiler.h include/TintoraPlugin.h
  DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

file(STRINGS src/base/core/Version.h version REGEX "kVersionText")
string(REGEX MATCH "[0-9.]+[0-9]" version "${version}")
set(pc_folder ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig)
cmake_path(RELATIVE_PATH CMAKE_INSTALL_FULL_INCLUDEDIR BASE_DIRECTORY ${pc_folder}
  OUTPUT_VARIABLE include_folder)
file(CONFIGURE OUTPUT TintoraProfiler.pc @ONLY CONTENT [[
Name: TintoraProfiler
Description: colour management for press rooms, proofing systems and prepress servers
Version: @version@
Cflags: -I${pcfiledir}/@include_folder@
Libs: -L${pcfiledir}/.. -lTintoraProfiler_x64
]])
install(FILES ${CMAKE_BINARY_DIR}/TintoraProfiler.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

if(TINTORA_CHECKS)
  add_test(NAME installed COMMAND sh -ec "
    cmake --install . --prefix installed >/dev/null
    flags=$(PKG_CONFIG_PATH=installed/$1/pkgconfig pkg-config --cflags --libs TintoraProfiler)
    cp \"$0\" installed
    cc installed/host.c -o installed/host $flags -Wl,-rpath,'$ORIGIN'/$1
    installed/host && test -x installed/$1/qrun
    plain=$(cc -E -P -DBV_EXPORT= installed/include/TintoraProfiler.h) # for other languages
    case $plain in *__attribute__*) exit 1; esac"
    ${CMAKE_SOURCE_DIR}/tests/host.c ${CMAKE_INSTALL_LIBDIR})
  set_tests_properties(installed PROPERTIES LABELS api)
endif()
