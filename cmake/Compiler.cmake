# Flags that hold for every file.

# Results must not depend on the processor: no fused or reordered arithmetic. What is left is exp, sin
# and their like, which the C library chooses by processor: entries of calculated profiles may differ
# by 4 of 65,535.
add_compile_options(-ffp-contract=off -fno-math-errno -fno-trapping-math)
add_compile_options(-Wall -Wextra -Wno-unused-parameter)
# What base/core/Mutex.h says of members and functions.
add_compile_options(
  "$<$<COMPILE_LANG_AND_ID:CXX,Clang>:-Wthread-safety;-Werror=thread-safety>")
add_compile_options(-fno-semantic-interposition)
# Objects tell their size when they go, which clang leaves out before its version 19.
add_compile_options($<$<COMPILE_LANG_AND_ID:CXX,Clang>:-fsized-deallocation>)
if(NOT TINTORA_INTERNALS)
  add_compile_options(-fvisibility=hidden $<$<COMPILE_LANGUAGE:CXX>:-fvisibility-inlines-hidden>)
endif()
# What the library calculates and keeps on the disk bears the ID of its build.
add_link_options(-Wl,--as-needed -Wl,--build-id)

if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  # Two copies of the library in one process must not share state.
  add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-fno-gnu-unique>)
  add_link_options(-Wl,--no-undefined)
  # With -O3 its version 12 warns of the strings of its own library.
  if(CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13 AND
     "${CMAKE_BUILD_TYPE} ${CMAKE_CXX_FLAGS}" MATCHES "Release|-O3")
    add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wno-restrict>)
  endif()
endif()
find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# Work trees that lie side by side share what they compiled: nothing that the compiler sees, prints
# or stores may hold the path of the tree.
find_program(CCACHE ccache)
if(CCACHE)
  cmake_path(GET CMAKE_SOURCE_DIR PARENT_PATH above)
  set(launcher env CCACHE_BASEDIR=${above} CCACHE_NOHASHDIR=1 ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
  add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)
endif()
