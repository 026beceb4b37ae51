// Writing a raster as an output: in how many parts, and what is done once it is there.
#pragma once

#include "platform/gp/function.h"
#include "src/toolbase/raster/rastertarget.h"

namespace qiro::raster {

struct OutputRaster {
  const wchar_t* path;
  IRaster* raster;
  const RasterTarget& target;
  String format;  // a keyword
  IRasterStorageDef* storage;
  IGPEnvironmentManager* environments;
  IGPMessages* messages;
  ITrackCancel* cancel;
  String configuration;  // a keyword of geodatabases; may be empty
  // Formats that are written in parts when the environments ask for it and the raster is large.
  std::initializer_list<const wchar_t*> inParts;
};

// Checks that the place can store the cells, and gives them the type that it stores. Nothing is written yet.
HRESULT fitToPlace(const OutputRaster& output);

// An existing raster of the name stays until the new one is whole.
HRESULT writeOutput(const OutputRaster& output, ComPtr<IRasterDataset>& saved);

// Pyramids, as the environments ask; how they end does not change the output.
void buildPyramids(const OutputRaster& output, IRasterDataset* saved);

}  // namespace qiro::raster
