// What is in hand while one document, tool or process is packed, apart from what the run remembers of all that it
// has packed (maps/mapstate.h, toolboxes/toolstate.h). Who takes something in hand sets it (takeninhand.h); in
// between it is empty.
#pragma once

#include <map>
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

using StepLayers = std::map<String, ComPtr<IGPValue>, LessNoCase>;  // toolboxes/steplayers.h

struct InHand {
  // A map or a layer file. Its layers without data stay in it, after a warning, or are a failure.
  String documentFolder = {};
  bool keepsLostLayers = false;

  // A toolbox, and one of its tools.
  String toolboxFolder = {};
  // Parameters that say where outputs go, and variables of its model that only a run fills (opendata.h).
  std::set<String, LessNoCase> outputPlaces = {}, openVariables = {};
  // Where the model's processes write that are packed already.
  std::set<std::wstring> madeHere = {};
  StepLayers stepLayers = {};  // of its model

  // A model or a process. Its values are read with these settings (toolboxes/toolsettings.h).
  ComPtr<IGPEnvironmentManager> settings = {};
  std::vector<ParameterLayer> parameterLayers = {};
  bool isShown = false;  // what a run has made: nobody asks for that
};

}  // namespace qiro::consolidation
