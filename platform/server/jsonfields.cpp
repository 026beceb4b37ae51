/*
 * Builds a field collection from a JSON array of field descriptions and translates the names of
 * field and geometry types. ToFields has fieldOf check and fill one field per element, and hands
 * the collection out only when the last is in it. The table of field types is searched in both
 * directions, so names written and names read agree.
 */
#include "platform/server/jsonfields.h"

#include <limits>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/worldtime.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

constexpr struct {
  qiroFieldType type;
  const wchar_t* name;
} kFieldTypes[] = {
    {qiroFieldTypeSmallInteger, L"qiroFieldTypeSmallInteger"},
    {qiroFieldTypeInteger, L"qiroFieldTypeInteger"},
    {qiroFieldTypeSingle, L"qiroFieldTypeSingle"},
    {qiroFieldTypeDouble, L"qiroFieldTypeDouble"},
    {qiroFieldTypeString, L"qiroFieldTypeString"},
    {qiroFieldTypeDate, L"qiroFieldTypeDate"},
    {qiroFieldTypeOID, L"qiroFieldTypeOID"},
    {qiroFieldTypeGeometry, L"qiroFieldTypeGeometry"},
    {qiroFieldTypeBlob, L"qiroFieldTypeBlob"},
    {qiroFieldTypeRaster, L"qiroFieldTypeRaster"},
    {qiroFieldTypeGUID, L"qiroFieldTypeGUID"},
    {qiroFieldTypeGlobalID, L"qiroFieldTypeGlobalID"},
    {qiroFieldTypeXML, L"qiroFieldTypeXML"},
};
constexpr struct {
  qiroGeometryType type;
  const wchar_t* name;
} kGeometryTypes[] = {
    {qiroGeometryNull, L"qiroGeometryNull"},
    {qiroGeometryPoint, L"qiroGeometryPoint"},
    {qiroGeometryMultipoint, L"qiroGeometryMultipoint"},
    {qiroGeometryPolyline, L"qiroGeometryPolyline"},
    {qiroGeometryPolygon, L"qiroGeometryPolygon"},
    {qiroGeometryEnvelope, L"qiroGeometryEnvelope"},
    {qiroGeometryMultiPatch, L"qiroGeometryMultiPatch"},
};

// Names must match to the letter, case included, while ToGeometryType ignores case.
qiroFieldType fieldTypeOf(const std::wstring& name) {
  for (const auto& [type, text] : kFieldTypes) {
    if (name == text) return type;
  }
  return qiroFieldTypeUnknown;
}

// Whether the member was found is not asked, so the default has to be in `value` before the call.
bool truth(IJSONObject& json, const wchar_t* name, bool missing) {
  VARIANT_BOOL value = toVariantBool(missing);
  check(json.GetBoolean(name, &value, nullptr));
  return value;
}

ComPtr<IField> fieldOf(IJSONObject& json) {
  const std::wstring name = textIn(&json, L"name"), alias = textIn(&json, L"alias");
  const qiroFieldType type = fieldTypeOf(textIn(&json, L"type"));
  // Checked before anything is created. A field without a name shows up as '' in the message.
  if (name.empty() || type == qiroFieldTypeUnknown)
    throw Failure{E_INVALIDARG, L"The field '" + name + L"' has no type that is known, or no name."};
  const auto field = create<IFieldEdit>(CLSID_Field);
  check(field->put_Name(name.c_str()));
  check(field->put_Type(type));
  if (!alias.empty()) check(field->put_AliasName(alias.c_str()));
  check(field->put_Editable(toVariantBool(truth(json, L"editable", true))));
  check(field->put_IsNullable(toVariantBool(truth(json, L"nullable", true))));
  // Lengths of 0 or less count as not told: a string then gets 2147483647, and an integer field
  // gets no put_Length at all. A string with 50 keeps its 50.
  std::int32_t length = 0;
  check(json.GetLong(L"length", &length, nullptr));
  // Texts of which no length is told may have any.
  if (length <= 0 && type == qiroFieldTypeString) length = std::numeric_limits<std::int32_t>::max();
  if (length > 0) check(field->put_Length(length));
  const auto made = query<IField>(field);
  // Dates go through inWorldTime last, when everything else is set, and its result is returned in
  // place of the field made here.
  return type == qiroFieldTypeDate ? inWorldTime(*made) : made;
}

}  // namespace

const wchar_t* JSONHandlerHelpersGDB::FieldsTypeToString(qiroFieldType wanted) {
  for (const auto& [type, name] : kFieldTypes) {
    if (type == wanted) return name;
  }
  return L"";
}

HRESULT JSONDeserializerGdbImpl::ToFields(IJSONArray* json, IFields** fields) {
  if (!json || !fields) return E_POINTER;
  *fields = nullptr;
  // An array without elements gives an empty collection. A failure at a later field leaves
  // `*fields` null, not half a collection.
  return answer([&] {
    const auto list = create<IFieldsEdit>(CLSID_Fields);
    std::int32_t count = 0;
    check(json->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IJSONObject> field;
      check(json->GetObject(i, field.out(), nullptr));
      if (!field) throw Failure{E_INVALIDARG, L"A field of the layer is no object."};
      check(list->AddField(fieldOf(*field).get()));
    }
    return query<IFields>(list).copyTo(fields);
  });
}

qiroGeometryType JSONDeserializerGdbImpl::ToGeometryType(const wchar_t* name) {
  for (const auto& [type, text] : kGeometryTypes) {
    if (String(name).CompareNoCase(text) == 0) return type;
  }
  // qiroGeometryNull has a name in the table itself, so it cannot stand for a name that is
  // unknown.
  return static_cast<qiroGeometryType>(-1);
}

}  // namespace qiro
