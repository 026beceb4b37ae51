// Pyramids: smaller forms of a raster, in a file beside it.
//
// Readers use a pyramid that is not finished as if it were. So it is built in a hidden folder, around links
// to the raster's own files, and moved when it is whole. What a dead process leaves there goes with the next
// opening of the raster's folder.
#include <cpl_conv.h>
#include <gdal.h>
#include <gdal_vrt.h>

#include <algorithm>
#include <filesystem>

#include "platform/datafiles/ownfiles.h"
#include "platform/os/files.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/setting.h"
#include "platform/raster/gdal/views.h"
#include "platform/raster/gdal/workshop.h"
#include "platform/raster/gdal/writing.h"

namespace qiro::raster {
namespace {

namespace fs = std::filesystem;

constexpr int kSmallest = 256;  // no further level when one is as small as this

// A level of one cell shows nothing, and the library below ends the process over some of them.
std::vector<int> factorsOf(GDALDatasetH dataset, const Pyramids& pyramids) {
  const int size = std::max(GDALGetRasterXSize(dataset), GDALGetRasterYSize(dataset));
  std::vector<int> factors;
  for (int factor = 2; static_cast<int>(factors.size()) != pyramids.levels; factor *= 2) {
    const int above = (size + factor / 2 - 1) / (factor / 2);
    if (above <= (pyramids.levels < 0 ? kSmallest : 2)) break;
    factors.push_back(factor);
  }
  if (pyramids.skipFirst && !factors.empty()) factors.erase(factors.begin());
  return factors;
}

// How the raster itself is packed, as far as pyramids can be; others without loss.
const char* compressionOf(GDALDatasetH dataset) {
  const char* const own = GDALGetMetadataItem(dataset, "COMPRESSION", "IMAGE_STRUCTURE");
  if (!own) return "NONE";
  for (const char* const known : {"JPEG", "DEFLATE", "ZSTD", "PACKBITS"}) {
    if (std::string_view(own).find(known) != std::string_view::npos && !EQUAL(own, "JPEG2000")) return known;
  }
  return "LZW";
}

// JPEG takes pictures of whole bytes; all other cells are packed without loss.
const char* compressionFor(GDALDatasetH dataset, std::int32_t wanted) {
  constexpr const char* compressions[] = {nullptr, "LZW", "JPEG", "NONE"};
  const char* const named = compressions[std::clamp(wanted, 0, 3)];
  const std::string_view compression = named ? named : compressionOf(dataset);
  const GDALRasterBandH band = GDALGetRasterBand(dataset, 1);
  const int bands = GDALGetRasterCount(dataset);
  const bool isPicture = GDALGetRasterDataType(band) == GDT_Byte && !GDALGetRasterColorTable(band) &&
                         !GDALGetMetadataItem(band, "NBITS", "IMAGE_STRUCTURE") && (bands == 1 || bands == 3);
  return isPicture || compression != "JPEG" ? compression.data() : "LZW";
}

// A band with nothing around it, its cells at 0, 0.
Dataset alone(GDALRasterBandH band, const Layout& layout) {
  Dataset result(VRTCreate(layout.grid.columns, layout.grid.rows));
  GDALAddBand(result.get(), GDALGetRasterDataType(band), nullptr);
  VRTAddSimpleSource(GDALGetRasterBand(result.get(), 1), band, 0, 0, layout.grid.columns, layout.grid.rows, 0,
                     0, layout.grid.columns, layout.grid.rows, "near", VRT_NODATA_UNSET);
  putLayout(result.get(), layout);
  return result;
}

// Each level from the one before it.
void fillLevels(GDALRasterBandH band, rstResamplingTypes resampling, const Progress& progress) {
  int has = FALSE;
  const double missing = GDALGetRasterNoDataValue(band, &has);
  const int columns = GDALGetRasterBandXSize(band), rows = GDALGetRasterBandYSize(band);
  Layout layout{{0, 1.0 * rows, 1, 1, columns, rows}, nullptr, PixelF64, 1, {}};
  if (has) layout.noData = missing;
  GDALRasterBandH last = band;
  for (int level = 0; level < GDALGetOverviewCount(band); ++level) {
    const Dataset source = alone(last, layout);
    View view{std::make_shared<MissingCells>(layout), {}, layout, resampling};
    last = GDALGetOverview(band, level);
    view.layout.grid = layout.grid =
        CellGrid::over(layout.grid.extent(), GDALGetRasterBandXSize(last), GDALGetRasterBandYSize(last));
    const Dataset shown = computedCells(view, source.get());
    Errors errors(progress);
    if (GDALRasterBandCopyWholeRaster(GDALGetRasterBand(shown.get(), 1), last, nullptr, &tellProgress,
                                      &errors) != CE_None)
      errors.fail(L"The pyramids cannot be written");
  }
}

void build(const std::wstring& path, const Pyramids& pyramids, const Progress& progress) {
  constexpr const char* methods[] = {"NEAREST", "BILINEAR", "CUBIC"};
  const std::string quality = std::to_string(std::clamp(pyramids.quality, 1, 100));
  const Setting jpeg("JPEG_QUALITY_OVERVIEW", quality.c_str());
  const Setting size("BIGTIFF_OVERVIEW", "IF_SAFER");
  Errors errors(progress);
  Dataset dataset = openCheckedDataset(path, false);
  const Setting compression("COMPRESS_OVERVIEW", compressionFor(dataset.get(), pyramids.compression));
  std::vector<int> factors = factorsOf(dataset.get(), pyramids);
  // The library below makes 32-bit numbers of all cells.
  const bool isOurs = needsDoubles(GDALGetRasterBand(dataset.get(), 1)) && !hasMask(dataset.get());
  if (!factors.empty() &&
      GDALBuildOverviews(dataset.get(), isOurs ? "NONE" : methods[std::clamp<int>(pyramids.resampling, 0, 2)],
                         static_cast<int>(factors.size()), factors.data(), 0, nullptr, &tellProgress,
                         &errors) != CE_None)
    errors.fail(L"The pyramids of '" + path + L"' cannot be built");
  for (int band = 1; isOurs && !factors.empty() && band <= GDALGetRasterCount(dataset.get()); ++band)
    fillLevels(GDALGetRasterBand(dataset.get(), band), pyramids.resampling, progress);
  dataset.reset();
  errors.check(L"The pyramids of '" + path + L"' cannot be built");
}

}  // namespace

// Those beside the file, then those in it. Some formats are pyramids by themselves.
static void removePyramids(const std::wstring& path) {
  const std::wstring beside = path + L".ovr";
  if (!path.starts_with(L"/vsimem/") && FileExists(beside) && !DeleteFileW(beside))
    throw Failure{lastErrorCode(), L"'" + beside + L"' cannot be deleted."};
  if (GDALGetOverviewCount(GDALGetRasterBand(openDataset(path, false).get(), 1)) == 0) return;
  const RasterFormat* const format = rasterFormatOfFile(path);
  if (format && format->writing == RasterFormat::Writing::whole) return;
  changeFile(path, [&](GDALDatasetH dataset) {
    if (GDALBuildOverviews(dataset, "NONE", 0, nullptr, 0, nullptr, nullptr, nullptr) != CE_None)
      throw Failure{E_ACCESSDENIED, L"The pyramids inside of '" + path + L"' cannot be removed."};
  });
}

void buildPyramids(const std::wstring& path, const Pyramids& pyramids, const Progress& progress) {
  if (pyramids.levels == 0) return removePyramids(path.starts_with(L"/vsimem/") ? path : placeOfData(path));
  if (path.starts_with(L"/vsimem/")) return build(path, pyramids, progress);
  const Workshop workshop(path, ".ovr");
  build(workshop.raster(), pyramids, progress);
  workshop.deliver();
}

}  // namespace qiro::raster
