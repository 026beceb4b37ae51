// The toolboxes that libraries bring. A toolbox library registers its factory when it is loaded; the
// libraries in the folder "toolboxes" beside this one, and in the folders that the environment variable
// QIRO_TOOLBOXES names (separated by ":"; single libraries too), are loaded at the first question, and before
// a type that only they may have counts as unknown.
#pragma once

#include <vector>

#include "platform/gp/toolbox.h"
#include "platform/text/string.h"

namespace qiro {

using FunctionFactories = std::vector<ComPtr<IGPFunctionFactory>>;
FunctionFactories functionFactories();
HRESULT loadToolboxLibrary(const String& path);
// Whether the toolbox came with the library at the path, which is loaded.
bool isOfLibrary(IGPFunctionFactory* factory, const String& path);
// The library or program that the toolbox lies in; empty for those of the installation.
String userLibraryOf(IGPFunctionFactory* factory);
// Why a tool may be missing: what is said of toolboxes that cannot be loaded. Empty when all are.
String toolboxProblems();

// By name: "CountFeatures", "CountFeatures_sample" or "sample.CountFeatures". Null when no toolbox has it.
ComPtr<IGPTool> findTool(const String& name, const FunctionFactories& factories = functionFactories());

// The same in one toolbox of any kind: its tools go by their own names and by its alias.
ComPtr<IGPTool> findTool(const String& name, IGPToolbox* toolbox);

// A factory as a toolbox, and one of its functions as a tool.
ComPtr<IGPToolbox> toolboxOf(IGPFunctionFactory* factory);

}  // namespace qiro
