// Raster files: opened with the drivers of their format and no others, and shown on a grid that faces north.
#include <cpl_string.h>
#include <gdalwarper.h>
#include <ogr_srs_api.h>

#include <algorithm>
#include <cmath>

#include "platform/os/files.h"
#include "platform/raster/gdal/datasets.h"
#include "platform/raster/gdal/description.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/ownparts.h"
#include "platform/raster/gdal/views.h"

namespace qiro::raster {
namespace {

struct CellKind {
  rstPixelType type;
  GDALDataType data;
};
// Searched in both directions, and the first match wins: a GDT_Int64 band is read as PixelF64,
// while PixelF64 asks for GDT_Float64, since that row stands before those of 64-bit whole numbers.
// Moving rows changes the type that cells have in memory.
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

rstPixelType typeOf(GDALRasterBandH band) {
  const GDALDataType data = GDALGetRasterDataType(band);
  const char* const bits = GDALGetMetadataItem(band, "NBITS", "IMAGE_STRUCTURE");
  // Few bits count only for bytes. Another NBITS, such as 12 in a GDT_UInt16 band, falls through
  // to the table and gets the full type.
  if (data == GDT_Byte && bits) {
    if (EQUAL(bits, "1")) return PixelU1;
    if (EQUAL(bits, "2")) return PixelU2;
    if (EQUAL(bits, "4")) return PixelU4;
  }
  const auto found = std::ranges::find(kKinds, data, &CellKind::data);
  return found == std::end(kKinds) ? PixelUnknown : found->type;
}

// False for a picture without a place on earth, and for one that lies by control points.
bool readTransform(GDALDatasetH dataset, double (&place)[6]) {
  const double none[] = {0, 1, 0, 0, 0, 1};
  // Success alone is not enough: the numbers may still be 0, 1, 0, 0, 0, 1, which GDAL uses for no
  // transform at all.
  return GDALGetGeoTransform(dataset, place) == CE_None &&
         !std::equal(std::begin(place), std::end(place), none);
}

// As the cells have it: -99999.9 is another number among those of 32 bits.
std::optional<double> noDataOf(GDALRasterBandH band) {
  int has = FALSE;
  const double value = GDALGetRasterNoDataValue(band, &has);
  if (!has) return std::nullopt;
  // Among 32-bit cells -99999.9 is -99999.8984375; without the cast no cell would equal the number
  // for missing ones.
  return GDALGetRasterDataType(band) == GDT_Float32 ? static_cast<float>(value) : value;
}

// ENVI files without a coordinate system are read as if "Arbitrary" was one.
bool isNoSystem(GDALDatasetH dataset, OGRSpatialReferenceH system) {
  return isReadBy(dataset, "ENVI") && OSRIsLocal(system) && EQUAL(OSRGetName(system), "Arbitrary");
}

// Type and missing number are those of band 1. A place of {500000, 30, 0, 4600000, 0, -30} gives
// xMin 500000, yMax 4600000 and cells of 30 by 30. Rows that begin in the south give a negative
// cellY here, which `turnNorth` puts right later.
Layout layoutOf(GDALDatasetH dataset) {
  Layout layout;
  const int columns = GDALGetRasterXSize(dataset), rows = GDALGetRasterYSize(dataset);
  double place[6];
  // A picture without a place lies with its lower left corner at 0, 0.
  layout.grid = readTransform(dataset, place)
                    ? CellGrid{place[0], place[3], place[1], -place[5], columns, rows}
                    : CellGrid{0, static_cast<double>(rows), 1, 1, columns, rows};
  layout.bands = GDALGetRasterCount(dataset);
  const GDALRasterBandH band = GDALGetRasterBand(dataset, 1);
  layout.type = typeOf(band);
  layout.noData = noDataOf(band);
  OGRSpatialReferenceH system = GDALGetSpatialRef(dataset);
  if (!system && hasPlace(dataset)) system = GDALGetGCPSpatialRef(dataset);
  if (system && !isNoSystem(dataset, system)) {
    const char* const options[] = {"FORMAT=WKT2_2018", nullptr};
    char* text = nullptr;
    if (OSRExportToWktEx(system, &text, options) == OGRERR_NONE)
      layout.system = CoordinateSystem::fromText(text);
    // GDAL allocates the text, so it is freed whether or not the export worked; null is allowed.
    CPLFree(text);
  }
  return layout;
}

// A value that no cell has; looks at all of them when they are whole numbers.
std::optional<double> unusedValue(GDALDatasetH dataset, rstPixelType type) {
  // Other types are not searched: the smallest number of their range is taken, and a type without
  // a range gives nothing.
  if (!isInteger(type)) return rangeOf(type) ? std::optional(rangeOf(type)->smallest) : std::nullopt;
  double smallest = HUGE_VAL, largest = -HUGE_VAL;
  for (int number = 1; number <= GDALGetRasterCount(dataset); ++number) {
    double range[2] = {HUGE_VAL, -HUGE_VAL};
    // FALSE asks for exact extremes. Estimates from a sample could miss a cell that has the very
    // value chosen below.
    GDALComputeRasterMinMax(GDALGetRasterBand(dataset, number), FALSE, range);
    smallest = std::min(smallest, range[0]), largest = std::max(largest, range[1]);
  }
  return freeValue(type, smallest, largest);
}

// Signed bytes are read as if they had no sign. What a mask hides gets a number that no byte has.
class SignedBytes final : public CellSource {
 public:
  SignedBytes(GDALDatasetH dataset, Layout layout)
      : dataset_(dataset), layout_(std::move(layout)), hasMask_(raster::hasMask(dataset)) {
    // 16 bits hold -128 to 127 and leave room for a number outside them, which hidden cells get.
    layout_.type = PixelS16;
    if (hasMask_) layout_.noData = rangeOf(PixelS16)->smallest;
  }
  const Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const Window& window, void* cells) override {
    auto* const numbers = static_cast<std::int16_t*>(cells);
    // Bytes arrive as 0 to 255 and are cast back to their sign: 200 becomes -56. Hiding has to
    // come after that, as the cast to 8 bits would destroy the number for hidden cells.
    readCells(dataset_, band, window, PixelS16, cells);
    std::transform(numbers, numbers + window.cells(), numbers,
                   [](std::int16_t value) { return static_cast<std::int8_t>(value); });
    if (hasMask_) hide(window, numbers);
  }

 private:
  // The mask of band 1 serves whichever band was read, because `hasMask` accepts only one that the
  // whole dataset shares. The number may be dereferenced since the constructor sets it whenever
  // there is a mask.
  void hide(const Window& window, std::int16_t* numbers) {
    const Errors errors;
    std::vector<std::uint8_t> mask(window.cells());
    if (GDALRasterIO(GDALGetMaskBand(GDALGetRasterBand(dataset_, 1)), GF_Read, window.column, window.row,
                     window.columns, window.rows, mask.data(), window.columns, window.rows, GDT_Byte, 0,
                     0) != CE_None)
      errors.fail(L"The mask cannot be read");
    for (std::size_t cell = 0; cell < mask.size(); ++cell) {
      if (mask[cell] == 0) numbers[cell] = static_cast<std::int16_t>(*layout_.noData);
    }
  }

  // Borrowed, not owned: it has to stay open as long as this object is read.
  GDALDatasetH dataset_;
  Layout layout_;
  bool hasMask_;
};

bool namesValues(GDALRasterAttributeTableH table) {
  // The column is -1 when the table has none for names, and then the loop does not start. Rows
  // with empty names do not count.
  const int names = GDALRATGetColOfUsage(table, GFU_Name), rows = GDALRATGetRowCount(table);
  for (int row = 0; names >= 0 && row < rows; ++row)
    if (*GDALRATGetValueAsString(table, row, names)) return true;
  return false;
}

// One that only counts the cells says nothing of their values. Some formats call every table one of measured values, also
// those that give them names.
bool hasTableOfValues(GDALRasterBandH band) {
  const GDALRasterAttributeTableH table = GDALGetDefaultRAT(band);
  if (!table || GDALRATGetRowCount(table) == 0) return false;
  const bool isWhole = !GDALDataTypeIsFloating(GDALGetRasterDataType(band));
  return GDALRATGetTableType(table) == GRTT_THEMATIC || (isWhole && namesValues(table));
}

Extras extrasOf(GDALDatasetH dataset) {
  Extras extras;
  for (int number = 1; number <= GDALGetRasterCount(dataset); ++number) {
    const GDALRasterBandH band = GDALGetRasterBand(dataset, number);
    const char* const unit = GDALGetRasterUnitType(band);
    extras.bands.push_back({GDALGetDescription(band), GDALGetRasterColorInterpretation(band),
                            GDALGetRasterScale(band, nullptr), GDALGetRasterOffset(band, nullptr),
                            unit ? unit : ""});
    // The list ends with a null pointer; the position of a name in it is the cell value it stands
    // for.
    for (char** name = GDALGetRasterCategoryNames(band); name && *name; ++name)
      extras.bands.back().categories.emplace_back(*name);
  }
  // Only the last band is asked: opacity in another position does not count as alpha here.
  extras.hasAlpha = !extras.bands.empty() && extras.bands.back().color == kOpacity;
  extras.hasTable = hasTableOfValues(GDALGetRasterBand(dataset, 1));
  if (const GDALColorTableH table = GDALGetRasterColorTable(GDALGetRasterBand(dataset, 1))) {
    for (int value = 0; value < GDALGetColorEntryCount(table); ++value) {
      GDALColorEntry color{};
      GDALGetColorEntryAsRGB(table, value, &color);
      // Four levels go into one number, the first in the lowest byte: 255, 128, 0, 255 becomes
      // 0xFF0080FF. `putExtras` takes it apart in the same order.
      const auto part = [](short level, int shift) {
        return static_cast<std::uint32_t>(level & 0xFF) << shift;
      };
      extras.colors.push_back(part(color.c1, 0) | part(color.c2, 8) | part(color.c3, 16) |
                              part(color.c4, 24));
    }
  }
  for (char** line = GDALGetMetadata(dataset, nullptr); line && *line; ++line) {
    char* name = nullptr;
    // The name is a new allocation that has to be freed, while the value points into the line
    // itself and must be copied before the list goes.
    const char* const value = CPLParseNameValue(*line, &name);
    if (name && value && !EQUAL(name, "AREA_OR_POINT")) extras.properties[name] = value;
    CPLFree(name);
  }
  return extras;
}

// `file_` stays as it was opened, and `shown_` is the dataset that callers read when its cells
// must be changed first. `layout_` describes what is shown, not what is stored. The constructor
// settles types, missing numbers and the grid; turning the cells waits for `complete`, which
// `dataset`, `layout` and `read` start when needed.
class File final : public RasterFile, public DatasetSource {
 public:
  explicit File(const std::wstring& path) : path_(path), file_(openDataset(path, false)) {
    layout_ = layoutOf(file_.get());
    extras_ = extrasOf(file_.get());
    // Each step wraps what the one before left in `shown_`, so the order counts: first the cells
    // get a type and one missing number for all bands, then the mask is worked in, and last the
    // grid is turned.
    if (isSignedByte(GDALGetRasterBand(file_.get(), 1))) {
      const auto bytes = std::make_shared<SignedBytes>(file_.get(), layout_);
      layout_ = bytes->layout();
      show(datasetOf(bytes));
    } else if (hasSeveralNoData(file_.get())) {
      // One layout has one missing number. If band 1 uses 0 and band 2 uses 255, neither serves
      // both, so the smallest number of a roomier type replaces them.
      layout_.type = roomierType(layout_.type);
      layout_.noData = rangeOf(layout_.type)->smallest;
      show(fileAsShown());
    }
    if (layout_.noData && raster::hasMask(fileAsShown().get())) {
      dropNoDataBeyondType();
      // Shown anew even when the number was dropped, so that the dataset agrees with the layout
      // that no longer has one.
      show(layout_.noData ? withoutHidden(fileAsShown(), layout_) : fileAsShown());
    }
    if (!hasPlace(file_.get())) return;
    double place[6];
    const bool hasCorner = readTransform(file_.get(), place);
    // Already faces north: columns run east, rows run south and nothing is rotated. The file then
    // needs no further dataset for its order.
    if (hasCorner && place[1] > 0 && place[2] == 0 && place[4] == 0 && place[5] < 0) return;
    turnNorth(hasCorner ? place : nullptr);
  }

  // The first call may read all cells, and it can change `layout_` and `shown_` although it is
  // const. A pointer from before completion is not the one to read from afterwards.
  GDALDatasetH dataset() const override {
    if (!isComplete_) complete();
    return shown_ ? shown_.get() : file_.get();
  }
  GDALDatasetH stored() const override { return file_.get(); }
  GDALDatasetH unturned() const override { return unturned_.get(); }
  // Cheap, as it completes nothing. The grid is final already, but type and missing number may
  // still change in `complete`.
  const Layout& outline() const override { return layout_; }
  const Layout& layout() const override {
    if (!isComplete_) complete();
    return layout_;
  }
  void read(std::int32_t band, const Window& window, void* cells) override {
    readCells(dataset(), band, window, layout().type, cells);
  }

  const std::wstring& path() const override { return path_; }
  const Extras& extras() const override { return extras_; }
  // Gives only figures that are stored with the file: the two FALSE refuse estimates and forbid
  // computing them, so no cells are read. They belong to the stored cells, not to those shown.
  // `quiet` keeps GDAL's messages from any outer handler.
  std::optional<BandStatistics> statistics(std::int32_t band) const override {
    const Errors quiet;
    BandStatistics found;
    const GDALRasterBandH own = GDALGetRasterBand(file_.get(), band + 1);
    if (!own || GDALGetRasterStatistics(own, FALSE, FALSE, &found.minimum, &found.maximum, &found.mean,
                                        &found.deviation) != CE_None)
      return std::nullopt;
    return found;
  }
  StoredForm form() const override {
    const GDALRasterBandH band = GDALGetRasterBand(file_.get(), 1);
    const GDALDataType type = GDALGetRasterDataType(band);
    double place[6];
    // One with control points has no direction to lose.
    const bool hasCorner = readTransform(file_.get(), place);
    return {isSignedByte(band), type == GDT_Int64 || type == GDT_UInt64, unturned_ && hasCorner};
  }
  // Answers false while cells are still to be turned, rather than start that work for a mere
  // question.
  bool hasMask() const override { return isComplete_ && raster::hasMask(dataset()); }
  std::int32_t pyramidLevels() const override {
    return GDALGetOverviewCount(GDALGetRasterBand(file_.get(), 1));
  }
  std::wstring compression() const override {
    const char* const text = GDALGetMetadataItem(file_.get(), "COMPRESSION", "IMAGE_STRUCTURE");
    return text ? fromUtf8(text) : L"";
  }
  std::int32_t tileWidth() const override { return tile().first; }
  std::int32_t tileHeight() const override { return tile().second; }
  // Drivers know the whole path, and callers compare with theirs.
  std::vector<std::wstring> files() const override {
    std::vector<std::wstring> files = ownPartsOf(file_.get());
    // With `path_` "maps\x.tif" and a whole name "C:\data\maps\x.tif", "C:\data\" is cut off and
    // "C:\data\maps\x.tfw" becomes "maps\x.tfw". If the driver spells the path otherwise, the
    // names stay whole. The list must not be empty.
    const std::wstring whole = files.front();
    if (!whole.ends_with(path_)) return files;
    const std::wstring ahead = whole.substr(0, whole.size() - path_.size());
    for (std::wstring& file : files)
      if (file.starts_with(ahead)) file.erase(0, ahead.size());
    return files;
  }

 private:
  // From now on the cells are those of another dataset, as the layout says.
  void show(std::shared_ptr<void> source) {
    const View all{std::make_shared<MissingCells>(layout_), {}, layout_};
    // Built while `source` still holds its pointer; the next line moves it away.
    Dataset shown = wholeCellsLike(file_.get(), all, source.get());
    shown_ = above(std::move(source), std::move(shown));
  }

  // Rows that begin in the south, or in the east, are the same cells in another order; a rotated raster lies
  // in a larger one, and so does one whose place only control points tell: it has no corner.
  void turnNorth(const double* place) {
    CellGrid& grid = layout_.grid;
    const bool isRotated = !place || place[2] != 0 || place[4] != 0;
    if (isRotated) {
      // This warped dataset lends only its grid and is then closed; the cells are turned in
      // `complete`. Nearest neighbour takes cell values as they are and mixes none.
      const Errors errors;
      const Dataset turned(
          GDALAutoCreateWarpedVRT(dataset(), nullptr, nullptr, GRA_NearestNeighbour, 0.125, nullptr));
      // `flatten` calls this method again with a place, so it cannot come back here a second time.
      // When it succeeds, the inner call has done everything below.
      if (!turned && !place && flatten()) return;
      if (!turned) errors.fail(L"'" + path_ + L"' cannot be turned to the north");
      grid = layoutOf(turned.get()).grid;
    } else {
      // The corner may lie at either end. From x 100 with 40 columns of -2 the raster reaches 20,
      // so xMin is 20; from y 0 with 50 rows of 1 it reaches 50, so yMax is 50.
      grid.xMin = std::min(place[0], place[0] + grid.columns * place[1]);
      grid.yMax = std::max(place[3], place[3] + grid.rows * place[5]);
      grid.cellX = std::abs(place[1]), grid.cellY = std::abs(place[5]);
    }
    dropNoDataBeyondType();
    // Taken now, because `complete` replaces `shown_` with the turned cells.
    if (isRotated) unturned_ = fileAsShown();
    // Turning leaves empty corners and a mask leaves hidden cells, and both need a number unless
    // an alpha band can tell them. Rows or columns in reverse order alone leave no gaps. The
    // number must have been checked against the type before this.
    lacksNoData_ = !layout_.noData && !extras_.hasAlpha && (isRotated || hasMask());
    // Last, because `dataset` and `hasMask` are used above: with false, the first would start
    // `complete` too early and the second would deny the mask.
    isComplete_ = false;
  }
  // Two control points, or six on two lines, tell no curve, but a plane.
  bool flatten() {
    double place[6];
    // TRUE accepts a plane that meets the points only approximately.
    if (!GDALGCPsToGeoTransform(GDALGetGCPCount(file_.get()), GDALGetGCPs(file_.get()), place, TRUE))
      return false;
    show(fileAsShown());
    // Set on the new dataset that `show` has just made, so that `file_` keeps its control points
    // and `form` still finds no corner there.
    GDALSetGeoTransform(shown_.get(), place);
    turnNorth(place);
    return true;
  }
  // Turned and hidden cells are written anew: for a number that they cannot have they would get the nearest one, which
  // some have.
  void dropNoDataBeyondType() {
    // For unsigned bytes -9999 is dropped and 255 stays. The range test is negated as a whole so
    // that NaN, which fails each comparison, is dropped too. Floating types keep their number.
    if (const auto range = rangeOf(layout_.type);
        range && isInteger(layout_.type) && layout_.noData &&
        !(*layout_.noData >= range->smallest && *layout_.noData <= range->largest))
      layout_.noData.reset();
  }
  // The empty deleter lends `file_` without giving it away; its own handle still closes it.
  std::shared_ptr<void> fileAsShown() const {
    return shown_ ? shown_ : std::shared_ptr<void>(file_.get(), [](void*) {});
  }
  // A number for missing cells is looked for among all others, which takes as long as reading them: so this waits
  // until somebody asks for cells.
  void complete() const {
    // Works on a copy: `forWarper` needs the layout of the cells as they are now, while the new
    // dataset gets the one with room for missing cells. Members change only after both are built,
    // so after a failure the next call begins again.
    Layout whole = layout_;
    if (lacksNoData_) makeRoomForMissing(whole, fileAsShown().get());
    const std::shared_ptr<void> source = forWarper(fileAsShown(), layout_);
    shown_ = above(source, computedCells({std::make_shared<MissingCells>(whole), {}, whole}, source.get()));
    layout_ = whole;
    isComplete_ = true;
  }
  static void makeRoomForMissing(Layout& layout, GDALDatasetH source) {
    layout.noData = unusedValue(source, layout.type);
    // When the type has no number to spare, the cells move to a roomier one, whose smallest number
    // the old cells cannot have.
    if (layout.noData) return;
    layout.type = roomierType(layout.type);
    layout.noData = rangeOf(layout.type)->smallest;
  }
  std::pair<int, int> tile() const {
    std::pair<int, int> size;
    GDALGetBlockSize(GDALGetRasterBand(file_.get(), 1), &size.first, &size.second);
    return size;
  }

  std::wstring path_;
  // Declared before the datasets that may read from it: members are destroyed in reverse order, so
  // this one is closed after them.
  Dataset file_;
  mutable std::shared_ptr<void> shown_;  // null when the file is shown as it is
  std::shared_ptr<void> unturned_;       // null when it is not rotated
  mutable Layout layout_;
  mutable bool isComplete_ = true;  // else cells in another order are still to be shown
  bool lacksNoData_ = false;        // and there is no number for missing ones
  Extras extras_;
};

}  // namespace

bool isSignedByte(GDALRasterBandH band) {
  const char* const kind = GDALGetMetadataItem(band, "PIXELTYPE", "IMAGE_STRUCTURE");
  return GDALGetRasterDataType(band) == GDT_Byte && kind && EQUAL(kind, "SIGNEDBYTE");
}

// A 32-bit float holds whole numbers without gaps only up to 16777216; 16777217 would be rounded.
// So whole numbers of 32 bits or more need doubles as well.
bool needsDoubles(GDALRasterBandH band) {
  const GDALDataType type = GDALGetRasterDataType(band);
  return type == GDT_Float64 || (GDALGetDataTypeSizeBits(type) >= 32 && GDALDataTypeIsInteger(type));
}

void CloseDataset::operator()(DatasetHandle dataset) const { GDALClose(dataset); }

std::int32_t dataTypeOf(rstPixelType type) {
  const auto found = std::ranges::find(kKinds, type, &CellKind::type);
  return found == std::end(kKinds) ? GDT_Byte : found->data;  // cells of few bits are bytes in memory
}

std::shared_ptr<RasterFile> openFile(const std::wstring& path) { return std::make_shared<File>(path); }

// Bands count from 0 here and from 1 in GDAL. `cells` must have room for the whole window in the
// type that `dataTypeOf` gives, row after row without gaps; GDAL converts stored cells of another
// type.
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
  // The reverse of `layoutOf`: yMax is the upper edge, and the height of a cell turns negative
  // because rows run south.
  double place[] = {layout.grid.xMin, layout.grid.cellX, 0, layout.grid.yMax, 0, -layout.grid.cellY};
  GDALSetGeoTransform(dataset, place);
  if (layout.system) GDALSetProjection(dataset, layout.system->whole().c_str());
  for (int band = 1; layout.noData && band <= GDALGetRasterCount(dataset); ++band) {
    GDALSetRasterNoDataValue(GDALGetRasterBand(dataset, band), *layout.noData);
  }
}

bool hasSeveralNoData(GDALDatasetH dataset) {
  const auto first = noDataOf(GDALGetRasterBand(dataset, 1));
  for (int number = 2; number <= GDALGetRasterCount(dataset); ++number) {
    const auto other = noDataOf(GDALGetRasterBand(dataset, number));
    // A number in one band and none in another count as different. NaN is unequal to itself, so
    // two bands that both use NaN need the extra test to count as alike.
    if (other != first && !(other && first && std::isnan(*other) && std::isnan(*first))) return true;
  }
  return false;
}

bool hasMask(GDALDatasetH dataset) {
  // Compared as a whole, not bit by bit: a mask from an alpha band has a further flag set and is
  // not meant, nor is one that comes from a missing number.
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
  // The dataset may have fewer bands than the extras describe, or more; only those in both are
  // filled.
  for (std::size_t index = 0; index < std::min(bands, extras.bands.size()); ++index) {
    const BandMeaning& meaning = extras.bands[index];
    const GDALRasterBandH band = GDALGetRasterBand(dataset, static_cast<int>(index) + 1);
    // A colour is one of all bands together.
    if (meaning.color >= kRed && extras.bands.size() == bands)
      GDALSetRasterColorInterpretation(band, static_cast<GDALColorInterp>(meaning.color));
    if (!meaning.name.empty()) GDALSetDescription(band, meaning.name.c_str());
    // 1 and 0 are what GDAL assumes when nothing is stored, so they are not written.
    if (meaning.scale != 1) GDALSetRasterScale(band, meaning.scale);
    if (meaning.offset != 0) GDALSetRasterOffset(band, meaning.offset);
    if (!meaning.unit.empty()) GDALSetRasterUnitType(band, meaning.unit.c_str());
    if (meaning.categories.empty()) continue;
    CPLStringList categories;
    for (const std::string& name : meaning.categories) categories.AddString(name.c_str());
    GDALSetRasterCategoryNames(band, categories.List());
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
    // Comes after the loop over the bands, so it overrides the colour that band 1 may have got
    // there.
    GDALSetRasterColorInterpretation(band, GCI_PaletteIndex);
    // The band keeps a copy, and the table remains ours to free.
    GDALDestroyColorTable(table);
  }
  for (const auto& [name, value] : extras.properties) {
    GDALSetMetadataItem(dataset, name.c_str(), value.c_str(), nullptr);
  }
}

}  // namespace qiro::raster
