// Fields and kinds of geometries as services write them: {"name": "POP", "type": "qiroFieldTypeInteger", …}.
#pragma once

#include "platform/geodatabase/fields.h"
#include "platform/geometry/shape.h"
#include "platform/json/json.h"

namespace qiro {

namespace JSONHandlerHelpersGDB {
const wchar_t* FieldsTypeToString(qiroFieldType type);  // empty for one that is unknown
}  // namespace JSONHandlerHelpersGDB

namespace JSONDeserializerGdbImpl {
// A failure with the field's name for one that has no name, or a type that is unknown.
HRESULT ToFields(IJSONArray* json, IFields** fields);
qiroGeometryType ToGeometryType(const wchar_t* name);  // -1 for one that is unknown
}  // namespace JSONDeserializerGdbImpl

}  // namespace qiro
