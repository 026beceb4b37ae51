// What belongs to a table beside its rows, for a copy of it. What the copy's workspace cannot hold stays
// behind.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/table.h"

namespace qiro {

// A domain as the target will have it: where another one has its name there, it gets a number.
ComPtr<IDomain> domainFor(IWorkspace& target, const ComPtr<IDomain>& domain);

void copySubtypes(ITable& source, ITable& copy);
// Of attributes; those of ids and shapes a table makes itself. `fields`: the source's, as the copy has them.
void copyIndexes(ITable& source, ITable& copy, IFields& fields);
// Drawings, settings of class extensions and the like.
void copyKeptObjects(ITable& source, ITable& copy);
void copyMetadata(ITable& source, ITable& copy);
// `someRows`: the copy has not all rows of the source, and gets the attachments of those that it has.
void copyAttachments(ITable& source, ITable& copy, bool schemaOnly, bool someRows);

// The table with the attachments of another one; null when it has none.
ComPtr<ITable> attachmentsOf(ITable& table);

}  // namespace qiro
