// Raster files: opened with the drivers of their format and no others, and shown on a grid that faces north.
#include <cpl_string.h>
#include <gdalwarper.h>
#include <ogr_srs_api.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>

#include "platform/os/files.h"
#include "platform/raster/gdal/datasets.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/views.h"

namespace qiro::raster {
namespace {

struct CellKind {
  rstPixelType type;
  GDALDataType data;
};
constexpr CellKind kKinds[] = {
    {PixelU8, GDT_Byte},
    {PixelU16, GDT_UInt16},
    {PixelS16, GDT_Int16},
    {PixelU32, GDT_UInt32},
    {PixelS32, GDT_Int32},
    {PixelF32, GDT_Float32},
    {PixelF64, GDT_Float64},
    {PixelF64, GDT_UInt64},
    {PixelF64, GDT_Int64},
    {PixelComplexInteger, GDT_CInt16},
    {PixelComplexInteger, GDT_CInt32},
    {PixelComplexFloat, GDT_CFloat32},
    {PixelComplexFloat, GDT_CFloat64},
};

std::string fileName(const std::wstring& path) {
  return path.starts_with(L"/vsimem/") ? toUtf8(path) : toSystemPath(path).string();
}

// An MRF file may name another file, or a place in the net, that its cells are taken from.
void refuseForeignCells(const std::wstring& path) {
  std::ifstream file(toSystemPath(path), std::ios::binary);
  std::string text(1 << 16, '\0');
  file.read(text.data(), static_cast<std::streamsize>(text.size()));
  if (text.find("CachedSource") != std::string::npos || text.find("/vsi") != std::string::npos)
    throw Failure{E_ACCESSDENIED, L"'" + path + L"' takes its cells from another file. Open that one."};
}

bool isSignedByte(GDALRasterBandH band) {
  const char* const kind = GDALGetMetadataItem(band, "PIXELTYPE", "IMAGE_STRUCTURE");
  return GDALGetRasterDataType(band) == GDT_Byte && kind && EQUAL(kind, "SIGNEDBYTE");
}

rstPixelType typeOf(GDALRasterBandH band) {
  const GDALDataType data = GDALGetRasterDataType(band);
  const char* const bits = GDALGetMetadataItem(band, "NBITS", "IMAGE_STRUCTURE");
  if (data == GDT_Byte && bits) {
    if (EQUAL(bits, "1")) return PixelU1;
    if (EQUAL(bits, "2")) return PixelU2;
    if (EQUAL(bits, "4")) return PixelU4;
  }
  const auto found = std::ranges::find(kKinds, data, &CellKind::data);
  return found == std::end(kKinds) ? PixelUnknown : found->type;
}

// False for a picture without a place on earth.
bool placeOf(GDALDatasetH dataset, double (&place)[6]) {
  const double none[] = {0, 1, 0, 0, 0, 1};
  return GDALGetGeoTransform(dataset, place) == CE_None &&
         !std::equal(std::begin(place), std::end(place), none);
}

// As the cells have it: -99999.9 is another number among those of 32 bits.
std::optional<double> noDataOf(GDALRasterBandH band) {
  int has = FALSE;
  const double value = GDALGetRasterNoDataValue(band, &has);
  if (!has) return std::nullopt;
  return GDALGetRasterDataType(band) == GDT_Float32 ? static_cast<float>(value) : value;
}

Layout layoutOf(GDALDatasetH dataset) {
  Layout layout;
  const int columns = GDALGetRasterXSize(dataset), rows = GDALGetRasterYSize(dataset);
  double place[6];
  // A picture without a place lies with its lower left corner at 0, 0.
  layout.grid = placeOf(dataset, place) ? CellGrid{place[0], place[3], place[1], -place[5], columns, rows}
                                        : CellGrid{0, static_cast<double>(rows), 1, 1, columns, rows};
  layout.bands = GDALGetRasterCount(dataset);
  const GDALRasterBandH band = GDALGetRasterBand(dataset, 1);
  layout.type = typeOf(band);
  layout.noData = noDataOf(band);
  if (const OGRSpatialReferenceH system = GDALGetSpatialRef(dataset)) {
    const char* const options[] = {"FORMAT=WKT2_2018", nullptr};
    char* text = nullptr;
    if (OSRExportToWktEx(system, &text, options) == OGRERR_NONE)
      layout.system = CoordinateSystem::fromText(text);
    CPLFree(text);
  }
  return layout;
}

// Formats such as IMAGINE have a NoData value for each band.
bool hasSeveralNoData(GDALDatasetH dataset) {
  const auto first = noDataOf(GDALGetRasterBand(dataset, 1));
  for (int number = 2; number <= GDALGetRasterCount(dataset); ++number) {
    const auto other = noDataOf(GDALGetRasterBand(dataset, number));
    if (other != first && !(other && first && std::isnan(*other) && std::isnan(*first))) return true;
  }
  return false;
}

// A type with numbers below all those of the other: one of them can stand for the missing cells of all bands.
rstPixelType roomierType(rstPixelType type) {
  return type < PixelU16 ? PixelS16 : type < PixelU32 ? PixelS32 : type == PixelF32 ? PixelF32 : PixelF64;
}

// A value that no cell has; looks at all of them when they are whole numbers.
std::optional<double> unusedValue(GDALDatasetH dataset, rstPixelType type) {
  if (!isInteger(type)) return rangeOf(type) ? std::optional(rangeOf(type)->smallest) : std::nullopt;
  double smallest = HUGE_VAL, largest = -HUGE_VAL;
  for (int number = 1; number <= GDALGetRasterCount(dataset); ++number) {
    double range[2] = {HUGE_VAL, -HUGE_VAL};
    GDALComputeRasterMinMax(GDALGetRasterBand(dataset, number), FALSE, range);
    smallest = std::min(smallest, range[0]), largest = std::max(largest, range[1]);
  }
  return freeValue(type, smallest, largest);
}

// Signed bytes are read as if they had no sign.
class SignedBytes final : public CellSource {
 public:
  SignedBytes(GDALDatasetH dataset, Layout layout) : dataset_(dataset), layout_(std::move(layout)) {
    layout_.type = PixelS16;
  }
  const Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const Window& window, void* cells) override {
    auto* const numbers = static_cast<std::int16_t*>(cells);
    readCells(dataset_, band, window, PixelS16, cells);
    std::transform(numbers, numbers + window.cells(), numbers,
                   [](std::int16_t value) { return static_cast<std::int8_t>(value); });
  }

 private:
  GDALDatasetH dataset_;
  Layout layout_;
};

Extras extrasOf(GDALDatasetH dataset) {
  Extras extras;
  for (int number = 1; number <= GDALGetRasterCount(dataset); ++number) {
    const GDALRasterBandH band = GDALGetRasterBand(dataset, number);
    const char* const unit = GDALGetRasterUnitType(band);
    extras.bands.push_back({GDALGetDescription(band), GDALGetRasterColorInterpretation(band),
                            GDALGetRasterScale(band, nullptr), GDALGetRasterOffset(band, nullptr),
                            unit ? unit : ""});
  }
  extras.hasAlpha = !extras.bands.empty() && extras.bands.back().color == GCI_AlphaBand;
  if (const GDALColorTableH table = GDALGetRasterColorTable(GDALGetRasterBand(dataset, 1))) {
    for (int value = 0; value < GDALGetColorEntryCount(table); ++value) {
      GDALColorEntry color{};
      GDALGetColorEntryAsRGB(table, value, &color);
      const auto part = [](short level, int shift) {
        return static_cast<std::uint32_t>(level & 0xFF) << shift;
      };
      extras.colors.push_back(part(color.c1, 0) | part(color.c2, 8) | part(color.c3, 16) |
                              part(color.c4, 24));
    }
  }
  for (char** line = GDALGetMetadata(dataset, nullptr); line && *line; ++line) {
    char* name = nullptr;
    const char* const value = CPLParseNameValue(*line, &name);
    if (name && value && !EQUAL(name, "AREA_OR_POINT")) extras.properties[name] = value;
    CPLFree(name);
  }
  return extras;
}

// Some files serve more than one raster: the description of a scene lies beside all its bands, and a
// shapefile of the same name has its system in the same ".prj".
bool isOwnFile(const std::filesystem::path& raster, const std::filesystem::path& file) {
  const std::string name = file.filename().string();
  if (name.starts_with(raster.filename().string())) return true;
  if (!name.starts_with(raster.stem().string() + ".")) return false;
  std::error_code ignored;
  return file.extension() != ".prj" ||
         !std::filesystem::exists(std::filesystem::path(file).replace_extension(".shp"), ignored);
}

// An MRF file has its cells beside it, in a file for each way of packing them, which nobody lists.
constexpr const char* kMrfParts[] = {".idx", ".ppg", ".pjg", ".pjp", ".til", ".pzp", ".pzs", ".ptf", ".lrc"};

class File final : public RasterFile, public DatasetSource {
 public:
  explicit File(const std::wstring& path) : path_(path), file_(openDataset(path, false)) {
    layout_ = layoutOf(file_.get());
    extras_ = extrasOf(file_.get());
    double place[6];
    if (placeOf(file_.get(), place) && (place[2] != 0 || place[4] != 0 || place[5] > 0)) {
      turnNorth(place);
    } else if (hasSeveralNoData(file_.get())) {
      const View raw{std::make_shared<MissingCells>(layout_), {}, layout_};
      layout_.type = roomierType(layout_.type);
      layout_.noData = rangeOf(layout_.type)->smallest;
      shown_ = wholeCells({raw.source, {}, layout_}, file_.get());
    } else if (isSignedByte(GDALGetRasterBand(file_.get(), 1))) {
      const auto bytes = std::make_shared<SignedBytes>(file_.get(), layout_);
      layout_ = bytes->layout();
      shown_ = datasetOf(bytes);
    }
  }

  GDALDatasetH dataset() const override { return shown_ ? shown_.get() : file_.get(); }
  const Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const Window& window, void* cells) override {
    readCells(dataset(), band, window, layout_.type, cells);
  }

  const std::wstring& path() const override { return path_; }
  const Extras& extras() const override { return extras_; }
  std::optional<BandStatistics> statistics(std::int32_t band) const override {
    const Errors quiet;
    BandStatistics found;
    const GDALRasterBandH own = GDALGetRasterBand(file_.get(), band + 1);
    if (!own || GDALGetRasterStatistics(own, FALSE, FALSE, &found.minimum, &found.maximum, &found.mean,
                                        &found.deviation) != CE_None)
      return std::nullopt;
    return found;
  }
  bool hasMask() const override { return raster::hasMask(file_.get()); }
  std::int32_t pyramidLevels() const override {
    return GDALGetOverviewCount(GDALGetRasterBand(file_.get(), 1));
  }
  std::wstring compression() const override {
    const char* const text = GDALGetMetadataItem(file_.get(), "COMPRESSION", "IMAGE_STRUCTURE");
    return text ? fromUtf8(text) : L"";
  }
  std::int32_t tileWidth() const override { return tile().first; }
  std::int32_t tileHeight() const override { return tile().second; }
  std::vector<std::wstring> files() const override {
    std::vector<std::wstring> names = {path_};
    char** const list = GDALGetFileList(file_.get());
    for (char** name = list; name && *name; ++name) {
      const std::wstring one = fromUtf8(*name);
      if (std::ranges::find(names, one) == names.end() && isOwnFile(fileName(path_), *name))
        names.push_back(one);
    }
    CSLDestroy(list);
    for (const char* const ending : kMrfParts) {
      std::filesystem::path part(fileName(path_));
      if (part.extension() == ".mrf" && std::filesystem::exists(part.replace_extension(ending)))
        names.push_back(fromUtf8(part.string()));
    }
    return names;
  }

 private:
  // Rows that begin in the south are the same cells in another order; a rotated raster lies in a larger one.
  void turnNorth(const double (&place)[6]) {
    CellGrid& grid = layout_.grid;
    if (place[2] == 0 && place[4] == 0 && place[1] > 0) {
      grid = {place[0], place[3] + grid.rows * place[5], place[1], place[5], grid.columns, grid.rows};
    } else {
      const Dataset turned(
          GDALAutoCreateWarpedVRT(file_.get(), nullptr, nullptr, GRA_NearestNeighbour, 0.125, nullptr));
      if (!turned) throw Failure{E_FAIL, L"'" + path_ + L"' cannot be turned to the north."};
      grid = layoutOf(turned.get()).grid;
      if (!layout_.noData && !extras_.hasAlpha) layout_.noData = unusedValue(file_.get(), layout_.type);
    }
    shown_ = computedCells({std::make_shared<MissingCells>(layout_), {}, layout_}, file_.get());
  }
  std::pair<int, int> tile() const {
    std::pair<int, int> size;
    GDALGetBlockSize(GDALGetRasterBand(file_.get(), 1), &size.first, &size.second);
    return size;
  }

  std::wstring path_;
  Dataset file_;
  std::shared_ptr<void> shown_;  // null when the file is shown as it is
  Layout layout_;
  Extras extras_;
};

}  // namespace

void CloseDataset::operator()(DatasetHandle dataset) const { GDALClose(dataset); }

std::int32_t dataTypeOf(rstPixelType type) {
  const auto found = std::ranges::find(kKinds, type, &CellKind::type);
  return found == std::end(kKinds) ? GDT_Byte : found->data;  // cells of few bits are bytes in memory
}

Dataset openDataset(const std::wstring& path, bool update) {
  const RasterFormat* const format = rasterFormatOfFile(path);
  char** drivers = nullptr;
  if (format && format->driver) drivers = CSLAddString(drivers, format->driver);
  if (format && *format->readers) drivers = CSLAddString(drivers, format->readers);
  // A raster whose name has an extension of no format is stored like one without extension.
  if (CSLFindString(drivers, "GTiff") < 0) drivers = CSLAddString(drivers, "GTiff");
  const std::unique_ptr<char*, void (*)(char**)> owner(drivers, CSLDestroy);
  if (CSLFindString(drivers, "MRF") >= 0) refuseForeignCells(path);

  const Errors errors;
  const unsigned access = update ? GDAL_OF_UPDATE : GDAL_OF_READONLY;
  // Otherwise the cells that a cut file lacks are zeros.
  CPLSetThreadLocalConfigOption("RAW_CHECK_FILE_SIZE", "YES");
  Dataset dataset(GDALOpenEx(fileName(path).c_str(), GDAL_OF_RASTER | access | GDAL_OF_VERBOSE_ERROR, drivers,
                             nullptr, nullptr));
  CPLSetThreadLocalConfigOption("RAW_CHECK_FILE_SIZE", nullptr);
  if (!dataset || GDALGetRasterCount(dataset.get()) == 0) errors.fail(L"'" + path + L"' is no raster");
  return dataset;
}

std::shared_ptr<RasterFile> openFile(const std::wstring& path) { return std::make_shared<File>(path); }

void readCells(GDALDatasetH dataset, std::int32_t band, const Window& window, rstPixelType type,
               void* cells) {
  const Errors errors;
  const GDALRasterBandH own = GDALGetRasterBand(dataset, band + 1);
  if (!own) throw Failure{E_INVALIDARG, L"There is no band " + std::to_wstring(band + 1) + L"."};
  if (GDALRasterIO(own, GF_Read, window.column, window.row, window.columns, window.rows, cells,
                   window.columns, window.rows, static_cast<GDALDataType>(dataTypeOf(type)), 0, 0) != CE_None)
    errors.fail(L"The cells cannot be read");
}

void putLayout(GDALDatasetH dataset, const Layout& layout) {
  double place[] = {layout.grid.xMin, layout.grid.cellX, 0, layout.grid.yMax, 0, -layout.grid.cellY};
  GDALSetGeoTransform(dataset, place);
  if (layout.system) GDALSetProjection(dataset, layout.system->wkt2().c_str());
  for (int band = 1; layout.noData && band <= GDALGetRasterCount(dataset); ++band) {
    GDALSetRasterNoDataValue(GDALGetRasterBand(dataset, band), *layout.noData);
  }
}

bool hasMask(GDALDatasetH dataset) {
  return GDALGetMaskFlags(GDALGetRasterBand(dataset, 1)) == GMF_PER_DATASET;
}

// Colours of values that a TIFF cannot have colours for are left out.
static bool holdsColors(GDALDatasetH dataset) {
  const GDALDataType type = GDALGetRasterDataType(GDALGetRasterBand(dataset, 1));
  const GDALDriverH driver = GDALGetDatasetDriver(dataset);
  return type == GDT_Byte || type == GDT_UInt16 || !driver || !EQUAL(GDALGetDriverShortName(driver), "GTiff");
}

void putExtras(GDALDatasetH dataset, const Extras& extras) {
  const std::size_t bands = static_cast<std::size_t>(GDALGetRasterCount(dataset));
  for (std::size_t index = 0; index < std::min(bands, extras.bands.size()); ++index) {
    const BandMeaning& meaning = extras.bands[index];
    const GDALRasterBandH band = GDALGetRasterBand(dataset, static_cast<int>(index) + 1);
    if (!meaning.name.empty()) GDALSetDescription(band, meaning.name.c_str());
    if (meaning.scale != 1) GDALSetRasterScale(band, meaning.scale);
    if (meaning.offset != 0) GDALSetRasterOffset(band, meaning.offset);
    if (!meaning.unit.empty()) GDALSetRasterUnitType(band, meaning.unit.c_str());
  }
  if (!extras.colors.empty() && holdsColors(dataset)) {
    const GDALColorTableH table = GDALCreateColorTable(GPI_RGB);
    for (std::size_t value = 0; value < extras.colors.size(); ++value) {
      const auto part = [&](int shift) { return static_cast<short>(extras.colors[value] >> shift & 0xFF); };
      const GDALColorEntry color{part(0), part(8), part(16), part(24)};
      GDALSetColorEntry(table, static_cast<int>(value), &color);
    }
    const GDALRasterBandH band = GDALGetRasterBand(dataset, 1);
    GDALSetRasterColorTable(band, table);
    GDALSetRasterColorInterpretation(band, GCI_PaletteIndex);
    GDALDestroyColorTable(table);
  }
  for (const auto& [name, value] : extras.properties) {
    GDALSetMetadataItem(dataset, name.c_str(), value.c_str(), nullptr);
  }
}

}  // namespace qiro::raster
