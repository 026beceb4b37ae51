#include "platform/raster/gdal/ownparts.h"

#include <cpl_string.h>
#include <gdal.h>

#include <algorithm>
#include <filesystem>

#include "platform/base/characters.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/os/utf8.h"
#include "platform/raster/formats.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/watchedfiles.h"

namespace qiro::raster {
namespace {

namespace fs = std::filesystem;
using Files = std::vector<std::wstring>;

bool has(const Files& files, const std::wstring& file) {
  return std::ranges::find(files, file) != files.end();
}

// Pyramids and masks are asked, too. They look for texts of their own, which may be anything: so this is watched.
Files filesReadWith(const std::wstring& raster, const char* driver) {
  const WatchedFiles watched(raster);
  const Errors quiet;
  const char* const drivers[] = {driver, nullptr};
  const Dataset dataset(GDALOpenEx(watched.name().c_str(), GDAL_OF_RASTER, drivers, nullptr, nullptr));
  Files files;
  char** const list = dataset ? GDALGetFileList(dataset.get()) : nullptr;
  for (char** name = list; name && *name; ++name) files.push_back(watched.placeOf(*name));
  CSLDestroy(list);
  return files;
}

// All that IMAGINE files list: large rasters are such, and what old programs have left.
Files filesNamed(GDALDatasetH dataset, const Files& readWith) {
  if (isReadBy(dataset, "HFA")) return readWith;
  Files named;
  for (const std::wstring& file : readWith) {
    if (equalNoCase(fromUtf8(fs::path(toUtf8(file)).extension().string()), L".aux"))
      std::ranges::move(filesReadWith(file, "HFA"), std::back_inserter(named));
  }
  return named;
}

// Nobody lists these.
Files tilesOf(GDALDatasetH dataset, const std::wstring& raster) {
  if (!isReadBy(dataset, "MRF")) return {};
  const char* const packing = GDALGetMetadataItem(dataset, "COMPRESSION", "IMAGE_STRUCTURE");
  Files tiles;
  for (const std::string_view ending : partsOfTiles(packing ? packing : ""))
    tiles.push_back(fromUtf8(fs::path(toUtf8(raster)).replace_extension(ending).string()));
  return tiles;
}

// "a.tif.aux.xml", and what pyramids and masks have themselves: "a.tif.ovr.ovr".
void addBehindName(const std::wstring& raster, const std::wstring& file, Files& parts) {
  for (const RasterSideFile& side : besideRasters()) {
    const std::wstring beside = file + std::wstring(side.ending);
    // Of one in other letters, "A.TIF.OVR", the driver tells the name.
    if (!side.isBehindName || has(parts, beside) || !fs::exists(toUtf8(beside)) || !isOwnFile(raster, beside))
      continue;
    parts.push_back(beside);
    if (side.isRaster) addBehindName(raster, beside, parts);
  }
}

// "a.tfw", "a.bil.hdr"; "a.png.ovr" is another one's. The description of a scene lies beside all its bands: it is
// nobody's own.
bool isCalledLike(const std::wstring& raster, const std::wstring& file) {
  const fs::path own(toUtf8(raster)), other(toUtf8(file));
  return other.stem() == own.stem() || other.stem() == own.filename() ||
         equalNoCase(fromUtf8(other.filename().string()), fromUtf8(own.stem().string() + "_rpc.txt"));
}

}  // namespace

std::vector<std::wstring> ownPartsOf(GDALDatasetH dataset) {
  const std::wstring raster = fromUtf8(GDALGetDescription(dataset));
  Files parts = {raster};
  const auto add = [&](const std::wstring& file) {
    if (!has(parts, file) && isCalledLike(raster, file) && isOwnFile(raster, file)) parts.push_back(file);
  };
  addBehindName(raster, raster, parts);
  // Such a file has nothing else, and its driver reads it on a thread of its own, for which nobody watches.
  if (isReadBy(dataset, "netCDF")) return parts;
  const Files readWith = filesReadWith(raster, GDALGetDriverShortName(GDALGetDatasetDriver(dataset))),
              named = filesNamed(dataset, readWith);
  for (const std::wstring& file : readWith)
    if (!has(named, file) || startsLikeImagine(file)) add(file);
  for (const std::wstring& file : tilesOf(dataset, raster)) add(file);
  return parts;
}

bool isReadBy(GDALDatasetH dataset, const char* name) {
  const GDALDriverH driver = GDALGetDatasetDriver(dataset);
  return driver && EQUAL(GDALGetDriverShortName(driver), name);
}

}  // namespace qiro::raster
