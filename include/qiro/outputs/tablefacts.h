// What tools ask about fields by the names that users see, and about the tables that they write to.
#pragma once

#include "platform/text/variantvalue.h"

namespace qiro {

struct IFeatureClass;
struct IGPValue;
struct IRowBuffer;
struct ITable;
enum qiroFieldType : std::int32_t;

// The field of a layer or table view that a shown name means: "TOWN" may be "cities.NAME". A name that is
// not found comes back as it is.
void GetTrueFieldname(IGPValue* value, const wchar_t* name, BSTR* trueName);
// Whether a name is what follows the first qualifier of a field name.
bool MatchesUnqualifiedFieldName(BString name, BString fieldName);
// E_FAIL for a field that is not there.
HRESULT GetFieldType(IFeatureClass* featureClass, const wchar_t* name, qiroFieldType* type);
HRESULT GetFieldScale(IFeatureClass* featureClass, const wchar_t* name, std::int32_t* scale);

// Converts the value where that is possible; false for nothing and for blank texts.
bool IsValidFieldValue(Variant& value, VARTYPE type);

bool IsDatasetVersioned(ITable* table);
// Gives fields without a value their default, where the table stores no nulls.
void InfoTableNoNullValues(ITable* table, IRowBuffer* row);
void GetSourceTableFromJoinTable(ITable* table, ITable** source);  // the table itself when it is no join

}  // namespace qiro
