// The grid and graticule tools: limits, display texts, field names and feature class prefixes.
#pragma once

#include <cstdint>

namespace qiro::DBGridConstants {

// Gives grid and graticule code one shared set of compile-time limits and texts, with no state and
// no functions. The numbers are typed constants that can stand in constant expressions, and the
// texts are pointers to wide literals, which live as long as the program and must not be freed.
// Equal texts need not have equal addresses, so compare them by content.
inline constexpr double c_angleDecimal = 1e-05;
inline constexpr double c_dataFrameBorderInPoints = 0.5;
inline constexpr double c_minimumGap = 0.0;
inline constexpr double c_minimumStop = 1.0;
inline constexpr double c_minimumStart = 0.0;
inline constexpr double c_defaultInterval = 1.0;
inline constexpr std::int32_t c_minimumOrdinal = 1;
inline constexpr std::int32_t c_decimalPlacesInStringCoords = 10;
inline constexpr std::int32_t c_minimumMinorVersion = 3;
inline constexpr std::int32_t c_minimumMajorVersion = 2;
inline constexpr std::int32_t c_minimumReps = 0;
inline constexpr std::int32_t c_mgrs_precision = 5;
// Unsigned, unlike the other whole numbers here. Compared with a signed 32-bit count, it turns a
// negative one into a huge value, so -1 < 16 comes out false.
inline constexpr std::uint32_t c_annoGroupsCount_SingleDigits = 16;

// A set of single characters, not a text to search for as a whole. The doubled backslash is one
// character. Underscore, hyphen and space are not in the set, so a name such as GRD_1 has none of
// these characters.
inline constexpr const wchar_t* c_invalidGenericChars = L"!@#$%^&*()+={}[]|\\;'<>,./?";
inline constexpr const wchar_t* c_noNeatlineClippingString = L"None";
inline constexpr const wchar_t* c_legacyMaskFeatureClassPrefix = L"MSK_";
inline constexpr const wchar_t* c_legacyDatasetPrefix = L"GRD_";
// The leading space belongs to the text, so that it can be appended as it is: "Zone 5" becomes
// "Zone 5 (Calculated)".
inline constexpr const wchar_t* c_calculatedCoordSystem_Suffix = L" (Calculated)";
// A printf-style format that takes one int: 3 gives "Symbol 3".
inline constexpr const wchar_t* c_annoSymbolName = L"Symbol %d";
inline constexpr const wchar_t* c_annoDirections_West = L"West";
inline constexpr const wchar_t* c_annoDirections_East = L"East";
inline constexpr const wchar_t* c_annoDirections_South = L"South";
inline constexpr const wchar_t* c_annoDirections_North = L"North";
inline constexpr const wchar_t* c_nodeName_RefScale = L"ReferenceScale";
inline constexpr const wchar_t* c_default_OverrideFieldName = L"Override";
inline constexpr const wchar_t* c_default_RuleIDFieldName = L"RuleID";
inline constexpr const wchar_t* c_default_RepSuffix = L"_Rep";

inline constexpr const wchar_t* c_fieldName_AnnoY = L"Anno_Y";
inline constexpr const wchar_t* c_fieldName_AnnoX = L"Anno_X";
inline constexpr const wchar_t* c_fieldName_Weight = L"Weight";
inline constexpr const wchar_t* c_fieldName_Angle = L"Angle";
inline constexpr const wchar_t* c_fieldName_DisplayY = L"Display_Y";
inline constexpr const wchar_t* c_fieldName_DisplayX = L"Display_X";
inline constexpr const wchar_t* c_fieldName_TextY = L"Text_Y";
inline constexpr const wchar_t* c_fieldName_TextX = L"Text_X";
inline constexpr const wchar_t* c_fieldName_GridXML = L"GridXML";
inline constexpr const wchar_t* c_fieldName_GridDescription = L"GridDescription";
inline constexpr const wchar_t* c_fieldName_GlobalID = L"GlobalID";
inline constexpr const wchar_t* c_fieldName_ParentID = L"ParentID";
inline constexpr const wchar_t* c_fieldName_GridID = L"GridID";
inline constexpr const wchar_t* c_fieldName_GridType = L"GridType";
inline constexpr const wchar_t* c_fieldName_MapName = L"MapName";

// These prefixes have three letters and no underscore, and no two are equal, so the first three
// letters tell them apart. The legacy prefixes MSK_ and GRD_ begin with two of them: a test for
// MSK also matches a name that starts with MSK_.
inline constexpr const wchar_t* c_featureClassPrefix_Clip = L"CLP";
inline constexpr const wchar_t* c_featureClassPrefix_Anno = L"ANO";
inline constexpr const wchar_t* c_featureClassPrefix_Endpoints = L"EPT";
inline constexpr const wchar_t* c_featureClassPrefix_Ticks = L"TKS";
inline constexpr const wchar_t* c_featureClassPrefix_Gridlines = L"GLN";
inline constexpr const wchar_t* c_featureClassPrefix_Points = L"PNT";
inline constexpr const wchar_t* c_featureClassPrefix_Segments = L"SEG";
inline constexpr const wchar_t* c_featureClassPrefix_Mask = L"MSK";
inline constexpr const wchar_t* c_featureClassPrefix_Grid = L"GRD";

}  // namespace qiro::DBGridConstants
