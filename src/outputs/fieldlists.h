// Short questions about fields and lists of fields, for code that builds the fields of an output.
#pragma once

#include <vector>

#include "platform/geodatabase/table.h"
#include "platform/text/bstring.h"

namespace qiro {
struct IGPFieldInfo;
struct IGPValue;
}  // namespace qiro

namespace qiro::outputs {

// The fields of a list; none for null.
std::vector<ComPtr<IField>> fieldsIn(IFields* fields);
inline std::vector<ComPtr<IField>> fieldsIn(const ComPtr<IFields>& fields) { return fieldsIn(fields.get()); }
ComPtr<IFields> fieldsOf(IClass* table);

std::int32_t countOf(IFields* fields);
std::int32_t findField(IFields* fields, const wchar_t* name);  // -1 when missing
ComPtr<IField> shapeFieldIn(IFields* fields);                  // null when there is none

String nameOf(IField* field);
String aliasOf(IField* field);
qiroFieldType typeOf(IField* field);  // qiroFieldTypeUnknown for null
inline String nameOf(const ComPtr<IField>& field) { return outputs::nameOf(field.get()); }
inline qiroFieldType typeOf(const ComPtr<IField>& field) { return outputs::typeOf(field.get()); }

// How a layer file shows its fields: the value has its path alone. Null for other values.
ComPtr<IGPFieldInfo> fieldsInFile(IGPValue* value);

// In the tables of shapefiles.
inline constexpr std::int32_t kShapefileTextLength = 254;

// Gives the id and the shape the names that shapefiles have for them: an attribute called so makes way when
// the names are checked.
void nameLikeShapefiles(IFields* fields);
// Texts as long as files have room for them.
void cutLikeShapefiles(IFields* fields);

// "owner.roads.NAME" becomes "NAME"; without a dot, what follows the last colon counts.
String unqualified(const String& name);
// Takes the names of tables off those of fields. Fields of joins know what is their own. `first` is where those begin
// that callers bring: there it is what follows the last dot, or the last colon where colons count.
void removeTableNames(IFields* fields, std::int32_t first, bool colonsCount);

}  // namespace qiro::outputs
