# cmake --install: the libraries with their texts in a folder of their own, the headers, and the package file
# with which find_package(qiro) finds them.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(home ${CMAKE_INSTALL_LIBDIR}/qiro)
set(headers ${CMAKE_INSTALL_INCLUDEDIR}/qiro)

set(libraries qiroplatform qirogeoprocessing qiroframework)
# Callers derive from classes of ours: what was built against another release must not be loaded with this one.
set_target_properties(${libraries} PROPERTIES
  VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR}.${PROJECT_VERSION_MINOR})
foreach(library ${libraries})
  string(REPLACE qiro "" name ${library})
  set_target_properties(${library} PROPERTIES EXPORT_NAME ${name})
  target_compile_features(${library} INTERFACE cxx_std_20)
  target_include_directories(${library} INTERFACE $<INSTALL_INTERFACE:${headers}>)
  add_library(qiro::${name} ALIAS ${library})
endforeach()

install(TARGETS ${libraries} EXPORT qiro LIBRARY DESTINATION ${home})
install(TARGETS ${loaded_libraries} LIBRARY DESTINATION ${home})
install(DIRECTORY ${CMAKE_BINARY_DIR}/lib/resources ${CMAKE_BINARY_DIR}/lib/Vorlex ${CMAKE_BINARY_DIR}/lib/Metadata
  ${CMAKE_BINARY_DIR}/lib/python
  DESTINATION ${home})

# Callers include the exported headers, what these name in their comments, what declares the objects that they meet
# (interfaces and class ids), and what the samples include, which people copy. All that these include comes along; the
# rest of the platform is its own.
function(qiro_included_by file result)
  file(STRINGS ${CMAKE_SOURCE_DIR}/${file} lines REGEX "^#include \"(platform|framework)/")
  list(TRANSFORM lines REPLACE "^#include \"(.*)\".*" "\\1")
  set(${result} ${lines} PARENT_SCOPE)
endfunction()
file(GLOB_RECURSE wanted CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} include/qiro/*.h)
foreach(header ${wanted})
  file(READ ${header} text)
  string(REGEX MATCHALL "platform/[a-z]+/[a-z0-9]+\\.h" named "${text}")
  list(APPEND wanted ${named})
endforeach()
file(GLOB of_platform CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} platform/*/*.h)
foreach(header ${of_platform})
  file(STRINGS ${header} ids REGEX "GUID iid = |constexpr CLSID CLSID_")
  if(ids)
    list(APPEND wanted ${header})
  endif()
endforeach()
file(GLOB_RECURSE samples CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} examples/*.cpp examples/*.h)
foreach(sample ${samples})
  qiro_included_by(${sample} includes)
  list(APPEND wanted ${includes})
endforeach()
set(installed)
while(wanted)
  list(POP_FRONT wanted header)
  if(NOT header IN_LIST installed)
    list(APPEND installed ${header})
    cmake_path(GET header PARENT_PATH folder)
    string(REGEX REPLACE "^include/" "" folder ${folder})
    install(FILES ${header} DESTINATION ${headers}/${folder})
    qiro_included_by(${header} includes)
    list(APPEND wanted ${includes})
  endif()
endwhile()

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/qiro)
install(EXPORT qiro NAMESPACE qiro:: FILE qiroConfig.cmake DESTINATION ${package})
write_basic_package_version_file(${CMAKE_BINARY_DIR}/qiroConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES ${CMAKE_BINARY_DIR}/qiroConfigVersion.cmake DESTINATION ${package})
