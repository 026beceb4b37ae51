// Which row of the input became which row of the output.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "platform/geodatabase/relationship.h"
#include "platform/gp/environment.h"
#include "platform/gp/messages.h"
#include "platform/text/string.h"

namespace qiro {

using CopiedIds = std::vector<std::pair<std::int32_t, std::int32_t>>;

// E_FAIL for a table that has no attachments.
HRESULT GetAttachmentManager(ITable* table, IAttachmentManager** manager);
bool hasAttachments(ITable* table);
// Carries the attachments of copied rows over. An output that takes none gives a warning; the first
// attachment that fails is answered after all others were tried.
HRESULT CopyAttachments(ITable* input, ITable* output, IGPMessages* messages, const CopiedIds& ids);

HRESULT IsInShapefileWorkspace(IUnknown* dataset, VARIANT_BOOL* answer);
// The input's field of global identifiers where the output is a shapefile without them; empty otherwise.
String globalIdFieldToCarry(ITable* input, ITable* output);
// Writes the identifiers into a new text field "GlobalID".
HRESULT CopyGlobalIDs(ITable* input, const String& field, ITable* output, const CopiedIds& ids,
                      IGPMessages* messages, IGPEnvironmentManager* environments);

}  // namespace qiro
