// Parameters that say which fields go where, kept in step with the inputs while a tool is validated.
#pragma once

#include "platform/com/unknown.h"

namespace qiro {

struct IArray;
struct IDataElement;
struct IGPFieldInfo;
struct IGPFieldMapping;
struct IGPUtilities;

// Whether both list the same fields in the same order. Nothing is answered without a second one.
void CompareFieldInfo(IGPFieldInfo* first, IGPFieldInfo* second, VARIANT_BOOL* same);
// Makes a field info parameter anew from its input, unless the user has shaped it and the fields are the
// same. `other` (0 for none): one more parameter whose field info counts. S_FALSE for a parameter of another
// kind.
HRESULT UpdateFieldInfo(IGPUtilities* utilities, IArray* parameters, std::int32_t fieldInfo,
                        std::int32_t input, std::int32_t other);

// Maps the fields of the inputs (of IGPValue) into an output; `output` may be null.
HRESULT PopulateFieldMapping(IGPUtilities* utilities, IArray* inputs, IDataElement* output,
                             IGPFieldMapping* mapping);
// Fits a mapping to a shapefile or dBASE table: identifiers become texts, what has no place there goes.
void RemoveUnsupportedInputFields(IDataElement* output, IGPFieldMapping* mapping);

}  // namespace qiro
