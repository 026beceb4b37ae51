// What rasters of an analysis are, and how they are stored.
#include <cmath>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geometry/geometry.h"
#include "platform/os/files.h"
#include "platform/raster/analysisenvironment.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/outputpyramids.h"
#include "platform/raster/rasterengine.h"
#include "platform/raster/rasterstatus.h"
#include "platform/raster/rasterworkspace.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

constexpr const wchar_t* kGridFormats[] = {L"GRID", L"GRID Stack", L"GRID Stack 7.x"};

// How the setting names what rasters are stored with.
constexpr struct {
  // Pairs for GEOUTIL_ConvertCompressionType; a setting that is not listed is stored without
  // compression.
  std::int32_t setting, stored;
} kCompressions[] = {{1, qiroCompressionLZ77},
                     {2, qiroCompressionJPEG},
                     {4, qiroCompressionJPEG2000},
                     {12, qiroCompressionLERC}};

// "0;255" as an array of whole numbers; empty for none.
Variant ignoredValues(std::wstring_view list) {
  // Cuts one part after the other off the front of the list. Empty parts are skipped, so "0;;255"
  // gives 0 and 255.
  std::vector<std::int32_t> values;
  while (!list.empty()) {
    // Without another semicolon `find` gives the largest size there is, and the minimum turns that
    // into the rest of the list.
    const std::size_t end = std::min(list.find(L';'), list.size());
    const String one(list.substr(0, end));
    if (!one.IsEmpty()) values.push_back(one.AsLong());
    // Drops the part and its semicolon. The last part has none, and the minimum keeps the cut
    // within the list.
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return values.empty() ? Variant() : Variant::array(values.data(), static_cast<std::int32_t>(values.size()));
}

void buildPyramids(IRasterDataset* dataset, IRasterAnalysisEnvironment* environment) {
  std::int32_t levels = 0, resampling = 1;
  VARIANT_BOOL skipFirst = VARIANT_FALSE;
  // Settings that cannot be read count like 0 levels: no pyramids, and no error.
  if (FAILED(environment->GetPyramid(&levels, &resampling, &skipFirst)) || levels == 0) return;
  // The setting counts from 1, the method from 0: 1 becomes 0 and 3 becomes 2. Values outside are
  // pulled to the nearest end, so 0 gives 0 and 9 gives 2.
  const auto method = static_cast<rstResamplingTypes>(std::clamp(resampling - 1, 0, 2));
  buildOutputPyramids(dataset, {levels, method, qiroCompressionNone, 0, skipFirst}, nullptr);
}

}  // namespace

// An empty format counts as a grid too. Names are compared whole, without regard to case.
std::int32_t GEOUTIL_IsQiroRasterFormat(const wchar_t* format) {
  const String wanted(format);
  return wanted.IsEmpty() || std::ranges::any_of(kGridFormats, [&](const wchar_t* one) {
           return wanted.CompareNoCase(one) == 0;
         });
}

HRESULT GEOUTIL_IsIntegerRasterData(IRaster* raster, VARIANT_BOOL* integer, VARIANT_BOOL*) {
  return raster && integer ? answerBool(hasWholeNumbers(raster), integer) : E_POINTER;
}

std::int32_t GEOUTIL_GetBandCount(IUnknown* dataset) {
  std::int32_t count = 0;
  const auto bands = query<IRasterBandCollection>(dataset);
  // No bands, an object that cannot have bands and a failed count all give 0.
  return bands && SUCCEEDED(bands->get_Count(&count)) ? count : 0;
}

ComPtr<IGeoDataset> GEOUTIL_GetNthBandAsGDS(IUnknown* dataset, std::int32_t index, bool asRaster) {
  ComPtr<IRasterBand> band;
  const auto bands = query<IRasterBandCollection>(dataset);
  if (!bands || FAILED(bands->Item(index, band.out())) || !band) return nullptr;
  if (!asRaster) return query<IGeoDataset>(band);
  ComPtr<IGeoDataset> raster;
  // Making a raster of the band can fail; `raster` then stays null, which callers see as they see
  // a missing band.
  answer([&] { raster = query<IGeoDataset>(rasterOf(cellsOf(band.get()))); });
  return raster;
}

ComPtr<IRasterDataset> storedRaster(IUnknown* object) {
  auto dataset = query<IRasterDataset>(object);
  const auto raster = query<IRaster>(object);
  // An object that is a dataset is its own answer, and one that is neither dataset nor raster
  // gives null.
  if (!raster || dataset) return dataset;
  const auto cells = cellsOf(raster.get());
  // Only cells that come straight from a file lead back to a dataset. Any other kind of cells
  // leaves the answer null, so a caller does not take stored cells for computed ones.
  if (std::dynamic_pointer_cast<raster::RasterFile>(cells)) raster->get_RasterDataset(dataset.out());
  return dataset;
}

std::optional<raster::CellGrid> cellsOfEnvironment(IRasterAnalysisEnvironment* environment) {
  std::int32_t kind = 0;
  double size = 0;
  ComPtr<IEnvelope> extent;
  // Written as "not above 0" so that a size that is not a number is refused along with 0 and
  // negative ones.
  if (!environment || FAILED(environment->GetCellSize(&kind, &size)) || !(size > 0)) return std::nullopt;
  if (FAILED(environment->GetExtent(&kind, extent.out())) || !GEOUTIL_IsValidExtent(extent.get()))
    return std::nullopt;
  const WKSEnvelope box = envelopeOf(extent.get());
  // Rounds to the nearest whole cells: with a size of 10, a width of 104 gives 10 columns and one
  // of 105 gives 11.
  const double columns = std::trunc(box.Width() / size + 0.5), rows = std::trunc(box.Height() / size + 0.5);
  constexpr double most = std::numeric_limits<std::int32_t>::max();
  // Checked while still floating point, since converting a number that does not fit an integer is
  // undefined. Values that are not numbers fail the comparisons as well.
  if (!(columns >= 1 && rows >= 1 && columns <= most && rows <= most)) return std::nullopt;
  // The lower left corner holds and the top follows from the rows: from 0 with 10 rows of 10 it is
  // 100, even where the extent went up to 104.
  return raster::CellGrid{box.XMin,
                          box.YMin + rows * size,
                          size,
                          size,
                          static_cast<std::int32_t>(columns),
                          static_cast<std::int32_t>(rows)};
}

// Its cells lie where they lay, on a map that may be another one.
static void tellUnknownSystem(IRaster* raster) {
  // Only reports and leaves the raster as it is. A raster without a dataset, or one whose dataset
  // has a valid reference, is passed over in silence.
  const auto dataset = query<IDataset>(told(raster, &IRaster::get_RasterDataset));
  if (!dataset || GEOUTIL_IsValidSpatialReference(
                      told(query<IGeoDataset>(dataset), &IGeoDataset::get_SpatialReference).get()))
    return;
  const Losses input(std::wstring(told(dataset, &IDataset::get_Name).view()));
  Losses::tell(L"it has no coordinate system, and is taken to lie in that of the output");
}

HRESULT GEOUTIL_MatchRasterPropsToSettings(IRaster* raster, IRasterAnalysisEnvironment* environment,
                                           std::int32_t) {
  const auto properties = query<IRasterProps>(raster);
  if (!properties) return E_POINTER;
  ComPtr<ISpatialReference> reference;
  if (const auto reader = query<IAnalysisEnvironmentReader>(environment))
    reader->get_OutSpatialReference(reference.out());
  // An output reference that is missing or unknown leaves the raster in its own, and there is
  // nothing to tell.
  if (GEOUTIL_IsValidSpatialReference(reference.get())) {
    tellUnknownSystem(raster);
    RETURN_IF_FAILED(properties->putref_SpatialReference(reference.get()));
  }
  // A cell size or extent that is missing is no error: the reference alone has been set by then.
  const auto grid = cellsOfEnvironment(environment);
  if (!grid) return S_OK;
  // Width, height and extent all come from the grid, not from the environment's extent, so that
  // they agree on the cell size. A width of 104 with cells of 10 becomes 10 columns over 100
  // units.
  RETURN_IF_FAILED(properties->put_Width(grid->columns));
  RETURN_IF_FAILED(properties->put_Height(grid->rows));
  return properties->putref_Extent(makeEnvelope(grid->extent(), reference.get()).get());
}

std::int32_t GEOUTIL_ConvertCompressionType(std::int32_t setting) {
  for (const auto& kind : kCompressions) {
    if (kind.setting == setting) return kind.stored;
  }
  return qiroCompressionNone;
}

// The order is storage settings, copy, pyramids: the pyramids are built on the finished dataset.
// Until the end `*saved` stays null, so a failed copy hands out nothing.
HRESULT GEOUTIL_SaveGeoDatabaseRaster(IRaster* raster, IRasterWorkspaceEx* workspace, const wchar_t* name,
                                      const wchar_t* format, IRasterAnalysisEnvironment* environment,
                                      IDataset** saved) {
  if (!saved) return E_POINTER;
  *saved = nullptr;
  std::int32_t kind = 0, quality = 0, width = 0, height = 0;
  const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  if (!storage) return E_FAIL;
  // Where the environment is null or does not answer, the storage definition keeps the values it
  // was created with.
  if (environment && SUCCEEDED(environment->GetCompression(&kind, &quality))) {
    storage->put_CompressionType(GEOUTIL_ConvertCompressionType(kind));
    // A quality of 0 or less is not passed on.
    if (quality > 0) storage->put_CompressionQuality(quality);
  }
  if (environment && SUCCEEDED(environment->GetTileSize(&width, &height)))
    storage->put_TileWidth(width), storage->put_TileHeight(height);
  ComPtr<IRasterDataset> dataset;
  RETURN_IF_FAILED(
      copyRaster({raster, name, query<IWorkspace>(workspace).get(), format, storage.get()}, dataset.out()));
  if (environment) buildPyramids(dataset.get(), environment);
  return query<IDataset>(dataset).copyTo(saved);
}

HRESULT GEOUTIL_ComputeStats(IRasterDatasetEdit* dataset, VARIANT_BOOL,
                             IRasterAnalysisEnvironment* environment) {
  VARIANT_BOOL wanted = VARIANT_FALSE, trusts = VARIANT_FALSE, has = VARIANT_FALSE;
  std::int32_t skipX = 1, skipY = 1;
  BString ignored;
  if (!dataset) return E_POINTER;
  // Without an environment, with settings that cannot be read or with statistics not asked for,
  // nothing is computed and that counts as success.
  if (!environment || FAILED(environment->GetStatistics(&wanted, &skipX, &skipY, ignored.out())) || !wanted)
    return S_OK;
  ComPtr<IRasterBand> first;
  const auto bands = query<IRasterBandCollection>(dataset);
  const auto settings = create<IRasterSettings>(CLSID_RasterSettings);
  if (settings) settings->get_TrustsStatistics(&trusts);
  // The first band speaks for all the others. Its statistics spare the computing only when the
  // raster settings also trust them.
  if (bands && SUCCEEDED(bands->Item(0, first.out()))) first->HasStatistics(&has);
  if (trusts && has) return S_OK;
  const auto computer = query<IRasterStatisticsCompute>(dataset);
  // The skip factors and ignored values reach only this way of computing; a dataset without that
  // interface computes without them.
  return computer ? computer->Compute(skipX, skipY, ignoredValues(ignored.view()), nullptr)
                  : dataset->ComputeStatistics(VARIANT_FALSE);
}

}  // namespace qiro
