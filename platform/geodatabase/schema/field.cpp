/*
 * Holds the description of one column in a single store::FieldInfo and answers, changes, checks,
 * saves and restores it. A table keyed by field type supplies the variant type of values, the
 * length used when none is set and the XML name; the getters, the value check, equality and the
 * XML form draw on it. Load and Deserialize build a local FieldInfo and replace the old one only
 * after everything has been read, so a failed read leaves the field as it was. The free functions
 * at the end obtain the same description, or just the name, from any IField.
 */
#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {

const ClassRegistration registration = registerClass<Field>(CLSID_Field, L"qiro.Field");
// The type name must match the one Serialize sets, and the class id the one registered above, for
// a Field element to become this class again.
const XmlTypeRegistration xmlRegistration(L"Field", CLSID_Field);

// One row per field type. A length of 0 means the type has no default length, so lengthOf then
// answers 0 as well.
struct FieldTypeTraits {
  qiroFieldType type;
  VARTYPE variant;      // how values travel
  std::int32_t length;  // when none is set
  const wchar_t* xmlName;
};
// Lookups go by the type member, but the fallback in traitsOf indexes by enum value. Rows inserted
// or moved ahead of the string row would change what that fallback returns.
constexpr FieldTypeTraits fieldTypes[] = {
    {qiroFieldTypeSmallInteger, VT_I2, 2, L"qiroFieldTypeSmallInteger"},
    {qiroFieldTypeInteger, VT_I4, 4, L"qiroFieldTypeInteger"},
    {qiroFieldTypeSingle, VT_R4, 4, L"qiroFieldTypeSingle"},
    {qiroFieldTypeDouble, VT_R8, 8, L"qiroFieldTypeDouble"},
    {qiroFieldTypeString, VT_BSTR, 255, L"qiroFieldTypeString"},
    {qiroFieldTypeDate, VT_DATE, 8, L"qiroFieldTypeDate"},
    {qiroFieldTypeOID, VT_I4, 4, L"qiroFieldTypeOID"},
    {qiroFieldTypeGeometry, VT_UNKNOWN, 0, L"qiroFieldTypeGeometry"},
    {qiroFieldTypeBlob, VT_UI1 | VT_ARRAY, 0, L"qiroFieldTypeBlob"},
    {qiroFieldTypeRaster, VT_UNKNOWN, 0, L"qiroFieldTypeRaster"},
    {qiroFieldTypeGUID, VT_BSTR, 38, L"qiroFieldTypeGUID"},
    {qiroFieldTypeGlobalID, VT_BSTR, 38, L"qiroFieldTypeGlobalID"},
    {qiroFieldTypeXML, VT_BSTR, 0, L"qiroFieldTypeXML"},
};

// Never fails: a type without a row is treated as text. The reference points into the constant
// table and stays valid for the whole run.
const FieldTypeTraits& traitsOf(qiroFieldType type) {
  const auto found = std::ranges::find(fieldTypes, type, &FieldTypeTraits::type);
  return found == std::end(fieldTypes) ? fieldTypes[qiroFieldTypeString] : *found;
}

// The switches of a field as bits of its stream. Behind all others a joined one has its own name, and a computed one a sign.
enum : std::uint8_t {
  // These values are part of the stream format, so changing one makes streams already written read
  // differently. Bits 0 to 3 are switches, bits 4 to 6 hold the column kind and bit 7 announces
  // one more string at the end.
  isNullable = 1,
  isEditable = 2,
  isRequired = 4,
  isDomainFixed = 8,
  hasNameBehind = 128
};
constexpr const wchar_t* kComputed = L"=";
constexpr int columnShift = 4;  // the kind of the column stands above them, in three bits
// Three bits leave room for kinds 0 to 7. A larger value would run into bit 7 and announce a
// string that was not written.
constexpr std::uint8_t columnBits = 7;

// A stored length of 0 stands for not set. A text field with 0 answers 255, one with 40 answers
// 40.
std::int32_t lengthOf(const store::FieldInfo& info) {
  return info.length ? info.length : traitsOf(info.type).length;
}

}  // namespace

// Names match without regard to case, and lengths as they take effect: a text field with no length
// equals one set to 255. Alias, domain, geometry and raster definitions, the fixed-domain switch
// and the column kind do not count.
bool Field::equals(const Field& other) const {
  const store::FieldInfo& a = info_;
  const store::FieldInfo& b = other.info_;
  return equalNoCase(a.name, b.name) && a.type == b.type && lengthOf(a) == lengthOf(b) &&
         a.precision == b.precision && a.scale == b.scale && a.nullable == b.nullable &&
         a.editable == b.editable && a.required == b.required && a.defaultValue == b.defaultValue;
}

// Without an alias the name is answered, so a caller cannot tell the two cases apart. The function
// infoOf below allows for this.
HRESULT Field::get_AliasName(BSTR* alias) {
  return answerText(info_.alias.empty() ? info_.name : info_.alias, alias);
}
HRESULT Field::get_VarType(VARTYPE* type) { return answerValue(traitsOf(info_.type).variant, type); }
HRESULT Field::get_Length(std::int32_t* length) { return answerValue(lengthOf(info_), length); }
HRESULT Field::get_GeometryDef(IGeometryDef** definition) { return info_.geometry.copyTo(definition); }
HRESULT Field::get_RasterDef(IRasterDef** definition) { return info_.raster.copyTo(definition); }

// Checks in order: null, then the domain, then convertibility. The first that applies decides
// alone, so a value that passes the domain is not also tested against the field type.
HRESULT Field::CheckValue(const VARIANT& value, VARIANT_BOOL* valid) {
  if (!valid) return E_POINTER;
  // Null and empty never reach the domain; whether the field is nullable settles them.
  if (value.vt == VT_NULL || value.vt == VT_EMPTY) return answerBool(info_.nullable, valid);
  if (info_.domain) return info_.domain->MemberOf(value, valid);
  Variant converted;
  // A boolean column has a field type of its own kind in the table, so its values are tested as
  // VT_BOOL instead of the variant of that type.
  const bool isTruth = info_.column == store::ColumnKind::boolean;
  const VARTYPE type = isTruth ? VARTYPE{VT_BOOL} : traitsOf(info_.type).variant;
  // VT_BSTR is 8, so numbers, dates and text are tested by conversion. VT_UNKNOWN (13) and the
  // byte array of a blob lie above it and pass without a test.
  const bool plain = isTruth || type <= VT_BSTR;
  // Only the success of the conversion matters and the converted value is dropped. For a small
  // integer the text 12 passes, while 70000 overflows VT_I2 and is refused.
  return answerBool(!plain || SUCCEEDED(VariantChangeType(&converted, &value, 0, type)), valid);
}

HRESULT Field::put_Name(const wchar_t* name) {
  // Assigning the string can run out of memory; answer turns the exception into an HRESULT, as
  // none may leave a COM method. A null name is stored as an empty one.
  return answer([&] { info_.name = name ? name : L""; });
}
HRESULT Field::put_AliasName(const wchar_t* alias) {
  return answer([&] { info_.alias = alias ? alias : L""; });
}
HRESULT Field::put_Type(qiroFieldType type) {
  // The column kind refines the old type, so it is dropped when the type really changes. Setting
  // the same type again keeps it, and a boolean column stays boolean.
  if (type != info_.type) info_.column = store::ColumnKind::plain;
  info_.type = type;
  return S_OK;
}
HRESULT Field::put_Length(std::int32_t length) {
  // Zero is allowed and brings back the default length of the type.
  if (length < 0) return E_INVALIDARG;
  info_.length = length;
  return S_OK;
}
HRESULT Field::put_Precision(std::int32_t precision) {
  info_.precision = precision;
  return S_OK;
}
HRESULT Field::put_Scale(std::int32_t scale) {
  info_.scale = scale;
  return S_OK;
}
HRESULT Field::put_IsNullable(VARIANT_BOOL nullable) {
  info_.nullable = nullable;
  return S_OK;
}
HRESULT Field::put_Editable(VARIANT_BOOL editable) {
  info_.editable = editable;
  return S_OK;
}
HRESULT Field::put_Required(VARIANT_BOOL required) {
  info_.required = required;
  return S_OK;
}
HRESULT Field::put_DomainFixed(VARIANT_BOOL fixed) {
  info_.domainFixed = fixed;
  return S_OK;
}
// Follows a by-reference variant, so the field holds the value itself and not a pointer to the
// caller's variable.
HRESULT Field::put_DefaultValue(const VARIANT& value) { return VariantCopyInd(&info_.defaultValue, &value); }
// The field refers to the caller's object and makes no copy, so later changes to that domain
// affect CheckValue. Null removes the domain.
HRESULT Field::putref_Domain(IDomain* domain) {
  info_.domain = domain;
  return S_OK;
}
HRESULT Field::putref_GeometryDef(IGeometryDef* definition) {
  info_.geometry = definition;
  return S_OK;
}
HRESULT Field::putref_RasterDef(IRasterDef* definition) {
  info_.raster = definition;
  return S_OK;
}

// The order of the writes is the format, and Load must read in the same order. Optional parts come
// last and are announced by a switch, so that streams without them stay readable.
HRESULT Field::Save(IStream* stream, BOOL clearDirty) {
  const auto column = static_cast<std::uint8_t>(info_.column);
  // There is room for just one string behind the objects. An own name therefore takes precedence
  // over the sign for computed, and an object id field gets no sign.
  const bool isComputed = info_.computed && info_.type != qiroFieldTypeOID && info_.ownName.empty();
  const std::wstring behind = isComputed ? kComputed : info_.ownName;
  // A nullable, editable field of column kind 2 gives 1 + 2 + 32 = 35; with a string behind it,
  // 163.
  const auto switches =
      static_cast<std::uint8_t>((info_.nullable ? isNullable : 0) | (info_.editable ? isEditable : 0) |
                                (info_.required ? isRequired : 0) | (info_.domainFixed ? isDomainFixed : 0) |
                                column << columnShift | (behind.empty() ? 0 : hasNameBehind));
  RETURN_IF_FAILED(WriteVersion(stream));
  RETURN_IF_FAILED(WriteString(stream, info_.name.c_str()));
  RETURN_IF_FAILED(WriteString(stream, info_.alias.c_str()));
  RETURN_IF_FAILED(KelStreamWrite(stream, info_.type));
  // The length goes out as stored, so 0 remains not set after loading. The XML form writes the
  // effective length instead.
  RETURN_IF_FAILED(KelStreamWrite(stream, info_.length));
  RETURN_IF_FAILED(KelStreamWrite(stream, info_.precision));
  RETURN_IF_FAILED(KelStreamWrite(stream, info_.scale));
  RETURN_IF_FAILED(KelStreamWrite(stream, switches));
  RETURN_IF_FAILED(Write(stream, info_.defaultValue));
  RETURN_IF_FAILED(SaveObject(info_.domain.get(), stream, clearDirty));
  RETURN_IF_FAILED(SaveObject(info_.geometry.get(), stream, clearDirty));
  RETURN_IF_FAILED(SaveObject(info_.raster.get(), stream, clearDirty));
  return behind.empty() ? S_OK : WriteString(stream, behind.c_str());
}

// Mirrors Save step by step. Everything goes into locals first, so a stream that ends early leaves
// the field unchanged.
HRESULT Field::Load(IStream* stream) {
  store::FieldInfo info;
  BString name, alias, behind;
  std::uint8_t switches = 0;
  RETURN_IF_FAILED(ReadVersion(stream));
  RETURN_IF_FAILED(ReadString(stream, name));
  RETURN_IF_FAILED(ReadString(stream, alias));
  RETURN_IF_FAILED(KelStreamRead(stream, &info.type));
  RETURN_IF_FAILED(KelStreamRead(stream, &info.length));
  RETURN_IF_FAILED(KelStreamRead(stream, &info.precision));
  RETURN_IF_FAILED(KelStreamRead(stream, &info.scale));
  RETURN_IF_FAILED(KelStreamRead(stream, &switches));
  RETURN_IF_FAILED(Read(stream, info.defaultValue.out()));
  RETURN_IF_FAILED(LoadObject(info.domain, stream));
  RETURN_IF_FAILED(LoadObject(info.geometry, stream));
  RETURN_IF_FAILED(LoadObject(info.raster, stream));
  // Reading this string without the bit would consume bytes that belong to whatever follows the
  // field in the stream.
  if (switches & hasNameBehind) RETURN_IF_FAILED(ReadString(stream, behind));
  return answer([&] {
    info.name = name.view();
    info.alias = alias.view();
    // The string is either the sign or an own name, so at most one of the two members is set.
    info.computed = behind.view() == kComputed;
    if (!info.computed) info.ownName = behind.view();
    info.nullable = switches & isNullable;
    info.editable = switches & isEditable;
    info.required = switches & isRequired;
    info.domainFixed = switches & isDomainFixed;
    // Undoes the packing in Save: 163 shifted right by 4 is 10, and masking with 7 removes the bit
    // for the string and leaves kind 2.
    info.column = static_cast<store::ColumnKind>(switches >> columnShift & columnBits);
    info_ = std::move(info);
  });
}

// Column kind, computed and own name have no element here, so a field read back from XML has their
// defaults. Geometry, raster, alias, domain and default value are written only when present.
HRESULT Field::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->SetTypeName(L"Field"));
  RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
  RETURN_IF_FAILED(data->AddText(L"Name", info_.name.c_str()));
  RETURN_IF_FAILED(data->AddText(L"Type", traitsOf(info_.type).xmlName));
  RETURN_IF_FAILED(data->AddBoolean(L"IsNullable", toVariantBool(info_.nullable)));
  // Readers see the effective length: a text field without one is written as 255 and comes back
  // with 255 set. By the rule in equals it is still the same field.
  RETURN_IF_FAILED(data->AddInteger(L"Length", info_.length ? info_.length : traitsOf(info_.type).length));
  RETURN_IF_FAILED(data->AddInteger(L"Precision", info_.precision));
  RETURN_IF_FAILED(data->AddInteger(L"Scale", info_.scale));
  RETURN_IF_FAILED(data->AddBoolean(L"Required", toVariantBool(info_.required)));
  RETURN_IF_FAILED(data->AddBoolean(L"Editable", toVariantBool(info_.editable)));
  RETURN_IF_FAILED(data->AddBoolean(L"DomainFixed", toVariantBool(info_.domainFixed)));
  if (info_.geometry) RETURN_IF_FAILED(data->AddObject(L"GeometryDef", info_.geometry.get()));
  if (info_.raster) RETURN_IF_FAILED(data->AddObject(L"RasterDef", info_.raster.get()));
  if (!info_.alias.empty()) RETURN_IF_FAILED(data->AddText(L"AliasName", info_.alias.c_str()));
  if (info_.domain) RETURN_IF_FAILED(data->AddObject(L"Domain", info_.domain.get()));
  if (!info_.defaultValue.isEmpty()) return data->AddVariant(L"DefaultValue", info_.defaultValue);
  return S_OK;
}

// Elements are looked up by name, so their order does not matter. All may be missing except Type.
HRESULT Field::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  // Shared by the readers below: finds the element and hands its index to read. A missing element
  // counts as success and leaves the target at its default; a failing lookup or read is passed on.
  const auto with = [&](const wchar_t* name, auto read) -> HRESULT {
    std::int32_t index = -1;
    RETURN_IF_FAILED(data->Find(name, &index));
    return index < 0 ? S_OK : read(index);
  };
  const auto readText = [&](const wchar_t* name, std::wstring& text) {
    return with(name, [&](std::int32_t index) -> HRESULT {
      BString value;
      RETURN_IF_FAILED(data->GetText(index, value.out()));
      text = value.view();
      return S_OK;
    });
  };
  const auto readNumber = [&](const wchar_t* name, std::int32_t& value) {
    return with(name, [&](std::int32_t index) { return data->GetInteger(index, &value); });
  };
  const auto readSwitch = [&](const wchar_t* name, bool& value) {
    return with(name, [&](std::int32_t index) -> HRESULT {
      VARIANT_BOOL on = VARIANT_FALSE;
      RETURN_IF_FAILED(data->GetBoolean(index, &on));
      value = on;
      return S_OK;
    });
  };
  // An object that lacks the wanted interface leaves the member null and raises no error.
  const auto readObject = [&]<class T>(const wchar_t* name, ComPtr<T>& object) {
    return with(name, [&](std::int32_t index) -> HRESULT {
      ComPtr<IUnknown> read;
      RETURN_IF_FAILED(data->GetObject(index, L"", L"", read.out()));
      object = query<T>(read);
      return S_OK;
    });
  };

  // The checks and the throw below leave this block by exception, before info_ is touched; answer
  // makes an HRESULT of it.
  return answer([&] {
    store::FieldInfo info;
    std::wstring type;
    check(readText(L"Name", info.name));
    check(readText(L"AliasName", info.alias));
    check(readText(L"Type", type));
    check(readNumber(L"Length", info.length));
    check(readNumber(L"Precision", info.precision));
    check(readNumber(L"Scale", info.scale));
    check(readSwitch(L"IsNullable", info.nullable));
    check(readSwitch(L"Required", info.required));
    check(readSwitch(L"Editable", info.editable));
    check(readSwitch(L"DomainFixed", info.domainFixed));
    check(readObject(L"GeometryDef", info.geometry));
    check(readObject(L"RasterDef", info.raster));
    check(readObject(L"Domain", info.domain));
    check(with(L"DefaultValue",
               [&](std::int32_t index) { return data->GetVariant(index, info.defaultValue.out()); }));
    // The comparison is exact, including case. A missing Type leaves the text empty, matches no
    // row and so fails too.
    const auto known = std::ranges::find(fieldTypes, type, &FieldTypeTraits::xmlName);
    if (known == std::end(fieldTypes)) throw Failure{E_INVALIDARG, L"Unknown type of field '" + type + L"'."};
    info.type = known->type;
    info_ = std::move(info);
  });
}

// Throws when name or type of a foreign field cannot be read, so callers behind a COM interface
// need to wrap it in answer. A null field gives a default description.
store::FieldInfo infoOf(IField* field) {
  // Our own field hands over everything, including the column kind, own name and computed switch,
  // which IField has no getter for in the code below.
  if (auto* own = dynamic_cast<Field*>(field)) return own->info();
  store::FieldInfo info;
  if (!field) return info;
  BString name, alias;
  VARIANT_BOOL nullable = VARIANT_TRUE, editable = VARIANT_TRUE, required = VARIANT_FALSE;
  ComPtr<IGeometryDef> geometry;
  check(field->get_Name(name.out()));
  check(field->get_Type(&info.type));
  // From here on failures are ignored: a field that does not answer one of these keeps the default
  // set above.
  field->get_AliasName(alias.out());
  field->get_Length(&info.length);
  field->get_Precision(&info.precision);
  field->get_Scale(&info.scale);
  field->get_IsNullable(&nullable);
  field->get_Editable(&editable);
  field->get_Required(&required);
  field->get_DefaultValue(info.defaultValue.out());
  field->get_Domain(info.domain.out());
  field->get_GeometryDef(info.geometry.out());
  info.name = name.view();
  // An alias equal to the name means none was set. Storing it would keep the old name as alias
  // after the field is renamed.
  info.alias = alias == name ? std::wstring() : std::wstring(alias.view());
  info.nullable = nullable;
  info.editable = editable;
  info.required = required;
  return info;
}

// A failed call also gives an empty name, so empty does not prove that there was no field.
std::wstring nameOf(IField* field) {
  BString name;
  if (field) field->get_Name(name.out());
  return std::wstring(name.view());
}

}  // namespace qiro
