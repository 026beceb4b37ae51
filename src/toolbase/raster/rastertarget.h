// The place of a new raster, opened for who makes it there.
#pragma once

#include "platform/geodatabase/place.h"
#include "platform/gp/utilities.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterworkspace.h"

namespace qiro::raster {

// A dataset exists at the path of a new one.
inline constexpr HRESULT kDatasetExists = detail::code(0x80040303);

struct RasterTarget {
  ComPtr<IWorkspace> workspace;
  String name;                     // there
  ComPtr<IRasterCatalog> catalog;  // the raster becomes a row of it; null for others
  bool inMemory = false;
  bool inDatabase = false;  // a geodatabase that is not in memory
  Place place;

  // "MEM" in memory, else the given format.
  String formatOr(const String& format) const { return inMemory ? String(L"MEM") : format; }
  // Whether something has the name already that a raster of the format would get.
  bool isTaken(const String& format) const;
};
HRESULT openTarget(IGPUtilities* utilities, const wchar_t* path, RasterTarget& target);

}  // namespace qiro::raster
