# The libraries that the system calls, as imported targets.

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(Qt6 6.4 REQUIRED COMPONENTS Core Network Concurrent)
find_package(Protobuf REQUIRED)
find_package(prometheus-cpp CONFIG REQUIRED COMPONENTS core pull push)
find_package(ZLIB REQUIRED)
find_package(GTest REQUIRED)

# ML-KEM and ML-DSA need OpenSSL 3.5. Where the system has an older one, `./dev setup` puts its
# own copy into /opt/openssl-3.5. Qt's TLS plug-in and libpq load "libssl.so.3" by name;
# every program therefore links this copy directly and carries an RPATH (not a RUNPATH), which
# also holds for libraries loaded later: one copy serves the whole process.
if(EXISTS /opt/openssl-3.5/lib/pkgconfig)
  set(ENV{PKG_CONFIG_PATH} "/opt/openssl-3.5/lib/pkgconfig:$ENV{PKG_CONFIG_PATH}")
endif()
pkg_check_modules(OPENSSL REQUIRED IMPORTED_TARGET libssl>=3.5 libcrypto>=3.5)
pkg_get_variable(OPENSSL_LIBRARY_DIR libcrypto libdir)
target_link_options(PkgConfig::OPENSSL INTERFACE
                    -Wl,--disable-new-dtags,-rpath,${OPENSSL_LIBRARY_DIR})

pkg_check_modules(LIBPQ REQUIRED IMPORTED_TARGET libpq)
pkg_check_modules(LIBACL REQUIRED IMPORTED_TARGET libacl)
pkg_check_modules(LIBLDAP REQUIRED ldap lber)

# `./dev setup` builds it: the one of Debian 12 can't begin with the TLS handshake.
find_library(NATS_STATIC_LIBRARY nats_static HINTS /opt/nats-3.10/lib REQUIRED)
find_path(NATS_INCLUDE_DIR nats/nats.h HINTS /opt/nats-3.10/include REQUIRED)

# The allocator of the programs that serve many threads for months. The sanitizers bring their own.
add_library(zephtor_allocator INTERFACE)
if(NOT ZEPHTOR_SANITIZE)
  pkg_check_modules(JEMALLOC REQUIRED IMPORTED_TARGET jemalloc)
  target_link_libraries(zephtor_allocator INTERFACE PkgConfig::JEMALLOC)
endif()
