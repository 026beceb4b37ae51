// Field and Fields, the objects behind IField and IFields.
#pragma once

#include "platform/com/stream.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/store/rowstore.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

// One column's description behind the reading and editing interfaces. All state is in one
// FieldInfo, so copying the object copies that, while domain, geometry and raster definitions
// remain shared references.
class Field final
    : public ValueObject<Field, IField, IFieldEdit, IFieldEdit2, IPersistStream, IXMLSerialize> {
 public:
  Field() = default;
  // Takes over a ready description as it is, without the checks the setters make; a negative
  // length, for instance, is not refused here.
  explicit Field(store::FieldInfo info) : info_(std::move(info)) {}

  // Gives the description without a copy. The reference lives as long as the field, and its
  // contents change with every setter, Load and Deserialize.
  const store::FieldInfo& info() const { return info_; }
  bool equals(const Field& other) const;

  HRESULT get_Name(BSTR* name) override { return answerText(info_.name, name); }
  // Not inline like its neighbours, since it falls back on the name when there is no alias.
  HRESULT get_AliasName(BSTR* alias) override;
  HRESULT get_Type(qiroFieldType* type) override { return answerValue(info_.type, type); }
  HRESULT get_VarType(VARTYPE* type) override;
  // Answers the effective length, which may come from the type; the stored one is visible through
  // info().
  HRESULT get_Length(std::int32_t* length) override;
  HRESULT get_Precision(std::int32_t* precision) override { return answerValue(info_.precision, precision); }
  HRESULT get_Scale(std::int32_t* scale) override { return answerValue(info_.scale, scale); }
  HRESULT get_IsNullable(VARIANT_BOOL* nullable) override { return answerBool(info_.nullable, nullable); }
  HRESULT get_Editable(VARIANT_BOOL* editable) override { return answerBool(info_.editable, editable); }
  HRESULT get_Required(VARIANT_BOOL* required) override { return answerBool(info_.required, required); }
  HRESULT get_DomainFixed(VARIANT_BOOL* fixed) override { return answerBool(info_.domainFixed, fixed); }
  HRESULT get_DefaultValue(VARIANT* value) override { return info_.defaultValue.copyTo(value); }
  HRESULT get_Domain(IDomain** domain) override { return info_.domain.copyTo(domain); }
  HRESULT get_GeometryDef(IGeometryDef** definition) override;
  HRESULT get_RasterDef(IRasterDef** definition) override;
  // A value that does not fit is reported through valid with a successful HRESULT, so callers must
  // look at both.
  HRESULT CheckValue(const VARIANT& value, VARIANT_BOOL* valid) override;

  HRESULT put_Name(const wchar_t* name) override;
  HRESULT put_AliasName(const wchar_t* alias) override;
  // May also reset the column kind, so a kind belonging to the old type does not outlive it.
  HRESULT put_Type(qiroFieldType type) override;
  HRESULT put_Length(std::int32_t length) override;
  HRESULT put_Precision(std::int32_t precision) override;
  HRESULT put_Scale(std::int32_t scale) override;
  HRESULT put_IsNullable(VARIANT_BOOL nullable) override;
  HRESULT put_Editable(VARIANT_BOOL editable) override;
  HRESULT put_Required(VARIANT_BOOL required) override;
  HRESULT put_DomainFixed(VARIANT_BOOL fixed) override;
  HRESULT put_DefaultValue(const VARIANT& value) override;
  // The putref setters keep a reference to the object given, unlike the put setters, which copy
  // the value.
  HRESULT putref_Domain(IDomain* domain) override;
  HRESULT putref_GeometryDef(IGeometryDef* definition) override;
  HRESULT putref_RasterDef(IRasterDef* definition) override;
  // Accepted so that callers of the interface do not fail, but nothing is stored.
  HRESULT put_KeepName(VARIANT_BOOL) override { return S_OK; }

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_Field, classId); }
  // Changes are not tracked: the answer is S_FALSE, unchanged, even right after a setter. Whoever
  // saves must decide for themselves when to do so.
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  // The size is not worked out in advance, so a caller needs a stream that can grow.
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 private:
  // Replaced as a whole by Load and Deserialize, and changed member by member by the setters.
  store::FieldInfo info_;
};

// An ordered list of fields whose positions serve as indexes. Deleting a field moves all later
// ones down by one, so indexes found earlier must be looked up again.
class Fields final : public ValueObject<Fields, IFields, IFieldsEdit, IPersistStream, IXMLSerialize> {
 public:
  // The limit Load applies to the count in a stream before it reads any field.
  static constexpr std::int32_t kMost = 65535;  // of a table

  Fields() = default;
  // Written out because the default would copy only the pointers, and editing a field of the copy
  // would then change the original.
  Fields(const Fields& other);  // the fields are copied too
  Fields& operator=(const Fields& other);
  explicit Fields(const std::vector<store::FieldInfo>& fields);

  bool equals(const Fields& other) const;

  // Indexes run from 0 to one less than this count.
  HRESULT get_FieldCount(std::int32_t* count) override { return answerValue(fields_.size(), count); }
  HRESULT get_Field(std::int32_t index, IField** field) override;
  HRESULT FindField(const wchar_t* name, std::int32_t* index) override;
  HRESULT FindFieldByAliasName(const wchar_t* alias, std::int32_t* index) override;
  // The syntax argument is part of the interface but has no influence on the search.
  HRESULT FindFieldWithSyntax(ISQLSyntax* syntax, const wchar_t* name, std::int32_t* index) override;

  HRESULT AddField(IField* field) override;
  HRESULT DeleteField(IField* field) override;
  HRESULT DeleteAllFields() override;
  HRESULT putref_Field(std::int32_t index, IField* field) override;

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_Fields, classId); }
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 private:
  // Holds no null entries; the searches dereference them without asking. The objects may also be
  // held by callers, who can rename a field at any time, so no index by name is kept.
  std::vector<ComPtr<IField>> fields_;
};

// What any field object says about itself, and all fields of a list.
store::FieldInfo infoOf(IField* field);
// Both functions give descriptions detached from the list: later changes to a field's name or
// length do not reach them, though domains and definitions are shared. They throw on failure
// instead of returning an HRESULT.
std::vector<store::FieldInfo> infosOf(IFields* fields);

// Name of a field object; empty for none.
std::wstring nameOf(IField* field);

}  // namespace qiro
