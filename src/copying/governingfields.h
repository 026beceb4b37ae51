// Which fields of an input go into its output, and under which names: out of what the input's layer says,
// what the tool was given, and the fields that are there.
#pragma once

#include "platform/geodatabase/table.h"
#include "platform/gp/fieldvalues.h"

namespace qiro {

struct FieldInfoSources {
  ComPtr<IGPFieldInfo> ofInput;  // may be null
  ComPtr<IGPFieldInfo> given;    // may be null
  bool appends = false;          // rows go into an output that exists
};

// Null for all fields as they are. What the sources hold stays unchanged.
ComPtr<IGPFieldInfo> governingFields(const FieldInfoSources& sources, ITable* input);

}  // namespace qiro
