// Fields that a tool adds, drops or joins, shown in the description of its output before it runs. The output
// gets a new list; the input's fields stay as they are.
#pragma once

#include "platform/com/unknown.h"
#include "platform/text/bstring.h"

namespace qiro {

struct IDETable;
struct IFields;
struct IGPFieldInfo;
struct IGPMultiValue;
struct IGPUtilities;
enum qiroFieldType : std::int32_t;

// S_FALSE, and no change, when the input has a field of the name. `type`: "TEXT", "LONG", … (MapFieldType).
HRESULT PopulateAddField(IGPUtilities* utilities, IDETable* input, const wchar_t* name, const wchar_t* type,
                         std::int32_t length, std::int32_t scale, std::int32_t reserved, const wchar_t* alias,
                         VARIANT_BOOL nullable, IDETable* output);
HRESULT PopulateAddFields(IGPUtilities* utilities, IDETable* input, IFields* added, IDETable* output);
HRESULT PopulateDropFields(IGPUtilities* utilities, IDETable* input, IGPMultiValue* dropped,
                           IDETable* output);

// Fields of a join are called "parcels.PIN", "owners.OWNER". Null when the join is there already.
HRESULT PopulateJoinedFields(IGPUtilities* utilities, IDETable* target, IDETable* join, IDETable** output);
HRESULT PopulateUnJoinedFields(IGPUtilities* utilities, IDETable* joined, BString joinName,
                               IDETable** output);

// The position of a field by a name that may lack its qualifiers; -1 when it is not there, or hidden.
std::int32_t FindFieldContaining(BString name, IFields* fields, IGPFieldInfo* fieldInfo);

qiroFieldType MapFieldType(const wchar_t* keyword);    // -1 for an unknown one
void GetFieldType(qiroFieldType type, BSTR* keyword);  // empty for ids, shapes and others without one

}  // namespace qiro
