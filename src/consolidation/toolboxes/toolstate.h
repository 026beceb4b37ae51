// What a run remembers while it packs results and toolboxes.
#pragma once

#include <vector>

#include "platform/com/comptr.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

struct ToolState {
  // A layer or table of the map that a tool's value names. However many values do, it has one copy.
  struct MapItem {
    ComPtr<IUnknown> source, copy;
    std::int32_t place = 0;  // in the map; behind all others for one that is not there
  };
  std::vector<MapItem> layers, tables;

  // Which layer stands for a parameter of the process that is packed now.
  struct ParameterLayer {
    String parameter;
    ComPtr<IUnknown> layer;
  };
  std::vector<ParameterLayer> parameterLayers;
};

}  // namespace qiro::consolidation
