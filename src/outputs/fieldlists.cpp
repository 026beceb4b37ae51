#include "src/outputs/fieldlists.h"

#include <algorithm>

#include "platform/com/elements.h"
#include "platform/text/told.h"

namespace qiro::outputs {

std::vector<ComPtr<IField>> fieldsIn(IFields* fields) {
  std::vector<ComPtr<IField>> result;
  for (const ComPtr<IField>& field : elementsOf(fields))
    if (field) result.push_back(field);
  return result;
}

ComPtr<IFields> fieldsOf(IClass* table) { return told(table, &IClass::get_Fields); }

std::int32_t countOf(IFields* fields) { return told(fields, &IFields::get_FieldCount); }

std::int32_t findField(IFields* fields, const wchar_t* name) {
  std::int32_t index = -1;
  return fields && SUCCEEDED(fields->FindField(name, &index)) ? index : -1;
}

String nameOf(IField* field) { return told(field, &IField::get_Name); }

String aliasOf(IField* field) { return told(field, &IField::get_AliasName); }

qiroFieldType typeOf(IField* field) {
  qiroFieldType type = qiroFieldTypeUnknown;
  return field && SUCCEEDED(field->get_Type(&type)) ? type : qiroFieldTypeUnknown;
}

void nameLikeShapefiles(IFields* list) {
  const auto fields = fieldsIn(list);
  const bool shapes =
      std::ranges::any_of(fields, [](const auto& field) { return typeOf(field) == qiroFieldTypeGeometry; });
  for (const ComPtr<IField>& field : fields) {
    const qiroFieldType type = typeOf(field);
    const auto edit = query<IFieldEdit>(field);
    if (type == qiroFieldTypeOID) edit->put_Name(shapes ? L"FID" : L"OID");
    if (type == qiroFieldTypeGeometry) edit->put_Name(L"Shape");
  }
}

void cutLikeShapefiles(IFields* list) {
  for (const ComPtr<IField>& field : fieldsIn(list)) {
    std::int32_t length = 0;
    if (typeOf(field) == qiroFieldTypeString && SUCCEEDED(field->get_Length(&length)))
      query<IFieldEdit>(field)->put_Length(std::min(length, kShapefileTextLength));
  }
}

String unqualified(const String& name) {
  const int dot = name.ReverseFind(L'.');
  return name.Mid((dot >= 0 ? dot : name.ReverseFind(L':')) + 1);
}

}  // namespace qiro::outputs
