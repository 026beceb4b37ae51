// The toolboxes: the aliases that scripts call them by, their help files, and texts that their tools
// share. What belongs to a single tool stands beside the tool.
#pragma once

#include "platform/com/guid.h"

namespace qiro::GPQIROConstants {

// The pointer is a compile-time constant, and `inline` makes it one variable for the whole
// program. Comparing it with == compares addresses, not characters, so compare the contents
// instead.
inline constexpr const wchar_t* c_calculateFieldFuncName = L"CalculateField";
// GPServerConstants and GpNCConstants declare this name too. With using-directives for two of
// these namespaces, the unqualified name is ambiguous and does not compile, although the texts are
// equal.
inline constexpr const wchar_t* c_qiroCHMFile = L"MarnetMain.chm";

}  // namespace qiro::GPQIROConstants

namespace qiro::GPXulConstants {

// The namespaces spell this file name out separately, so a new name has to be entered at each of
// them.
inline constexpr const wchar_t* c_xulCoverageCHMHelpfile = L"MarnetMain.chm";
// Has no extension, unlike the name above; the two are not interchangeable.
inline constexpr const wchar_t* c_xulFunctionHelpfile = L"Functions";
inline constexpr const wchar_t* c_xulFactoryAlias = L"xul";

}  // namespace qiro::GPXulConstants

namespace qiro::GPServerConstants {

// GPServerCachingConstants has a constant of the same name with another text, "server_caching", so
// the namespace decides which alias is meant.
inline constexpr const wchar_t* c_serverFactoryAlias = L"server";
inline constexpr const wchar_t* c_serverFunctionMetadataFile = L"MarnetMain.chm";
inline constexpr const wchar_t* c_qiroCHMFile = L"MarnetMain.chm";

}  // namespace qiro::GPServerConstants

namespace qiro::GpGeocodingConstants {

inline constexpr const wchar_t* c_locationFactoryAlias = L"geocoding";
inline constexpr const wchar_t* c_locationCHMFile = L"MarnetMain.chm";

// `constexpr` forces the text to be converted while compiling: one that cannot be evaluated then
// stops the build.
inline constexpr CLSID CLSID_MdLocatorStyleCtrl = "{AC40E9BB-399B-4BAA-B364-81C77681ABED}"_guid;
inline constexpr CLSID CLSID_GxFilterAddressLocators = "{7504221A-4E77-11D3-9F52-00C04F6BDF06}"_guid;
inline constexpr CLSID CLSID_MdDatasetCtrl = "{330553E6-A5FD-11D5-A682-0008C711C8C1}"_guid;

}  // namespace qiro::GpGeocodingConstants

namespace qiro::GPGlobeConstants {

inline constexpr const wchar_t* c_globeFactoryAlias = L"globe";
inline constexpr const wchar_t* c_globeFunctionMetadataFile = L"MarnetMain.chm";

}  // namespace qiro::GPGlobeConstants

namespace qiro::GpNCConstants {

inline constexpr const wchar_t* c_ShapeX = L"Shape.X";
inline constexpr const wchar_t* c_ShapeY = L"Shape.Y";
inline constexpr const wchar_t* c_ShapeZ = L"Shape.Z";
inline constexpr const wchar_t* c_ShapeM = L"Shape.M";
inline constexpr const wchar_t* c_EXT_ALL = L"*";
// Without a dot: a pattern such as "*.nc" needs one put between c_EXT_ALL and this.
inline constexpr const wchar_t* c_EXT_NC = L"nc";
inline constexpr const wchar_t* c_qiroFunctionNamespace = L"qiro";
inline constexpr const wchar_t* c_qiroMultidimensionFactoryAlias = L"md";
inline constexpr const wchar_t* c_qiroFactoryHelpfile = L"Functions";
inline constexpr const wchar_t* c_qiroCHMFile = L"MarnetMain.chm";

}  // namespace qiro::GpNCConstants

namespace qiro::GPSceneServicesConstants {

inline constexpr const wchar_t* c_sceneServicesFactoryAlias = L"scene";
inline constexpr const wchar_t* c_sceneServicesMetadataFile = L"MarnetMain.chm";

}  // namespace qiro::GPSceneServicesConstants

namespace qiro::GPGlobeServicesConstants {

// The same text as GPGlobeConstants::c_globeFactoryAlias, so the alias alone does not tell the two
// apart.
inline constexpr const wchar_t* c_globeServicesFactoryAlias = L"globe";
inline constexpr const wchar_t* c_globeServicesMetadataFile = L"MarnetMain.chm";

}  // namespace qiro::GPGlobeServicesConstants

namespace qiro::GPSearchConstants {

inline constexpr const wchar_t* c_searchFactoryAlias = L"search";

}  // namespace qiro::GPSearchConstants

namespace qiro::GPServerCachingConstants {

inline constexpr const wchar_t* c_serverFactoryAlias = L"server_caching";

}  // namespace qiro::GPServerCachingConstants

namespace qiro::GPKZQFunctionConstants {

// The help file of the geostatistical toolbox.
const wchar_t* get_HelpFileName();

}  // namespace qiro::GPKZQFunctionConstants
