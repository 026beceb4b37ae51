// Copies of whole tables, between workspaces of any kind.
#pragma once

#include <string_view>

#include "platform/com/comptr.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {

// A new table or feature class with the fields, domains, subtypes and rows of another one. Names are
// corrected for the target; object ids stay. Nothing is left behind by a copy that fails. `dataset`
// may be null; `schemaOnly` copies no rows.
ComPtr<ITable> copyTable(ITable& source, std::wstring_view name, IWorkspace& target,
                         IFeatureDataset* dataset = nullptr, bool schemaOnly = false);

// Appends the rows of a cursor to a table in one transaction where the workspace has them.
void appendRows(ICursor& rows, ITable& table);

}  // namespace qiro
