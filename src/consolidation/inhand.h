// What is in hand while one document, tool or process is packed. What the run remembers of all that it has packed
// stands apart from it: maps/mapstate.h and toolboxes/toolstate.h. It is only set by who takes something in hand
// (takeninhand.h), and is empty in between.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/gp/environment.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

// The layer that stands for a parameter of a process.
struct ParameterLayer {
  String parameter;
  ComPtr<IUnknown> layer;
};

struct InHand {
  // A map or a layer file.
  String documentFolder = {};
  bool keepsLostLayers = false;  // those without data stay in the document, after a warning

  // A toolbox, and one of its tools.
  String toolboxFolder = {};
  std::set<String, LessNoCase> outputPlaces =
      {};  // the tool's parameters that say where outputs go (opendata.h)
  std::set<String, LessNoCase> openVariables = {};  // of its model, that only a run fills (opendata.h)
  std::set<std::wstring> madeHere = {};  // where the model's processes write that are packed already

  // A model, or a process.
  ComPtr<IGPEnvironmentManager> settings = {};  // that its values are read with (toolboxes/toolsettings.h)
  std::vector<ParameterLayer> parameterLayers = {};  // of the process
};

}  // namespace qiro::consolidation
