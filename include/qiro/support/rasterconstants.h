// The raster and the raster analysis toolbox: the tools that the bases of raster tools treat in a way of
// their own, and the names of their data types.
#pragma once

namespace qiro::GPGSXFuncCons {

// Names tools, toolbox aliases and data types for raster code, in two namespaces of compile-time
// wide literals. Both namespaces declare c_FactoryAlias and c_HelpTopic. Code that opens both with
// using directives must therefore qualify these two, or the compiler rejects them as ambiguous.
// The help texts are equal, but the aliases differ: gsx in the first namespace and raster in the
// second.
inline constexpr const wchar_t* c_FactoryAlias = L"gsx";
// Starts with a space so that it can follow a name directly: "Idw" gives "Idw Help Topic".
inline constexpr const wchar_t* c_HelpTopic = L" Help Topic";
inline constexpr const wchar_t* c_GeoProcessor = L"Qiro GeoProcessor";

inline constexpr const wchar_t* c_Basin = L"Basin";
inline constexpr const wchar_t* c_BoundaryClean = L"BoundaryClean";
inline constexpr const wchar_t* c_CostAllocation = L"CostAllocation";
inline constexpr const wchar_t* c_EucAllocation = L"EucAllocation";
inline constexpr const wchar_t* c_EucDirection = L"EucDirection";
inline constexpr const wchar_t* c_EucDistance = L"EucDistance";
inline constexpr const wchar_t* c_Expand = L"Expand";
// Mixed case is part of these tool names. A comparison that counts case does not match Idw with
// the keyword IDW, which other code uses for interpolation.
inline constexpr const wchar_t* c_Idw = L"Idw";
inline constexpr const wchar_t* c_KernelDensity = L"KernelDensity";
inline constexpr const wchar_t* c_Kriging = L"Kriging";
inline constexpr const wchar_t* c_LineDensity = L"LineDensity";
inline constexpr const wchar_t* c_LineStatistics = L"LineStatistics";
inline constexpr const wchar_t* c_Lookup = L"Lookup";
inline constexpr const wchar_t* c_MajorityFilter = L"MajorityFilter";
inline constexpr const wchar_t* c_MultiOutputMapAlgebra = L"MultiOutputMapAlgebra";
inline constexpr const wchar_t* c_NaturalNeighbor = L"NaturalNeighbor";
inline constexpr const wchar_t* c_Nibble = L"Nibble";
inline constexpr const wchar_t* c_PathAllocation = L"PathAllocation";
inline constexpr const wchar_t* c_PointDensity = L"PointDensity";
inline constexpr const wchar_t* c_PointStatistics = L"PointStatistics";
inline constexpr const wchar_t* c_RegionGroup = L"RegionGroup";
inline constexpr const wchar_t* c_Shrink = L"Shrink";
inline constexpr const wchar_t* c_Sink = L"Sink";
inline constexpr const wchar_t* c_Spline = L"Spline";
inline constexpr const wchar_t* c_StreamLink = L"StreamLink";
inline constexpr const wchar_t* c_StreamOrder = L"StreamOrder";
inline constexpr const wchar_t* c_StreamToFeature = L"StreamToFeature";
inline constexpr const wchar_t* c_TabulateArea = L"TabulateArea";
inline constexpr const wchar_t* c_Thin = L"Thin";
// Also the beginning of TopoToRasterByFile, as Trend is of TrendWithRms. Comparing only beginnings
// would give the longer-named tool the treatment of the shorter one.
inline constexpr const wchar_t* c_TopoToRaster = L"TopoToRaster";
inline constexpr const wchar_t* c_TopoToRasterByFile = L"TopoToRasterByFile";
inline constexpr const wchar_t* c_Trend = L"Trend";
inline constexpr const wchar_t* c_TrendWithRms = L"TrendWithRms";
inline constexpr const wchar_t* c_Watershed = L"Watershed";
// The one tool here whose constant is shorter than its text. Search for ZonalStatisticsAsTable to
// find its uses by text; it too begins with another tool's name, ZonalStatistics.
inline constexpr const wchar_t* c_ZStatsTable = L"ZonalStatisticsAsTable";
inline constexpr const wchar_t* c_ZonalGeometry = L"ZonalGeometry";
inline constexpr const wchar_t* c_ZonalGeometryAsTable = L"ZonalGeometryAsTable";
inline constexpr const wchar_t* c_ZonalHistogram = L"ZonalHistogram";
inline constexpr const wchar_t* c_ZonalStatistics = L"ZonalStatistics";

}  // namespace qiro::GPGSXFuncCons

namespace qiro::GpRasterFuncCons {

inline constexpr const wchar_t* c_FactoryAlias = L"raster";
inline constexpr const wchar_t* c_HelpTopic = L" Help Topic";

// The four tools of this group end in ToRaster, but so does TopoToRaster in the other namespace,
// so the ending does not tell which toolbox a tool belongs to.
inline constexpr const wchar_t* c_ASCIIToRaster = L"ASCIIToRaster";
inline constexpr const wchar_t* c_DEMToRaster = L"DEMToRaster";
inline constexpr const wchar_t* c_FloatToRaster = L"FloatToRaster";
inline constexpr const wchar_t* c_FeatureToRaster = L"FeatureToRaster";

inline constexpr const wchar_t* c_EnvNoDataTypeName = L"GPEnvNoData";
inline constexpr const wchar_t* c_EnvResampleTypeName = L"GPEnvResample";
inline constexpr const wchar_t* c_RasterFormulatedTypeName = L"GPRasterFormulated";
// This name and the three after it begin with GPGSX although they stand in the raster namespace.
// The prefix of a type name is thus no guide to the namespace of its constant.
inline constexpr const wchar_t* c_GDBEnvTileSizeTypeName = L"GPGSXGDBEnvTileSize";
inline constexpr const wchar_t* c_GDBEnvStatisticsTypeName = L"GPGSXGDBEnvStatistics";
inline constexpr const wchar_t* c_GDBEnvPyramidTypeName = L"GPGSXGDBEnvPyramid";
inline constexpr const wchar_t* c_GDBEnvCompressionTypeName = L"GPGSXGDBEnvCompression";
// Written in small letters with underscores, unlike the other type names. It must stay in this
// form, since a lookup by exact text would not find it under a spelling adapted to its neighbours.
inline constexpr const wchar_t* c_AnalysisCellSizeTypeName = L"analysis_cell_size";

}  // namespace qiro::GpRasterFuncCons
