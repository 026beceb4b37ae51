/*
 * Answers small questions about fields and edits names and lengths in field lists. The loops work
 * on the vector that fieldsIn makes, which has no null entries. The edits go through each field's
 * own IFieldEdit without cloning it, so whoever else holds that field object sees the change.
 * findField and typeOf turn null and failed calls into -1 and the unknown type, so callers need no
 * error handling for them.
 */
#include "src/outputs/fieldlists.h"

#include <algorithm>

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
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
  // A failed search gives -1, whatever it may have left in index.
  return fields && SUCCEEDED(fields->FindField(name, &index)) ? index : -1;
}

ComPtr<IField> shapeFieldIn(IFields* fields) {
  for (const ComPtr<IField>& field : fieldsIn(fields))
    if (typeOf(field) == qiroFieldTypeGeometry) return field;
  return nullptr;
}

String nameOf(IField* field) { return told(field, &IField::get_Name); }

String aliasOf(IField* field) { return told(field, &IField::get_AliasName); }

qiroFieldType typeOf(IField* field) {
  qiroFieldType type = qiroFieldTypeUnknown;
  return field && SUCCEEDED(field->get_Type(&type)) ? type : qiroFieldTypeUnknown;
}

ComPtr<IGPFieldInfo> fieldsInFile(IGPValue* value) {
  ComPtr<ILayer> layer;
  // The utilities are created only for paths that end in .lyr, in upper or lower case; otherwise
  // layer stays null.
  const auto utilities =
      textOf(value).EndsWithNoCase(L".lyr") ? create<IGPUtilities>(CLSID_GPUtilities) : nullptr;
  if (utilities) utilities->DecodeLayer(value, layer.out());
  return told(layer, &IFieldInfoHolder::get_FieldInfo);
}

void nameLikeShapefiles(IFields* list) {
  const auto fields = fieldsIn(list);
  // Settled before any renaming, as the id's name depends on the whole list: FID beside a geometry
  // field, OID in a plain table.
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
    // A length of 300 becomes 254, while 50 stays 50.
    if (typeOf(field) == qiroFieldTypeString && SUCCEEDED(field->get_Length(&length)))
      query<IFieldEdit>(field)->put_Length(std::min(length, kShapefileTextLength));
  }
}

void removeTableNames(IFields* list, std::int32_t first, bool colonsCount) {
  std::int32_t place = 0;
  for (const ComPtr<IField>& field : fieldsIn(list)) {
    const bool isBrought = place++ >= first;
    const String own = nameInOwnTable(field.get());
    const auto bare = [&](const String& name) {
      // Where the field's own name is known, only that may remain: with NAME as its own,
      // roads.NAME becomes NAME, but roads.NAME_1 stays whole.
      if (!own.IsEmpty())
        return name.EndsWithNoCase((L"." + own).view()) ? name.Right(own.GetLength()) : name;
      // Otherwise the place decides: names before first stay as they are, and a brought a:NAME is
      // cut only if colonsCount is set.
      const bool isQualified = isBrought && (colonsCount || name.Find(L'.') >= 0);
      return isQualified ? unqualified(name) : name;
    };
    // The alias is read first: without one of its own it follows the name.
    const String name = nameOf(field), alias = aliasOf(field.get());
    const auto edit = query<IFieldEdit>(field);
    if (edit && bare(name) != name) edit->put_Name(bare(name));
    if (edit && bare(alias) != alias) edit->put_AliasName(bare(alias));
  }
}

String unqualified(const String& name) {
  const int dot = name.ReverseFind(L'.');
  // With neither sign in the name the position is -1, so Mid starts at 0 and returns all of it.
  return name.Mid((dot >= 0 ? dot : name.ReverseFind(L':')) + 1);
}

}  // namespace qiro::outputs
