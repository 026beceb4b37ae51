/*
 * Answers questions about tables, their fields and their values. Most of the work lies in
 * GetTrueFieldname, which leads from the name a user sees to the name in the data. It takes field
 * information from a layer, a view or a layer file and searches that with trueName; without any,
 * nameInLayer asks the geoprocessing utilities. The functions for type and scale share
 * findFieldOf, and the rest look at single tables, rows or values.
 */
#include "qiro/outputs/tablefacts.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/layervalues.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"

namespace qiro {
namespace {

using namespace outputs;

ComPtr<IGPFieldInfo> fieldInfoOf(IGPValue* value) {
  ComPtr<IGPFieldInfo> info;
  if (const auto layer = query<IGPFeatureLayer>(value)) {
    layer->get_FieldInfo(info.out());
  } else if (const auto view = query<IGPTableView>(value)) {
    view->get_FieldInfo(info.out());
  }
  // Values that are neither layer nor view, or that gave no information, get a last try as a layer
  // file.
  return info ? info : fieldsInFile(value);
}

// Layers without field information show all fields as they are: those of a join have the names of their tables.
String nameInLayer(IGPValue* value, const String& name) {
  const KeptError quiet;
  ComPtr<IField> field;
  if (query<IGPFeatureLayer>(value) || query<IGPTableView>(value))
    create<IGPUtilitiesData>(CLSID_GPUtilities)->FindField(value, name, field.out());
  return field ? told(field, &IField::get_Name) : name;
}

using NameOfEntry = HRESULT (IGPFieldInfo::*)(std::int32_t, BSTR*);

String entryText(IGPFieldInfo& info, std::int32_t entry, NameOfEntry get) {
  BString text;
  (info.*get)(entry, text.out());
  return text.c_str();
}

// The entry whose name, without its qualifiers, is the one wanted; -1 for none.
std::int32_t findByLastPart(IGPFieldInfo& info, const String& wanted, NameOfEntry get) {
  std::int32_t count = 0;
  check(info.get_Count(&count));
  for (std::int32_t entry = 0; entry < count; ++entry) {
    const String name = entryText(info, entry, get);
    // Without a dot the position is -1 and the whole name is compared. The first match wins, so if
    // roads.NAME and towns.NAME are both listed, NAME finds the earlier.
    if (wanted.CompareNoCase(name.Mid(name.ReverseFind(L'.') + 1)) == 0) return entry;
  }
  return -1;
}

String trueName(IGPFieldInfo& info, const String& name) {
  std::int32_t entry = -1;
  // Shown names go first: if roads.NAME is shown as STREET, then STREET gives roads.NAME, even
  // where another field is really called STREET.
  if (info.FindByNewName(name, &entry) == S_OK && entry >= 0) {
    return entryText(info, entry, &IGPFieldInfo::get_FieldName);
  }
  if (info.FindByFieldName(name, &entry) == S_OK && entry >= 0) return name;
  // A qualified name that was not found is returned as it came, since only bare names are matched
  // by their last part.
  if (name.Find(L'.') >= 0) return name;
  // Here too shown names come before real ones, and either way the answer is the real name of the
  // entry.
  for (const NameOfEntry get : {&IGPFieldInfo::get_NewName, &IGPFieldInfo::get_FieldName}) {
    if (entry = findByLastPart(info, name, get); entry >= 0) {
      return entryText(info, entry, &IGPFieldInfo::get_FieldName);
    }
  }
  return name;
}

// A null feature class, a missing name and an unreadable field all give E_FAIL, so on success
// field is not null.
HRESULT findFieldOf(IFeatureClass* featureClass, const wchar_t* name, ComPtr<IField>& field) {
  std::int32_t index = -1;
  if (!featureClass || FAILED(featureClass->FindField(name, &index)) || index < 0) return E_FAIL;
  const auto fields = fieldsOf(featureClass);
  return fields && SUCCEEDED(fields->get_Field(index, field.out())) && field ? S_OK : E_FAIL;
}

}  // namespace

void GetTrueFieldname(IGPValue* value, const wchar_t* name, BSTR* trueFieldName) {
  if (!value || !name || !trueFieldName) return;
  const auto info = fieldInfoOf(value);
  answerText((info ? trueName(*info, name) : nameInLayer(value, name)).view(), trueFieldName);
}

bool MatchesUnqualifiedFieldName(BString name, BString fieldName) {
  const String whole(fieldName.c_str()), wanted(name.c_str());
  // Cuts at the first dot, unlike unqualified, which cuts at the last: owner.roads.NAME matches
  // roads.NAME here, but not NAME.
  const int dot = whole.Find(L'.');
  const int qualifier = dot >= 0 ? dot : whole.Find(L':');
  // A name joined by an underscore matches too: roads_NAME answers to NAME. Without an underscore
  // this compares the whole name.
  return wanted.CompareNoCase(whole.Mid(qualifier + 1)) == 0 ||
         wanted.CompareNoCase(whole.Mid(whole.Find(L'_') + 1)) == 0;
}

HRESULT GetFieldType(IFeatureClass* featureClass, const wchar_t* name, qiroFieldType* type) {
  ComPtr<IField> field;
  if (!type) return E_POINTER;
  RETURN_IF_FAILED(findFieldOf(featureClass, name, field));
  return field->get_Type(type);
}

HRESULT GetFieldScale(IFeatureClass* featureClass, const wchar_t* name, std::int32_t* scale) {
  ComPtr<IField> field;
  if (!scale) return E_POINTER;
  RETURN_IF_FAILED(findFieldOf(featureClass, name, field));
  return field->get_Scale(scale);
}

// The conversion happens in the caller's variant, which may have another type afterwards. Types
// other than text are judged by the test for empty and null alone; text must hold more than
// blanks.
bool IsValidFieldValue(Variant& value, VARTYPE type) {
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return false;
  if (FAILED(value.ChangeType(type)) || type != VT_BSTR) return true;
  String text = value.text();
  text.Trim();
  return !text.IsEmpty();
}

bool IsDatasetVersioned(ITable* table) {
  VARIANT_BOOL versioned = VARIANT_FALSE;
  const auto object = query<IVersionedObject>(table);
  // Tables without the versioning interface, and those that fail to answer, count as not
  // versioned.
  return object && SUCCEEDED(object->get_IsRegisteredAsVersioned(&versioned)) && versioned == VARIANT_TRUE;
}

void InfoTableNoNullValues(ITable* table, IRowBuffer* row) {
  ComPtr<IFields> fields;
  // Only INFO tables are touched; rows of other tables keep their nulls.
  if (!query<INFOTable>(table) || !row || FAILED(row->get_Fields(fields.out()))) return;
  for (std::int32_t i = 0, count = countOf(fields.get()); i < count; ++i) {
    Variant value;
    if (SUCCEEDED(row->get_Value(i, value.out())) && value.vt == VT_NULL)
      GPFunctionBase::SetDefaultValue(row, i, false, false);
  }
}

void GetSourceTableFromJoinTable(ITable* table, ITable** source) {
  if (!table || !source) return;
  *source = nullptr;
  // A table that is no join is its own source. For a join just one step is taken, so the source
  // may itself be a join.
  ComPtr<ITable> found(table);
  if (const auto join = query<IRelQueryTable>(table)) join->get_SourceTable(found.out());
  found.copyTo(source);
}

}  // namespace qiro
