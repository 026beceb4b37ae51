// Copies of whole tables, between workspaces of any kind.
#pragma once

#include <string_view>

#include "platform/com/comptr.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"

namespace qiro {

struct CopyOptions {
  IFeatureDataset* dataset = nullptr;      // where a feature class goes; null for the workspace itself
  bool schemaOnly = false;                 // no rows
  ISpatialReference* reference = nullptr;  // of the copy; null for the source's own
  IQueryFilter* filter = nullptr;          // which rows; null for all
};

// A new table or feature class with the fields, domains, subtypes and rows of another one. Names are
// corrected for the target; object ids stay. Nothing is left behind by a copy that fails.
ComPtr<ITable> copyTable(ITable& source, std::wstring_view name, IWorkspace& target,
                         const CopyOptions& options = {});

// A class of any shapes usually holds one kind. Shapefiles must know it: the first shape tells.
qiroGeometryType kindOfShapes(IFeatureClass& featureClass);

}  // namespace qiro
