#include "platform/raster/gdal/writing.h"

#include <cpl_string.h>
#include <gdal.h>
#include <gdal_vrt.h>

#include <algorithm>

#include "platform/os/files.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/views.h"
#include "platform/raster/rasterdataset.h"

namespace qiro::raster {
namespace {

std::wstring cannotWrite(const std::wstring& path) { return L"'" + path + L"' cannot be written"; }

class Options {
 public:
  explicit Options(const char* list) : list_(CSLTokenizeString2(list, " ", 0)) {}
  ~Options() { CSLDestroy(list_); }
  Options(const Options&) = delete;
  Options& operator=(const Options&) = delete;
  void set(const char* name, const std::string& value) {
    list_ = CSLSetNameValue(list_, name, value.c_str());
  }
  char** get() const { return list_; }

 private:
  char** list_;
};

// Tiles of a TIFF have sides of whole sixteens.
std::string tileSide(std::int32_t cells) { return std::to_string((std::min(cells, 32768) + 15) / 16 * 16); }

// Lossy kinds are taken where they can hold the cells; all others keep every value.
void setCompression(Options& options, const NewFile& file, const Layout& layout) {
  switch (file.compression) {
    case qiroCompressionNone:
      return;
    case qiroCompressionJPEG:
      if (layout.type != PixelU8) break;
      options.set("COMPRESS", "JPEG");
      return options.set("JPEG_QUALITY", std::to_string(std::clamp(file.quality, 1, 100)));
    case qiroCompressionLERC:
      options.set("COMPRESS", "LERC");
      return options.set("MAX_Z_ERROR", std::to_string(file.quality / 1e6));
    default:
      break;
  }
  options.set("COMPRESS", "LZW");
}

void describeNewFile(Options& options, const NewFile& file, const Layout& layout) {
  const std::string_view driver = file.format->driver;
  constexpr const char* bits[] = {"1", "2", "4"};
  if (layout.type < PixelU8 && (driver == "GTiff" || driver == "HFA"))
    options.set("NBITS", bits[layout.type]);
  if (driver != "GTiff") return;
  options.set("BIGTIFF", "IF_SAFER");
  if (file.tileWidth > 0 && file.tileHeight > 0) {
    options.set("TILED", "YES");
    options.set("BLOCKXSIZE", tileSide(file.tileWidth));
    options.set("BLOCKYSIZE", tileSide(file.tileHeight));
  }
  setCompression(options, file, layout);
  if (file.threads > 1) options.set("NUM_THREADS", std::to_string(file.threads));
}

// What the bands are is said when the file is made: one of four bytes takes them for a picture with an alpha
// band otherwise.
void describeColors(Options& options, const std::vector<BandMeaning>& bands) {
  const bool known = std::ranges::any_of(bands, [](const BandMeaning& band) { return band.color != 0; });
  if (!known || bands.size() < 2) return;
  const bool isPicture = bands.size() > 2 && bands[0].color == GCI_RedBand &&
                         bands[1].color == GCI_GreenBand && bands[2].color == GCI_BlueBand;
  options.set("PHOTOMETRIC", isPicture ? "RGB" : "MINISBLACK");
  options.set("ALPHA", bands.back().color == GCI_AlphaBand ? "YES" : "NO");
}

GDALDriverH driverOf(const NewFile& file) {
  const GDALDriverH driver = file.format->driver ? GDALGetDriverByName(file.format->driver) : nullptr;
  if (!driver)
    throw Failure{E_INVALIDARG, L"Rasters of the format '" + std::wstring(file.format->keyword) +
                                    L"' cannot be written here."};
  return driver;
}

std::string nameOf(const std::wstring& path) { return toUtf8(path); }

// An MRF file takes its coordinate system from the raster that it is made after, and from nobody later.
Dataset newMrf(const NewFile& file, const Layout& layout, Options& options) {
  const Dataset shape(VRTCreate(layout.grid.columns, layout.grid.rows));
  for (std::int32_t band = 0; band < layout.bands; ++band)
    GDALAddBand(shape.get(), static_cast<GDALDataType>(dataTypeOf(layout.type)), nullptr);
  putLayout(shape.get(), layout);
  options.set("NOCOPY", "YES");
  return Dataset(GDALCreateCopy(driverOf(file), nameOf(file.path).c_str(), shape.get(), FALSE, options.get(),
                                nullptr, nullptr));
}

Dataset newDataset(const NewFile& file, const Layout& layout, const Extras* extras) {
  Options options(file.format->options);
  describeNewFile(options, file, layout);
  if (std::string_view(file.format->driver) == "GTiff") {
    if (!extras)
      options.set("SPARSE_OK", "TRUE");
    else if (extras->bands.size() == static_cast<std::size_t>(layout.bands))
      describeColors(options, extras->bands);
  }
  const Errors errors;
  Dataset result =
      std::string_view(file.format->driver) == "MRF"
          ? newMrf(file, layout, options)
          : Dataset(GDALCreate(driverOf(file), nameOf(file.path).c_str(), layout.grid.columns,
                               layout.grid.rows, layout.bands,
                               static_cast<GDALDataType>(dataTypeOf(layout.type)), options.get()));
  if (!result) errors.fail(cannotWrite(file.path));
  putLayout(result.get(), layout);
  return result;
}

// Formats that are written as a whole take their cells from a dataset that is there. They say in warnings
// that they changed something, a place above all.
void copyWhole(const View& view, const NewFile& file, const Extras& extras, const Progress& progress) {
  const std::shared_ptr<void> shown = datasetOfView(view);
  putExtras(shown.get(), extras);
  const Options options(file.format->options);
  const Errors errors(std::string_view(file.format->driver) == "DTED");
  const Dataset result(GDALCreateCopy(driverOf(file), nameOf(file.path).c_str(), shown.get(), FALSE,
                                      options.get(), &tellProgress, const_cast<Progress*>(&progress)));
  if (!result) errors.fail(cannotWrite(file.path));
  errors.check(cannotWrite(file.path));
}

void copyMask(GDALDatasetH source, GDALDatasetH target) {
  const Errors errors;
  GDALCreateDatasetMaskBand(target, GMF_PER_DATASET);
  const GDALRasterBandH from = GDALGetMaskBand(GDALGetRasterBand(source, 1)),
                        to = GDALGetMaskBand(GDALGetRasterBand(target, 1));
  if (GDALRasterBandCopyWholeRaster(from, to, nullptr, nullptr, nullptr) != CE_None)
    errors.fail(L"The mask cannot be written");
  errors.check(L"The mask cannot be written");
}

void writeCells(GDALDatasetH target, const View& view, std::int32_t threads, const Progress& progress) {
  if (!showsWholeCells(view)) return warpInto(target, view, threads, progress);
  const std::shared_ptr<void> shown = datasetOfView(view);
  const Errors errors;
  const Options options("COMPRESSED=YES");
  if (GDALDatasetCopyWholeRaster(shown.get(), target, options.get(), &tellProgress,
                                 const_cast<Progress*>(&progress)) != CE_None)
    errors.fail(L"The cells cannot be written");
  if (hasMask(shown.get())) copyMask(shown.get(), target);
}

}  // namespace

void createFile(const NewFile& file, const Layout& layout) {
  if (file.format->writing == RasterFormat::Writing::whole)
    return copyWhole({std::make_shared<MissingCells>(layout), {}, layout}, file, {}, {});
  const Errors errors;
  Dataset result = newDataset(file, layout, nullptr);
  if (std::string_view(file.format->driver) != "GTiff") {
    for (int band = 1; band <= layout.bands; ++band)
      GDALFillRaster(GDALGetRasterBand(result.get(), band), layout.noData.value_or(0), 0);
  }
  result.reset();
  errors.check(cannotWrite(file.path));
}

void saveFile(const View& view, const NewFile& file, const Extras& extras, const Progress& progress) {
  if (file.format->writing == RasterFormat::Writing::whole) return copyWhole(view, file, extras, progress);
  const Errors errors;
  Dataset result = newDataset(file, view.layout, &extras);
  putExtras(result.get(), extras);
  writeCells(result.get(), view, file.threads, progress);
  result.reset();
  errors.check(cannotWrite(file.path));
}

void changeFile(const std::wstring& path, const std::function<void(GDALDatasetH)>& change) {
  const RasterFormat* const format = rasterFormatOfFile(path);
  const bool whole = format && format->writing == RasterFormat::Writing::whole;
  const Errors errors;
  Dataset dataset = openDataset(path, !whole);  // what such a file cannot hold goes into one beside it
  change(dataset.get());
  dataset.reset();
  errors.check(cannotWrite(path));
}

}  // namespace qiro::raster
