# cmake --install: the libraries with their texts in a folder of their own, the headers, and the package file
# with which find_package(qiro) finds them.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(home ${CMAKE_INSTALL_LIBDIR}/qiro)
set(headers ${CMAKE_INSTALL_INCLUDEDIR}/qiro)

set(libraries qiroplatform qirogeoprocessing qiroframework)
foreach(library ${libraries})
  string(REPLACE qiro "" name ${library})
  set_target_properties(${library} PROPERTIES EXPORT_NAME ${name})
  target_compile_features(${library} INTERFACE cxx_std_20)
  target_include_directories(${library} INTERFACE $<INSTALL_INTERFACE:${headers}>)
  add_library(qiro::${name} ALIAS ${library})
endforeach()

install(TARGETS ${libraries} EXPORT qiro LIBRARY DESTINATION ${home})
install(TARGETS ${loaded_libraries} LIBRARY DESTINATION ${home})
install(DIRECTORY ${CMAKE_BINARY_DIR}/lib/resources ${CMAKE_BINARY_DIR}/lib/Vorlex DESTINATION ${home})
install(DIRECTORY DESTINATION ${home}/toolboxes)
install(DIRECTORY platform DESTINATION ${headers} FILES_MATCHING PATTERN *.h)
install(DIRECTORY include/qiro DESTINATION ${headers})
# What a program needs that is the host of scripts.
install(FILES framework/scripting/scripthost.h framework/scripting/hostrows.h
  DESTINATION ${headers}/framework/scripting)

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/qiro)
install(EXPORT qiro NAMESPACE qiro:: FILE qiroConfig.cmake DESTINATION ${package})
write_basic_package_version_file(${CMAKE_BINARY_DIR}/qiroConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/qiroConfigVersion.cmake DESTINATION ${package})
