/*
 * Lets tools compute on rasters of different kinds as if they had one grid and NaN for missing
 * cells. BasicInputCells fits a raster to the cells of the analysis and turns kMissing into NaN as
 * it reads; a tool's function works on such blocks, and BasicComputedCells turns NaN back into
 * kMissing. The function runs when somebody reads the result, not when it is set up. A block that
 * was read points into a buffer of its reader, so the next read from the same reader overwrites
 * it. masked() is built from the same two classes.
 */
#include "operators.h"

#include <algorithm>
#include <cmath>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/featurecells.h"
#include "platform/raster/rasterengine.h"
#include "platform/text/numbers.h"
#include "platform/text/told.h"
#include "qiro/copying/spatialreferences.h"

namespace rastertools {
namespace {

template <class Number>
constexpr Number kNotANumber = std::numeric_limits<Number>::quiet_NaN();

raster::CellGrid gridOf(IRasterAnalysisEnvironment* environment) {
  const auto grid = cellsOfEnvironment(environment);
  return grid ? *grid : throw Failure{E_INVALIDARG, L"The analysis has no cells."};
}

// Of cells that are longer than those of an analysis, which are square, a tool counts some several times.
void tellRepeated(IRaster* raster, const raster::Layout& analysis) {
  constexpr double kAlike = 1.01;
  const auto cells = cellsOf(raster);
  const raster::Layout& own = raster::outlineOf(*cells);
  const auto [shorter, longer] = std::minmax(own.grid.cellX, own.grid.cellY);
  // In different coordinate systems the lengths may have different units and cannot be compared.
  const bool isOnMap = own.system && analysis.system && !own.system->sameAs(*analysis.system);
  const auto dataset = query<IDataset>(told(raster, &IRaster::get_RasterDataset));
  // With an analysis of 10, cells of 10 by 30 are told of, since 30 is more than 1.01 * 10. Cells
  // of 30 by 30 are not, nor are those of 10 by 30 in an analysis of 30: there the longer side is
  // no longer than what it is compared with.
  if (isOnMap || !dataset || longer < kAlike * std::max(shorter, analysis.grid.cellX)) return;
  const Losses input(std::wstring(told(dataset, &IDataset::get_Name).view()));
  Losses::tell(L"its cells are not square. They are repeated to fill square ones, and count as often");
}

// Whole numbers stay whole, as zones and tables need them. Who wants heights in metres multiplies the result, or unpacks
// them first.
void tellPacked(IRaster* raster) {
  const Packing packed = packingOf(raster);
  const auto dataset = query<IDataset>(told(raster, &IRaster::get_RasterDataset));
  if ((packed.scale == 1 && packed.offset == 0) || !dataset) return;
  const Losses input(std::wstring(told(dataset, &IDataset::get_Name).view()));
  Losses::tell(L"its numbers are packed, with the scale " + ToString(packed.scale).str() +
               L" and the offset " + ToString(packed.offset).str() + L", and are taken as they are stored");
}

}  // namespace

raster::Layout layoutOf(IRasterAnalysisEnvironment* environment, rstPixelType type) {
  ComPtr<ISpatialReference> reference;
  if (const auto reader = query<IAnalysisEnvironmentReader>(environment))
    reader->get_OutSpatialReference(reference.out());
  raster::Layout layout{gridOf(environment), coordinateSystemOf(reference.get()), type, 1, {}};
  // Whole numbers get no mark for missing cells here; who asks for such a layout has to set one,
  // as cellsUnder does.
  if (!isInteger(type)) layout.noData = kMissing;
  return layout;
}

template <class Number>
BasicInputCells<Number>::BasicInputCells(IGeoDataset* input, IRasterAnalysisEnvironment* environment,
                                         std::int32_t margin, rstResamplingTypes resampling)
    : margin_(margin) {
  const auto raster = query<IRaster>(input);
  const auto properties = query<IRasterProps>(input);
  if (!raster || !properties) throw Failure{E_INVALIDARG, L"The input is no raster."};
  // Both warnings look at the raster before the lines below change its extent, size and type.
  if (resampling == RSP_NearestNeighbor) tellRepeated(raster.get(), layoutOf(environment));
  tellPacked(raster.get());
  check(GEOUTIL_MatchRasterPropsToSettings(raster.get(), environment, 1));
  check(raster->put_ResampleMethod(resampling));
  const raster::CellGrid grid = gridOf(environment);
  // Extent and size have to grow together, or the cells would change their size. A grid of 100 by
  // 80 cells of 10 with a margin of 1 becomes 102 by 82, and its extent reaches 10 further on each
  // side.
  WKSEnvelope around = grid.extent();
  around.Expand(margin * grid.cellX, margin * grid.cellY, false);
  check(properties->put_PixelType(kPixelType<Number>));
  check(properties->put_NoDataValue(Variant(static_cast<double>(kMissing))));
  check(properties->put_Width(grid.columns + 2 * margin));
  check(properties->put_Height(grid.rows + 2 * margin));
  check(properties->putref_Extent(makeEnvelope(around).get()));
  // Taken last, when the raster has all its settings.
  cells_ = cellsOf(raster.get());
}

template <class Number>
typename BasicInputCells<Number>::Block BasicInputCells<Number>::read(const raster::Window& block,
                                                                      std::int32_t band) {
  // The position is not moved by the margin, because the raster itself begins that much earlier.
  // With a margin of 1, a block of columns 10 to 14 reads 10 to 16 of the raster, which are 9 to
  // 15 of the analysis.
  const raster::Window window{block.column, block.row, block.columns + 2 * margin_, block.rows + 2 * margin_};
  block_.resize(window.cells());
  cells_->read(band, window, block_.data());
  for (Number& cell : block_) cell = cell == kMissing ? kNotANumber<Number> : cell;
  return {block_.data(), window.columns};
}

bool needsDouble(IGeoDataset* input) {
  rstPixelType type = PixelF32;
  if (const auto properties = query<IRasterProps>(input)) check(properties->get_PixelType(&type));
  // A float keeps whole numbers exactly up to 16,777,216; the next one, 16,777,217, would already
  // be rounded. Types of 8 and 16 bits fit. What is no raster counts as float here and is refused
  // by BasicInputCells.
  return type == PixelS32 || type == PixelU32 || type == PixelF64;
}

// There is one band, so its number is ignored. The buffer has to hold Number, the type of the
// layout, and compute_ has to fill each cell of the block, since all are looked at afterwards.
template <class Number>
void BasicComputedCells<Number>::read(std::int32_t, const raster::Window& block, void* cells) {
  auto* const result = static_cast<Number*>(cells);
  compute_(block, result);
  for (std::size_t i = 0; i < block.cells(); ++i) result[i] = std::isnan(result[i]) ? kMissing : result[i];
}

// The members are defined in this file, so other files can use them just for the types named here.
template class BasicInputCells<float>;
template class BasicInputCells<double>;
template class BasicComputedCells<float>;
template class BasicComputedCells<double>;

std::shared_ptr<raster::CellSource> wholeNumbers(std::shared_ptr<raster::CellSource> cells) {
  const ComPtr<IRaster> raster = rasterOf(std::move(cells));
  const auto properties = query<IRasterProps>(raster);
  check(properties->put_PixelType(PixelS32));
  // The least number of 32 bits marks missing cells, so that 0 stays a value.
  check(properties->put_NoDataValue(Variant(std::numeric_limits<std::int32_t>::min())));
  return cellsOf(raster.get());
}

namespace {

// Number has to be the type of the cells' layout, because their read writes straight into the
// result. The mask must have no margin: then both blocks have the same shape, and one index serves
// for both. What number the mask holds does not matter, as long as it is not missing; a 0 keeps
// the cell too.
template <class Number>
std::shared_ptr<raster::CellSource> where(std::shared_ptr<InputCells> mask,
                                          std::shared_ptr<raster::CellSource> cells) {
  const raster::Layout layout = cells->layout();
  return std::make_shared<BasicComputedCells<Number>>(
      layout, [=](const raster::Window& block, Number* result) {
        cells->read(0, block, result);
        const float* const covered = mask->read(block).cells;
        for (std::size_t i = 0; i < block.cells(); ++i)
          result[i] = std::isnan(covered[i]) ? kNotANumber<Number> : result[i];
      });
}

}  // namespace

namespace {

// The cells that features cover.
ComPtr<IGeoDataset> cellsUnder(const ComPtr<IFeatureClass>& features,
                               IRasterAnalysisEnvironment* environment) {
  raster::Layout layout = layoutOf(environment, PixelS32);
  // Cells outside the features keep this mark and so count as missing. Those inside get 0 from the
  // lambda, which just has to differ from it.
  layout.noData = FeatureCells::kNone;
  ComPtr<ISpatialReference> reference;
  query<IAnalysisEnvironmentReader>(environment)->get_OutSpatialReference(reference.out());
  return query<IGeoDataset>(rasterOf(std::make_shared<FeatureCells>(
      TakenToLieIn(nullptr, features.get()), create<ISpatialFilter>(CLSID_SpatialFilter), layout, reference,
      [](IFeature&) { return 0; })));
}

}  // namespace

std::shared_ptr<InputCells> maskOf(IRasterAnalysisEnvironment* environment) {
  ComPtr<IGeoDataset> mask;
  if (const auto datasets = query<IAnalysisEnvironmentExtended>(environment)) datasets->get_Mask(mask.out());
  // Features are first turned into cells of the analysis, so that one kind of mask is left to
  // read. Without a mask the result is null.
  if (const auto features = query<IFeatureClass>(mask)) mask = cellsUnder(features, environment);
  return mask ? std::make_shared<InputCells>(mask.get(), environment) : nullptr;
}

std::shared_ptr<raster::CellSource> masked(std::shared_ptr<raster::CellSource> cells,
                                           IRasterAnalysisEnvironment* environment) {
  const auto mask = maskOf(environment);
  // With nothing to hide, the caller gets its own source back, without another layer to read
  // through.
  if (!mask) return cells;
  return cells->layout().type == PixelF64 ? where<double>(mask, cells) : where<float>(mask, cells);
}

}  // namespace rastertools
