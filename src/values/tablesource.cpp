/*
 * Holds what narrows a table or layer down (clause, ids, field info) beside the untouched element,
 * and derives the rest from these on demand. Field info is applied to a clone in shown(), so the
 * original stays complete and can be shown again under other field info. describe() answers from
 * the source's own members first and turns to the map or the element only for what they lack. The
 * binary stream carries all four members, the XML only the clause and the ids.
 */
#include "src/values/tablesource.h"

#include "platform/carto/layerrows.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/idset.h"
#include "platform/gp/fieldvalues.h"
#include "qiro/values/clonecompare.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {

// Adds a field as the info shows it; hidden fields and those without a name are left out.
HRESULT addShown(IFieldsEdit& fields, IField* field, IGPFieldInfo& info) {
  BString name, newName;
  std::int32_t entry = -1;
  RETURN_IF_FAILED(field->get_Name(name.out()));
  // The clone takes the new name, so the field of the table it came from keeps its own.
  const auto copy = cloneOf(field);
  const auto edit = query<IFieldEdit>(copy);
  if (!edit) return E_FAIL;
  // Entries are looked up by the old name. With an entry "POP", visible and renamed "People", the
  // copy is added as "People"; a field without an entry is added under the name it has.
  if (info.FindByFieldName(name, &entry) == S_OK && entry >= 0) {
    VARIANT_BOOL visible = VARIANT_TRUE;
    info.get_Visible(entry, &visible);
    info.get_NewName(entry, newName.out());
    if (!visible || newName.IsEmpty()) return S_OK;
    RETURN_IF_FAILED(edit->put_Name(newName));
  }
  return fields.AddField(copy.get());
}

// "3; 9"
String joinedIds(IFIDSet* ids) {
  String text;
  for (const std::int64_t id : idsOf(ids).list()) {
    if (!text.IsEmpty()) text += L"; ";
    text += std::to_wstring(id).c_str();
  }
  return text;
}

// Every field, visible, with its alias as its new name.
ComPtr<IGPFieldInfo> allFieldsOf(IDETable& table) {
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  if (SUCCEEDED(table.get_Fields(fields.out())) && fields) fields->get_FieldCount(&count);
  for (std::int32_t i = 0; info && i < count; ++i) {
    ComPtr<IField> field;
    BString name, alias;
    if (FAILED(fields->get_Field(i, field.out())) || !field) continue;
    field->get_Name(name.out());
    field->get_AliasName(alias.out());
    info->AddField(name, alias, VARIANT_TRUE, 0);
  }
  return info;
}

}  // namespace

ComPtr<IDataElement> TableSource::shown() const {
  // Without field info, or for an element that is no table, there is nothing to hide or rename,
  // and callers get the original object, not a copy.
  if (!fieldInfo || !query<IDETable>(original)) return original;
  auto copy = cloneOf(original);
  const auto table = query<IDETable>(copy);
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  ComPtr<IFields> all;
  if (!table || !fields || FAILED(table->get_Fields(all.out())) || !all) return original;
  for (const ComPtr<IField>& field : elementsOf(all)) {
    if (field) addShown(*fields, field.get(), *fieldInfo);
  }
  table->putref_Fields(query<IFields>(fields).get());
  return copy;
}

HRESULT TableSource::addId(std::int32_t id) {
  // The set is made with the first id, so a null set means that no ids were ever given.
  if (!ids) ids = create<IFIDSet>(CLSID_FIDSet);
  return ids ? ids->Add(id) : E_FAIL;
}

void TableSource::empty() {
  whereClause.Empty();
  // Lets go of the set instead of clearing it, so another holder of the same set keeps its ids.
  // Field info and original stay.
  ids.reset();
}

HRESULT TableSource::describe(const wchar_t* name, const std::function<ComPtr<IUnknown>()>& mapTable,
                              IDataElement* element, VARIANT* value) const {
  const String wanted(name);
  if (wanted.CompareNoCase(L"WhereClause") == 0) {
    // mapTable is called only when there is no clause of its own, so the map is not searched
    // needlessly.
    return Variant(whereClause.IsEmpty() ? definitionOf(mapTable().get()) : whereClause).copyTo(value);
  }
  if (wanted.CompareNoCase(L"FIDSet") == 0) {
    return answer([&] {
      // A set of its own counts even when it has no ids in it; only a null one gives way to the
      // map's selection.
      const auto rows = ids ? ids : idSetOf(selectionOf(mapTable().get()).get());
      return Variant(joinedIds(rows.get())).copyTo(value);
    });
  }
  if (wanted.CompareNoCase(L"FieldInfo") == 0) {
    const auto table = query<IDETable>(element);
    const auto info = !fieldInfo && table ? allFieldsOf(*table) : fieldInfo;
    return (info ? Variant(info.get()) : Variant::null()).copyTo(value);
  }
  return S_FALSE;
}

TableSource TableSource::copy() const {
  TableSource made;
  made.whereClause = whereClause;
  made.ids = cloneOf(ids);
  made.fieldInfo = cloneOf(fieldInfo);
  made.original = cloneOf(original);
  return made;
}

bool TableSource::isLike(const TableSource& other) const {
  // Clauses that differ only in case count as alike, so "POP > 5" matches "pop > 5". The text
  // comes first, which spares comparing the objects when it already differs.
  return whereClause.CompareNoCase(other.whereClause) == 0 && !AreClonesDifferent(ids, other.ids) &&
         !AreClonesDifferent(original, other.original) && !AreClonesDifferent(fieldInfo, other.fieldInfo);
}

HRESULT TableSource::save(IStream* stream, BOOL clearDirty) const {
  RETURN_IF_FAILED(whereClause.Write(stream));
  RETURN_IF_FAILED(SaveObject(ids.get(), stream, clearDirty));
  // Original and field info have to follow the ids: load() stops after the ids for an old stream.
  RETURN_IF_FAILED(SaveObject(original.get(), stream, clearDirty));
  return SaveObject(fieldInfo.get(), stream, clearDirty);
}

HRESULT TableSource::load(IStream* stream, bool isOld, IUnknown* element) {
  RETURN_IF_FAILED(whereClause.Read(stream));
  RETURN_IF_FAILED(LoadObject(ids, stream));
  if (isOld) return original = query<IDataElement>(element), S_OK;
  RETURN_IF_FAILED(LoadObject(original, stream));
  return LoadObject(fieldInfo, stream);
}

HRESULT TableSource::serialize(IXMLSerializeData* data) const {
  RETURN_IF_FAILED(data->AddText(kXmlWhereClause, whereClause));
  // Without ids no element is written, and deserialize() then finds none and leaves the set null.
  return AddXmlObject(data, kXmlFIDSet, ids.get());
}

HRESULT TableSource::deserialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(ReadXmlString(data, kXmlWhereClause, whereClause));
  // Turns the S_FALSE of a missing set into S_OK, so callers see only success or E_FAIL.
  return FAILED(ReadXmlObject(data, kXmlFIDSet, L"FIDSet", ids)) ? E_FAIL : S_OK;
}

}  // namespace qiro
