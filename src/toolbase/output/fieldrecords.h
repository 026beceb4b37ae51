// Field records meet the output that was really made.
#pragma once

#include "qiro/outputs/fieldmap.h"

namespace qiro {
struct IArray;
struct IClass;

namespace outputs {

// Workspaces may reorder fields: every record finds its field again by name, or loses it, which is told. An output that
// was there before may be a copy of such inputs, or have names that nobody could make there now, such as "order"
// (meantFields in platform/geodatabase/meantfield.h).
enum class OutputIs { made, found };
void pointAtFields(BaseArray<FieldMapObject*>& records, IClass* output, OutputIs state);

// Tells which fields an output that was just made calls otherwise than its inputs do, or than the tool that brings them.
void tellNewNames(const BaseArray<FieldMapObject*>& records, IClass* output, IArray* inputs,
                  const wchar_t* path);

// The metadata document of an input, and its way to an output. Outputs that keep none are passed over.
String metadataOf(IUnknown* dataset);
void giveMetadata(const String& document, IUnknown* dataset);

}  // namespace outputs
}  // namespace qiro
