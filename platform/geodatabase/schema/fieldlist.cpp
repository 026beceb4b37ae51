/*
 * Keeps an ordered list of field objects, finds them by name or alias, and saves and restores the
 * whole list. The searches, indexed getters and serializers rely on no entry being null, so the
 * methods that add or replace entries refuse or skip null. Copies of a list get their own copies
 * of the fields where these can be cloned, whereas AddField and putref_Field keep the caller's
 * object itself. Load and Deserialize fill a new vector and swap it in at the end, so a failure
 * keeps the old list.
 */
#include <algorithm>
#include <typeinfo>

#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {

const ClassRegistration registration = registerClass<Fields>(CLSID_Fields, L"qiro.Fields");
const XmlTypeRegistration xmlRegistration(L"Fields", CLSID_Fields);

// Without a copy where the field is of our own kind: wide tables are searched for each of their fields.
std::wstring_view nameIn(IField* field, std::wstring& copy) {
  // Field is final, so an exact type match suffices and is cheaper than a dynamic cast. The view
  // points into the field or into copy; it holds only until the field changes or copy is filled
  // again.
  if (typeid(*field) == typeid(Field)) return static_cast<const Field*>(field)->info().name;
  return copy = nameOf(field);
}

}  // namespace

Fields::Fields(const std::vector<store::FieldInfo>& fields) {
  fields_.reserve(fields.size());
  for (const store::FieldInfo& field : fields) fields_.emplace_back(make<Field>(field));
}

// A field that cannot be cloned is shared with the other list, so a change to it shows in both.
Fields::Fields(const Fields& other) : ValueObject(other) {
  fields_.reserve(other.fields_.size());
  for (const ComPtr<IField>& field : other.fields_) {
    const ComPtr<IField> copy = cloneOf(field);
    fields_.push_back(copy ? copy : field);
  }
}

// Copies first and swaps afterwards: an exception while cloning leaves this list intact, and
// assigning a list to itself does no harm.
Fields& Fields::operator=(const Fields& other) {
  Fields copy(other);
  std::swap(fields_, copy.fields_);
  return *this;
}

// Lists are equal when they have the same number of fields and each pair in order is equal. A
// field without IClone equals nothing.
bool Fields::equals(const Fields& other) const {
  return std::ranges::equal(fields_, other.fields_, [](const ComPtr<IField>& a, const ComPtr<IField>& b) {
    VARIANT_BOOL equal = VARIANT_FALSE;
    const auto clone = query<IClone>(a);
    return clone && SUCCEEDED(clone->IsEqual(query<IClone>(b).get(), &equal)) && equal;
  });
}

HRESULT Fields::get_Field(std::int32_t index, IField** field) {
  if (!field) return E_POINTER;
  *field = nullptr;
  // The sign is tested before the cast, since a negative index would become a huge unsigned
  // number.
  if (index < 0 || static_cast<std::size_t>(index) >= fields_.size()) return E_INVALIDARG;
  return fields_[static_cast<std::size_t>(index)].copyTo(field);
}

// An exact match wins over one that differs in case; without an exact one the first loose match
// stays. With Name and NAME in the list, NAME gives 1 and name gives 0. Not found is S_OK with -1.
HRESULT Fields::FindField(const wchar_t* name, std::int32_t* index) {
  if (!index) return E_POINTER;
  *index = -1;
  const std::wstring_view wanted = name ? name : L"";
  // Servers may have two that differ in the case of their letters alone.
  std::wstring other;
  for (std::size_t i = 0; i < fields_.size(); ++i) {
    const std::wstring_view found = nameIn(fields_[i].get(), other);
    if (!equalNoCase(found, wanted)) continue;
    if (*index < 0 || found == wanted) *index = static_cast<std::int32_t>(i);
    // Nothing can beat an exact match, so the search ends; after a loose one it must go on.
    if (found == wanted) break;
  }
  return S_OK;
}

// Takes the first match regardless of case. Our own fields answer their name when they have no
// alias, so they are found by name here too.
HRESULT Fields::FindFieldByAliasName(const wchar_t* alias, std::int32_t* index) {
  if (!index) return E_POINTER;
  *index = -1;
  for (std::size_t i = 0; i < fields_.size(); ++i) {
    BString own;
    if (SUCCEEDED(fields_[i]->get_AliasName(own.out())) && equalNoCase(own.view(), alias ? alias : L"")) {
      *index = static_cast<std::int32_t>(i);
      break;
    }
  }
  return S_OK;
}

// The syntax is not used; the name is resolved by NamedFields over this list.
HRESULT Fields::FindFieldWithSyntax(ISQLSyntax*, const wchar_t* name, std::int32_t* index) {
  if (!index) return E_POINTER;
  return answer([&] { *index = NamedFields(*this).find(name); });
}

// The object is added at the end without a copy, and a name already in the list is not refused.
HRESULT Fields::AddField(IField* field) {
  if (!field) return E_POINTER;
  return answer([&] { fields_.emplace_back(field); });
}

// Looks for the same object, not an equal one: a clone of a listed field is not found and gives an
// error.
HRESULT Fields::DeleteField(IField* field) {
  const auto found = std::ranges::find_if(
      fields_, [&](const ComPtr<IField>& own) { return isSameObject(own.get(), field); });
  if (found == fields_.end()) return reportError(E_INVALIDARG, L"The list does not hold this field.");
  fields_.erase(found);
  return S_OK;
}

HRESULT Fields::DeleteAllFields() {
  fields_.clear();
  return S_OK;
}

// Replaces an existing entry and never appends, so an index equal to the count is refused.
HRESULT Fields::putref_Field(std::int32_t index, IField* field) {
  if (!field) return E_POINTER;
  if (index < 0 || static_cast<std::size_t>(index) >= fields_.size()) return E_INVALIDARG;
  fields_[static_cast<std::size_t>(index)] = field;
  return S_OK;
}

// The count goes first because Load needs it to know how many objects follow.
HRESULT Fields::Save(IStream* stream, BOOL clearDirty) {
  RETURN_IF_FAILED(WriteVersion(stream));
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(fields_.size())));
  for (const ComPtr<IField>& field : fields_) RETURN_IF_FAILED(SaveObject(field.get(), stream, clearDirty));
  return S_OK;
}

HRESULT Fields::Load(IStream* stream) {
  std::int32_t count = 0;
  RETURN_IF_FAILED(ReadVersion(stream));
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  // Checked before the loop, so that a damaged count does not lead to a long run of reads.
  if (count < 0 || count > kMost) return reportError(E_FAIL, L"The stream holds no list of fields.");
  std::vector<ComPtr<IField>> fields;
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    RETURN_IF_FAILED(LoadObject(field, stream));
    // An empty object in the stream would break the rule that no entry is null.
    if (!field) return E_FAIL;
    fields.push_back(std::move(field));
  }
  fields_ = std::move(fields);
  return S_OK;
}

HRESULT Fields::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->SetTypeName(L"Fields"));
  RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
  const auto array = create<IArray>(CLSID_Array);
  if (!array) return E_FAIL;
  // The item type names the elements of the array; an array without this interface is written
  // without it.
  if (const auto type = query<IArrayXmlType>(array)) {
    RETURN_IF_FAILED(type->put_ItemTypeName(L"Field"));
    RETURN_IF_FAILED(type->put_ItemNamespace(c_xml_ns_qiro));
  }
  for (const ComPtr<IField>& field : fields_) RETURN_IF_FAILED(array->Add(field.get()));
  return data->AddObject(L"FieldArray", array.get());
}

HRESULT Fields::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  std::int32_t index = -1;
  RETURN_IF_FAILED(data->Find(L"FieldArray", &index));
  // No array element means a list without fields, not an error.
  if (index < 0) return DeleteAllFields();
  ComPtr<IUnknown> object;
  RETURN_IF_FAILED(data->GetObject(index, L"", L"ArrayOfField", object.out()));
  std::vector<ComPtr<IField>> fields;
  for (const ComPtr<IField>& field : elementsOf<IField>(query<IArray>(object))) {
    // Elements that are not fields are skipped, so the list can be shorter than the array.
    if (field) fields.push_back(field);
  }
  fields_ = std::move(fields);
  return S_OK;
}

// Keeps the order of the list. A field whose name or type cannot be read makes infoOf throw, and
// no partial result is returned.
std::vector<store::FieldInfo> infosOf(IFields* fields) {
  std::vector<store::FieldInfo> infos;
  for (const ComPtr<IField>& field : elementsOf(fields)) {
    infos.push_back(infoOf(field.get()));
  }
  return infos;
}

}  // namespace qiro
