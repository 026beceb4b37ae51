// The formats that rasters are stored in. One table knows them all; everything else asks here.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "platform/raster/pixeltype.h"

namespace qiro {

struct RasterFormat {
  const wchar_t* keyword;    // "TIFF"
  const wchar_t* extension;  // of its files, without a dot; empty for none
  const char* driver;        // how the library below calls it; null for one that is not read or written
  enum class Writing { cells, whole, never } writing = Writing::cells;  // whole: only from a raster there is
  const char* options = "";                                             // for new files, separated by blanks
  const char* readers = "";  // drivers that read other files of the extension

  bool holdsSeveral() const { return driver && std::string_view(driver) == "netCDF"; }  // rasters in a file
};

// By keyword, in any letter case; an empty one is "GRID". Null for an unknown one.
const RasterFormat* rasterFormat(std::wstring_view keyword);
// A file may hold several rasters: "climate.nc:rain" is one of them. This is the file's own name or path, and
// the one below that of the raster in it; empty for most.
std::wstring_view fileOfRaster(std::wstring_view path);
std::wstring_view partOfFile(std::wstring_view path);
// By the extension of a file's name; "GRID" without one. Null for an extension that is no raster's.
const RasterFormat* rasterFormatOfFile(std::wstring_view name);
// Whether a file that exists is a raster, by its extension or else by its first bytes.
bool isRasterFile(std::wstring_view path);
bool keepsMasks(const RasterFormat& format);  // beside the cells
bool startsLikeTiff(std::wstring_view path);  // false for all that is no plain file
// The same for an ".img", and for what such a raster keeps beside it: more cells in an ".ige", pyramids in an ".rrd".
bool startsLikeImagine(std::wstring_view path);

// The type that a raster's cells would have in the format; PixelUnknown when it cannot store them.
// A format may be named by its extension too.
rstPixelType storedPixelType(std::wstring_view format, rstPixelType type, std::int32_t bands,
                             bool hasColorMap);

}  // namespace qiro
