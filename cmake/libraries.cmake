# The three libraries, each from the folders of its layer, each using only those before it.

find_package(PkgConfig REQUIRED)
find_package(SQLite3 REQUIRED)
find_package(LibXml2 REQUIRED)
find_package(LibXslt REQUIRED)
find_package(OpenSSL REQUIRED)
pkg_check_modules(GEOS REQUIRED IMPORTED_TARGET geos)
pkg_check_modules(PROJ REQUIRED IMPORTED_TARGET proj)
pkg_check_modules(PQ REQUIRED IMPORTED_TARGET libpq)
pkg_check_modules(GDAL REQUIRED IMPORTED_TARGET gdal)
pkg_check_modules(HDF5 REQUIRED IMPORTED_TARGET hdf5)
pkg_check_modules(CURL REQUIRED IMPORTED_TARGET libcurl)
pkg_check_modules(ZIP REQUIRED IMPORTED_TARGET libzip)
pkg_check_modules(ACL REQUIRED IMPORTED_TARGET libacl)

# Built and installed alike. CMake would leave room in what it builds for a longer path, and the loader takes that
# for the current folder: it would look there for each library first.
function(qiro_finds_libraries_beside_it target)
  set_target_properties(${target} PROPERTIES INSTALL_RPATH $ORIGIN BUILD_WITH_INSTALL_RPATH ON)
endfunction()

# qiro_library(NAME FOLDERS… LINK TARGETS…): a shared library from every .cpp below the folders.
# Its string table lies beside it as resources/NAME.strings.en.txt.
function(qiro_library name)
  cmake_parse_arguments(ARG "" "" "FOLDERS;LINK" ${ARGN})
  set(sources)
  foreach(folder ${ARG_FOLDERS})
    file(GLOB_RECURSE found CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.cpp)
    list(APPEND sources ${found})
  endforeach()
  if(sources)
    add_library(${name} SHARED ${sources})
    target_link_libraries(${name} PUBLIC ${ARG_LINK})
    qiro_finds_libraries_beside_it(${name})
    qiro_compiles_standard_once(${name})
  endif()
endfunction()

function(qiro_resource file target)
  configure_file("${CMAKE_SOURCE_DIR}/resources/${file}" "${CMAKE_BINARY_DIR}/lib/${target}" COPYONLY)
endfunction()

qiro_library(qiroplatform FOLDERS platform)
# GDAL, libpq and libcurl take long to load. What needs them is a library of its own, which the platform loads with the
# first raster (platform/raster/rasterengine.h), the first database on a server
# (platform/geodatabase/store/servergeodatabase.h) and the first address (platform/server/http.h).
get_target_property(sources qiroplatform SOURCES)
list(FILTER sources EXCLUDE REGEX "/platform/(raster/gdal|geodatabase/postgres|server/curl)/")
set_target_properties(qiroplatform PROPERTIES SOURCES "${sources}")
qiro_library(rasterengine FOLDERS platform/raster/gdal LINK qiroplatform)
target_link_libraries(rasterengine PRIVATE PkgConfig::GDAL PkgConfig::HDF5)
qiro_library(servergeodatabase FOLDERS platform/geodatabase/postgres LINK qiroplatform)
target_link_libraries(servergeodatabase PRIVATE PkgConfig::PQ)
qiro_library(serverclient FOLDERS platform/server/curl LINK qiroplatform)
target_link_libraries(serverclient PRIVATE PkgConfig::CURL)
set(loaded_libraries rasterengine servergeodatabase serverclient)
set_target_properties(${loaded_libraries} PROPERTIES PREFIX "")
target_link_libraries(qiroplatform PRIVATE
  SQLite::SQLite3 LibXml2::LibXml2 LibXslt::LibXslt OpenSSL::Crypto PkgConfig::GEOS PkgConfig::PROJ
  PkgConfig::ZIP PkgConfig::ACL
  ${CMAKE_DL_LIBS})

qiro_library(qirogeoprocessing FOLDERS src LINK qiroplatform)
qiro_library(qiroframework FOLDERS framework LINK qirogeoprocessing)

qiro_resource(strings.en.txt resources/qirogeoprocessing.strings.en.txt)
qiro_resource(messages.en.txt resources/messages.en.txt)
qiro_resource(geoprocessing_help.xsl Vorlex/Stylesheets/geoprocessing_help.xsl)
foreach(sheet "remove local storage info.xslt" "remove local storage info strict.xslt")
  qiro_resource("${sheet}" "Metadata/Stylesheets/gpTools/${sheet}")
endforeach()

# The Python module lies beside the library that it calls.
file(GLOB_RECURSE python CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} python/*.py)
foreach(file ${python})
  configure_file("${CMAKE_SOURCE_DIR}/${file}" "${CMAKE_BINARY_DIR}/lib/${file}" COPYONLY)
endforeach()
