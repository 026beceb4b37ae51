// A field as scripts see it.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/scripting.h"
#include "platform/objects/typelibrary.h"
#include "platform/text/bstring.h"
#include "qiro/support/dispatch.h"

namespace qiro {
namespace {

// Shows a geodatabase field to scripts as an object with readable properties. The table pairs the
// getters of this interface with the names and help that scripts see, and describeInterface enters
// them in the scripting library. An object is made empty and gets its field from Initialise; until
// then its getters fail. Most getters pass the field's own answer through ask, while the type and
// the domain are turned into texts first.
struct IFieldMembers : IDispatch {
  using Base = IDispatch;
  // GetClass names this id together with the library's, so the description and the objects have to
  // share it.
  static constexpr GUID iid = "{0B6A1F52-3C0E-4E57-9E0A-5D1C7A2F8E03}"_guid;
  // As in any COM interface, the order of these methods is the layout callers are built against;
  // moving one breaks them.
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_AliasName(BSTR* alias) = 0;
  virtual HRESULT get_Type(BSTR* type) = 0;  // "SmallInteger", "String", …: what lists of fields choose by
  virtual HRESULT get_Length(std::int32_t* length) = 0;
  virtual HRESULT get_Precision(std::int32_t* precision) = 0;
  virtual HRESULT get_Scale(std::int32_t* scale) = 0;
  virtual HRESULT get_IsNullable(VARIANT_BOOL* nullable) = 0;
  virtual HRESULT get_Editable(VARIANT_BOOL* editable) = 0;
  virtual HRESULT get_Required(VARIANT_BOOL* required) = 0;
  virtual HRESULT get_Domain(BSTR* name) = 0;  // empty for none
};
// Each getter of the interface has one entry, with a number of its own from 1 to 10.
constexpr TypeMember kMembers[] = {
    getterOf<&IFieldMembers::get_Name>(L"Name", 1).says(L"The name."),
    getterOf<&IFieldMembers::get_AliasName>(L"AliasName", 2).says(L"What people read."),
    getterOf<&IFieldMembers::get_Type>(L"Type", 3)
        .says(
            L"SmallInteger, Integer, Single, Double, String, Date, OID, Geometry, Blob, Raster, Guid, GlobalID or XML."),
    getterOf<&IFieldMembers::get_Length>(L"Length", 4).says(L"The letters that a text may have, or bytes."),
    getterOf<&IFieldMembers::get_Precision>(L"Precision", 5)
        .says(L"The digits of a number, 0 for all that fit."),
    getterOf<&IFieldMembers::get_Scale>(L"Scale", 6).says(L"Those behind the point."),
    getterOf<&IFieldMembers::get_IsNullable>(L"IsNullable", 7).says(L"Whether values may be missing."),
    getterOf<&IFieldMembers::get_Editable>(L"Editable", 8).says(L"Whether values can be changed."),
    getterOf<&IFieldMembers::get_Required>(L"Required", 9).says(L"Whether the field has to stay."),
    getterOf<&IFieldMembers::get_Domain>(L"Domain", 10)
        .says(L"The name of the domain that says which values are allowed; empty for none."),
};
const TypeRegistration members =
    describeInterface<IFieldMembers>(scriptingLibrary, kMembers, L"Field, of `ListFields`");

// The position is the value of qiroFieldType, so the order must follow that enumeration: 0 gives
// "SmallInteger", 4 "String", 12 "XML".
constexpr const wchar_t* kTypeNames[] = {L"SmallInteger", L"Integer",  L"Single",   L"Double", L"String",
                                         L"Date",         L"OID",      L"Geometry", L"Blob",   L"Raster",
                                         L"Guid",         L"GlobalID", L"XML"};

class ScriptFieldObject final
    : public DispatchObject<IFieldMembers, Implements<Dispatch, IScriptFieldObject>> {
 public:
  DispatchClass& GetClass() override {
    // Made at the first call and shared by all fields; it is handed out by reference and so has to
    // outlive each of them.
    static DispatchClass type{L"Field", scriptingLibrary.id, IFieldMembers::iid};
    return type;
  }
  // Null is refused and leaves an earlier field in place; another field replaces it.
  HRESULT Initialise(IField* field) override { return field ? (field_ = field, S_OK) : E_POINTER; }

  HRESULT get_Name(BSTR* name) override { return ask(&IField::get_Name, name); }
  HRESULT get_AliasName(BSTR* alias) override { return ask(&IField::get_AliasName, alias); }
  HRESULT get_Type(BSTR* type) override {
    qiroFieldType found = qiroFieldTypeUnknown;
    RETURN_IF_FAILED(ask(&IField::get_Type, &found));
    // A value outside the table, below 0 or from 13 on, is no failure: the script gets an empty
    // text. The test for negative values comes before the cast to an unsigned type.
    const bool known = found >= 0 && static_cast<std::size_t>(found) < std::size(kTypeNames);
    return answerText(known ? kTypeNames[found] : L"", type);
  }
  HRESULT get_Length(std::int32_t* length) override { return ask(&IField::get_Length, length); }
  HRESULT get_Precision(std::int32_t* precision) override { return ask(&IField::get_Precision, precision); }
  HRESULT get_Scale(std::int32_t* scale) override { return ask(&IField::get_Scale, scale); }
  HRESULT get_IsNullable(VARIANT_BOOL* nullable) override { return ask(&IField::get_IsNullable, nullable); }
  HRESULT get_Editable(VARIANT_BOOL* editable) override { return ask(&IField::get_Editable, editable); }
  HRESULT get_Required(VARIANT_BOOL* required) override { return ask(&IField::get_Required, required); }
  // A field without a domain succeeds with an empty text, so scripts can compare the name without
  // catching an error. Only a failure to ask for the domain is passed on.
  HRESULT get_Domain(BSTR* name) override {
    ComPtr<IDomain> domain;
    RETURN_IF_FAILED(ask(&IField::get_Domain, domain.out()));
    return domain ? domain->get_Name(name) : answerText(L"", name);
  }

 private:
  // Both parameters fix T, so a getter and a result of different types do not compile. Without a
  // field the answer is E_FAIL and `out` stays untouched.
  template <class T>
  HRESULT ask(HRESULT (IField::*get)(T*), T* out) {
    return field_ ? (field_.get()->*get)(out) : E_FAIL;
  }

  // Holds a reference, so the field lives on when the list it came from is gone.
  ComPtr<IField> field_;
};

// An object made by this name alone has no field yet; whoever creates it must call Initialise
// before a script reads it.
const ClassRegistration registration =
    registerClass<ScriptFieldObject>(CLSID_ScriptFieldObject, L"qiroGeoprocessing.Field");

}  // namespace
}  // namespace qiro
