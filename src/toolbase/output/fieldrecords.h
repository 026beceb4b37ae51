// Field records meet the output that was really made.
#pragma once

#include "qiro/outputs/fieldmap.h"

namespace qiro {
struct IClass;
struct IWorkspace;

namespace outputs {

// Workspaces may rename and reorder fields: every record finds its field again by name, or loses it.
// `workspace` knows qualified names; it may be null. An output that was there before may have fields that
// nobody could make there now, such as "order": it is first asked for the names that were wanted.
enum class OutputIs { made, found };
void pointAtFields(BaseArray<FieldMapObject*>& records, IClass* output, IWorkspace* workspace,
                   OutputIs state = OutputIs::made);

// The metadata document of an input, and its way to an output. Outputs that keep none are passed over.
String metadataOf(IUnknown* dataset);
void giveMetadata(const String& document, IUnknown* dataset);

}  // namespace outputs
}  // namespace qiro
