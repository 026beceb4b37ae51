// The names of the geoprocessing environment settings, and the keywords of the random generator.
// Every tool, script and dialog reads a setting by these texts.
#pragma once

namespace qiro::GPEnvConstants {

// Keeps the setting names and generator keywords as compile-time pointers to wide literals, so
// that code which writes a setting and code which reads it can use the same spelling. The first
// group holds names of settings, the second holds keywords. Nothing here stores a setting's value
// or checks one. The texts need no freeing, and they must be compared by content, since equal
// literals may have different addresses.
inline constexpr const wchar_t* c_workspace = L"workspace";
inline constexpr const wchar_t* c_scratchWorkspace = L"scratchWorkspace";
// The text is longer than the constant's name suggests: look for rasterStatistics, not statistics.
inline constexpr const wchar_t* c_statistics = L"rasterStatistics";
inline constexpr const wchar_t* c_outputZFlag = L"outputZFlag";
inline constexpr const wchar_t* c_outputZValue = L"outputZValue";
inline constexpr const wchar_t* c_outputMFlag = L"outputMFlag";
inline constexpr const wchar_t* c_outputCoordinateSystem = L"outputCoordinateSystem";
inline constexpr const wchar_t* c_qualifiedFieldNames = L"qualifiedFieldNames";
inline constexpr const wchar_t* c_geographicTransformations = L"geographicTransformations";
inline constexpr const wchar_t* c_clusterTolerance = L"clusterTolerance";
inline constexpr const wchar_t* c_extent = L"extent";
inline constexpr const wchar_t* c_snapRaster = L"snapRaster";
// Tolerance, resolution and domain each come as three names, for XY, M and Z. XY is one setting,
// so there is no separate name for X or Y.
inline constexpr const wchar_t* c_XYTolerance = L"XYTolerance";
inline constexpr const wchar_t* c_MTolerance = L"MTolerance";
inline constexpr const wchar_t* c_ZTolerance = L"ZTolerance";
inline constexpr const wchar_t* c_XYResolution = L"XYResolution";
inline constexpr const wchar_t* c_MResolution = L"MResolution";
inline constexpr const wchar_t* c_ZResolution = L"ZResolution";
inline constexpr const wchar_t* c_randomGeneratorType = L"randomGeneratorType";
inline constexpr const wchar_t* c_randomGeneratorSeed = L"randomGeneratorSeed";
// This name is also the beginning of the two before it. A comparison of beginnings would take
// randomGeneratorSeed for randomGenerator, so compare whole texts.
inline constexpr const wchar_t* c_randomGenerator = L"randomGenerator";
inline constexpr const wchar_t* c_xulTmpDir = L"xulTmpDir";
inline constexpr const wchar_t* c_logOverlayOperations = L"logOverlayOperations";
inline constexpr const wchar_t* c_tilingThreshold = L"tilingThreshold";
inline constexpr const wchar_t* c_transferDomains = L"transferDomains";
// The numbers in these names start at 1: a loop that counts from 0 must add one, so that index 0
// gives spatialGrid1 and index 2 gives spatialGrid3.
inline constexpr const wchar_t* c_spatialGrid1 = L"spatialGrid1";
inline constexpr const wchar_t* c_spatialGrid2 = L"spatialGrid2";
inline constexpr const wchar_t* c_spatialGrid3 = L"spatialGrid3";
inline constexpr const wchar_t* c_XYDomain = L"XYDomain";
inline constexpr const wchar_t* c_MDomain = L"MDomain";
inline constexpr const wchar_t* c_ZDomain = L"ZDomain";
inline constexpr const wchar_t* c_configKeyword = L"configKeyword";
inline constexpr const wchar_t* c_autoCommit = L"autoCommit";
inline constexpr const wchar_t* c_maintainSpatialIndex = L"maintainSpatialIndex";
inline constexpr const wchar_t* c_projectCompare = L"projectCompare";
inline constexpr const wchar_t* c_newPrecision = L"newPrecision";
inline constexpr const wchar_t* c_derivedPrecision = L"derivedPrecision";
inline constexpr const wchar_t* c_tileSize = L"tileSize";
inline constexpr const wchar_t* c_compression = L"compression";
inline constexpr const wchar_t* c_pyramid = L"pyramid";
// The second setting whose text differs from the constant's name. In the rest of this group the
// text is the name without its c_ prefix.
inline constexpr const wchar_t* c_resample = L"resamplingMethod";
inline constexpr const wchar_t* c_nodata = L"nodata";
inline constexpr const wchar_t* c_cellSize = L"cellSize";
inline constexpr const wchar_t* c_mask = L"mask";
inline constexpr const wchar_t* c_referenceScale = L"referenceScale";
inline constexpr const wchar_t* c_cartographicCoordinateSystem = L"cartographicCoordinateSystem";
inline constexpr const wchar_t* c_cartographicPartitions = L"cartographicPartitions";
inline constexpr const wchar_t* c_parallelProcessingFactor = L"parallelProcessingFactor";
// Shares only its beginning with scratchWorkspace and scratchGDB. The three are separate keys, and
// a value found under one says nothing here about the others.
inline constexpr const wchar_t* c_scratchFolder = L"scratchFolder";
inline constexpr const wchar_t* c_scratchGDB = L"scratchGDB";
inline constexpr const wchar_t* c_packageWorkspace = L"packageWorkspace";
inline constexpr const wchar_t* c_processingServer = L"processingServer";
inline constexpr const wchar_t* c_processingServerUser = L"processingServerUser";
// Only the key under which the setting is found, not a password. The value found under it is one,
// so keep it out of logs and messages.
inline constexpr const wchar_t* c_processingServerPassword = L"processingServerPassword";
inline constexpr const wchar_t* c_preserveNulls = L"preserveNulls";
inline constexpr const wchar_t* c_maintainAttachments = L"maintainAttachments";

// From here on the texts are keywords in capitals, not names of settings. The first three name
// generators of random numbers. The text here is STANDARD_C, without the Rand of the constant's
// name.
inline constexpr const wchar_t* c_RNGStandardCRand = L"STANDARD_C";
inline constexpr const wchar_t* c_RNGAlgorithmACM599 = L"ACM599";
inline constexpr const wchar_t* c_RNGMersenneTwister = L"MERSENNE_TWISTER";
// From here to the end the keywords name the kind of random values wanted, not the generator that
// makes them.
inline constexpr const wchar_t* c_RNGRandomUniform = L"UNIFORM";
inline constexpr const wchar_t* c_RNGRandomInteger = L"INTEGER";
inline constexpr const wchar_t* c_RNGRandomNormal = L"NORMAL";
inline constexpr const wchar_t* c_RNGRandomExponential = L"EXPONENTIAL";
inline constexpr const wchar_t* c_RNGRandomPoisson = L"POISSON";
inline constexpr const wchar_t* c_RNGRandomGamma = L"GAMMA";
inline constexpr const wchar_t* c_RNGRandomBinomial = L"BINOMIAL";
inline constexpr const wchar_t* c_RNGRandomGeometric = L"GEOMETRIC";
// Contains the whole of BINOMIAL, so a search for that keyword within a text would find this one
// too. Only a comparison of whole words tells the two distributions apart.
inline constexpr const wchar_t* c_RNGRandomNegativeBinomial = L"NEGATIVE_BINOMIAL";

}  // namespace qiro::GPEnvConstants
