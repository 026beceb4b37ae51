/*
 * Answers questions about raster formats from one table: which format a keyword or a file name
 * means, whether a file on the disk is a raster, and which cell type a format would store. Lookups
 * take the first row that matches, so the order of the table decides between rows with the same
 * keyword or extension. A name may carry a part behind the file, as in NetCDF, and is cut to the
 * file before its extension is looked at. Where the extension does not settle it, the first bytes
 * of the file do.
 */
#include "platform/raster/formats.h"

#include <algorithm>
#include <array>
#include <fstream>

#include "platform/base/characters.h"
#include "platform/datafiles/dataformats.h"
#include "platform/os/files.h"
#include "platform/raster/formatlist.h"
#include "platform/raster/writtenname.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

using Writing = RasterFormat::Writing;

// This keyword is compared in two places below: its format keeps no masks beside the cells, and it
// keeps types of less than 8 bits.
constexpr const wchar_t* kServer = L"PLR";

// Of formats with one keyword or extension the first counts.
constexpr RasterFormat kFormats[] = {
    {L"GRID", L"", "GTiff"},
    {L"TIFF", L"tif", "GTiff"},
    {L"IMAGINE Image", L"img", "HFA"},
    {L"BMP", L"bmp", "BMP"},
    {L"GIF", L"gif", "GIF", Writing::whole},
    {L"PNG", L"png", "PNG", Writing::whole},
    {L"JPEG", L"jpg", "JPEG", Writing::whole},
    {L"JP2", L"jp2", "JP2OpenJPEG", Writing::whole, "QUALITY=100 REVERSIBLE=YES"},
    {L"BIL", L"bil", "ENVI", Writing::cells, "INTERLEAVE=BIL SUFFIX=ADD", "EHdr"},
    {L"BSQ", L"bsq", "ENVI", Writing::cells, "INTERLEAVE=BSQ SUFFIX=ADD", "EHdr"},
    {L"BIP", L"bip", "ENVI", Writing::cells, "INTERLEAVE=BIP SUFFIX=ADD", "EHdr"},
    {L"ENVI", L"dat", "ENVI", Writing::cells, "SUFFIX=ADD"},
    {L"MRF", L"mrf", "MRF", Writing::cells, "COMPRESS=DEFLATE"},
    {L"CACHE", L"crf", "GTiff"},
    {L"CACHE", L"cache", "GTiff"},
    {L"DTED", L"dt0", "DTED", Writing::whole},
    {L"DTED", L"dt1", "DTED", Writing::whole},
    {L"DTED", L"dt2", "DTED", Writing::whole},
    {L"MEM", L"", "GTiff"},
    {L"FGDBR", L"tif", "GTiff"},
    {L"CRF", L"crf", "GTiff"},
    {L"JPG", L"jpg", "JPEG", Writing::whole},
    {L"GRID Stack", L"", "GTiff"},
    {L"GRID Stack 7.x", L"", "GTiff"},
    {L"TIFF", L"tiff", "GTiff"},
    {L"JPEG", L"jpeg", "JPEG", Writing::whole},
    {L"NetCDF", L"nc", "netCDF", Writing::never},
    {L"RPFTOC", L"toc", nullptr, Writing::never},
    {kServer, L"tif", "GTiff"},
};

// The types that a format stores, where it does not store them all; the smallest that holds the cells is
// taken.
struct StoredTypes {
  const char* driver;
  std::initializer_list<rstPixelType> types;
};
// Each list runs from the smaller type to the larger, because storedPixelType takes the first that
// fits. A driver without a row here has no limit.
const StoredTypes kStored[] = {
    {"GIF", {PixelU8}},
    {"BMP", {PixelU8}},
    {"JPEG", {PixelU8}},
    {"PNG", {PixelU8, PixelU16}},
    {"JP2OpenJPEG", {PixelU8, PixelU16, PixelS16}},
    {"DTED", {PixelS16}},
};

// The range must fit at both ends: PixelU8 fits into PixelS16, but PixelU16 does not, as 65,535 is
// above 32,767. Cells with fractions never fit an integer type, however small their range. A type
// without a known range holds nothing and is held by nothing.
bool holds(rstPixelType stored, rstPixelType type) {
  const auto outer = rangeOf(stored), inner = rangeOf(type);
  return outer && inner && outer->smallest <= inner->smallest && outer->largest >= inner->largest &&
         (isInteger(type) || !isInteger(stored));
}

}  // namespace

std::span<const RasterFormat> rasterFormats() { return kFormats; }

bool keepsMasks(const RasterFormat& format) { return !equalNoCase(format.keyword, kServer); }

const RasterFormat* rasterFormat(std::wstring_view keyword) {
  // The first row has to stay "GRID", which an empty keyword stands for.
  if (keyword.empty()) return &kFormats[0];
  const auto found = std::ranges::find_if(
      kFormats, [&](const RasterFormat& format) { return equalNoCase(format.keyword, keyword); });
  return found == std::end(kFormats) ? nullptr : found;
}

std::wstring_view fileOfRaster(std::wstring_view path) {
  constexpr std::wstring_view kHolder = L".nc:";
  // Without a separator find_last_of gives npos, and adding 1 makes that 0, the start of the path.
  const std::size_t name = path.find_last_of(L"/\\") + 1;
  // Searching from the last name on passes over the colon of a drive. In "C:\data\climate.nc:rain"
  // the name starts at 8 and the colon found is at 18.
  for (std::size_t at = path.find(L':', name); at != std::wstring_view::npos; at = path.find(L':', at + 1)) {
    // The bound keeps at - 3 from running below the start of the name.
    if (at >= name + 3 && equalNoCase(path.substr(at - 3, kHolder.size()), kHolder))
      return path.substr(0, at);
  }
  return path;
}
std::wstring_view partOfFile(std::wstring_view path) {
  const std::size_t file = fileOfRaster(path).size();
  // The 1 skips the colon between the file and its part.
  return file == path.size() ? std::wstring_view() : path.substr(file + 1);
}

const RasterFormat* rasterFormatOfFile(std::wstring_view name) {
  const String extension = FileSystemPath(fileOfRaster(name)).GetExtension(false);
  // The "tif" of several rows gives "TIFF", and "crf" gives "CACHE", as those rows come first. A
  // name without an extension matches the empty one of "GRID".
  const auto found = std::ranges::find_if(
      kFormats, [&](const RasterFormat& format) { return equalNoCase(format.extension, extension.view()); });
  return found == std::end(kFormats) ? nullptr : found;
}

std::wstring writtenNameOf(std::wstring_view raster) {
  const RasterFormat* const format = rasterFormatOfFile(raster);
  // Only a file that can hold several rasters needs another name; there the part is joined on with
  // an underscore, so that two rasters of one file do not get the same name.
  if (!format || !format->holdsSeveral()) return std::wstring(raster);
  const std::wstring_view part = partOfFile(raster);
  return FileSystemPath(fileOfRaster(raster)).GetBaseName().str() +
         (part.empty() ? L"" : L"_" + std::wstring(part)) + L".tif";
}

// The first bytes of a plain file; zeros for those that it lacks, and for all others.
template <std::size_t size>
static std::array<char, size> startOf(std::wstring_view path) {
  std::array<char, size> start = {};
  // With an error code, a path that cannot be examined counts as no plain file and does not throw.
  std::error_code ignored;
  if (std::filesystem::is_regular_file(toSystemPath(path), ignored))
    std::ifstream(toSystemPath(path), std::ios::binary).read(start.data(), size);
  return start;
}

bool startsLikeImagine(std::wstring_view path) {
  constexpr std::string_view kCells = "ERDAS_IMG_EXTERNAL_RASTER", kOthers = "EHFA_HEADER_TAG";
  // The longer mark sets how much is read; the shorter one is then compared as a beginning.
  const auto start = startOf<kCells.size()>(path);
  const std::string_view mark(start.data(), start.size());
  return mark == kCells || mark.starts_with(kOthers);
}

bool startsLikeTiff(std::wstring_view path) {
  const auto start = startOf<4>(path);
  const std::string_view mark(start.data(), start.size());
  // The lengths are given because the marks contain zero bytes, at which a plain literal would
  // end. II and MM are the two byte orders, * the classic TIFF and + the BigTIFF.
  return mark == std::string_view("II*\0", 4) || mark == std::string_view("MM\0*", 4) ||
         mark == std::string_view("II+\0", 4) || mark == std::string_view("MM\0+", 4);
}

// Pyramids and masks are TIFF files too, which lie beside their raster.
static bool belongsToRaster(std::wstring_view path) {
  const String extension = FileSystemPath(path).GetExtension();
  // The ending alone is not enough: the file without it must exist too, else the file stands for
  // itself.
  return std::ranges::any_of(besideRasters(), [&](const SideFile& side) {
    return side.isRaster && equalNoCase(extension.view(), side.ending) &&
           FileExists(path.substr(0, path.size() - side.ending.size()));
  });
}

bool isRasterFile(std::wstring_view raster) {
  const std::wstring_view path = fileOfRaster(raster);
  if (!FileExists(path) || isFolder(path) || belongsToRaster(path)) return false;
  const RasterFormat* format = rasterFormatOfFile(path);
  // Files without a known extension are judged by their first bytes, and those of a database are
  // ruled out before that.
  if (!format || !*format->extension)
    return !isDatabaseFile(path) && !isBesideDatabase(path) && startsLikeTiff(path);
  // "dat" is many things; a raster has a header beside it.
  FileSystemPath header{path};
  // Both ways of naming a header count: for "a.dat" these are "a.hdr" and "a.dat.hdr".
  header.SetExtension(L"hdr");
  return format->driver && (!equalNoCase(format->extension, L"dat") ||
                            FileExists(std::wstring(path) + L".hdr") || FileExists(header.view()));
}

rstPixelType storedPixelType(std::wstring_view name, rstPixelType type, std::int32_t bands,
                             bool hasColorMap) {
  const RasterFormat* format = rasterFormat(name);
  // The name is tried as a keyword first, then as an extension: "img" is no keyword, but "x.img"
  // leads to the IMAGINE row.
  if (!format) format = rasterFormatOfFile(L"x." + std::wstring(name));
  // This also has to come before the driver is read, since the row with a null driver is one that
  // is never written.
  if (!format || format->writing == Writing::never || !rangeOf(type)) return PixelUnknown;
  const std::string_view driver = format->driver;
  if (hasColorMap && (driver == "JPEG" || driver == "ENVI" || driver == "DTED")) return PixelUnknown;
  if (hasColorMap && driver == "PNG" && type > PixelU8) return PixelUnknown;
  if (bands > 1 && (driver == "GIF" || driver == "DTED")) return PixelUnknown;
  if (bands > 4 && driver == "PNG") return PixelUnknown;
  if (bands != 1 && bands != 3 && (driver == "JPEG" || driver == "BMP")) return PixelUnknown;
  // No signed 8-bit cells are stored; the next signed type takes them. A format with unsigned
  // types only then refuses them.
  if (type == PixelS8) type = PixelS16;
  // "GRID" has the same driver as "TIFF", yet its bits are widened, so the keyword is asked and
  // not the driver.
  const bool keepsBits =
      equalNoCase(format->keyword, L"TIFF") || equalNoCase(format->keyword, kServer) || driver == "HFA";
  if (type < PixelU8 && !keepsBits) type = PixelU8;
  for (const StoredTypes& limited : kStored) {
    if (driver != limited.driver) continue;
    // For PNG, PixelU16 fails on the first type and takes the second; for DTED, PixelU8 becomes
    // PixelS16.
    const auto found = std::ranges::find_if(limited.types, [&](rstPixelType t) { return holds(t, type); });
    return found == limited.types.end() ? PixelUnknown : *found;
  }
  return type;
}

}  // namespace qiro
