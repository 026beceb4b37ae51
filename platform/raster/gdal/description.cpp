/*
 * Compares what two datasets say of their place, system, texts and bands, and copies what the
 * target lacks. Apart from the texts about the raster, each thing is an entry in a table, with a
 * test and a function that puts it. describe() puts wherever a test fails; lossesOf() runs the
 * same tests and gathers words for users instead. complete() opens the file anew for each step: it
 * looks for losses, describes and looks again, so its answer is what the file says once it is
 * closed.
 */
#include "platform/raster/gdal/description.h"

#include <cpl_string.h>
#include <gdal.h>
#include <ogr_srs_api.h>

#include <algorithm>
#include <cmath>
#include <span>

#include "platform/os/files.h"
#include "platform/raster/gdal/errors.h"

namespace qiro::raster {
namespace {

bool isSame(double a, double b) { return a == b || (std::isnan(a) && std::isnan(b)); }
// As files keep them: some round the last digits.
bool isNear(double a, double b, double step) { return std::abs(a - b) <= 1e-6 * std::abs(step); }
bool isSameText(const char* a, const char* b) { return std::string_view(a ? a : "") == (b ? b : ""); }

struct Corner {
  double values[6] = {0, 1, 0, 0, 0, 1};
  bool isThere = false;
  explicit Corner(GDALDatasetH dataset) {
    constexpr double kNone[] = {0, 1, 0, 0, 0, 1};  // with rows to the south it is a place
    // These numbers give each cell its own column and row as its place, so a dataset that answers
    // them, even with success, has none.
    isThere = GDALGetGeoTransform(dataset, values) == CE_None && !std::equal(values, values + 6, kNone);
  }
};

// One thing that a file may say of itself or of a band.
struct Saying {
  const wchar_t* words;
  bool (*isKept)(GDALDatasetH target, GDALDatasetH source);
  void (*put)(GDALDatasetH target, GDALDatasetH source);
};
struct BandSaying {
  const wchar_t* words;
  bool (*isKept)(GDALRasterBandH target, GDALRasterBandH source);
  void (*put)(GDALRasterBandH target, GDALRasterBandH source);
};

bool hasSameCorner(GDALDatasetH target, GDALDatasetH source) {
  const Corner from(source), to(target);
  if (!from.isThere) return true;
  // The size of a cell sets the tolerance: with cells of 30 each number may be off by 0.00003. In
  // a raster turned by a quarter values[1] is 0 and the size stands in values[2].
  const double step = std::max(std::abs(from.values[1]), std::abs(from.values[2]));
  return to.isThere && std::equal(from.values, from.values + 6, to.values,
                                  [&](double a, double b) { return isNear(a, b, step); });
}
void putCorner(GDALDatasetH target, GDALDatasetH source) {
  Corner from(source);
  if (from.isThere) GDALSetGeoTransform(target, from.values);
}

bool hasSamePoints(GDALDatasetH target, GDALDatasetH source) {
  const int count = GDALGetGCPCount(source);
  if (count == 0) return true;
  const GDAL_GCP *from = GDALGetGCPs(source), *to = GDALGetGCPs(target);
  return GDALGetGCPCount(target) == count &&
         std::equal(from, from + count, to, [](const auto& a, const auto& b) {
           // Points must come in the same order, and each number may be off by a millionth of a
           // cell or of a unit on the ground. Names and heights of points are not compared.
           return isNear(a.dfGCPPixel, b.dfGCPPixel, 1) && isNear(a.dfGCPLine, b.dfGCPLine, 1) &&
                  isNear(a.dfGCPX, b.dfGCPX, 1) && isNear(a.dfGCPY, b.dfGCPY, 1);
         });
}
void putPoints(GDALDatasetH target, GDALDatasetH source) {
  GDALSetGCPs2(target, GDALGetGCPCount(source), GDALGetGCPs(source), GDALGetGCPSpatialRef(source));
}

// With its datum shift and its heights, which files write without the register's code.
OGRSpatialReferenceH systemOf(GDALDatasetH dataset) {
  const OGRSpatialReferenceH own = GDALGetSpatialRef(dataset);
  return own ? own : GDALGetGCPSpatialRef(dataset);
}
bool hasSameSystem(GDALDatasetH target, GDALDatasetH source) {
  const OGRSpatialReferenceH from = systemOf(source), to = systemOf(target);
  const char* const options[] = {"IGNORE_DATA_AXIS_TO_SRS_AXIS_MAPPING=YES", "CRITERION=EQUIVALENT", nullptr};
  if (!from) return true;
  if (!to || !OSRIsSameEx(from, to, options)) return false;
  // The shift is compared apart and exactly, and only if the source has one: a shift that the
  // target alone has is no loss.
  double shift[7] = {}, other[7] = {};
  const bool has = OSRGetTOWGS84(from, shift, 7) == OGRERR_NONE;
  return !has || (OSRGetTOWGS84(to, other, 7) == OGRERR_NONE && std::equal(shift, shift + 7, other));
}
void putSystem(GDALDatasetH target, GDALDatasetH source) {
  // The source may have its system with its control points alone. Then there is nothing to set
  // here, and null would take away what the target has; putPoints() carries that system along.
  if (GDALGetSpatialRef(source)) GDALSetSpatialRef(target, GDALGetSpatialRef(source));
}

// Domains that tell how a file is stored, or that the library below makes up itself.
bool isOfFile(const char* domain) {
  constexpr const char* kOwn[] = {"IMAGE_STRUCTURE",
                                  "DERIVED_SUBDATASETS",
                                  "SUBDATASETS",
                                  "OVERVIEWS",
                                  "COLOR_PROFILE",
                                  "TIFF",
                                  "MRF",
                                  "HFA"};
  return std::ranges::any_of(kOwn, [&](const char* own) { return EQUAL(domain, own); });
}
// Both find the ground from the column and row of a cell, so they are wrong as soon as cells are
// cut out, moved or resampled.
bool isOfPlace(const char* domain) { return EQUAL(domain, "RPC") || EQUAL(domain, "GEOLOCATION"); }

// Statistics are those of other cells. Formats say in texts of their own how they are stored.
bool isOfCells(std::string_view line) {
  return line.starts_with("STATISTICS_") || line == "AREA_OR_POINT=Area" || line.starts_with("LAYER_TYPE=") ||
         line.starts_with("COMPRESSION_") || line.starts_with("Band_") ||
         line.starts_with("REPRESENTATION_TYPE=") || line.starts_with("TIFFTAG_RESOLUTIONUNIT=");
}

// Hands every text that counts to `take`, until that says no.
template <class Take>
bool eachText(GDALMajorObjectH object, bool withPlace, Take take) {
  char** const domains = GDALGetMetadataDomainList(object);
  bool goOn = true;
  for (char** domain = domains; goOn && domain && *domain; ++domain) {
    if (isOfFile(*domain) || (!withPlace && isOfPlace(*domain))) continue;
    for (char** line = GDALGetMetadata(object, *domain); goOn && line && *line; ++line) {
      const bool isElsewhere = !withPlace && EQUAL(*line, "AREA_OR_POINT=Point");
      if (!isElsewhere && !isOfCells(*line)) goOn = take(*domain, *line);
    }
  }
  CSLDestroy(domains);
  return goOn;
}
bool isXml(const char* domain) { return STARTS_WITH_CI(domain, "xml:"); }

bool hasText(GDALMajorObjectH object, const char* domain, const char* line) {
  if (isXml(domain))
    return isSameText(GDALGetMetadata(object, domain) ? *GDALGetMetadata(object, domain) : "", line);
  char* name = nullptr;
  const char* const value = CPLParseNameValue(line, &name);
  // A line without a name counts as there: putTexts() cannot put it either, and it would be told
  // as a loss after every attempt.
  const bool has = !name || isSameText(GDALGetMetadataItem(object, name, domain), value);
  CPLFree(name);
  return has;
}
bool hasSameTexts(GDALMajorObjectH target, GDALMajorObjectH source, bool withPlace) {
  return eachText(source, withPlace,
                  [&](const char* domain, const char* line) { return hasText(target, domain, line); });
}
void putTexts(GDALMajorObjectH target, GDALMajorObjectH source, bool withPlace) {
  eachText(source, withPlace, [&](const char* domain, const char* line) {
    if (hasText(target, domain, line)) return true;
    if (isXml(domain)) {
      // GDAL wants a list that ends with null. It replaces the whole domain, which suits a single
      // document; the items below are set one by one and leave their neighbours alone.
      char* whole[] = {const_cast<char*>(line), nullptr};
      GDALSetMetadata(target, whole, domain);
      return true;
    }
    char* name = nullptr;
    const char* const value = CPLParseNameValue(line, &name);
    if (name) GDALSetMetadataItem(target, name, value, domain);
    CPLFree(name);
    return true;
  });
}

constexpr const wchar_t* kPointsWords = L"the control points";
const Saying kPlace[] = {
    {L"the place", hasSameCorner, putCorner},
    {kPointsWords, hasSamePoints, putPoints},
};
// Formats may have no words for a whole system, or for a part of it.
const Saying kSystem[] = {
    {L"the coordinate system",
     [](GDALDatasetH target, GDALDatasetH source) { return systemOf(target) || !systemOf(source); },
     putSystem},
    {L"the datum shift and the heights of its coordinate system",
     [](GDALDatasetH target, GDALDatasetH source) {
       // A target without any system is told by the entry above; passing it here keeps one loss
       // from being told twice.
       return !systemOf(target) || hasSameSystem(target, source);
     },
     putSystem},
};

// What the origin says of the place, as far as it holds for the cells.
std::vector<Saying> placeSayings(const Origin& origin) {
  // Twice the end makes an empty range: without the same system the list starts with nothing, and
  // only a whole origin adds corner and points.
  std::vector<Saying> sayings(origin.hasSystem ? std::begin(kSystem) : std::end(kSystem), std::end(kSystem));
  if (origin.isWhole) sayings.insert(sayings.end(), std::begin(kPlace), std::end(kPlace));
  return sayings;
}

bool hasColor(const GDALColorEntry& a, const GDALColorEntry& b) {
  return a.c1 == b.c1 && a.c2 == b.c2 && a.c3 == b.c3 && a.c4 == b.c4;
}
bool hasSameColors(GDALRasterBandH target, GDALRasterBandH source) {
  const GDALColorTableH from = GDALGetRasterColorTable(source), to = GDALGetRasterColorTable(target);
  if (!from) return true;
  for (int value = 0; value < GDALGetColorEntryCount(from); ++value) {
    GDALColorEntry a{}, b{};
    GDALGetColorEntryAsRGB(from, value, &a);
    const bool isUnused = a.c1 == 0 && a.c2 == 0 && a.c3 == 0;  // files of few colours fill up with black
    // With 256 colours in the source and 16 in the target, the colours 16 to 255 must all be black
    // to pass. Where the target has an entry, black is compared like the others, opacity included.
    if (!to || value >= GDALGetColorEntryCount(to)) {
      if (isUnused) continue;
      return false;
    }
    GDALGetColorEntryAsRGB(to, value, &b);
    if (!hasColor(a, b)) return false;
  }
  return true;
}
void putColors(GDALRasterBandH target, GDALRasterBandH source) {
  GDALSetRasterColorTable(target, GDALGetRasterColorTable(source));
}

bool hasSameTable(GDALRasterBandH target, GDALRasterBandH source) {
  const GDALRasterAttributeTableH from = GDALGetDefaultRAT(source), to = GDALGetDefaultRAT(target);
  if (!from || GDALRATGetRowCount(from) == 0 || GDALRATGetColumnCount(from) == 0) return true;
  if (!to || GDALRATGetRowCount(to) != GDALRATGetRowCount(from)) return false;
  // Formats add columns of their own.
  for (int column = 0; column < GDALRATGetColumnCount(from); ++column) {
    // Columns are found by name in any order, and upper or lower case does not matter. The values
    // in the rows are not compared, only their number above.
    bool has = false;
    for (int other = 0; !has && other < GDALRATGetColumnCount(to); ++other)
      has = EQUAL(GDALRATGetNameOfCol(from, column), GDALRATGetNameOfCol(to, other));
    if (!has) return false;
  }
  return true;
}

bool hasSameCategories(GDALRasterBandH target, GDALRasterBandH source) {
  char **const from = GDALGetRasterCategoryNames(source), **const to = GDALGetRasterCategoryNames(target);
  for (int index = 0; index < CSLCount(from); ++index) {
    // An empty name says nothing: with "" and "Water" in the source and no names in the target,
    // index 0 passes and index 1 is the loss.
    if (*from[index] && (index >= CSLCount(to) || !isSameText(from[index], to[index]))) return false;
  }
  return true;
}

// Red, green, blue, opacity or another one. Grey is what formats say when they know none.
GDALColorInterp colorOf(GDALRasterBandH band) {
  // GDAL numbers undefined, grey and palette below red, so red and what follows it stay as they
  // are. A palette need not be told here: hasSameColors() looks at the table itself.
  const GDALColorInterp color = GDALGetRasterColorInterpretation(band);
  return color > GCI_PaletteIndex ? color : GCI_Undefined;
}

// As everybody takes three bands that say nothing. Of more nobody knows which are the colours.
bool hasUsualColor(GDALRasterBandH band) {
  const GDALDatasetH dataset = GDALGetBandDataset(band);
  bool isPicture = dataset && GDALGetRasterCount(dataset) == 3;
  for (int number = 1; isPicture && number <= 3; ++number)
    isPicture = colorOf(GDALGetRasterBand(dataset, number)) == GCI_RedBand + number - 1;
  return isPicture;
}
bool hasSameColor(GDALRasterBandH target, GDALRasterBandH source) {
  const GDALColorInterp from = colorOf(source), to = colorOf(target);
  // Formats may take the last of two or four bands for an opacity: then other cells are missing.
  if (from == GCI_Undefined) return to != GCI_AlphaBand;
  // A format without words for colours keeps a plain picture of three bands. With a fourth band
  // for opacity each of the four would be a loss, for hasUsualColor() then says no.
  return to == from || (to == GCI_Undefined && hasUsualColor(source));
}

const BandSaying kOfBands[] = {
    {L"the colours and the opacity of its bands", hasSameColor,
     [](GDALRasterBandH target, GDALRasterBandH source) {
       // Hands over the source's own word and not that of colorOf(): a grey band thus takes back
       // an opacity that the target has assumed.
       GDALSetRasterColorInterpretation(target, GDALGetRasterColorInterpretation(source));
     }},
    {L"names of bands",
     [](GDALRasterBandH target, GDALRasterBandH source) {
       return !*GDALGetDescription(source) ||
              isSameText(GDALGetDescription(target), GDALGetDescription(source));
     },
     [](GDALRasterBandH target, GDALRasterBandH source) {
       GDALSetDescription(target, GDALGetDescription(source));
     }},
    {L"scale and offset of values",
     [](GDALRasterBandH target, GDALRasterBandH source) {
       // GDAL answers 1 and 0 where nothing is said, so a band without scale and offset equals one
       // that spells these out.
       return isSame(GDALGetRasterScale(target, nullptr), GDALGetRasterScale(source, nullptr)) &&
              isSame(GDALGetRasterOffset(target, nullptr), GDALGetRasterOffset(source, nullptr));
     },
     [](GDALRasterBandH target, GDALRasterBandH source) {
       GDALSetRasterScale(target, GDALGetRasterScale(source, nullptr));
       GDALSetRasterOffset(target, GDALGetRasterOffset(source, nullptr));
     }},
    {L"the unit of values",
     [](GDALRasterBandH target, GDALRasterBandH source) {
       return isSameText(GDALGetRasterUnitType(target), GDALGetRasterUnitType(source));
     },
     [](GDALRasterBandH target, GDALRasterBandH source) {
       GDALSetRasterUnitType(target, GDALGetRasterUnitType(source));
     }},
    {L"colours of values", hasSameColors, putColors},
    {L"names of values", hasSameCategories,
     [](GDALRasterBandH target, GDALRasterBandH source) {
       GDALSetRasterCategoryNames(target, GDALGetRasterCategoryNames(source));
     }},
    {L"the attribute table", hasSameTable,
     [](GDALRasterBandH target, GDALRasterBandH source) {
       GDALSetDefaultRAT(target, GDALGetDefaultRAT(source));
     }},
    {L"texts about bands",
     [](GDALRasterBandH target, GDALRasterBandH source) { return hasSameTexts(target, source, true); },
     [](GDALRasterBandH target, GDALRasterBandH source) { putTexts(target, source, true); }},
};

// Calls `each` with the bands of both datasets.
template <class Each>
void eachBand(GDALDatasetH target, const Origin& origin, Each each) {
  // The origin counts bands from 0 and GDAL from 1: with bands 2 and 0 the target's band 1 is
  // paired with the file's band 3, and its band 2 with band 1. Bands beyond the shorter side are
  // passed over.
  const int count = std::min(GDALGetRasterCount(target), static_cast<int>(origin.bands.size()));
  for (int band = 0; band < count; ++band) {
    const GDALRasterBandH source =
        GDALGetRasterBand(origin.file, origin.bands[static_cast<std::size_t>(band)] + 1);
    if (source) each(GDALGetRasterBand(target, band + 1), source);
  }
}

// What the origin says and the dataset does not.
std::vector<std::wstring> lossesOf(GDALDatasetH target, const Origin& origin) {
  const Errors quiet;
  std::vector<std::wstring> losses;
  const auto tell = [&](const wchar_t* words) {
    // The bands run through the same table, so without this three bands that lose their unit would
    // give the words three times.
    if (std::ranges::find(losses, words) == losses.end()) losses.emplace_back(words);
  };
  for (const Saying& saying : placeSayings(origin)) {
    if (!saying.isKept(target, origin.file)) tell(saying.words);
  }
  // Points cannot follow cells that have moved, so placeSayings() leaves them out and describe()
  // does not put them. Without this line their loss would go untold.
  if (!origin.isWhole && GDALGetGCPCount(origin.file) > 0) tell(kPointsWords);
  if (!hasSameTexts(target, origin.file, origin.isWhole)) tell(L"texts about the raster");
  eachBand(target, origin, [&](GDALRasterBandH to, GDALRasterBandH from) {
    for (const BandSaying& saying : kOfBands) {
      if (!saying.isKept(to, from)) tell(saying.words);
    }
  });
  return losses;
}

}  // namespace

void describe(GDALDatasetH target, const Origin& origin) {
  const Errors quiet;  // formats refuse what they have no room for
  if (!hasSameTexts(target, origin.file, origin.isWhole)) putTexts(target, origin.file, origin.isWhole);
  for (const Saying& saying : placeSayings(origin)) {
    if (!saying.isKept(target, origin.file)) saying.put(target, origin.file);
  }
  eachBand(target, origin, [](GDALRasterBandH to, GDALRasterBandH from) {
    for (const BandSaying& saying : kOfBands) {
      if (!saying.isKept(to, from)) saying.put(to, from);
    }
  });
}

std::vector<std::wstring> complete(const std::wstring& path, const Origin& origin) {
  const auto losses = lossesOf(openCheckedDataset(path, false).get(), origin);
  if (losses.empty()) return losses;
  // Each dataset is closed at the end of its statement, so what is put here is written before the
  // next look. The file is opened for reading: what GDAL then takes goes into its file beside the
  // raster.
  describe(openCheckedDataset(path, false).get(), origin);
  return lossesOf(openCheckedDataset(path, false).get(), origin);
}

std::vector<std::wstring> saidInFilesAlone(const std::wstring& path) {
  const Dataset file = openCheckedDataset(path, false);
  const Errors quiet;
  std::vector<std::wstring> words;
  if (GDALGetGCPCount(file.get()) > 0) words.emplace_back(kPointsWords);
  if (CSLCount(GDALGetMetadata(file.get(), "RPC")) > 0)
    words.emplace_back(L"the coefficients of its camera (RPC)");
  for (int band = 1; band <= GDALGetRasterCount(file.get()); ++band) {
    const GDALRasterAttributeTableH table = GDALGetDefaultRAT(GDALGetRasterBand(file.get(), band));
    if (!table || GDALRATGetRowCount(table) == 0) continue;
    words.emplace_back(L"the attribute table inside of the file");
    break;
  }
  return words;
}

bool isSamePlace(GDALDatasetH one, GDALDatasetH other) {
  // The second leads: if `other` has neither corner nor points, the answer is yes whatever `one`
  // says.
  return hasSameCorner(one, other) && hasSamePoints(one, other);
}

// By their last digits points on one line would tell any place.
static bool isOneLine(std::span<const GDAL_GCP> points, double GDAL_GCP::*x, double GDAL_GCP::*y) {
  constexpr double kLeast = 1e-8;
  double meanX = 0, meanY = 0, xx = 0, yy = 0, xy = 0;
  for (const GDAL_GCP& point : points) meanX += point.*x, meanY += point.*y;
  meanX /= static_cast<double>(points.size()), meanY /= static_cast<double>(points.size());
  for (const GDAL_GCP& point : points) {
    const double east = point.*x - meanX, north = point.*y - meanY;
    xx += east * east, yy += north * north, xy += east * north;
  }
  // The left side is 0 for points on one line and at most xx * yy, whatever the units. The points
  // (0,0), (1,1), (2,2) give 2 * 2 - 2 * 2 = 0; (0,0), (1,0), (0,1) give 4/9 - 1/9 = 1/3, far
  // above the limit. Points that share their x or their y give 0 on both sides and count as a line
  // too.
  return xx * yy - xy * xy <= kLeast * xx * yy;
}

bool hasPlace(GDALDatasetH dataset) {
  if (Corner(dataset).isThere) return true;
  const int count = GDALGetGCPCount(dataset);
  if (count < 2) return false;
  const std::span points(GDALGetGCPs(dataset), static_cast<std::size_t>(count));
  // Both sides must spread: points on one line in the picture or on the ground leave the plane
  // free to tilt around it.
  if (count > 2)  // the rows of a raster with two are taken to run east
    return !isOneLine(points, &GDAL_GCP::dfGCPPixel, &GDAL_GCP::dfGCPLine) &&
           !isOneLine(points, &GDAL_GCP::dfGCPX, &GDAL_GCP::dfGCPY);
  double plane[6];
  return GDALGCPsToGeoTransform(count, points.data(), plane, TRUE);
}

void putSamePlace(GDALDatasetH target, GDALDatasetH source, double aside) {
  Corner corner(source);
  if (!corner.isThere) return putPoints(target, source);
  double* const place = corner.values;
  // Both steps of a cell are taken back by the same part. With `aside` 0.5, cells of 10 by 10 and
  // the corner at 100, 200 this gives 100 - 0.5 * 10 = 95 and 200 - 0.5 * -10 = 205. place[2] and
  // place[4] count in rotated rasters.
  place[0] -= aside * (place[1] + place[2]), place[3] -= aside * (place[4] + place[5]);
  GDALSetGeoTransform(target, place);
}

}  // namespace qiro::raster
