include(${CMAKE_CURRENT_LIST_DIR}/VorlaneTargets.cmake)

# Programs with windows call GTK themselves. Others need not have it.
find_package(PkgConfig QUIET)
if(PKG_CONFIG_FOUND)
  pkg_check_modules(VORLANE_GTK QUIET IMPORTED_TARGET gtk4)
endif()
if(TARGET PkgConfig::VORLANE_GTK)
  target_link_libraries(Vorlane::Views INTERFACE PkgConfig::VORLANE_GTK)
endif()
