// The layer files that say how a tool draws its outputs, where the tool itself keeps them and not its
// parameters: an installed one that a toolbox has under a name of its own.
//
//   changeSymbologyOf(*tool, [](const String& file) { return copyOf(file); });   // the same one: it stays
#pragma once

#include "platform/com/answer.h"
#include "platform/gp/toolbox.h"
#include "platform/gp/valuetext.h"

namespace qiro::consolidation {

// Whether a tool of a toolbox file stands for an installed one.
inline bool isInstalledOne(IGPTool& tool) {
  return !query<IGPModelTool>(&tool) && !query<IGPScriptTool>(&tool) && !query<IGPTask>(&tool);
}

template <class Change>
void changeSymbologyOf(IGPTool& tool, const Change& change) {
  const auto drawn = query<IGPToolSymbology>(&tool);
  ComPtr<IArray> parameters;
  {
    const KeptError quiet;  // one that is not installed here says nothing
    if (!drawn || FAILED(tool.get_ParameterInfo(parameters.out()))) return;
  }
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    const String name = nameOf(parameter.get());
    BString file;
    if (drawn->GetSymbologyLayer(name, file.out()) != S_OK || file.IsEmpty()) continue;
    const String changed = change(String(file.c_str()));
    if (changed != file.c_str()) check(drawn->SetSymbologyLayer(name, changed));
  }
}

}  // namespace qiro::consolidation
