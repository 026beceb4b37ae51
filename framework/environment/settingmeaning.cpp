/*
 * Answers from tables what a setting takes, whether a value fits it and whose work it changes. A
 * setting with a fixed list of words is checked against that list; for the others an entry is
 * looked up by the setting's name and then by its data type, and may bring a check of its own. The
 * message for a refused value and the check itself draw on the same entries, so a change to a
 * table changes both.
 */
#include "framework/environment/settingmeaning.h"

#include <algorithm>
#include <array>
#include <cwctype>
#include <vector>

#include "framework/values/textvalue.h"
#include "platform/gp/valuetext.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

using namespace GPEnvConstants;

// The words that a setting is limited to. They serve both as the check and as the text of the
// message.
struct Choices {
  const wchar_t* setting;
  std::vector<const wchar_t*> words;
};
// Null when the setting has no fixed words. Names are compared with regard to case, so this
// expects the name as the settings table writes it, not as a user typed it.
const Choices* choicesOf(const wchar_t* setting) {
  static const Choices all[] = {
      {c_outputZFlag, {L"Same As Input", L"Enabled", L"Disabled"}},
      {c_outputMFlag, {L"Same As Input", L"Enabled", L"Disabled"}},
      {c_resample, {L"NEAREST", L"BILINEAR", L"CUBIC"}},
      {c_nodata, {L"NONE", L"MAXIMUM", L"MINIMUM", L"MAP_UP", L"MAP_DOWN", L"PROMOTION"}},
      {c_randomGeneratorType, {c_RNGStandardCRand, c_RNGAlgorithmACM599, c_RNGMersenneTwister}},
  };
  const auto found = std::find_if(std::begin(all), std::end(all), [&](const Choices& each) {
    return std::wcscmp(each.setting, setting) == 0;
  });
  return found == std::end(all) ? nullptr : found;
}

bool isDomain(IGPValue* value) { return domainIn(textOf(value)).has_value(); }
// The one who reads it decides.
bool isFactor(IGPValue* value) {
  return GPFunctionBase::GetNumberOfInstances(nullptr, textOf(value), nullptr, nullptr) >= 0;
}
bool isSize(IGPValue* value) {
  // Starts at 0, so a value that is neither a distance nor a number passes; a cell size given as a
  // raster is not held up by this check.
  double size = 0;
  if (const auto distance = query<IGPLinearUnit>(value)) distance->get_Value(&size);
  if (const auto number = query<IGPDouble>(value)) number->get_Value(&size);
  return size >= 0;
}
// Numbers stand for kinds without a word.
bool isNamed(IGPValue* value) { return !iswdigit(textOf(value).view().front()); }

// By the setting or, for those that are not here, by the data type.
struct Meaning {
  const wchar_t* of;
  const wchar_t* words;
  bool (*fits)(IGPValue* value) = nullptr;
};
// Names of settings and of data types share this table. An entry for a setting goes before the one
// for its type, wherever the two stand.
constexpr Meaning kMeanings[] = {
    {c_outputZValue, L"a number"},
    {c_ZDomain, L"two numbers, the lower one first", isDomain},
    {c_MDomain, L"two numbers, the lower one first", isDomain},
    {c_parallelProcessingFactor, L"a number of processes, or a share of the processors like 50%", isFactor},
    {c_mask, L"a raster or a feature class"},
    {c_snapRaster, L"a raster"},
    {c_cartographicPartitions, L"a feature class of partitions"},
    {c_geographicTransformations, L"names of the EPSG register, separated by ;"},
    {c_xulTmpDir, L"a folder"},
    {c_scratchFolder, L"a folder"},
    {c_scratchGDB, L"a geodatabase"},
    {L"DEWorkspace", L"a folder, a geodatabase or a connection file"},
    {L"GPCoordinateSystem", L"a name or number of the EPSG register, a well-known text, or a dataset"},
    {L"GPExtent", L"XMIN YMIN XMAX YMAX like 8 45 12 50, a dataset, MAXOF, MINOF or DEFAULT"},
    {L"GPEnvelope", L"XMIN YMIN XMAX YMAX"},
    {L"GPLinearUnit", L"a distance that is not below 0, like 10 Meters", isSize},
    {L"GPDouble", L"a number that is not below 0", isSize},
    {L"GPLong", L"a whole number"},
    {L"GPBoolean", L"true or false"},
    {L"analysis_cell_size", L"a number greater than 0, a raster, MAXOF or MINOF"},
    {L"GPGSXGDBEnvCompression", L"LZ77, JPEG 75, JPEG2000 75, LERC 0.01 or NONE", isNamed},
    {L"GPGSXGDBEnvPyramid",
     L"NONE, or PYRAMIDS with levels, resampling, compression, quality and SKIP_FIRST or NO_SKIP"},
    {L"GPGSXGDBEnvStatistics",
     L"NONE, or STATISTICS with the steps between cells across and down, and values to ignore like 0;255"},
    {L"GPGSXGDBEnvTileSize", L"two whole numbers greater than 0"},
    {L"GPRandomNumberGenerator", L"a seed, and ACM599, STANDARD_C or MERSENNE_TWISTER"},
};

struct Reader {
  const wchar_t* who;
  std::vector<const wchar_t*> settings;
};
// The first row that has the setting answers, so a setting belongs in one row only. One that is in
// none is said to be kept for the user's own tools.
const std::vector<Reader>& allReaders() {
  static const std::vector<Reader> all = {
      {L"paths without a folder", {c_workspace}},
      {L"outputs without a name of their own", {c_scratchWorkspace}},
      {L"scripts and services, for what they need for a while", {c_scratchFolder, c_scratchGDB}},
      {L"scripts: where their toolbox lies", {c_packageWorkspace}},
      {L"copies, overlays, Near, raster tools",
       {c_extent, c_outputCoordinateSystem, c_geographicTransformations}},
      {L"new feature classes",
       {c_XYTolerance, c_clusterTolerance, c_ZTolerance, c_MTolerance, c_XYResolution, c_ZResolution,
        c_MResolution, c_XYDomain, c_ZDomain, c_MDomain, c_outputZFlag, c_outputZValue, c_outputMFlag,
        c_spatialGrid1, c_spatialGrid2, c_spatialGrid3}},
      {L"new data in databases", {c_configKeyword}},
      {L"copies of layers with joins", {c_qualifiedFieldNames}},
      {L"copies of features", {c_maintainAttachments}},
      {L"raster tools", {c_cellSize, c_mask, c_snapRaster}},
      {L"copies of rasters (other tools take the nearest cell)", {c_resample}},
      {L"copies of rasters", {c_nodata}},
      {L"new rasters", {c_statistics}},
      {L"copies of rasters, new rasters in databases, new ones of whole numbers", {c_compression}},
      {L"copies of rasters, new rasters in databases", {c_pyramid, c_tileSize}},
      {L"runs over partitions", {c_cartographicPartitions, c_cartographicCoordinateSystem, c_referenceScale}},
      {L"raster tools: how many parts of a large output are written at once", {c_parallelProcessingFactor}},
      {L"overlays", {c_tilingThreshold}},
      {L"tools that draw random numbers", {c_randomGenerator, c_randomGeneratorType, c_randomGeneratorSeed}},
      {L"raster tools that a server runs",
       {c_processingServer, c_processingServerUser, c_processingServerPassword}},
  };
  return all;
}

const Meaning* meaningOf(const SettingInfo& setting) {
  // The name comes first, so that a special entry such as the one for the snap raster wins over
  // the general one for its data type.
  for (const wchar_t* const key : {setting.name, setting.dataType}) {
    const auto found = std::find_if(std::begin(kMeanings), std::end(kMeanings),
                                    [&](const Meaning& each) { return std::wcscmp(each.of, key) == 0; });
    if (found != std::end(kMeanings)) return found;
  }
  return nullptr;
}

}  // namespace

String whatIsTaken(const SettingInfo& setting) {
  const Choices* const choices = choicesOf(setting.name);
  const Meaning* const meaning = choices ? nullptr : meaningOf(setting);
  // Without an entry for the name or the type, "a text" is all that can be said.
  if (!choices) return meaning ? meaning->words : L"a text";
  String text;
  for (const wchar_t* const word : choices->words) {
    // Compares pointers, not characters, which is enough because each word comes from this very
    // list. Three words become "NEAREST, BILINEAR or CUBIC".
    if (!text.IsEmpty()) text += word == choices->words.back() ? L" or " : L", ";
    text += word;
  }
  return text;
}

bool namesPlace(const SettingInfo& setting) {
  if (std::wcscmp(setting.dataType, L"DEWorkspace") == 0) return true;
  // These three count as places by their names, whatever data type they have.
  return std::ranges::any_of(std::array{c_xulTmpDir, c_scratchFolder, c_scratchGDB},
                             [&](const wchar_t* name) { return std::wcscmp(name, setting.name) == 0; });
}

const wchar_t* whoHeeds(const SettingInfo& setting) {
  for (const Reader& reader : allReaders()) {
    if (std::ranges::any_of(reader.settings,
                            [&](const wchar_t* name) { return std::wcscmp(name, setting.name) == 0; }))
      return reader.who;
  }
  return L"kept, read by tools of yours";
}

bool hasMeaning(const SettingInfo& setting, IGPValue* value) {
  const Choices* const choices = choicesOf(setting.name);
  const Meaning* const meaning = meaningOf(setting);
  // A setting without an entry, or whose entry has no check, accepts every value that its type
  // could make.
  if (!choices) return !meaning || !meaning->fits || meaning->fits(value);
  const String text = textOf(value);
  // The whole text has to be one of the words, in any case: "nearest" passes, "near" does not.
  return std::any_of(choices->words.begin(), choices->words.end(),
                     [&](const wchar_t* word) { return text.CompareNoCase(word) == 0; });
}

std::optional<std::pair<double, double>> domainIn(const String& text) {
  const int blank = text.Find(L' ');
  double low = 0, high = 0;
  // The blank must have something before it, and both sides must be numbers. "0 100" gives 0 and
  // 100; "5 5" and "100 0" are refused, as the lower bound has to be truly lower. Written as a
  // negation, the comparison refuses NaN as well.
  if (blank < 1 || !numberFrom(text.Left(blank), low) || !numberFrom(text.Mid(blank + 1), high) ||
      !(low < high))
    return std::nullopt;
  return std::pair(low, high);
}

}  // namespace qiro
