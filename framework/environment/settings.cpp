#include "framework/environment/settings.h"

#include "platform/text/string.h"
#include "qiro/support/gpenvconstants.h"

namespace qiro {
namespace {

using namespace GPEnvConstants;

constexpr SettingInfo kSettings[] = {
    {c_workspace, L"Current Workspace", L"DEWorkspace"},
    {c_scratchWorkspace, L"Scratch Workspace", L"DEWorkspace"},
    {c_packageWorkspace, L"Package Workspace", L"DEWorkspace"},
    {c_outputCoordinateSystem, L"Output Coordinate System", L"GPCoordinateSystem"},
    {c_geographicTransformations, L"Geographic Transformations", L"GPString"},
    {c_extent, L"Extent", L"GPExtent"},
    {c_XYTolerance, L"XY Tolerance", L"GPLinearUnit"},
    {c_clusterTolerance, L"Cluster Tolerance", L"GPLinearUnit"},
    {c_ZTolerance, L"Z Tolerance", L"GPLinearUnit"},
    {c_MTolerance, L"M Tolerance", L"GPDouble"},
    {c_XYResolution, L"XY Resolution", L"GPLinearUnit"},
    {c_ZResolution, L"Z Resolution", L"GPLinearUnit"},
    {c_MResolution, L"M Resolution", L"GPDouble"},
    {c_XYDomain, L"Output XY Domain", L"GPEnvelope"},
    {c_ZDomain, L"Output Z Domain", L"GPString"},
    {c_MDomain, L"Output M Domain", L"GPString"},
    {c_outputZFlag, L"Output has Z Values", L"GPString", L"Same As Input"},
    {c_outputZValue, L"Default Output Z Value", L"GPDouble"},
    {c_outputMFlag, L"Output has M Values", L"GPString", L"Same As Input"},
    {c_spatialGrid1, L"Output Spatial Grid 1", L"GPDouble", L"0"},
    {c_spatialGrid2, L"Output Spatial Grid 2", L"GPDouble", L"0"},
    {c_spatialGrid3, L"Output Spatial Grid 3", L"GPDouble", L"0"},
    {c_qualifiedFieldNames, L"Maintain fully qualified field names", L"GPBoolean", L"false"},
    {c_transferDomains, L"Transfer field domain descriptions", L"GPBoolean", L"false"},
    {c_maintainAttachments, L"Maintain Attachments", L"GPBoolean", L"true"},
    {c_preserveNulls, L"Preserve Nulls", L"GPBoolean", L"false"},
    {c_maintainSpatialIndex, L"Maintain Spatial Index", L"GPBoolean", L"false"},
    {c_configKeyword, L"Output CONFIG Keyword", L"GPString"},
    {c_autoCommit, L"Auto Commit", L"GPLong", L"1000"},
    {c_cellSize, L"Cell Size", L"analysis_cell_size", L"MAXOF"},
    {c_mask, L"Mask", L"GPString"},
    {c_snapRaster, L"Snap Raster", L"GPString"},
    {c_resample, L"Resampling Method", L"GPString", L"NEAREST"},
    {c_nodata, L"NoData", L"GPString", L"NONE"},
    {c_compression, L"Compression", L"GPGSXGDBEnvCompression", L"LZ77"},
    {c_pyramid, L"Pyramid", L"GPGSXGDBEnvPyramid", L"PYRAMIDS -1 NEAREST DEFAULT 75 NO_SKIP"},
    {c_statistics, L"Raster Statistics", L"GPGSXGDBEnvStatistics", L"STATISTICS 1 1"},
    {c_tileSize, L"Tile Size", L"GPGSXGDBEnvTileSize", L"128 128"},
    {c_projectCompare, L"Level Of Comparison Between Projection Files", L"GPString", L"NONE"},
    {c_newPrecision, L"Precision For New Coverages", L"GPString", L"SINGLE"},
    {c_derivedPrecision, L"Precision For Derived Coverages", L"GPString", L"HIGHEST"},
    {c_referenceScale, L"Reference Scale", L"GPDouble"},
    {c_cartographicCoordinateSystem, L"Cartographic Coordinate System", L"GPCoordinateSystem"},
    {c_cartographicPartitions, L"Cartographic Partitions", L"GPString"},
    {c_parallelProcessingFactor, L"Parallel Processing Factor", L"GPString"},
    {c_tilingThreshold, L"Tiling Threshold", L"GPLong"},
    {c_logOverlayOperations, L"Log Overlay Operations", L"GPBoolean", L"false"},
    {c_randomGenerator, L"Random Number Generator", L"GPRandomNumberGenerator", L"0 ACM599"},
    {c_randomGeneratorType, L"Random Generator Type", L"GPString", c_RNGAlgorithmACM599},
    {c_randomGeneratorSeed, L"Random Generator Seed", L"GPLong", L"0"},
    {c_xulTmpDir, L"Folder For Temporary Files", L"GPString"},
    {c_scratchFolder, L"Scratch Folder", L"GPString"},
    {c_scratchGDB, L"Scratch Geodatabase", L"GPString"},
    {c_processingServer, L"Processing Server", L"GPString"},
    {c_processingServerUser, L"Processing Server User", L"GPString"},
    {c_processingServerPassword, L"Processing Server Password", L"GPString", L"", true},
};

}  // namespace

std::span<const SettingInfo> knownSettings() { return kSettings; }

const SettingInfo* findSetting(const wchar_t* name) {
  const String wanted(name);
  for (const SettingInfo& setting : kSettings) {
    if (wanted.CompareNoCase(setting.name) == 0) return &setting;
  }
  return nullptr;
}

}  // namespace qiro
