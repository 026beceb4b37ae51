// The attachments of a table's rows, for a copy of it.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/table.h"

namespace qiro {

// The table with the attachments of another one; null when it has none.
ComPtr<ITable> attachmentsOf(ITable& table);

// `someRows`: the copy has not all rows of the source, and gets the attachments of those that it has.
void copyAttachments(ITable& source, ITable& copy, bool schemaOnly, bool someRows);

}  // namespace qiro
