// Thinning and interpolation of surfaces: XML names and keywords of their two data types.
#pragma once

#include "platform/text/bstring.h"

namespace qiro::GPVXQDataTypeConstants {

// Supplies the texts for two data types in three forms: plain wide literals, BString objects made
// from those literals, and String objects for keywords. The literals are fixed at compile time, so
// they are ready before any BString is constructed from them. A changed XML literal therefore
// changes its BString as well, while the String keywords have texts of their own.
inline constexpr const wchar_t* c_xml_type_GPVXQDecimate = L"GPVXQDecimate";
// The same text as the XML type name above, but a literal of its own: changing one leaves the
// other as it was. The Interpolate pair below is built the same way.
inline constexpr const wchar_t* c_DecimateTypeName = L"GPVXQDecimate";
inline constexpr const wchar_t* c_xml_type_GPVXQInterpolate = L"GPVXQInterpolate";
inline constexpr const wchar_t* c_InterpolateTypeName = L"GPVXQInterpolate";
// Also the beginning of DecimateMethod, as Interpolate is of InterpolateMethod, so element names
// must be compared whole.
inline constexpr const wchar_t* c_xml_element_Decimate = L"Decimate";
inline constexpr const wchar_t* c_xml_element_DecimateMethod = L"DecimateMethod";
inline constexpr const wchar_t* c_xml_element_ZTolerance = L"ZTolerance";
inline constexpr const wchar_t* c_xml_element_MaxNodes = L"MaxNodes";
inline constexpr const wchar_t* c_xml_element_Interpolate = L"Interpolate";
inline constexpr const wchar_t* c_xml_element_InterpolateMethod = L"InterpolateMethod";
inline constexpr const wchar_t* c_xml_element_BinningCellAssign = L"BinningCellAssign";
inline constexpr const wchar_t* c_xml_element_BinningVoidFill = L"BinningVoidFill";
inline constexpr const wchar_t* c_xml_element_TriangulationInterpolate = L"TriangulationInterpolate";
inline constexpr const wchar_t* c_xml_element_TriangulationPointThinning = L"TriangulationPointThinning";
inline constexpr const wchar_t* c_xml_element_TriangulationPointSelection = L"TriangulationPointSelection";
inline constexpr const wchar_t* c_xml_element_TriangulationResolution = L"TriangulationResolution";

// Unlike the pointers above, these are objects with constructors. Code that runs while static
// objects are being set up can rely on them only where this header is included above that code.
inline const BString c_bstr_xml_type_GPVXQDecimate(c_xml_type_GPVXQDecimate);
inline const BString c_bstr_xml_type_GPVXQInterpolate(c_xml_type_GPVXQInterpolate);
inline const BString c_bstr_xml_element_Decimate(c_xml_element_Decimate);
inline const BString c_bstr_xml_element_DecimateMethod(c_xml_element_DecimateMethod);
inline const BString c_bstr_xml_element_ZTolerance(c_xml_element_ZTolerance);
inline const BString c_bstr_xml_element_MaxNodes(c_xml_element_MaxNodes);
inline const BString c_bstr_xml_element_Interpolate(c_xml_element_Interpolate);
inline const BString c_bstr_xml_element_InterpolateMethod(c_xml_element_InterpolateMethod);
inline const BString c_bstr_xml_element_BinningCellAssign(c_xml_element_BinningCellAssign);
inline const BString c_bstr_xml_element_BinningVoidFill(c_xml_element_BinningVoidFill);
inline const BString c_bstr_xml_element_TriangulationInterpolate(c_xml_element_TriangulationInterpolate);
inline const BString c_bstr_xml_element_TriangulationPointThinning(c_xml_element_TriangulationPointThinning);
inline const BString c_bstr_xml_element_TriangulationPointSelection(
    c_xml_element_TriangulationPointSelection);
inline const BString c_bstr_xml_element_TriangulationResolution(c_xml_element_TriangulationResolution);

// MAXNODES and ZTOLERANCE differ from the elements MaxNodes and ZTolerance in letter case alone. A
// comparison that counts case keeps keyword and element apart; one that ignores case does not.
inline constexpr const wchar_t* c_DECIMATE_MAX_NODES = L"MAXNODES";
inline constexpr const wchar_t* c_DECIMATE_ZTOLERANCE = L"ZTOLERANCE";
inline constexpr const wchar_t* c_Helpfile = L"MarnetMain.chm";

// Not the same keyword as ZTOLERANCE above: the ending METHOD is part of the text. The other
// keyword of this pair is COUNTMETHOD, which does not repeat the word MAXNODES.
inline const String c_DECIMATE_METHOD_ZTOLERANCE(L"ZTOLERANCEMETHOD");
inline const String c_DECIMATE_METHOD_COUNT(L"COUNTMETHOD");
// BINNING and TRIANGULATION recur in the element names: two elements begin with Binning and four
// with Triangulation.
inline const String c_INTERPOLATE_METHOD_BINNING(L"BINNINGMETHOD");
inline const String c_INTERPOLATE_METHOD_TRIANGULATION(L"TRIANGULATIONMETHOD");
inline const String c_AVERAGE(L"AVERAGE");
inline const String c_IDW(L"IDW");
inline const String c_MAXIMUM(L"MAXIMUM");
inline const String c_MINIMUM(L"MINIMUM");
inline const String c_NEAREST(L"NEAREST");
// NONE and NO_THINNING are two different keywords, and neither can stand in for the other in a
// comparison.
inline const String c_NONE(L"NONE");
inline const String c_SIMPLE(L"SIMPLE");
inline const String c_LINEAR(L"LINEAR");
inline const String c_NATURAL_NEIGHBOR(L"NATURAL_NEIGHBOR");
inline const String c_NO_THINNING(L"NO_THINNING");
inline const String c_WINDOW_SIZE(L"WINDOW_SIZE");
inline const String c_CLOSEST_TO_MEAN(L"CLOSEST_TO_MEAN");

}  // namespace qiro::GPVXQDataTypeConstants
