# Runs at the installation, when the prefix is known.
function(install_unit name description command)
  set(unit ${CMAKE_INSTALL_PREFIX}/lib/systemd/system/zephtor-${name}.service)
  message(STATUS "Installing: $ENV{DESTDIR}${unit}")
  configure_file(${CMAKE_CURRENT_FUNCTION_LIST_DIR}/unit.service.in $ENV{DESTDIR}${unit} @ONLY)
endfunction()

install_unit(admin-server "admin server process" "ztxserver -a")
install_unit(client-server "client server process" "ztxserver -s")
install_unit(directory-importer "directory importer" ztldap)
install_unit(fileset-service "HTTP fileset service" ztxfilesets)
