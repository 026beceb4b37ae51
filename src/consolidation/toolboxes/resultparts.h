// What the stored results of tools and of toolboxes have in common.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/gp/result.h"
#include "src/consolidation/toolboxes/processes.h"

namespace qiro::consolidation {

// What a stored result is called: "Buffer [2].Output" becomes "Buffer_2_Output".
String resultName(String name, bool keepsBrackets = false);
// A path in the folder that no stored result has yet: "Buffer.rlt", else "Buffer_1.rlt".
String freeResultFile(const String& folder, const String& name);

// The layers that stand for the process's inputs or for its outputs, by the names of its parameters. Null where
// there are none.
ComPtr<IPropertySet> layersFor(const PackedProcess& packed, qiroGPParameterDirection direction);

}  // namespace qiro::consolidation
