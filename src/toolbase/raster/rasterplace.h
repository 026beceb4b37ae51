// Where a new raster goes: its workspace and its name there.
#pragma once

#include "platform/geometry/geometry.h"
#include "platform/gp/utilities.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterworkspace.h"
#include "platform/text/string.h"

namespace qiro::raster {

// A dataset exists at the path of a new one.
inline constexpr HRESULT kDatasetExists = detail::code(0x80040303);

struct RasterPlace {
  ComPtr<IWorkspace> workspace;
  String name;
  ComPtr<IRasterCatalog> catalog;  // the raster becomes a row of it; null for others
  bool inMemory = false;
  bool inDatabase = false;  // a geodatabase that is not in memory

  // "MEM" in memory, else the given format.
  String formatOr(const String& format) const { return inMemory ? String(L"MEM") : format; }
};
HRESULT findPlace(IGPUtilities* utilities, const wchar_t* path, RasterPlace& place);

// Whether a dataset has the name, or the row of a catalog, that a raster of the format would get.
bool isTaken(const RasterPlace& place, const String& format);

// The raster's first band has colours.
VARIANT_BOOL hasColorMap(IRaster* raster);

// What a new dataset takes over from a raster.
struct RasterShape {
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> reference;
  WKSEnvelope box;
  double cellX = 0, cellY = 0;
  std::int32_t columns = 0, rows = 0, bands = 1;
  rstPixelType type = PixelUnknown;
  VARIANT_BOOL hasColors = VARIANT_FALSE;
};
HRESULT readShape(IRaster* raster, RasterShape& shape);

}  // namespace qiro::raster
