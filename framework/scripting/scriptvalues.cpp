// What scripts hand to tools beside texts and numbers: coordinate systems, tables of values, and what a layer
// does with its fields.
#include <vector>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/messages.h"
#include "platform/gp/scripting.h"
#include "platform/gp/tables.h"
#include "platform/gp/value.h"
#include "platform/objects/typelibrary.h"
#include "platform/text/bstring.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/dispatch.h"

namespace qiro {
namespace {

struct ISpatialReferenceMembers : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{0B6A1F52-3C0E-4E57-9E0A-5D1C7A2F8E01}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Type(BSTR* type) = 0;  // "Geographic", "Projected" or "Unknown"
  virtual HRESULT get_FactoryCode(std::int32_t* code) = 0;
  virtual HRESULT put_FactoryCode(std::int32_t code) = 0;
  virtual HRESULT ExportToString(BSTR* text) = 0;
  virtual HRESULT LoadFromString(const wchar_t* text) = 0;
};
// FactoryCode stands here twice with id 3: reading and writing are one property, and Automation
// tells them apart by the flags of the call. The two ids must stay equal.
constexpr TypeMember kReferenceMembers[] = {
    getterOf<&ISpatialReferenceMembers::get_Name>(L"Name", 1).says(L"The name."),
    getterOf<&ISpatialReferenceMembers::get_Type>(L"Type", 2).says(L"Geographic, Projected or Unknown."),
    getterOf<&ISpatialReferenceMembers::get_FactoryCode>(L"FactoryCode", 3)
        .says(L"The number in the EPSG register; can be set."),
    putterOf<&ISpatialReferenceMembers::put_FactoryCode>(L"FactoryCode", 3),
    methodOf<&ISpatialReferenceMembers::ExportToString>(L"ExportToString", 4).says(L"The well-known text."),
    methodOf<&ISpatialReferenceMembers::LoadFromString>(L"LoadFromString", 5)
        .says(L"Takes a name or number of the EPSG register, or a well-known text.", L"text"),
};
const TypeRegistration referenceMembers =
    describeInterface<ISpatialReferenceMembers>(scriptingLibrary, kReferenceMembers, L"SpatialReference");

// The reference is built when somebody first needs it.
class ScriptSpatialReference final
    : public DispatchObject<ISpatialReferenceMembers, Implements<Dispatch, IScriptSpatialReference>> {
 public:
  DispatchClass& GetClass() override {
    static DispatchClass type{L"SpatialReference", scriptingLibrary.id, ISpatialReferenceMembers::iid};
    return type;
  }

  // Hands out what is there and builds nothing. After put_FactoryCode alone the answer is S_OK
  // with null, until Build or one of the getters that need the reference has run.
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    if (!reference) return E_POINTER;
    *reference = nullptr;
    return reference_ ? reference_.copyTo(reference) : S_OK;
  }
  // The code and the text belong to an earlier reference, and Build would bring that one back if
  // they stayed. After a null reference the object is empty again: nothing is left to build from.
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    code_ = 0, text_ = L"";
    return reference_ = reference, S_OK;
  }
  // Works from the code or the text. At most one of them is set, as each method that sets one
  // clears the other. With neither it fails before it touches reference_, so a reference that was
  // put in from outside survives a call of Build.
  HRESULT Build() override {
    const auto factory = create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment);
    if (!factory || (code_ == 0 && text_.IsEmpty())) return E_FAIL;
    return code_ != 0 ? factory->CreateSpatialReference(code_, reference_.out())
                      : factory->CreateFromText(text_, reference_.out());
  }

  // The first getter that needs the reference builds it. Where that fails, the script reads an
  // empty name and gets no error.
  HRESULT get_Name(BSTR* name) override {
    return built() ? reference_->get_Name(name) : answerText(L"", name);
  }
  HRESULT get_Type(BSTR* type) override {
    // built() must be asked first, since it fills the reference that the queries look at. A
    // reference that is neither projected nor geographic is "Unknown" too, like one that cannot be
    // built.
    const wchar_t* const name = !built()                                         ? L"Unknown"
                                : query<IProjectedCoordinateSystem>(reference_)  ? L"Projected"
                                : query<IGeographicCoordinateSystem>(reference_) ? L"Geographic"
                                                                                 : L"Unknown";
    return answerText(name, type);
  }
  // Asks the reference and not code_, which is 0 after LoadFromString or putref_SpatialReference.
  // A number that cannot be built therefore reads as 0, even though it was set.
  HRESULT get_FactoryCode(std::int32_t* code) override {
    return built() ? reference_->get_FactoryCode(code) : (*code = 0, S_OK);
  }
  // Only notes the number; whether a reference can be made of it shows at the first need. The old
  // reference has to go, or built() would be content with it: after 4326 was built and 3857 set,
  // get_Name would still give the name of 4326.
  HRESULT put_FactoryCode(std::int32_t code) override {
    reference_.reset();
    return code_ = code, text_ = L"", S_OK;
  }
  HRESULT ExportToString(BSTR* text) override {
    return built() ? reference_->ExportToText(text) : answerText(L"", text);
  }
  // Unlike a number, a text is tried at once, so the script hears of a wrong one where it sets it.
  // The new reference is read into a variable of its own, and the members change only after
  // success: a refused text leaves the object as it was. A null text is refused too, and quoted as
  // an empty one, since a std::wstring cannot be made from null.
  HRESULT LoadFromString(const wchar_t* text) override {
    const auto factory = create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment);
    ComPtr<ISpatialReference> read;
    if (!factory || !text || FAILED(factory->CreateFromText(text, read.out())) || !read)
      return reportError(E_INVALIDARG,
                         L"'" + std::wstring(text ? text : L"") +
                             L"' is no coordinate system. Use a name or number of the EPSG register, "
                             L"or a well-known text.");
    return code_ = 0, text_ = text, reference_ = read, S_OK;
  }

 private:
  // A failure is not remembered: as long as there is no reference, each getter that comes here
  // tries to build it again.
  bool built() { return reference_ || SUCCEEDED(Build()); }

  ComPtr<ISpatialReference> reference_;
  std::int32_t code_ = 0;
  String text_;
};

// The text form that all values have, for scripts to read and set.
struct ITextMembers : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{0B6A1F52-3C0E-4E57-9E0A-5D1C7A2F8E02}"_guid;
  virtual HRESULT ExportToString(BSTR* text) = 0;
  virtual HRESULT LoadFromString(const wchar_t* text) = 0;
};
constexpr TypeMember kTextMembers[] = {
    methodOf<&ITextMembers::ExportToString>(L"ExportToString", 1).says(L"The value as text."),
    methodOf<&ITextMembers::LoadFromString>(L"LoadFromString", 2)
        .says(L"Takes a text: rows separated by ;, and cells by blanks.", L"text"),
};
const TypeRegistration textMembers =
    describeInterface<ITextMembers>(scriptingLibrary, kTextMembers, L"ValueTable, FieldInfo");

// One description for all kinds of TextValue. A static inside the template's GetClass would exist
// once for each Wrapped.
DispatchClass& textClass() {
  static DispatchClass type{L"ScriptValue", scriptingLibrary.id, ITextMembers::iid};
  return type;
}

// Keeps a text as it was given, without reading it, so a wrong one is not noticed when the script
// sets it. Scripts come by ExportToString and LoadFromString, tools by GetAsText and SetAsText,
// and both pairs share text_. Wrapped has to declare the latter two with these signatures, or the
// overrides do not compile.
template <class Wrapped>
class TextValue : public DispatchObject<ITextMembers, Implements<Dispatch, Wrapped>> {
 public:
  DispatchClass& GetClass() override { return textClass(); }
  HRESULT ExportToString(BSTR* text) override { return GetAsText(text); }
  HRESULT LoadFromString(const wchar_t* text) override { return SetAsText(text); }
  HRESULT GetAsText(BSTR* text) override { return answerText(text_.view(), text); }
  HRESULT SetAsText(const wchar_t* text) override { return text_ = text, S_OK; }

 protected:
  String text_;
};

class ScriptValueTable final : public TextValue<IScriptValueTable> {
 public:
  // The table's own data types say what the cells are.
  HRESULT FillValueTable(IGPValueTable* table) override {
    // Here the text is first parsed, by the table itself. Its message of refusal is not passed on;
    // the caller has the HRESULT alone. E_POINTER also answers a table that is no IGPValue.
    const auto value = query<IGPValue>(table);
    ComPtr<IGPMessage> refusal;
    return value ? value->SetAsText(text_, refusal.out()) : E_POINTER;
  }
  HRESULT put_ColumnCount(std::int32_t) override { return S_OK; }  // the text has its cells
};

class ScriptFieldInfo final : public TextValue<IScriptFieldInfo> {};

// Which fields of which tables the fields of an output are made of.
struct IFieldMappingsMembers : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{0B6A1F52-3C0E-4E57-9E0A-5D1C7A2F8E21}"_guid;
  virtual HRESULT ExportToString(BSTR* text) = 0;
  virtual HRESULT LoadFromString(const wchar_t* text) = 0;
  virtual HRESULT AddTable(const wchar_t* table) = 0;  // its fields join those of the same name
  virtual HRESULT get_FieldMapCount(std::int32_t* count) = 0;
  virtual HRESULT FindFieldMapIndex(const wchar_t* outputField, std::int32_t* index) = 0;  // -1 when missing
  virtual HRESULT RemoveFieldMap(std::int32_t index) = 0;
};
constexpr TypeMember kMappingsMembers[] = {
    methodOf<&IFieldMappingsMembers::ExportToString>(L"ExportToString", 1).says(L"The mappings as text."),
    methodOf<&IFieldMappingsMembers::LoadFromString>(L"LoadFromString", 2)
        .says(L"Takes such a text.", L"text"),
    methodOf<&IFieldMappingsMembers::AddTable>(L"AddTable", 3)
        .says(L"Adds a table's fields to those of the same names.", L"table"),
    getterOf<&IFieldMappingsMembers::get_FieldMapCount>(L"FieldMapCount", 4)
        .says(L"How many output fields there are."),
    methodOf<&IFieldMappingsMembers::FindFieldMapIndex>(L"FindFieldMapIndex", 5)
        .says(L"The place of an output field, -1 for none.", L"name"),
    methodOf<&IFieldMappingsMembers::RemoveFieldMap>(L"RemoveFieldMap", 6)
        .says(L"Leaves out an output field.", L"index"),
};
const TypeRegistration mappingsMembers =
    describeInterface<IFieldMappingsMembers>(scriptingLibrary, kMappingsMembers, L"FieldMappings");

// Holds a real field mapping value where TextValue holds a mere text, so a wrong text or table is
// refused at the call that brings it. The other interfaces used here are views of the same object:
// what AddTable adds is in the next FieldMapCount and ExportToString.
class ScriptFieldMappings final
    : public DispatchObject<IFieldMappingsMembers, Implements<Dispatch, IScriptFieldMappings>> {
 public:
  DispatchClass& GetClass() override {
    static DispatchClass type{L"FieldMappings", scriptingLibrary.id, IFieldMappingsMembers::iid};
    return type;
  }

  // Hands out a clone, so that a later AddTable or RemoveFieldMap of the script does not change
  // what somebody has already taken.
  HRESULT get_Value(IGPValue** value) override { return cloneOf(value_).copyTo(value); }
  HRESULT ExportToString(BSTR* text) override { return value_->GetAsText(text); }
  HRESULT LoadFromString(const wchar_t* text) override {
    ComPtr<IGPMessage> refusal;
    const HRESULT hr = value_->SetAsText(text, refusal.out());
    // Only S_OK counts as success. S_FALSE, which SUCCEEDED would let pass, is a refusal as well.
    return hr == S_OK ? S_OK : reportError(E_INVALIDARG, L"The text holds no field mappings.");
  }
  // The name first becomes the value of an input parameter, by way of the script's geoprocessor,
  // then the description of a table, and only that is added to the mappings. A failure on the way
  // leaves them unchanged.
  HRESULT AddTable(const wchar_t* table) override {
    const auto script = GpScriptBase::GetGpScriptBase();
    ComPtr<IGPValue> source;
    ComPtr<IDETable> described;
    RETURN_IF_FAILED(
        script->CreateParameterValue(table, nullptr, qiroGPParameterDirectionInput, source.out()));
    RETURN_IF_FAILED(script->DecodeDETable(source.get(), described.out()));
    // A success code that comes without a description gets past the macro above; it is stopped
    // here, before AddInput would be given null.
    if (!described) return reportError(E_INVALIDARG, L"'" + String(table).str() + L"' is no table.");
    return query<IGPFieldMappingInputs>(value_)->AddInput(described.get());
  }
  HRESULT get_FieldMapCount(std::int32_t* count) override { return mapping()->get_FieldMapCount(count); }
  // Searches the same mapping that RemoveFieldMap changes, so the index found here fits there as
  // long as the fields stay as they are.
  HRESULT FindFieldMapIndex(const wchar_t* field, std::int32_t* index) override {
    return mapping()->FindFieldMap(field, index);
  }
  HRESULT RemoveFieldMap(std::int32_t index) override { return mapping()->RemoveFieldMap(index); }

 private:
  ComPtr<IGPFieldMapping> mapping() const { return query<IGPFieldMapping>(value_); }

  // Made with the object and changed in place, never exchanged for another.
  ComPtr<IGPValue> value_ = create<IGPValue>(CLSID_GPFieldMapping);
};

// These constants are there for what their construction does: when the library is loaded, it
// enters each class under its CLSID and its name for scripts. The classes are in an unnamed
// namespace, so other code cannot name them and has to create them by these.
const ClassRegistration referenceClass = registerClass<ScriptSpatialReference>(
    CLSID_ScriptSpatialReference, L"qiroGeoprocessing.SpatialReference");
const ClassRegistration tableClass =
    registerClass<ScriptValueTable>(CLSID_ScriptValueTable, L"qiroGeoprocessing.ValueTable");
const ClassRegistration infoClass =
    registerClass<ScriptFieldInfo>(CLSID_ScriptFieldInfo, L"qiroGeoprocessing.FieldInfo");
const ClassRegistration mappingsClass =
    registerClass<ScriptFieldMappings>(CLSID_ScriptFieldMappings, L"qiroGeoprocessing.FieldMappings");

}  // namespace
}  // namespace qiro
