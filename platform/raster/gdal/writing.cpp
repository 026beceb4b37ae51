#include "platform/raster/gdal/writing.h"

#include <cpl_string.h>
#include <gdal.h>
#include <gdal_vrt.h>

#include <algorithm>
#include <ranges>

#include "platform/os/asidefiles.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/raster/gdal/description.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/views.h"
#include "platform/raster/gdal/workshop.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasterfiles.h"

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

// What a new dataset's cells are called by the library below.
struct StoredCells {
  GDALDataType type;
  std::string bits;  // "NBITS" of whole bytes with fewer
  bool isSigned = false;
};

bool isLong(const StoredCells& cells) { return cells.type == GDT_Int64 || cells.type == GDT_UInt64; }

// Lossy kinds are taken where they can hold the cells; all others keep every value.
void setCompression(Options& options, const TargetFile& file, const Layout& layout,
                    const StoredCells& cells) {
  switch (file.compression) {
    case qiroCompressionNone:
      return;
    case qiroCompressionJPEG:
      if (layout.type != PixelU8) break;
      options.set("COMPRESS", "JPEG");
      return options.set("JPEG_QUALITY", std::to_string(std::clamp(file.quality, 1, 100)));
    case qiroCompressionLERC:
      if (isLong(cells) || !cells.bits.empty()) break;
      options.set("COMPRESS", "LERC");
      return options.set("MAX_Z_ERROR", std::to_string(file.quality / 1e6));
    default:
      break;
  }
  options.set("COMPRESS", "LZW");
}

void describeTarget(Options& options, const TargetFile& file, const Layout& layout,
                    const StoredCells& cells) {
  const std::string_view driver = file.format->driver;
  if (driver != "GTiff") return;
  options.set("BIGTIFF", "IF_SAFER");
  if (file.tileWidth > 0 && file.tileHeight > 0) {
    options.set("TILED", "YES");
    options.set("BLOCKXSIZE", tileSide(file.tileWidth));
    options.set("BLOCKYSIZE", tileSide(file.tileHeight));
  }
  setCompression(options, file, layout, cells);
  if (file.threads > 1) options.set("NUM_THREADS", std::to_string(file.threads));
}

// What the bands are is said when the file is made: one of three or four bytes takes them for a picture, and the
// last one for its opacity, where nobody says it.
void describeColors(Options& options, const TargetFile& file, const std::vector<BandMeaning>& bands) {
  constexpr std::int32_t kPicture[] = {kRed, kGreen, kBlue};
  const bool isPicture = std::ranges::equal(bands | std::views::take(3), kPicture, {}, &BandMeaning::color);
  const bool endsInOpacity = !bands.empty() && bands.back().color == kOpacity;
  if (std::string_view(file.format->driver) == "MRF") {
    if (!endsInOpacity && (!isPicture || bands.size() > 3)) options.set("PHOTOMETRIC", "MULTISPECTRAL");
    return;
  }
  options.set("PHOTOMETRIC", isPicture ? "RGB" : "MINISBLACK");
  options.set("ALPHA", endsInOpacity ? "YES" : "NO");
}

GDALDriverH driverOf(const TargetFile& file) {
  const GDALDriverH driver = file.format->driver ? GDALGetDriverByName(file.format->driver) : nullptr;
  if (!driver)
    throw Failure{E_INVALIDARG, L"Rasters of the format '" + std::wstring(file.format->keyword) +
                                    L"' cannot be written here."};
  return driver;
}

std::string nameOf(const std::wstring& path) { return toUtf8(path); }

StoredCells cellsFor(rstPixelType type) {
  constexpr const char* bits[] = {"1", "2", "4"};
  return {static_cast<GDALDataType>(dataTypeOf(type)), type < PixelU8 ? bits[type] : ""};
}

std::string structureOf(GDALRasterBandH band, const char* name) {
  const char* const text = GDALGetMetadataItem(band, name, "IMAGE_STRUCTURE");
  return text ? text : "";
}
StoredCells cellsLike(GDALDatasetH stored) {
  const GDALRasterBandH band = GDALGetRasterBand(stored, 1);
  return {GDALGetRasterDataType(band), structureOf(band, "NBITS"),
          structureOf(band, "PIXELTYPE") == "SIGNEDBYTE"};
}

bool isDriver(const TargetFile& file, std::string_view name) { return name == file.format->driver; }

bool canStore(const TargetFile& file, const StoredCells& cells) {
  if (cells.isSigned) return isDriver(file, "GTiff") || isDriver(file, "HFA");
  if (isLong(cells) && isDriver(file, "GTiff")) return true;  // which its list of types does not say
  const char* const types = GDALGetMetadataItem(driverOf(file), GDAL_DMD_CREATIONDATATYPES, nullptr);
  const Options known(types ? types : "");
  return CSLFindString(known.get(), GDALGetDataTypeName(cells.type)) >= 0;
}

void putNoDataLike(GDALDatasetH target, GDALDatasetH source) {
  for (int number = 1; number <= GDALGetRasterCount(target); ++number) {
    const GDALRasterBandH from = GDALGetRasterBand(source, number), to = GDALGetRasterBand(target, number);
    int has = FALSE;
    if (GDALGetRasterDataType(from) == GDT_Int64) {
      const std::int64_t value = GDALGetRasterNoDataValueAsInt64(from, &has);
      if (has) GDALSetRasterNoDataValueAsInt64(to, value);
    } else if (GDALGetRasterDataType(from) == GDT_UInt64) {
      const std::uint64_t value = GDALGetRasterNoDataValueAsUInt64(from, &has);
      if (has) GDALSetRasterNoDataValueAsUInt64(to, value);
    } else {
      const double value = GDALGetRasterNoDataValue(from, &has);
      if (has) GDALSetRasterNoDataValue(to, value);
    }
  }
}

// An MRF file takes its coordinate system and the value of missing cells from the raster that it is made
// after, and from nobody later.
Dataset newMrf(const TargetFile& file, const Layout& layout, const StoredCells& cells, const Origin& origin,
               Options& options) {
  const Dataset shape(VRTCreate(layout.grid.columns, layout.grid.rows));
  for (std::int32_t band = 0; band < layout.bands; ++band) GDALAddBand(shape.get(), cells.type, nullptr);
  putLayout(shape.get(), layout);
  if (origin.isWhole) putNoDataLike(shape.get(), origin.file), describe(shape.get(), origin);
  options.set("NOCOPY", "YES");
  return Dataset(GDALCreateCopy(driverOf(file), nameOf(file.path).c_str(), shape.get(), FALSE, options.get(),
                                nullptr, nullptr));
}

Dataset newDataset(const TargetFile& file, const Layout& layout, const StoredCells& cells,
                   const Extras* extras, const Origin& origin) {
  Options options(file.format->options);
  describeTarget(options, file, layout, cells);
  if (!cells.bits.empty() && (isDriver(file, "GTiff") || isDriver(file, "HFA")))
    options.set("NBITS", cells.bits);
  if (cells.isSigned) options.set("PIXELTYPE", "SIGNEDBYTE");
  if (isDriver(file, "GTiff") && !extras) options.set("SPARSE_OK", "TRUE");
  if (layout.bands > 1 && (isDriver(file, "GTiff") || isDriver(file, "MRF"))) {
    const bool isSaid = extras && extras->bands.size() == static_cast<std::size_t>(layout.bands);
    describeColors(options, file, isSaid ? extras->bands : std::vector<BandMeaning>());
  }
  const Errors errors;
  Dataset result = isDriver(file, "MRF")
                       ? newMrf(file, layout, cells, origin, options)
                       : Dataset(GDALCreate(driverOf(file), nameOf(file.path).c_str(), layout.grid.columns,
                                            layout.grid.rows, layout.bands, cells.type, options.get()));
  if (!result) errors.fail(cannotWrite(file.path));
  return result;
}

// A picture has no cells beyond its colours: the value of missing ones gets one that nobody sees.
void colorMissing(GDALDatasetH target, const Layout& layout) {
  const GDALRasterBandH band = GDALGetRasterBand(target, 1);
  const GDALColorTableH own = GDALGetRasterColorTable(band);
  if (!own || !layout.noData || *layout.noData < GDALGetColorEntryCount(own) || *layout.noData > 255) return;
  const GDALColorTableH colors = GDALCloneColorTable(own);
  const GDALColorEntry unseen{};
  GDALSetColorEntry(colors, static_cast<int>(*layout.noData), &unseen);
  GDALSetRasterColorTable(band, colors);
  GDALDestroyColorTable(colors);
}

// A JPEG changes all numbers by a little, and has a mask that tells which cells are missing. GDAL makes it for one band by
// itself, and for several where they say together what is missing.
constexpr char kMissingTogether[] = "NODATA_VALUES";
Dataset missingTogether(GDALDatasetH shown) {
  std::string values;
  for (int band = 1; band <= GDALGetRasterCount(shown); ++band) {
    int has = FALSE;
    const double value = GDALGetRasterNoDataValue(GDALGetRasterBand(shown, band), &has);
    if (!has) return nullptr;
    values += (band == 1 ? "" : " ") + std::to_string(value);
  }
  Dataset result(GDALCreateCopy(GDALGetDriverByName("VRT"), "", shown, FALSE, nullptr, nullptr, nullptr));
  GDALSetMetadataItem(result.get(), kMissingTogether, values.c_str(), nullptr);
  return result;
}

// Formats that are written as a whole take their cells from a dataset that is there. They say in warnings
// that they changed something, a place above all.
void copyWhole(const TargetFile& file, GDALDatasetH shown, const Progress& progress) {
  Options options(file.format->options);
  if (isDriver(file, "JPEG") && file.compression == qiroCompressionJPEG)
    options.set("QUALITY", std::to_string(std::clamp(file.quality, 10, 100)));  // it takes no lower one
  Errors errors(progress, isDriver(file, "DTED"));
  const bool isChanged = isDriver(file, "JPEG") && GDALGetRasterCount(shown) > 1 && !hasMask(shown);
  const Dataset masked = isChanged ? missingTogether(shown) : nullptr;
  Dataset result(GDALCreateCopy(driverOf(file), nameOf(file.path).c_str(), masked ? masked.get() : shown,
                                FALSE, options.get(), &tellProgress, &errors));
  if (!result) errors.fail(cannotWrite(file.path));
  if (masked) GDALSetMetadataItem(result.get(), kMissingTogether, nullptr, nullptr);
  result.reset();  // a full disk may be told only now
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

void copyCells(GDALDatasetH source, GDALDatasetH target, const Progress& progress) {
  Errors errors(progress);
  const Options options("COMPRESSED=YES");
  if (GDALDatasetCopyWholeRaster(source, target, options.get(), &tellProgress, &errors) != CE_None)
    errors.fail(L"The cells cannot be written");
  if (hasMask(source)) copyMask(source, target);
}

bool isSameSystem(const CoordinateSystem* one, const CoordinateSystem* other) {
  return one == other || (one && other && one->sameAs(*other));
}

// Whether the view shows the cells of its source where they lie, all of them and as they are.
bool showsAll(const View& view) {
  const Layout &source = view.source->layout(), &wanted = view.layout;
  return view.bands.empty() && source.grid == wanted.grid && source.bands == wanted.bands &&
         source.type == wanted.type && source.noData == wanted.noData &&
         isSameSystem(source.system.get(), wanted.system.get());
}

// The file behind a view. A raster that nobody changed is written from it, not from the cells that are shown:
// those face north, are numbers that every format has, and have one value for what is missing.
Origin originOf(const View& view, const TargetFile& file) {
  const auto source = std::dynamic_pointer_cast<DatasetSource>(view.source);
  Origin origin{source ? source->stored() : nullptr, view.bands};
  for (int band = 0; view.bands.empty() && band < view.layout.bands; ++band) origin.bands.push_back(band);
  origin.hasSystem = isSameSystem(view.source->layout().system.get(), view.layout.system.get());
  origin.isWhole = origin.file && showsAll(view) && canStore(file, cellsLike(origin.file)) &&
                   (isDriver(file, "HFA") || !hasSeveralNoData(origin.file));
  return origin;
}

// Who counts the cells while they are written sees them as they are shown.
bool isSeenAsStored(const View& view, const Origin& origin) {
  return dynamic_cast<DatasetSource&>(*view.source).dataset() == origin.file &&
         cellsLike(origin.file).type == dataTypeOf(view.layout.type);
}

// Whole numbers of 64 bits are shown as floating-point ones. Where cells only move they stay what they are.
bool keepsLongNumbers(const View& view, const Origin& origin, const TargetFile& file) {
  if (!origin.file || origin.isWhole || dynamic_cast<DatasetSource&>(*view.source).dataset() != origin.file)
    return false;
  const StoredCells cells = cellsLike(origin.file);
  const Layout &source = view.source->layout(), &wanted = view.layout;
  return isLong(cells) && source.type == wanted.type && (!wanted.noData || source.noData == wanted.noData) &&
         canStore(file, cells) && showsWholeCells(view);
}

void writeCells(GDALDatasetH target, View view, const Origin& origin, std::int32_t threads,
                const Progress& progress) {
  const bool isSeen = view.watched && (!origin.file || isSeenAsStored(view, origin));
  if (origin.isWhole)
    return copyCells(isSeen ? datasetOf(view.watched).get() : origin.file, target, progress);
  const StoredCells cells = cellsLike(target);
  if (isSeen && !isLong(cells)) view.source = view.watched;
  if (!showsWholeCells(view)) return warpInto(target, view, threads, progress);
  copyCells(datasetOfView(view, isLong(cells) ? cells.type : 0).get(), target, progress);
}

void write(const View& view, const TargetFile& file, const Extras& extras, const Origin& origin,
           const Progress& progress) {
  const auto say = [&](GDALDatasetH target) {
    const Errors quiet;  // some formats have taken all of it when they were made
    if (!origin.isWhole) putLayout(target, view.layout);
    origin.file ? describe(target, origin) : putExtras(target, extras);
  };
  const Errors errors;
  if (file.format->writing == RasterFormat::Writing::whole) {
    const std::shared_ptr<void> shown = origin.isWhole ? nullptr : datasetOfView(view);
    if (shown) say(shown.get()), colorMissing(shown.get(), view.layout);
    copyWhole(file, shown ? shown.get() : origin.file, progress);
  } else {
    const bool staysLong = keepsLongNumbers(view, origin, file);
    const StoredCells cells =
        origin.isWhole || staysLong ? cellsLike(origin.file) : cellsFor(view.layout.type);
    Layout layout = view.layout;
    if (origin.isWhole)  // a rotated raster lies in a larger one
      layout.grid.columns = GDALGetRasterXSize(origin.file),
      layout.grid.rows = GDALGetRasterYSize(origin.file);
    Dataset result = newDataset(file, layout, cells, &extras, origin);
    if (origin.isWhole && !isDriver(file, "MRF")) putNoDataLike(result.get(), origin.file);
    say(result.get());
    if (staysLong && view.layout.noData) putNoDataLike(result.get(), origin.file);
    writeCells(result.get(), view, origin, file.threads, progress);
  }
  errors.check(cannotWrite(file.path));
}

// Other cells than all of such a raster lie in rows that run east.
bool isRotated(GDALDatasetH dataset) {
  double place[6] = {};
  return GDALGetGeoTransform(dataset, place) == CE_None && (place[2] != 0 || place[4] != 0);
}

// Whole numbers of 64 bits become floating-point ones where cells change or a format knows no others.
bool losesLongNumbers(GDALDatasetH written, GDALDatasetH source) {
  constexpr double kLongest = 9007199254740992;  // 2 to the power of 53
  const GDALDataType type = GDALGetRasterDataType(GDALGetRasterBand(source, 1));
  if ((type != GDT_Int64 && type != GDT_UInt64) ||
      type == GDALGetRasterDataType(GDALGetRasterBand(written, 1)))
    return false;
  double range[2] = {};
  for (int band = 1; band <= GDALGetRasterCount(source); ++band) {
    if (GDALComputeRasterMinMax(GDALGetRasterBand(source, band), FALSE, range),
        range[0] <= -kLongest || range[1] >= kLongest)
      return true;
  }
  return false;
}

}  // namespace

void createFile(const TargetFile& file, const Layout& layout) {
  const View missing{std::make_shared<MissingCells>(layout), {}, layout};
  if (file.format->writing == RasterFormat::Writing::whole)
    return copyWhole(file, datasetOfView(missing).get(), {});
  const Errors errors;
  Dataset result = newDataset(file, layout, cellsFor(layout.type), nullptr, {});
  {
    const Errors quiet;  // some formats have taken all of it when they were made
    putLayout(result.get(), layout);
  }
  if (!isDriver(file, "GTiff")) {
    for (int band = 1; band <= layout.bands; ++band)
      GDALFillRaster(GDALGetRasterBand(result.get(), band), layout.noData.value_or(0), 0);
  }
  result.reset();
  errors.check(cannotWrite(file.path));
}

// Formats may have no words for the system that the cells were brought to, or computed in.
static std::vector<std::wstring> lostSystem(const View& view, const TargetFile& file) {
  const Dataset written = openCheckedDataset(file.path, false);
  if (!view.layout.system || GDALGetSpatialRef(written.get())) return {};
  return {L"the coordinate system"};
}

std::vector<std::wstring> saveFile(const View& view, const TargetFile& file, const Extras& extras,
                                   const Progress& progress) {
  Origin origin = originOf(view, file);
  write(view, file, extras, origin, progress);
  if (!origin.file) return lostSystem(view, file);
  const bool wasTurned =
      origin.isWhole && !isSamePlace(openCheckedDataset(file.path, false).get(), origin.file);
  if (wasTurned) {  // the format cannot say where such cells lie
    origin.isWhole = false;
    write(view, file, extras, origin, progress);
  }
  std::vector<std::wstring> losses = complete(file.path, origin);
  if (!origin.hasSystem) std::ranges::move(lostSystem(view, file), std::back_inserter(losses));
  if (wasTurned || (!origin.isWhole && origin.hasSystem && isRotated(origin.file)))
    losses.emplace_back(L"the direction of its rows");
  if (losesLongNumbers(openCheckedDataset(file.path, false).get(), origin.file))
    losses.emplace_back(L"the last digits of large whole numbers");
  return losses;
}

static void changeOpen(Dataset dataset, const std::wstring& path,
                       const std::function<void(GDALDatasetH)>& change) {
  const Errors errors;
  change(dataset.get());
  dataset.reset();
  errors.check(cannotWrite(path));
}

void changeBeside(const std::wstring& path, const std::function<void(GDALDatasetH)>& change) {
  if (path.starts_with(L"/vsimem/")) return changeOpen(openDataset(path, false), path, change);
  const Workshop workshop(path, ".aux.xml");
  changeOpen(openCheckedDataset(workshop.raster(), false), path, change);
  workshop.deliver();
}

void changeFile(const std::wstring& path, const std::function<void(GDALDatasetH)>& change) {
  const RasterFormat* const format = rasterFormatOfFile(path);
  const bool whole = format && format->writing != RasterFormat::Writing::cells;
  if (!partOfFile(path).empty())
    throw Failure{E_ACCESSDENIED, L"'" + path + L"' lies in a file with other rasters, which is only read."};
  if (whole) return changeBeside(path, change);
  if (path.starts_with(L"/vsimem/")) return changeOpen(openDataset(path, true), path, change);
  const std::filesystem::path file = toSystemPath(path);
  const AsideFiles::Writing noted(file, false);  // it may be the output of a run that goes on
  const struct Change {
    const AsideFiles::Writing& noted;
    const std::filesystem::path& file;
    ~Change() { noted.end(file); }
  } ending{noted, file};
  noted.begin();
  const std::wstring beside = path + L".aux.xml";
  const auto rights = rightsBeside(file, toSystemPath(beside));
  changeOpen(openDataset(path, true), path, change);
  std::vector<std::wstring> changed = {path};
  if (FileExists(beside)) changed.push_back(beside);
  if (FileExists(beside) && rights) takeRights(toSystemPath(beside), *rights);
  saveRasterFiles(changed);
}

}  // namespace qiro::raster
