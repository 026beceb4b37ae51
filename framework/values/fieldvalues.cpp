// Fields as values: one field, a list of field names, and the fields of a new table.
#include "platform/gp/fieldvalues.h"
#include "framework/values/fieldtext.h"
#include "framework/values/membervalue.h"
#include "framework/values/pieces.h"
#include "framework/values/textvalue.h"
#include "framework/values/valueregistration.h"
#include "platform/geodatabase/domain.h"

namespace qiro {
namespace {

// The text is the field's name; the rest is known when the value was given a field.
class GPField final : public Object<MemberValue, IField, IGPField> {
 public:
  GPField() : Object(CLSID_GPField, L"Field") {}

  // Judged by the name: a field that is set but has an empty name counts as empty too.
  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    return answerValue(nameOfField(field_.get()).IsEmpty() ? VARIANT_TRUE : VARIANT_FALSE, empty);
  }
  HRESULT GetAsText(BSTR* text) override { return answerText(nameOfField(field_.get()).view(), text); }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    if (message) *message = nullptr;
    const String name(text);
    // Setting the name that the value already has keeps the field with its type, length and the
    // rest, where a new name puts a field in its place that knows nothing but that name. With
    // "Height" held, "HEIGHT" changes nothing, not even the spelling.
    if (name.CompareNoCase(nameOfField(field_.get())) == 0) return S_OK;
    // An empty text drops the field, after which IsEmpty answers true.
    return put(field_, name.IsEmpty() ? nullptr : fieldNamed(name));
  }

  // Hands out a clone, as the setter below keeps one, so that edits on the caller's side do not
  // reach this value unnoticed.
  HRESULT get_Field(IField** field) override { return cloneOf(field_).copyTo(field); }
  HRESULT putref_Field(IField* field) override { return put(field_, cloneOf(field)); }

  HRESULT get_Name(BSTR* name) override { return GetAsText(name); }
  // This and the getters below go through field(), so that an empty value answers with what a new,
  // nameless field says.
  HRESULT get_AliasName(BSTR* alias) override { return field()->get_AliasName(alias); }
  HRESULT get_Type(qiroFieldType* type) override { return field()->get_Type(type); }
  HRESULT get_VarType(VARTYPE* type) override { return field()->get_VarType(type); }
  HRESULT get_Length(std::int32_t* length) override { return field()->get_Length(length); }
  HRESULT get_Precision(std::int32_t* precision) override { return field()->get_Precision(precision); }
  HRESULT get_Scale(std::int32_t* scale) override { return field()->get_Scale(scale); }
  HRESULT get_IsNullable(VARIANT_BOOL* nullable) override { return field()->get_IsNullable(nullable); }
  HRESULT get_Editable(VARIANT_BOOL* editable) override { return field()->get_Editable(editable); }
  HRESULT get_Required(VARIANT_BOOL* required) override { return field()->get_Required(required); }
  HRESULT get_DomainFixed(VARIANT_BOOL* fixed) override { return field()->get_DomainFixed(fixed); }
  HRESULT get_DefaultValue(VARIANT* value) override { return field()->get_DefaultValue(value); }
  HRESULT get_Domain(IDomain** domain) override { return field()->get_Domain(domain); }
  HRESULT get_GeometryDef(IGeometryDef** definition) override { return field()->get_GeometryDef(definition); }
  HRESULT get_RasterDef(IRasterDef** definition) override { return field()->get_RasterDef(definition); }
  HRESULT CheckValue(const VARIANT& value, VARIANT_BOOL* valid) override {
    return field()->CheckValue(value, valid);
  }

  // In XML "Field" is a field itself.
  HRESULT Serialize(IXMLSerializeData* data) override {
    // The type name is set after the base has run, so that it is the last one given to the data.
    RETURN_IF_FAILED(MemberValue::Serialize(data));
    return data->SetTypeName(L"GPField");
  }

 protected:
  // The only member. What MemberValue does for copies, comparison, stream and XML works on this
  // field alone.
  void list(Members& members) override { members.emplace_back(L"Field", field_); }

 private:
  // The field, or what an unnamed one says.
  ComPtr<IField> field() const { return field_ ? field_ : fieldNamed(L""); }

  ComPtr<IField> field_;
};

class GPFieldNameList final : public Object<TextValue, IGPFieldNameList> {
 public:
  GPFieldNameList() : Object(CLSID_GPFieldNameList, L"GPFieldNameList") {}

  HRESULT get_Count(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(names_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_Name(std::int32_t index, BSTR* name) override {
    return isName(index) ? answerText(names_[static_cast<std::size_t>(index)].view(), name) : E_INVALIDARG;
  }
  HRESULT put_Name(std::int32_t index, const wchar_t* name) override {
    if (!isName(index)) return E_INVALIDARG;
    names_[static_cast<std::size_t>(index)] = name;
    SetModified();
    return S_OK;
  }
  HRESULT AddName(const wchar_t* name) override {
    names_.emplace_back(name);
    // The name may be the first one of an empty list, so this calls setFilled; put_Name needs a
    // name that is already there and calls SetModified.
    setFilled();
    return S_OK;
  }
  HRESULT Empty() override { return names_.clear(), TextValue::Empty(); }

 protected:
  String format() const override {
    std::vector<String> records;
    // Names are quoted one by one before they are joined. Without that a name with ";" in it would
    // come back from parse as two.
    for (const String& name : names_) records.push_back(pieceOfText(name));
    return joinRecords(records);
  }
  bool parse(const String& text) override {
    std::vector<String> names = recordsIn(text);
    // A text without records is refused, and the names held so far stay.
    if (names.empty()) return false;
    for (String& name : names) name = textOfPiece(name);
    names_ = std::move(names);
    return true;
  }

 private:
  bool isName(std::int32_t index) const {
    // The sign is checked before the cast, which would turn -1 into a huge number.
    return index >= 0 && static_cast<std::size_t>(index) < names_.size();
  }

  std::vector<String> names_;
};

// Text form: a field a record, see fieldtext.h.
class GPFields final : public Object<MemberValue, IGPFieldsValue> {
 public:
  GPFields() : Object(CLSID_GPFields, L"GPFields") {}

  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    return answerValue(count() == 0 ? VARIANT_TRUE : VARIANT_FALSE, empty);
  }
  HRESULT GetAsText(BSTR* text) override {
    std::vector<String> records;
    for (std::int32_t i = 0; i < count(); ++i) {
      ComPtr<IField> field;
      // One field that cannot be read fails the whole text, so that no shortened list is given
      // out.
      RETURN_IF_FAILED(fields_->get_Field(i, field.out()));
      records.push_back(recordOf(textsOfField(field.get())));
    }
    return answerText(joinRecords(records).view(), text);
  }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    if (message) *message = nullptr;
    // The fields gather in a new collection, and fields_ changes only after the last record has
    // fitted. In "ID ID LONG 4 0 0;NAME Name TEXT 50" the second record has four texts instead of
    // six, so the whole text is refused and the old fields stay.
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    if (!fields) return E_FAIL;
    const std::vector<String> records = recordsIn(text);
    for (const String& record : records) {
      const auto field = fieldFromTexts(textsIn(record));
      if (!field) return answerWrongValue(message);
      RETURN_IF_FAILED(fields->AddField(field.get()));
    }
    // No records means no collection at all, not an empty one; count() answers 0 for both.
    return put(fields_, records.empty() ? nullptr : query<IFields>(fields));
  }
  HRESULT get_Fields(IFields** fields) override { return fields_.copyTo(fields); }
  // Keeps the caller's collection itself, where GPField keeps a clone: later changes to that
  // collection show here too.
  HRESULT putref_Fields(IFields* fields) override { return put(fields_, fields); }

 protected:
  void list(Members& members) override { members.emplace_back(L"Fields", fields_); }

 private:
  std::int32_t count() const {
    // Zero stands for a value without a collection, which lets the loop in GetAsText run without a
    // check of its own.
    std::int32_t count = 0;
    if (fields_) fields_->get_FieldCount(&count);
    return count;
  }

  ComPtr<IFields> fields_;
};

// The name registered for GPField is the one that its Serialize sets, not the "Field" given to its
// constructor.
const ValueRegistration<GPField> field(CLSID_GPField, L"GPField");
const ValueRegistration<GPFieldNameList> names(CLSID_GPFieldNameList, L"GPFieldNameList");
const ValueRegistration<GPFields> fields(CLSID_GPFields, L"GPFields");

}  // namespace
}  // namespace qiro
