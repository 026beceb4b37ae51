#include "platform/raster/gdal/ownparts.h"

#include <cpl_string.h>
#include <gdal.h>

#include <algorithm>
#include <filesystem>

#include "platform/base/characters.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/os/files.h"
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

Files listOf(GDALDatasetH dataset) {
  Files files;
  char** const list = GDALGetFileList(dataset);
  for (char** name = list; name && *name; ++name) files.push_back(fromUtf8(*name));
  CSLDestroy(list);
  return files;
}

// Pyramids and masks are asked, too. They look for texts of their own, which may be anything: so this is watched.
Files filesReadWith(const std::wstring& raster, const char* driver) {
  const WatchedFiles watched(raster);
  const Errors quiet;
  const char* const drivers[] = {driver, nullptr};
  const Dataset dataset(GDALOpenEx(watched.name().c_str(), GDAL_OF_RASTER, drivers, nullptr, nullptr));
  Files files = dataset ? listOf(dataset.get()) : Files();
  for (std::wstring& file : files) file = watched.placeOf(toUtf8(file));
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

// An ".mrf" has its cells beside it, in a file that is called by the way of packing them: "a.idx" and "a.pzp" for
// "DEFLATE". Other files with such endings are not its own: a ".til" comes with scenes, too.
constexpr std::pair<std::string_view, std::string_view> kPackings[] = {
    {"PNG", ".ppg"},     {"PPNG", ".ppg"}, {"JPEG", ".pjg"}, {"JPNG", ".pjp"}, {"NONE", ".til"},
    {"DEFLATE", ".pzp"}, {"ZSTD", ".pzs"}, {"TIF", ".ptf"},  {"LERC", ".lrc"},
};

// Nobody lists these.
Files tilesOf(GDALDatasetH dataset, const std::wstring& raster) {
  if (!isReadBy(dataset, "MRF")) return {};
  const char* const packing = GDALGetMetadataItem(dataset, "COMPRESSION", "IMAGE_STRUCTURE");
  const auto beside = [&](std::string_view ending) {
    return fromUtf8(fs::path(toUtf8(raster)).replace_extension(ending).string());
  };
  Files tiles = {beside(".idx")};
  for (const auto& [name, ending] : kPackings)
    if (packing && name == packing) tiles.push_back(beside(ending));
  return tiles;
}

// "a.tif.aux.xml", and what pyramids and masks have themselves: "a.tif.ovr.ovr".
void addBehindName(const std::wstring& raster, const std::wstring& file, Files& parts) {
  for (const SideFile& side : besideRasters()) {
    const std::wstring beside = file + std::wstring(side.ending);
    // Of one in other letters, "A.TIF.OVR", the driver tells the name.
    if (!side.isBehindName || has(parts, beside) || !fs::exists(toUtf8(beside)) || !isOwnFile(raster, beside))
      continue;
    parts.push_back(beside);
    if (side.isRaster) addBehindName(raster, beside, parts);
  }
}

std::wstring textOf(const fs::path& name) { return fromUtf8(name.string()); }

// "a.tfw", "A.HDR", "a.bil.hdr"; "a.png.ovr" is another one's. The description of a scene lies beside all its bands: it is
// nobody's own.
bool isCalledLike(const std::wstring& raster, const std::wstring& file) {
  const fs::path own(toUtf8(raster)), other(toUtf8(file));
  return equalNoCase(textOf(other.stem()), textOf(own.stem())) ||
         equalNoCase(textOf(other.stem()), textOf(own.filename())) ||
         equalNoCase(textOf(other.filename()), textOf(own.stem()) + L"_rpc.txt");
}

}  // namespace

std::vector<std::wstring> ownPartsOf(GDALDatasetH dataset) {
  const std::wstring raster = fromUtf8(GDALGetDescription(dataset));
  Files parts = {raster};
  const auto add = [&](const std::wstring& named) {
    const std::wstring file = textOf(toSystemPath(named));  // drivers tell some in other letters
    if (!has(parts, file) && isCalledLike(raster, file) && isOwnFile(raster, file)) parts.push_back(file);
  };
  addBehindName(raster, raster, parts);
  // Such a file has nothing else, and its driver reads it on a thread of its own, for which nobody watches.
  if (isReadBy(dataset, "netCDF")) return parts;
  Files readWith = filesReadWith(raster, GDALGetDriverShortName(GDALGetDatasetDriver(dataset)));
  if (readWith.empty())
    readWith = listOf(dataset);  // a header in other letters is found among the folder's names alone
  const Files named = filesNamed(dataset, readWith);
  for (const std::wstring& file : readWith)
    if (!has(named, file) || startsLikeImagine(file)) add(file);
  for (const std::wstring& file : tilesOf(dataset, raster)) add(file);
  return parts;
}

std::wstring cellsNamedBy(GDALDatasetH dataset) {
  const Files files = filesReadWith(fromUtf8(GDALGetDescription(dataset)), "HFA");
  const auto cells = std::ranges::find_if(files, [](const std::wstring& file) {
    return equalNoCase(textOf(fs::path(toUtf8(file)).extension()), L".ige");
  });
  return cells == files.end() ? std::wstring() : *cells;
}

bool isReadBy(GDALDatasetH dataset, const char* name) {
  const GDALDriverH driver = GDALGetDatasetDriver(dataset);
  return driver && EQUAL(GDALGetDriverShortName(driver), name);
}

}  // namespace qiro::raster
