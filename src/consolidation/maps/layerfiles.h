// Layer files of a package.
#pragma once

#include "platform/carto/map.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

struct LayerFile {
  std::int32_t number = -1;  // in the file's name; negative for none
  bool withData = true;      // else the layer goes as it is
  String source = {};        // the layer file that it was read from: its metadata comes along
  String target = {};        // the path of the copy; empty for one of the layer's name in the release folder
};
// The path of the file; empty, with a warning at the end of the run, for a layer that cannot be copied.
String packLayerFile(PackageRun& run, const ComPtr<ILayer>& layer, const LayerFile& file,
                     IMap* map = nullptr);

}  // namespace qiro::consolidation
