#include "platform/raster/gdal/views.h"

#include <cpl_string.h>
#include <gdal_utils.h>
#include <gdal_vrt.h>
#include <vrtdataset.h>

#include <algorithm>
#include <cmath>

#include "platform/com/caller.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/os/workingthread.h"
#include "platform/raster/gdal/description.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/setting.h"
#include "platform/raster/onmap.h"

namespace qiro::raster {
namespace {

constexpr double kOnEdge = 1e-6;  // of a cell

std::string numberText(double value) { return CPLSPrintf("%.17g", value); }

std::vector<std::int32_t> bandsOf(const View& view) {
  std::vector<std::int32_t> bands = view.bands;
  for (std::int32_t band = 0; view.bands.empty() && band < view.layout.bands; ++band) bands.push_back(band);
  return bands;
}

// A run of cells on one axis, in the source and in the view.
struct Run {
  int from = 0, to = 0, count = 0;
};
Run common(double offset, int sourceCount, int viewCount) {
  const int shift = static_cast<int>(std::lround(std::clamp(offset, -2e9, 2e9)));
  Run run{std::max(shift, 0), std::max(-shift, 0), 0};
  run.count = std::min(sourceCount - run.from, viewCount - run.to);
  return run;
}

bool holds(rstPixelType type, double value) {
  VARIANT number;
  number.vt = VT_R8, number.dblVal = value;
  return ChangeType(&number, type) == 0;
}

bool same(double a, double b) { return a == b || (std::isnan(a) && std::isnan(b)); }

// One band with another number for its missing cells, which are told from the others as they are stored.
class ToldCells final : public CellSource {
 public:
  ToldCells(GDALRasterBandH band, double missing, double noData) : band_(band), missing_(missing) {
    const int columns = GDALGetRasterBandXSize(band), rows = GDALGetRasterBandYSize(band);
    layout_ = {{0, 1.0 * rows, 1, 1, columns, rows}, nullptr, PixelF64, 1, noData};
  }
  const Layout& layout() const override { return layout_; }
  void read(std::int32_t, const Window& window, void* cells) override {
    const std::span numbers(static_cast<double*>(cells), window.cells());
    const Errors errors;
    if (GDALRasterIO(band_, GF_Read, window.column, window.row, window.columns, window.rows, cells,
                     window.columns, window.rows, GDT_Float64, 0, 0) != CE_None)
      errors.fail(L"The cells cannot be read");
    for (double& number : numbers) {
      if (same(number, missing_)) number = *layout_.noData;
    }
  }

 private:
  GDALRasterBandH band_;
  double missing_;
  Layout layout_;
};

// The cells of one band, where missing ones may have to be told from others to get their new value. Numbers that
// those of 32 bits cannot hold are told apart before: in 32 bits they are infinite, or equal to their neighbours.
void showBand(GDALRasterBandH target, GDALRasterBandH source, const Run& x, const Run& y,
              const Layout& wanted) {
  int has = FALSE;
  const double missing = GDALGetRasterNoDataValue(source, &has);
  const bool renamed =
      has && wanted.noData && (!same(missing, *wanted.noData) || !holds(wanted.type, missing));
  if (renamed && needsDoubles(source)) {
    Dataset told = computed(std::make_shared<ToldCells>(source, missing, *wanted.noData));
    VRTAddSimpleSource(target, GDALGetRasterBand(told.get(), 1), x.from, y.from, x.count, y.count, x.to, y.to,
                       x.count, y.count, "near", VRT_NODATA_UNSET);
    GDALReleaseDataset(told.release());  // the target holds it
  } else if (renamed) {
    VRTAddComplexSource(target, source, x.from, y.from, x.count, y.count, x.to, y.to, x.count, y.count, 0, 1,
                        missing);
  } else {
    VRTAddSimpleSource(target, source, x.from, y.from, x.count, y.count, x.to, y.to, x.count, y.count, "near",
                       VRT_NODATA_UNSET);
  }
}

void showMask(GDALDatasetH target, GDALDatasetH source, const Run& x, const Run& y) {
  VRTAddSimpleSource(GDALGetMaskBand(GDALGetRasterBand(target, 1)),
                     GDALGetMaskBand(GDALGetRasterBand(source, 1)), x.from, y.from, x.count, y.count, x.to,
                     y.to, x.count, y.count, "near", VRT_NODATA_UNSET);
}

// They lie nowhere yet.
Dataset cellsWithoutPlace(const View& view, GDALDatasetH source, std::int32_t dataType) {
  const Layout& wanted = view.layout;
  const CellGrid& from = view.source->layout().grid;
  const Run x = common((wanted.grid.xMin - from.xMin) / from.cellX, from.columns, wanted.grid.columns);
  const Run y = common((from.yMax - wanted.grid.yMax) / from.cellY, from.rows, wanted.grid.rows);

  Dataset result(VRTCreate(wanted.grid.columns, wanted.grid.rows));
  for (const std::int32_t band : bandsOf(view)) {
    GDALAddBand(result.get(), static_cast<GDALDataType>(dataType ? dataType : dataTypeOf(wanted.type)),
                nullptr);
    const GDALRasterBandH target = GDALGetRasterBand(result.get(), GDALGetRasterCount(result.get()));
    if (wanted.noData) GDALSetRasterNoDataValue(target, *wanted.noData);
    if (x.count > 0 && y.count > 0) showBand(target, GDALGetRasterBand(source, band + 1), x, y, wanted);
  }
  if (x.count > 0 && y.count > 0 && hasMask(source)) {
    GDALCreateDatasetMaskBand(result.get(), GMF_PER_DATASET);
    showMask(result.get(), source, x, y);
  }
  return result;
}

}  // namespace

std::shared_ptr<void> withoutHidden(std::shared_ptr<void> source, const Layout& layout) {
  const int columns = GDALGetRasterXSize(source.get()), rows = GDALGetRasterYSize(source.get());
  Dataset result(VRTCreate(columns, rows));
  for (int band = 1; band <= layout.bands; ++band) {
    GDALAddBand(result.get(), static_cast<GDALDataType>(dataTypeOf(layout.type)), nullptr);
    auto& target = dynamic_cast<VRTSourcedRasterBand&>(
        *GDALRasterBand::FromHandle(GDALGetRasterBand(result.get(), band)));
    target.SetNoDataValue(*layout.noData);
    auto* const cells = new VRTComplexSource;  // the band's own
    target.ConfigureSource(cells, GDALRasterBand::FromHandle(GDALGetRasterBand(source.get(), band)), FALSE, 0,
                           0, columns, rows, 0, 0, columns, rows);
    cells->SetUseMaskBand(true);
    target.AddSource(cells);
  }
  GDALCreateDatasetMaskBand(result.get(), GMF_PER_DATASET);
  showMask(result.get(), source.get(), {0, 0, columns}, {0, 0, rows});
  return above(std::move(source), std::move(result));
}

Dataset wholeCells(const View& view, GDALDatasetH source, std::int32_t dataType) {
  Dataset result = cellsWithoutPlace(view, source, dataType);
  putLayout(result.get(), view.layout);
  return result;
}

Dataset wholeCellsLike(GDALDatasetH placed, const View& view, GDALDatasetH source, double aside) {
  if (!hasPlace(placed)) return wholeCells(view, source);
  Dataset result = cellsWithoutPlace(view, source, 0);
  if (view.layout.system) GDALSetProjection(result.get(), view.layout.system->whole().c_str());
  putSamePlace(result.get(), placed, aside);
  return result;
}

Dataset wholeCellsAt(const std::vector<std::int32_t>& columns, const Layout& layout, GDALDatasetH source,
                     bool hides) {
  const Run y{0, 0, layout.grid.rows};
  Dataset result(VRTCreate(layout.grid.columns, layout.grid.rows));
  for (std::int32_t band = 1; band <= layout.bands; ++band) {
    GDALAddBand(result.get(), static_cast<GDALDataType>(dataTypeOf(layout.type)), nullptr);
    const GDALRasterBandH target = GDALGetRasterBand(result.get(), band);
    if (layout.noData) GDALSetRasterNoDataValue(target, *layout.noData);
    // An alpha band tells which cells are there.
    GDALSetRasterColorInterpretation(target,
                                     GDALGetRasterColorInterpretation(GDALGetRasterBand(source, band)));
  }
  if (hides) GDALCreateDatasetMaskBand(result.get(), GMF_PER_DATASET);
  for (const std::int32_t column : columns) {
    const Run x = common(-column, GDALGetRasterXSize(source), layout.grid.columns);
    if (x.count <= 0) continue;
    for (std::int32_t band = 1; band <= layout.bands; ++band)
      showBand(GDALGetRasterBand(result.get(), band), GDALGetRasterBand(source, band), x, y, layout);
    if (hides) showMask(result.get(), source, x, y);
  }
  putLayout(result.get(), layout);
  return result;
}

namespace {

class Words {
 public:
  Words() = default;
  ~Words() { CSLDestroy(list_); }
  Words(const Words&) = delete;
  Words& operator=(const Words&) = delete;
  void add(std::initializer_list<std::string> words) {
    for (const std::string& word : words) list_ = CSLAddString(list_, word.c_str());
  }
  char** get() const { return list_; }

 private:
  char** list_ = nullptr;
};

// How large the cells of the source are on the map of the view.
WKSPoint sourceCellsThere(const View& view) {
  const Layout &source = view.source->layout(), &wanted = view.layout;
  const CellGrid& grid = source.grid;
  if (!source.system || !wanted.system || source.system->sameAs(*wanted.system))
    return {grid.cellX, grid.cellY};
  WKSEnvelope extent = grid.extent();
  const double more = extent.Width() - turnOf(source.system.get());  // columns that it has twice
  if (more > 0) extent.Expand(-more / 2, 0, false);
  const double size = OnMap(extent, *source.system, *wanted.system).cellSize(grid.cellX, grid.cellY);
  return {size, size};
}

// Steps between source and target that are nearly whole cells would depend on the size of the blocks that are
// computed at a time; so the scale is given.
std::string scaleOf(double sourceCell, double targetCell) {
  const double scale = sourceCell / targetCell;
  return numberText(scale > 0.95 ? 1 : scale);
}

// What the cells of a grid are that lie beyond the edge of its map: there are none, they have no place on earth,
// or the system takes them for places elsewhere.
enum class BeyondMap : std::uint8_t { none, nowhere, elsewhere };

BeyondMap beyondMap(const CellGrid& grid, const CoordinateSystem& from, const CoordinateSystem& to) {
  constexpr std::int32_t kMostRows = 256;
  const std::int32_t rows = std::min(grid.rows, kMostRows);
  std::vector<WKSPoint> ends;
  for (std::int32_t i = 0; i < rows; ++i) {
    const double row = std::floor((i + 0.5) * grid.rows / rows), y = grid.yMax - (row + 0.5) * grid.cellY;
    ends.push_back({grid.xMin + 0.5 * grid.cellX, y});
    ends.push_back({grid.xMin + (grid.columns - 0.5) * grid.cellX, y});
  }
  std::vector<WKSPoint> back = ends;
  transformPlaces(back, to, from);
  transformPlaces(back, from, to);
  BeyondMap found = BeyondMap::none;
  const double turn = turnOf(&to);  // longitudes go on beyond their map
  for (std::size_t i = 0; i < ends.size(); ++i) {
    if (std::isfinite(turn)) back[i].X += turn * std::round((ends[i].X - back[i].X) / turn);
    if (!std::isfinite(back[i].X) || !std::isfinite(back[i].Y))
      found = BeyondMap::nowhere;
    else if (std::abs(ends[i].X - back[i].X) >= grid.cellX || std::abs(ends[i].Y - back[i].Y) >= grid.cellY)
      return BeyondMap::elsewhere;
  }
  return found;
}

// What all ways of computing cells have in common. Pyramids of the source would change the values. Cells are no
// heights, whatever the systems say of those. Answers what lies beyond the map.
BeyondMap describeWarp(Words& words, const View& view) {
  const Layout& wanted = view.layout;
  const Layout& source = view.source->layout();
  const WKSPoint there = sourceCellsThere(view);
  constexpr const char* methods[] = {"near", "bilinear", "cubic"};
  words.add({"-r", methods[std::clamp<int>(view.resampling, 0, 2)], "-ovr", "NONE"});
  words.add({"-wo", "XSCALE=" + scaleOf(there.X, wanted.grid.cellX)});
  words.add({"-wo", "YSCALE=" + scaleOf(there.Y, wanted.grid.cellY)});
  if (wanted.noData) words.add({"-dstnodata", numberText(*wanted.noData)});
  words.add({"-novshift"});
  // Both ends of a row wider than the earth lie on the other side of each other: all between them would be guessed the
  // wrong way round.
  if (wanted.grid.extent().Width() > turnOf(wanted.system.get())) words.add({"-et", "0"});
  if (!source.system || !wanted.system) return BeyondMap::none;
  // Which cells of the source are needed is guessed from the outermost places, of which some may be missing. Of a pole
  // between them they do not tell either, nor of the place where the longitudes of a source around the earth end.
  const BeyondMap beyond = beyondMap(wanted.grid, *source.system, *wanted.system);
  const bool isRound = source.grid.extent().Width() > turnOf(source.system.get()) * (1 - 1e-9);
  if (beyond != BeyondMap::none || isRound || holdsPole(wanted.grid.extent(), *wanted.system))
    words.add({"-wo", "SAMPLE_GRID=YES", "-wo", "SAMPLE_STEPS=64"});
  if (const std::string way = chosenWay(*source.system, *wanted.system); !way.empty())
    words.add({"-ct", way, "-s_srs", source.system->wkt2(), "-t_srs", wanted.system->wkt2()});
  return beyond;
}

// Cells beyond the edge of a map stay missing, also where its system takes them for places elsewhere. So near the
// edge each place is asked for, and no other is taken for what lies between its neighbours.
const char* asksForTheWayBack(BeyondMap beyond) { return beyond == BeyondMap::elsewhere ? "YES" : nullptr; }
constexpr const char* kWayBack = "CHECK_WITH_INVERT_PROJ";

std::shared_ptr<void> unturnedOf(const View& view) {
  const auto own = std::dynamic_pointer_cast<DatasetSource>(view.source);
  return own && own->unturned() ? std::shared_ptr<void>(own, own->unturned()) : nullptr;
}

// The warper takes numbers of 32 bits that are nearly the one for missing cells for missing, too. Below this they
// are told apart: the step from one whole number to the next is large enough.
bool blursMissing(GDALDatasetH source) {
  constexpr double kTold = 1 << 20;
  int has = FALSE;
  const GDALRasterBandH band = GDALGetRasterBand(source, 1);
  const double missing = GDALGetRasterNoDataValue(band, &has);
  return has && needsDoubles(band) && GDALDataTypeIsInteger(GDALGetRasterDataType(band)) &&
         std::abs(missing) > kTold;
}

// Whether cells have their centres on the outer edges of the source, as those that lie half a cell beside its own.
bool hasCentresOnEdges(const View& view) {
  const Layout &source = view.source->layout(), &wanted = view.layout;
  if (source.system && wanted.system && !source.system->sameAs(*wanted.system)) return false;
  const auto isCentre = [](double distance, double step) {
    const double steps = distance / step - 0.5;
    return std::abs(steps - std::round(steps)) < kOnEdge;
  };
  const WKSEnvelope from = source.grid.extent(), to = wanted.grid.extent();
  return isCentre(from.XMin - to.XMin, wanted.grid.cellX) ||
         isCentre(from.XMax - to.XMin, wanted.grid.cellX) ||
         isCentre(to.YMax - from.YMax, wanted.grid.cellY) || isCentre(to.YMax - from.YMin, wanted.grid.cellY);
}

// By their last digits the warper may find centres outside of both edges, and a source of one row would be lost. So
// they lie clearly inside of the left and upper edges, and outside of the others.
std::shared_ptr<void> sourceOf(const View& view) {
  const double aside = hasCentresOnEdges(view) ? kOnEdge : 0;
  auto source = unturnedOf(view);
  if (!source) source = datasetOf(view.source);
  return forWarper(std::move(source), view.source->layout(), view.bands, aside);
}

}  // namespace

// The warper takes all bands of a dataset; a choice of them is made before. They stay where they lie, turned or not.
std::shared_ptr<void> forWarper(std::shared_ptr<void> source, const Layout& layout,
                                const std::vector<std::int32_t>& bands, double aside) {
  const bool isBlurred = blursMissing(source.get());
  if (bands.empty() && !isBlurred && aside == 0 && hasPlace(source.get())) return source;
  View choice{nullptr, bands, layout};
  choice.layout.grid.columns = GDALGetRasterXSize(source.get());
  choice.layout.grid.rows = GDALGetRasterYSize(source.get());
  if (isBlurred) choice.layout.type = PixelF64, choice.layout.noData = std::nan("");
  choice.source = std::make_shared<MissingCells>(choice.layout);
  Dataset chosen = wholeCellsLike(source.get(), choice, source.get(), aside);
  // An alpha band tells which cells are there.
  for (int band = 1; bands.empty() && band <= GDALGetRasterCount(source.get()); ++band)
    GDALSetRasterColorInterpretation(GDALGetRasterBand(chosen.get(), band),
                                     GDALGetRasterColorInterpretation(GDALGetRasterBand(source.get(), band)));
  return above(std::move(source), std::move(chosen));
}

Dataset computedCells(const View& view, GDALDatasetH source) {
  const Layout& wanted = view.layout;
  const WKSEnvelope extent = wanted.grid.extent();
  Words words;
  words.add({"-of", "VRT", "-ot", GDALGetDataTypeName(static_cast<GDALDataType>(dataTypeOf(wanted.type)))});
  words.add({"-te", numberText(extent.XMin), numberText(extent.YMin), numberText(extent.XMax),
             numberText(extent.YMax)});
  words.add({"-ts", std::to_string(wanted.grid.columns), std::to_string(wanted.grid.rows)});
  if (wanted.system) words.add({"-t_srs", wanted.system->wkt2()});
  const Setting onMap(kWayBack, asksForTheWayBack(describeWarp(words, view)));
  const Errors errors;
  GDALWarpAppOptions* const options = GDALWarpAppOptionsNew(words.get(), nullptr);
  Dataset result(GDALWarp("", nullptr, 1, &source, options, nullptr));
  GDALWarpAppOptionsFree(options);
  if (!result) errors.fail(L"The raster cannot be projected");
  return result;
}

std::shared_ptr<void> above(std::shared_ptr<void> source, Dataset dataset) {
  struct Pair {
    std::shared_ptr<void> source;
    Dataset dataset;
  };
  const auto pair = std::make_shared<Pair>(std::move(source), std::move(dataset));
  return {pair, pair->dataset.get()};
}

bool showsWholeCells(const View& view) {
  const Layout& source = view.source->layout();
  const bool sameSystem = !source.system || !view.layout.system || source.system->sameAs(*view.layout.system);
  // Where a value shall stand for the cells that a mask hides, they are told apart one by one.
  const bool unmasks = view.layout.noData && !source.noData && isMasked(*view.source);
  return sameSystem && !unmasks && source.grid.isAligned(view.layout.grid);
}

// Cells of a view that take this many of the source each are computed by parts: a dataset that computes them
// reads all that lies below one of its blocks at once.
static bool isCoarse(const View& view) {
  constexpr double kMostBelowOne = 64;
  const CellGrid& wanted = view.layout.grid;
  const WKSPoint there = sourceCellsThere(view);
  return wanted.cellX * wanted.cellY > kMostBelowOne * there.X * there.Y;
}

std::shared_ptr<void> datasetOfView(const View& view, std::int32_t dataType) {
  const bool whole = showsWholeCells(view);
  constexpr std::int32_t kRowsOfBlock = 128;
  if (!whole && (isCoarse(view) || rowsAtOnce(view) < std::min(view.layout.grid.rows, kRowsOfBlock))) {
    View picked = view;
    picked.source = pickedCells(view);
    return picked.source ? datasetOfView(picked) : datasetOf(cellsByParts(view));
  }
  auto source = whole ? datasetOf(view.source) : sourceOf(view);
  Dataset shown = whole ? wholeCells(view, source.get(), dataType) : computedCells(view, source.get());
  return above(std::move(source), std::move(shown));
}

static GDALRasterBandH lastBand(GDALDatasetH dataset) {
  return GDALGetRasterBand(dataset, GDALGetRasterCount(dataset));
}

namespace {

// Cells that other threads read while the one that made this waits for them: they see what it sees, also what
// only its transaction knows.
class CellsForHelpers final : public CellSource {
 public:
  explicit CellsForHelpers(std::shared_ptr<CellSource> source) : source_(std::move(source)) {}
  const Layout& layout() const override { return source_->layout(); }
  void read(std::int32_t band, const Window& window, void* cells) override {
    if (workingThread() == thread_) return source_->read(band, window, cells);
    const Caller::Part known(caller_);
    const WorkFor steps(thread_);
    source_->read(band, window, cells);
  }

 private:
  const std::shared_ptr<CellSource> source_;
  const Caller caller_;
  const ThreadNumber thread_ = workingThread();
};

View forHelpers(View view) {
  if (isComputed(*view.source)) view.source = std::make_shared<CellsForHelpers>(view.source);
  return view;
}

}  // namespace

void warpInto(GDALDatasetH target, const View& view, std::int32_t threads, const Progress& progress) {
  const std::shared_ptr<void> source = sourceOf(forHelpers(view));
  Words words;
  const BeyondMap beyond = describeWarp(words, view);
  const Setting onMap(kWayBack, asksForTheWayBack(beyond));
  words.add({"-wo", view.layout.noData ? "INIT_DEST=NO_DATA" : "INIT_DEST=0"});
  // A file of four bands takes the last one for an alpha band.
  if (GDALGetRasterColorInterpretation(lastBand(source.get())) != GCI_AlphaBand) words.add({"-nosrcalpha"});
  if (beyond != BeyondMap::elsewhere)  // helpers would not ask for the way back
    words.add({"-multi", "-wo", "NUM_THREADS=" + std::to_string(std::max(threads, 1))});
  words.add({"-wm", "32"});  // MB for each of the blocks that are computed, read and written meanwhile
  GDALDatasetH from = source.get();
  Errors errors(progress);
  GDALWarpAppOptions* const options = GDALWarpAppOptionsNew(words.get(), nullptr);
  GDALWarpAppOptionsSetProgress(options, &tellProgress, &errors);
  const bool done = GDALWarp(nullptr, target, 1, &from, options, nullptr) != nullptr;
  GDALWarpAppOptionsFree(options);
  if (!done || errors.any()) errors.fail(L"The raster cannot be projected");
}

}  // namespace qiro::raster
