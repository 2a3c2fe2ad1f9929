# How we compile: warnings, the fast linker, the compiler cache and the sanitizers.

find_program(CCACHE ccache)
if(CCACHE)
  # Paths below the source folder are made relative, so that several checkouts share one cache.
  # The cache trusts the compiler's list of headers instead of running the preprocessor itself, and
  # remembers the hash of the huge precompiled header. Large pages halve the compiler's system time.
  set(CMAKE_CXX_COMPILER_LAUNCHER
      env GLIBC_TUNABLES=glibc.malloc.hugetlb=1 CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_DEPEND=1 CCACHE_INODECACHE=1
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
  add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-fpch-preprocess>)
endif()

# What assertions and failed tests print is then right in each of those checkouts.
add_compile_options(-fmacro-prefix-map=${CMAKE_SOURCE_DIR}/=)

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

if(ZEPHTOR_SANITIZE)
  add_compile_options(-fsanitize=${ZEPHTOR_SANITIZE} -fno-sanitize-recover=undefined)
  add_link_options(-fsanitize=${ZEPHTOR_SANITIZE})
  if(ZEPHTOR_SANITIZE MATCHES thread)
    include_directories(BEFORE ${CMAKE_CURRENT_LIST_DIR}/thread-sanitizer)
    # For the main.cpp of each program: tests run them, too.
    set(main_program_options -include ${CMAKE_SOURCE_DIR}/tests/support/thread_sanitizer.h)
  endif()
endif()

# Our own targets only; generated code is compiled without them. g++ 12 sees overlaps and overflows
# in its own std::string that aren't there. Later versions of Qt advise against functions that have no
# successor in 6.4.
add_library(zephtor_warnings INTERFACE)
target_compile_definitions(zephtor_warnings INTERFACE QT_WARN_DEPRECATED_UP_TO=0x060400)
target_compile_options(
  zephtor_warnings INTERFACE -Wall -Wextra $<$<CXX_COMPILER_ID:GNU>:-Wno-restrict
                             -Wno-stringop-overflow> $<$<BOOL:${ZEPHTOR_WERROR}>:-Werror>)
